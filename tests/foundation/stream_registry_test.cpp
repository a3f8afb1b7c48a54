/*
 * Tests how StreamRegistry finds, visits, closes and frees streams, alone and with a second
 * thread. Streams are made with new and register through their base class; the registry deletes
 * them once they are both closed and done. Each one writes to a shared trace, a letter when
 * abandoned, "!" and the letter at shutdown, "~" and the letter when destroyed, so the string
 * shows the calls and the moment of freeing.
 */
#include "foundation/stream_registry.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <thread>

#include "foundation/clock.h"

namespace {

// Only the addresses are used, as identities; there are no players or movies behind them.
char places[4];
Player* const playerA = reinterpret_cast<Player*>(&places[0]);
Player* const playerB = reinterpret_cast<Player*>(&places[1]);
Movie* const movie = reinterpret_cast<Movie*>(&places[2]);

struct Stream : RegisteredStream {
    std::string& trace;
    char letter;
    bool isUrl;
    std::function<void()> onAbandon;

    Stream(StreamRegistry& registry, Player* owner, std::string& t, char c, bool url = true)
        : RegisteredStream(registry, owner), trace(t), letter(c), isUrl(url) {}
    ~Stream() override { trace += std::string("~") + letter; }
    // The result serves as a mark that is null or not; no UrlLoad exists at this address.
    UrlLoad* asUrlLoad() override { return isUrl ? reinterpret_cast<UrlLoad*>(this) : nullptr; }
    void shutdown() override { trace += std::string("!") + letter; }
    void abandon() override {
        trace += letter;
        if (onAbandon) {
            onAbandon();
        }
    }
};

TEST(StreamRegistry, FindsAndPurges) {
    StreamRegistry registry;
    std::string trace;
    auto* a = new Stream(registry, playerA, trace, 'a');
    auto* b = new Stream(registry, playerB, trace, 'b');
    auto* c = new Stream(registry, nullptr, trace, 'c');
    int32_t id = a->id;
    EXPECT_EQ(registry.find(id), a);
    registry.purgeFinished(playerA);
    EXPECT_EQ(trace, "");

    a->closed = b->closed = c->closed = true;
    EXPECT_EQ(registry.find(id), nullptr);
    a->done = false;
    registry.purgeFinished(playerA);
    // Purging for playerA also frees c, which has no owner, but leaves b to its own player, and a
    // because it is not done.
    EXPECT_EQ(trace, "~c");
    a->done = true;
    registry.purgeFinished(playerA);
    EXPECT_EQ(trace, "~c~a");
    // Frees b while trace still exists: trace was declared after the registry, so it is destroyed
    // first.
    registry.purgeFinished(playerB);
}

TEST(StreamRegistry, CallbacksMayAddFinishAndPurge) {
    StreamRegistry registry;
    std::string trace;
    auto* a = new Stream(registry, playerA, trace, 'a');
    auto* socket = new Stream(registry, playerA, trace, 's', false);
    auto* b = new Stream(registry, playerA, trace, 'b');
    new Stream(registry, playerB, trace, 'x');
    a->onAbandon = [&] {
        a->closed = b->closed = true;
        registry.purgeFinished(playerA);  // b is still to be visited, and a runs this
        new Stream(registry, playerA, trace, 'n');
    };
    registry.notifyMatching(playerA);
    // The socket is passed over as it is no URL load, and n because it was added during the visit.
    // b is still called although it is closed.
    EXPECT_EQ(trace, "ab");
    registry.purgeFinished(playerA);
    EXPECT_EQ(trace, "ab~a~b");

    trace.clear();
    socket->setMovie(movie);
    EXPECT_EQ(socket->movie(), movie);
    registry.notifyMatching(movie);
    EXPECT_EQ(trace, "s");
    registry.notifyMatching(movie);  // nobody names a movie that has gone
    EXPECT_EQ(trace, "s");

    trace.clear();
    registry.closeOwned(playerA);
    EXPECT_EQ(trace, "n~s~n");
    registry.closeOwned(playerB);
}

TEST(StreamRegistry, ClosingAPlayerWaitsForOtherThreads) {
    StreamRegistry registry;
    std::string trace;
    auto* slow = new Stream(registry, playerA, trace, 'a');
    auto* stuck = new Stream(registry, playerB, trace, 'b', false);
    slow->done = stuck->done = false;
    std::thread worker([=] {
        sleepMilliseconds(50);
        // The worker's last use of slow, because closeOwned() may free it right after.
        slow->done = true;
    });
    registry.closeOwned(playerA);
    EXPECT_EQ(trace, "a~a");
    worker.join();

    trace.clear();
    registry.closeOwned(playerB);  // gives up after 2 seconds
    EXPECT_EQ(trace, "!b");
    EXPECT_EQ(stuck->owner, nullptr);
    stuck->done = true;
    // A stream given up by its player has no owner, so a purge for another player frees it.
    registry.purgeFinished(playerA);
    EXPECT_EQ(trace, "!b~b");
}

// Platform callbacks look items up and finish them while the script thread adds, visits and purges.
TEST(StreamRegistry, ThreadsMeet) {
    StreamRegistry registry;
    std::string trace;
    std::atomic<int32_t> newest = 0;
    std::atomic<bool> stop = false;
    std::atomic<int> finished = 0;
    std::thread platform([&] {
        int32_t next = 1;
        // Goes on after the stop until the last published id has been looked up, or some streams
        // would never finish.
        while (!stop || next <= newest) {
            if (next > newest) {
                std::this_thread::yield();
                continue;
            }
            RegisteredStream* stream = registry.find(next++);
            if (stream) {
                finished++;
                stream->closed = true;
                // Has to come last: with both flags set, the script thread may delete the stream.
                stream->done = true;
            }
        }
    });
    constexpr int count = 2000;
    for (int i = 0; i < count; i++) {
        auto* stream = new Stream(registry, playerA, trace, 'a');
        // Cleared before the id is published; the other way round it could undo the platform
        // thread's true, and the stream would never be freed.
        stream->done = false;
        newest = stream->id;
        registry.forEach([](RegisteredStream& item) { (void)item.isFinished(); });
        registry.purgeFinished(playerA);
    }
    stop = true;
    platform.join();
    registry.purgeFinished(playerA);
    EXPECT_EQ(finished, count);
    // Two characters, "~a", for each stream show that every one was destroyed once.
    EXPECT_EQ(trace.size(), count * 2u);
}

}  // namespace
