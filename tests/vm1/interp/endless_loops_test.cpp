#include "platform/headless/headless.h"
#include "player/core/lifetime.h"
#include "tests/player/core/test_player.h"

namespace {

// Its user lets a script go on at first, and stops it when asked again.
class PatientPlayer : public TestPlayer {
  public:
    using TestPlayer::TestPlayer;
    bool askAbortScript() override { return ++questions == 2; }
    int questions = 0;
};

TEST(EndlessLoops, MeetTheTimeLimitWhereverTheyLead) {
    const char* const kLoops[] = {
        "while (true) {}",
        "while (true) { x = 1; }",
        // To a tag that nobody knows, and back.
        "#tag 12 99 02 00 03 00 00\n#tag 253 99 02 00 F3 FF\n",
        "#tag 12 96 02 00 05 01 9D 02 00 03 00 00\n#tag 253 96 02 00 05 01 9D 02 00 E9 FF\n",
        // Each time out of a With block.
        "#tag 12 96 02 00 05 01 94 02 00 05 00 99 02 00 03 00 00\n#tag 253 99 02 00 E8 FF\n",
        // From a function's body.
        "#tag 253 96 02 00 05 01 9D 02 00 0B 00\n"
        "#tag 12 9B 06 00 \"f\" 00 00 00 05 00 99 02 00 E6 FF 00\n#frame\nf();",
    };
    for (const char* loop : kLoops) {
        PlayerGlobals globals;
        PatientPlayer player(&globals);
        globals.config.scriptStuckTimeout = 10;
        host::useRealClock(true);
        player.show(std::string("#movie 7\n") + loop);
        for (int frame = 0; frame < 3 && !player.questions; ++frame) {
            player.lifetime.frameDue = 0;
            player.playFrame();
        }
        host::useRealClock(false);
        EXPECT_EQ(player.questions, 2) << loop;
    }
}

}  // namespace
