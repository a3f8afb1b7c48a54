/*
 * Runs an IntervalTimerManager on the headless host's clock and records what it calls in one
 * string. Tests add lettered callbacks through add(), move time and fire with passAfter(), and
 * compare the trace. A callback can run a body that cancels, adds or fires timers in the middle of
 * a pass, or defer its completion until the test calls finishFire().
 */
#include "foundation/interval_timers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>

#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace {

struct IntervalTimers : testing::Test {
    IntervalTimerManager timers;
    std::string trace;  // one letter for each call, "." for each completion

    struct Callback : TimerCallback {
        IntervalTimers& fixture;
        char letter;
        std::function<void(int32_t)> body;
        Result result = Result::kDone;
        // The answer of finish(). A timer whose callback answers false fires no more, even if it
        // repeats.
        bool playerOpen = true;

        Callback(IntervalTimers& f, char c) : fixture(f), letter(c) {}
        Result call(int32_t id) override {
            fixture.trace += letter;
            if (body) {
                body(id);
            }
            return result;
        }
        bool finish() override {
            fixture.trace += '.';
            return playerOpen;
        }
        // Just a null caller may cancel, so tests pass nullptr to succeed and another pointer to
        // be refused.
        bool mayCancel(const SecurityContext* caller) const override { return caller == nullptr; }
    };

    int32_t add(char letter, double ms, bool repeats = true, Callback** out = nullptr,
                const void* movie = nullptr) {
        // The manager owns the callback after the move, so *out is good only while the timer
        // exists.
        auto callback = std::make_unique<Callback>(*this, letter);
        if (out) {
            *out = callback.get();
        }
        return timers.add(std::move(callback), ms, repeats, static_cast<const Movie*>(movie));
    }

    std::string passAfter(int ms) {
        host::step(ms);
        trace.clear();
        timers.fireDue();
        return trace;
    }
};

TEST_F(IntervalTimers, FiresInOrderOfDueTimeAndNeverCatchesUp) {
    add('a', 30);
    add('b', 10);
    add('c', 20, false);
    EXPECT_EQ(passAfter(9), "");
    EXPECT_EQ(passAfter(1), "b.");
    EXPECT_EQ(passAfter(990), "b.c.a.");  // b is due since 20 ms, and so is c: the older timer first
    EXPECT_EQ(passAfter(0), "");
    // At 1000 ms b and a fired once each for all the intervals they missed, and count anew from
    // there: b is due at 1010 and a at 1030.
    EXPECT_EQ(passAfter(30), "b.a.");
}

TEST_F(IntervalTimers, OddIntervals) {
    add('a', 0);
    add('b', -5);
    add('c', NAN);
    add('d', 1e300);
    add('e', INFINITY);
    // Zero, negative and NaN intervals act like 1 ms, so nothing is due yet. The two huge ones
    // must not overflow into an early due time.
    EXPECT_EQ(passAfter(0), "");
    EXPECT_EQ(passAfter(1), "a.b.c.");
}

TEST_F(IntervalTimers, IntervalsLongerThanTheMillisecondClock) {
    add('a', 3e9);  // 35 days; the clock wraps after 25
    // Stops 1 ms short of the interval, which is above 2147483647, the most that a signed 32-bit
    // count of milliseconds holds.
    host::moveClock(uint64_t(2999999999) * 1000);
    EXPECT_EQ(passAfter(0), "");
    EXPECT_EQ(passAfter(1), "a.");
    EXPECT_EQ(passAfter(1), "");
}

TEST_F(IntervalTimers, CallbacksChangeTheTimers) {
    Callback *a, *b;
    int32_t other = 0;
    add('a', 1, true, &a);
    other = add('b', 1, true, &b);
    add('c', 1);
    a->body = [&](int32_t id) {
        EXPECT_EQ(timers.cancel(other, nullptr), IntervalTimerManager::Cancelled::kYes);
        EXPECT_EQ(timers.cancel(other, nullptr), IntervalTimerManager::Cancelled::kUnknown);
        EXPECT_EQ(timers.cancel(id, nullptr), IntervalTimerManager::Cancelled::kYes);
        for (int i = 0; i < 100; i++) {
            add('n', 1, false);
        }
        // A nested call fires nothing: had it fired c, the trace would read "ac.." and not "a.c.".
        timers.fireDue();
    };
    EXPECT_EQ(passAfter(1), "a.c.");
    std::string expected = "c.";
    for (int i = 0; i < 100; i++) {
        expected += "n.";
    }
    EXPECT_EQ(passAfter(1), expected);
    EXPECT_EQ(passAfter(1), "c.");

    Callback* d;
    add('d', 1, true, &d);
    d->body = [&](int32_t) { timers.cancelAll(); };
    // cancelAll() takes the running d too, yet its completion is still traced.
    EXPECT_EQ(passAfter(1), "c.d.");
    EXPECT_EQ(passAfter(1), "");
}

TEST_F(IntervalTimers, OnlyTheirOwnDomainAndMovieCancelThem) {
    char movies[2] = {}, context = 0;
    int32_t a = add('a', 1, true, nullptr, &movies[0]);
    add('b', 1, true, nullptr, &movies[1]);
    auto* stranger = reinterpret_cast<SecurityContext*>(&context);
    EXPECT_EQ(timers.cancel(a, stranger), IntervalTimerManager::Cancelled::kRefused);
    EXPECT_EQ(passAfter(1), "a.b.");
    timers.cancelMovie(reinterpret_cast<Movie*>(&movies[0]));
    EXPECT_EQ(passAfter(1), "b.");
}

TEST_F(IntervalTimers, DeferredCallsAndClosingPlayers) {
    Callback *a, *b, *c;
    int32_t first = add('a', 10, true, &a), second = add('b', 10, false, &b);
    add('c', 10, true, &c);
    a->result = b->result = TimerCallback::Result::kDeferred;
    c->playerOpen = false;
    EXPECT_EQ(passAfter(10), "abc.");
    EXPECT_EQ(passAfter(5), "");
    timers.finishFire(first);
    timers.finishFire(second);
    timers.finishFire(second);  // a single timer has gone by then
    timers.finishFire(12345);
    EXPECT_EQ(trace, "..");
    EXPECT_EQ(passAfter(9), "");  // the interval began again with the completion
    // Finished at 15 ms, a is due at 25. Counted from its first call it would have fired in the
    // pass at 24.
    EXPECT_EQ(passAfter(1), "a");
    timers.cancel(first, nullptr);
    // The deferred call was cancelled before it completed, so no dot follows.
    timers.finishFire(first);
    EXPECT_EQ(trace, "a");
}

}  // namespace
