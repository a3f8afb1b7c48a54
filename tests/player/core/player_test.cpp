// Levels, limits, requests, messages and the debugger's waits.
#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/clock.h"
#include "platform/headless/state.h"
#include "player/core/messages.h"
#include "player/core/movie_targets.h"
#include "player/core/playback.h"
#include "player/core/rendering.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "tests/player/core/test_player.h"

namespace {

// Lists the levels in the order they are linked; an exclamation mark stands for a level without a
// display object.
std::string levels(const Player& player) {
    std::string text;
    for (Movie* m = player.rootMovie; m; m = m->nextLevel) {
        text += std::to_string(m->levelNumber) + (m->displayObject ? " " : "! ");
    }
    return text;
}

TEST_F(PlayerTest, LevelsStandInOrderAndGo) {
    player->show("#movie 8 100x50 30\n");
    // The levels are opened out of order and 5 twice: the list must come out sorted, with a single
    // 5.
    for (int level : {5, 2, 9, 5}) ASSERT_TRUE(player->openLevel(level));
    EXPECT_EQ(levels(*player), "0 2 5 9 ");
    DisplayObject* root = player->displayList.stageRoot;
    EXPECT_EQ(root->firstChild->timeline, player->rootMovie);
    // A level's display object has the level's number as its depth.
    EXPECT_EQ(root->firstChild->nextSibling->depth, 2);

    player->closeLevel(5);
    // Closing a level that is not open changes nothing.
    player->closeLevel(7);
    EXPECT_EQ(levels(*player), "0 2 9 ");
    EXPECT_EQ(player->findLevel(5), nullptr);

    // Another movie in level 0 begins anew.
    player->scriptRun.nativeDepth = 7;
    player->scriptRun.abortScripts = true;
    // These are left over from the old movie. If they outlived it, the new one would start with
    // its scripts stopped and its main queue closed.
    player->displayList.actions.actionQueues[Ork1Actions::kMainQueue]->closed = true;
    player->show("#movie 6 20x10 12\n");
    EXPECT_EQ(levels(*player), "0 ");
    EXPECT_EQ(player->movieVersion(), 6);
    EXPECT_EQ(player->rendering.stageWidth, 20);
    // A tenth of a frame: 1,000,000 / 12 / 10, rounded down.
    EXPECT_EQ(player->tick, 8333);
    EXPECT_EQ(player->scriptRun.nativeDepth, 0);
    EXPECT_FALSE(player->scriptRun.abortScripts ||
                 player->displayList.actions.actionQueues[Ork1Actions::kMainQueue]->closed);
}

TEST_F(PlayerTest, ResetWaitsForARunningScript) {
    player->show("#movie 8 100x50 30\n");
    // Stands in for a script in the middle of its run. Level 0 cannot be replaced under it, so
    // openLevel returns null, tells scripts to stop and leaves the old movie whole; the next
    // playFrame after the script has ended clears it.
    player->scriptRun.scriptDepth = 1;
    EXPECT_EQ(player->openLevel(0), nullptr);
    EXPECT_TRUE(player->scriptRun.abortScripts && player->playback.badContent &&
                player->rootMovie->headerRead());
    player->scriptRun.scriptDepth = 0;
    player->playFrame();
    EXPECT_FALSE(player->playback.badContent || player->rootMovie->headerRead());
}

TEST_F(PlayerTest, ScriptLimits) {
    player->show("#movie 8 100x50 30\n");
    player->setScriptDepth(255);
    EXPECT_FALSE(player->scriptRun.abortScripts);
    player->setScriptDepth(256);
    EXPECT_TRUE(player->scriptRun.abortScripts);
    // The refused step is not counted, so the depth stays at the last allowed value.
    EXPECT_EQ(player->scriptRun.scriptDepth, 255);
    EXPECT_EQ(player->taken(), "message 43 ");

    // Time that a dialog takes does not count.
    player->scriptRun.abortScripts = false;
    player->scriptRun.scriptStartTime = Moment::now();
    host::moveClock(14'000'000);
    player->beginModal();
    // The dialogs are nested and cover the same 60 seconds, which must be left out once, until the
    // last one ends. The script has used 14 seconds.
    player->beginModal();
    host::moveClock(60'000'000);
    player->endModal();
    player->endModal();
    player->checkScriptTimeout();
    EXPECT_FALSE(player->scriptRun.abortScripts);
    // Makes 16 seconds, over the limit of 15, so the check asks. The answer to go on starts the
    // count anew: the next 14 seconds pass without a question, and 2 more bring the one that stops
    // the script.
    host::moveClock(2'000'000);
    player->stopScripts = false;  // the user lets it go on: another 15 seconds
    player->checkScriptTimeout();
    player->stopScripts = true;
    host::moveClock(14'000'000);
    player->checkScriptTimeout();
    EXPECT_FALSE(player->scriptRun.abortScripts);
    host::moveClock(2'000'000);
    player->checkScriptTimeout();
    EXPECT_TRUE(player->scriptRun.abortScripts);
}

TEST_F(PlayerTest, SetUpCodeComesBeforeTheMainQueue) {
    auto& queues = player->displayList.actions.actionQueues;
    auto fill = [&](Ork1Actions::Queue q) { queues[q]->append(gcNew<ActionEntry>(player->gc, 0)); };
    EXPECT_FALSE(player->pushPendingActionContexts());
    // Empty queues gave nothing to push. Now both have an entry, but abortScripts holds them back
    // until it is cleared.
    fill(Ork1Actions::kInitQueue);
    fill(Ork1Actions::kConstructQueue);
    player->scriptRun.abortScripts = true;
    EXPECT_FALSE(player->pushPendingActionContexts());
    player->scriptRun.abortScripts = false;
    EXPECT_TRUE(player->pushPendingActionContexts());
    const Ork1ActionContext* top = player->displayList.actions.currentContext;
    // The init queue lies on top of the construct queue and so is the current one.
    EXPECT_EQ(top->queue, queues[Ork1Actions::kInitQueue]);
    EXPECT_EQ(top->previous->queue, queues[Ork1Actions::kConstructQueue]);
    EXPECT_FALSE(player->pushPendingActionContexts());  // not above itself
    player->reset();
    EXPECT_FALSE(player->displayList.actions.currentContext);
}

TEST_F(PlayerTest, RequestsGoWhereTheyBelong) {
    globals.config.localFileReadDisable = true;  // this player has no file system
    auto submit = [&](const std::string& url, int32_t level = 0) {
        auto* request = new UrlRequest(*player, nullptr);
        request->url.assign(url.c_str());
        request->target.assign("a");
        // Level 0 stands for no load target: such a request goes to the command handler or the
        // browser instead of loading a movie.
        if (level) request->loadTarget = std::make_unique<MovieTarget>(*player, level, player->rights.asker);
        return player->submitRequest(request);
    };
    EXPECT_TRUE(submit("fscommand:showmenu"));
    EXPECT_TRUE(submit("http://x/"));
    EXPECT_TRUE(submit("file:///y", 1));
    // It is accepted, yet the log below has nothing of it: the browser is not asked to run it.
    EXPECT_TRUE(submit("JavaScript:alert(1)"));
    // 8191 characters are the most that a request may have. One more is refused at once, and its
    // level is not opened.
    EXPECT_TRUE(submit(std::string(8191, 'z'), 2));
    EXPECT_FALSE(submit(std::string(8192, 'z'), 3));
    player->processLoadRequests();
    // Both loads fail with message 100, as there is nothing to read files with, but their levels
    // stay open.
    EXPECT_EQ(player->taken(), "fscommand:showmenu(a) browser http://x/ message 100 message 100 ");
    ASSERT_TRUE(player->findLevel(1));
    EXPECT_STREQ(player->findLevel(1)->url.text.text(), "file:///y");
    EXPECT_TRUE(player->findLevel(2));
    EXPECT_FALSE(player->findLevel(3));
    // A failed load is not tried again.
    player->processLoadRequests();
    EXPECT_EQ(player->taken(), "");
}

TEST_F(PlayerTest, MessagesAreTextsNeverFormats) {
    std::string trace;
    globals.traceSinkContext = &trace;
    globals.traceSink = [](void* to, const char* text) { *static_cast<std::string*>(to) += text; };
    globals.config.errorReportingEnable = true;
    globals.config.maxWarnings = 2;
    // The arguments look like formats and placeholders themselves. They must appear as they are:
    // the "%1" put in for the second one is not filled in again.
    player->logMessage(Player::kError, Message::kBitmapTooLarge, "%s%n", "%1", nullptr);
    player->logMessage(Player::kWarning, Message(12345), nullptr, nullptr, nullptr);
    // The third message passes the limit of 2, errors included, and does not reach the sink. A
    // script's trace is not counted and still does.
    player->logMessage(Player::kError, Message::kDamagedContent, nullptr, nullptr, nullptr);
    player->trace("100%s\n%n");
    EXPECT_EQ(trace, "[3 98] A bitmap of %s%n by %1 pixels is too large.\n[2 12345] \n100%s\n%n\n");
}

TEST_F(PlayerTest, QualityAndBitmapSizes) {
    for (const char* name : {"low", "Medium", "HIGH", "best"}) {
        player->setQuality(name);
        // An unknown name leaves the quality as it was; known ones count in any case of letters.
        player->setQuality("nonsense");
        EXPECT_STRCASEEQ(player->qualityName(), name);
    }
    player->setQuality("autohigh");
    EXPECT_TRUE(player->rendering.automaticQuality && !player->rendering.bestQuality);

    // Before version 10 a side may have 2880 pixels. From 10 on it may have 8191, and the area is
    // limited too: 8191 x 2048 is 16,775,168 and passes, one more row makes 16,783,359 and does
    // not. The last case has a product beyond 32 bits, which must not wrap round to a small area.
    struct {
        int32_t width, height, version;
        bool allowed;
    } cases[] = {{2880, 2880, 9, true},  {2881, 1, 9, false},
                 {8191, 2048, 10, true}, {8191, 2049, 10, false},
                 {8192, 1, 10, false},   {-1, 5, 10, false},
                 {0, 0, 8, true},        {INT32_MAX, INT32_MAX, 10, false}};
    for (const auto& c : cases) {
        EXPECT_EQ(player->isBitmapSizeAllowed(c.width, c.height, c.version), c.allowed) << c.width;
    }
}

}  // namespace
