// Tags that run with their frame, and those that concern the whole movie: what reaches whoever uses them.
#include <gtest/gtest.h>

#include "display/display_list.h"
#include "player/core/script_run.h"
#include "player/movie/clip_actions.h"
#include "player/movie/placement_tags.h"
#include "player/movie/sound_information.h"
#include "player/movie/tags.h"
#include "tests/player/movie/test_movie.h"
#include "tests/support/playing_sounds.h"

namespace {

// The bytes after the id are the format 0E, a sample count of 1 in four bytes and two bytes of
// data. $s takes the id 1, which the cases below write as 01 00.
constexpr const char* kSound = "#tag 14 $s 0E 01 00 00 00 00 00\n";

TEST(ControlTags, ReachTheirUsers) {
    // Tag 15 starts a sound: its id, a byte of flags, then what the flags announce. Flags 00
    // announce nothing, so the sound plays once. Flag 04 announces a 16-bit count, here 03 00,
    // which gives three plays. An empty string means that no sound was started.
    const struct {
        const char *tags, *expected;
    } kCases[] = {
        {"#tag 15 01 00 00", "1 "},
        {"#tag 15 01 00 04 03 00", "3 "},
        {"#tag 89 53 00 10", ""},  // only for movies of the second machine
    };
    for (const auto& c : kCases) {
        // The sound has to be defined ahead of the tag that starts it, so kSound goes first.
        TestMovie t(std::string("#movie 8 10x10\n") + kSound + c.tags + "\n");
        EXPECT_EQ(playsOfSounds(t.globals), c.expected) << c.tags;
    }
}

TEST(SoundRecords, TellHowToStartASoundAndWhatAStreamHolds) {
    // 2F sets five flags. In order follow the in point 1, the out point 2, the play count 3, the
    // number of envelope points 1, and that point: position 9 in four bytes, then left 00 80
    // (32768) and right 00 40 (16384). The flag that is left over is the one that has to come out
    // as kStop.
    const uint8_t start[] = {0x2F, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 1, 9, 0, 0, 0, 0, 0x80, 0, 0x40};
    TagReader reader(start, 0, sizeof start);
    SoundInformation how;
    how.read(reader);
    EXPECT_EQ(std::tuple(how.syncFlags, how.inPoint44, how.outPoint44, how.plays, how.pointCount),
              std::tuple(SoundInformation::kStop, 1u, 2u, 3, 1));
    EXPECT_EQ(std::tuple(how.points[0].position44, how.points[0].left, how.points[0].right),
              std::tuple(9u, 32768, 16384));

    // Reads one stream head from its own bytes. The second byte holds the format and the next two
    // the sample count, low byte first. The 0F in front is not among the results.
    auto head = [](std::vector<uint8_t> bytes) {
        TagReader body(bytes.data(), 0, uint32_t(bytes.size()));
        SoundStreamHead read;
        read.read(body);
        return std::tuple<int, int, int>(read.format, read.sampleCount, read.latency);
    };
    // 2F is 47, and 80 04 is 0480 hex, or 1152. This format is MP3, so a latency follows, here 5.
    // Format 0E below has none and gives 0, and its 00 02 is 512.
    EXPECT_EQ(head({0x0F, 0x2F, 0x80, 4, 5, 0}), std::tuple(47, 1152, 5));
    EXPECT_EQ(head({0x0F, 0x0E, 0, 2}), std::tuple(14, 512, 0));
}

TEST(ControlTags, WholeMovie) {
    // Tag 9 stands here three times, once inside a clip, to show which colour wins. Tag 86 lists
    // two scenes, a at 0 and b at 5, then one label, c at 3. Tag 56 exports character 1, the clip,
    // under two names.
    TestMovie t(R"(#movie 9 10x10
#tag 9 11 22 33
#tag 9 44 55 66
#tag 65 00 01 5A 00
#tag 86 02 00 61 00 05 62 00 01 03 63 00
#clip c
#tag 9 77 88 99
#end
#tag 56 02 00 01 00 4F 6E 65 00 01 00 54 77 6F 00
)");
    Movie& m = t.movie();
    // The first colour stays, with full opacity added. Neither the second tag nor the one in the
    // clip replaces it.
    EXPECT_EQ(t.player->displayList.backgroundColor, 0xFF112233);
    EXPECT_EQ(t.player->scriptRun.maxScriptDepth, 256);
    // The tag asks for 5A 00, or 90 seconds. The result is 60000 milliseconds, so a longer wish is
    // cut to one minute.
    EXPECT_EQ(t.player->scriptRun.scriptTimeout, 60000);
    // An ASSERT, as the lines below index the list and must not run if it is short.
    ASSERT_EQ(m.scenes.size(), 2u);
    EXPECT_EQ(m.scenes[1].frame, 5u);
    EXPECT_STREQ(m.scenes[1].name, "b");
    ASSERT_EQ(m.frameLabels.size(), 1u);
    EXPECT_EQ(m.frameLabels[0].frame, 3u);
    EXPECT_EQ(m.findExportedCharacter("Two"), t.character(1));
    EXPECT_EQ(m.findExportedCharacter("two"), nullptr);  // from version 7 on case matters
}

// Sums up a record for comparison with a case. Beyond flags, depth and character, a field is
// printed just when it differs from its default, so a field that was read by mistake shows up as
// extra text.
std::string describe(const PlacementRecord& r) {
    std::ostringstream out;
    out << std::hex << r.flags << std::dec << " depth " << r.depth << " id "
        << (r.character ? r.character->id : -1) << " kind " << (r.character ? r.character->kind : -1);
    // 0x10000 is 1.0 in 16.16 fixed point, the scale of an identity matrix. Of the matrix just a
    // and tx are looked at.
    if (r.matrix.a != 0x10000 || r.matrix.tx) out << " a " << r.matrix.a << " tx " << r.matrix.tx;
    const ColorTransform& c = r.colorTransform;
    if (c.flags) out << " red " << c.redMultiplier << "+" << c.redOffset << " alpha " << c.alphaMultiplier;
    if (r.ratio) out << " ratio " << r.ratio;
    if (r.clipDepth) out << " clip " << r.clipDepth;
    // 1 is the normal blend mode, so a rejected mode, such as 15 below, has to become 1 to stay
    // out of the text.
    if (r.blendMode != 1) out << " blend " << int(r.blendMode);
    if (r.cacheAsBitmap) out << " cached";
    if (r.clipActions) out << " actions " << r.clipActionsLength << " at " << int(r.clipActions[0]);
    return out.str();
}

// Matrix 00: identity; 02 28: translation (5, 0) in 4 bits... The bits behind are dropped.
TEST(ControlTags, Placements) {
    // The sound takes id 1 and the bitmap id 2, which is the character that the bodies name as 2,
    // 0.
    TestMovie t("#movie 8 10x10\n#tag 14 $s 0E 01 00 00 00 00 00\n#tag 20 $b 05 04 00 03 00 00\n");
    // The first form has no flags of its own, so the reader makes them up: 6 for character and
    // matrix, e when colours follow. The third form has two flag bytes, low one first: 02 07 reads
    // as 702. Its body then holds depth 7, id 2, one filter of type 1 with nine bytes, blend mode
    // 5 and the caching byte.
    const struct {
        const char* what;
        int code;
        std::vector<uint8_t> body;
        const char* expected;
    } kCases[] = {
        {"first form", 4, {2, 0, 7, 0, 0}, "6 depth 7 id 2 kind 1"},
        // 01 0100 then red, green, blue multipliers 4, 0, 0 of 4 bits
        {"first form with colours",
         4,
         {2, 0, 7, 0, 0, 0x51, 0x00, 0x00},
         "e depth 7 id 2 kind 1 red 4+0 alpha 256"},
        {"second form", 26, {0x56, 7, 0, 2, 0, 0, 9, 0, 8, 0}, "56 depth 7 id 2 kind 1 ratio 9 clip 8"},
        {"a move", 26, {0x11, 7, 0, 9, 0}, "11 depth 7 id -1 kind -1 ratio 9"},
        {"third form",
         70,
         {0x02, 0x07, 7, 0, 2, 0, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 1},
         "702 depth 7 id 2 kind 1 blend 5 cached"},
        {"caching without its byte", 70, {0x02, 0x04, 7, 0, 2, 0}, "402 depth 7 id 2 kind 1 cached"},
        {"a blend mode that movies cannot have", 70, {0x02, 0x02, 7, 0, 2, 0, 15}, "202 depth 7 id 2 kind 1"},
        {"an image", 70, {0x02, 0x10, 7, 0, 2, 0}, "1002 depth 7 id 2 kind 12"},
        {"clip actions", 26, {0x82, 7, 0, 2, 0, 3, 4, 5}, "82 depth 7 id 2 kind 1 actions 3 at 3"},
        {"a class, which needs the second machine",
         70,
         {0x02, 0x08, 7, 0, 'S', 0, 2, 0},
         "802 depth 7 id 2 kind 1"},
    };
    for (const auto& c : kCases) {
        TagReader body(c.body.data(), 0, static_cast<uint32_t>(c.body.size()));
        PlacementTag tag;
        tag.read(t.movie(), c.code, body);
        EXPECT_EQ(describe(tag.record), c.expected) << c.what;
        // Reading must stay within the body, even where the caching flag is set and its byte is
        // left out.
        EXPECT_FALSE(body.truncated) << c.what;
    }
}

// Each filter type is passed over as a whole.
TEST(ControlTags, FiltersOfEveryType) {
    TestMovie t("#movie 8 10x10\n");
    // size counts the bytes behind the type, start included. Types 4 and 7 begin with a number of
    // colours n and take 1 + 5n + 19 bytes: 30 for two, 25 for one. Type 5 begins with columns and
    // rows: 2 by 4 gives 2 + 8 + 32 + 5 = 47.
    const struct {
        uint8_t type;
        uint32_t size;
        std::vector<uint8_t> start;
    } kCases[] = {{0, 23, {}},  {1, 9, {}},      {2, 15, {}}, {3, 27, {}},
                  {4, 30, {2}}, {5, 47, {2, 4}}, {6, 80, {}}, {7, 25, {1}}};
    for (const auto& c : kCases) {
        // The flags 0300 announce filters and a blend mode. Depth 1, a filter count of 1 and the
        // type complete the six bytes in front of the filter.
        std::vector<uint8_t> bytes = {0x00, 0x03, 1, 0, 1, c.type};
        bytes.insert(bytes.end(), c.start.begin(), c.start.end());
        // Fills the filter up with zeros to its full size behind the start bytes.
        bytes.resize(6 + c.size);
        bytes.push_back(9);
        TagReader body(bytes.data(), 0, static_cast<uint32_t>(bytes.size()));
        PlacementTag tag;
        tag.read(t.movie(), kTagPlace3, body);
        // The 9 lies right behind the filter. A filter taken as too short or too long would make
        // the reader pick another byte, or none, as the blend mode.
        EXPECT_EQ(tag.record.blendMode, 9) << int(c.type);
        EXPECT_TRUE(body.atEnd()) << int(c.type);
    }
}

}  // namespace
