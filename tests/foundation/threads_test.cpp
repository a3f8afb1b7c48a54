/*
 * Checks the thread primitives and the worker pool built for sharing work. Events and flags force
 * the order of steps where a test depends on it. Pool workers are claimed by dispatch, given a job
 * by post and set free by waitDone, and share wraps this into one call. Objects used by a thread
 * live on the test's stack, so the thread must have ended or finished with them before the test
 * returns.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <numeric>
#include <thread>

#include "foundation/platform_thread.h"
#include "foundation/worker_pool.h"
#include "tests/support/waiting.h"

namespace {

TEST(PlatformEvent, KeepsOneSignalAndClearsIt) {
    PlatformEvent event;
    EXPECT_FALSE(event.wait(0));
    event.signal();
    // Signals do not add up: the second finds the event already set, and one successful wait
    // clears it.
    event.signal();
    EXPECT_TRUE(event.wait(0));
    EXPECT_FALSE(event.wait(5));
    std::thread other([&] { event.signal(); });
    // -1 waits without a time limit. It makes no difference whether the signal comes before or
    // after this call.
    EXPECT_TRUE(event.wait(-1));
    other.join();
}

TEST(RecursiveMutex, RetiresOnlyWhenFree) {
    RecursiveMutex mutex;
    PlatformEvent held, leave;
    std::thread other([&] {
        mutex.lock();
        // Locked twice by the same thread, so it takes both unlocks below to free it.
        mutex.lock();
        held.signal();
        leave.wait(-1);
        mutex.unlock();
        mutex.unlock();
    });
    // Makes sure that destroy() meets a mutex that is held.
    held.wait(-1);
    mutex.destroy();  // does nothing yet
    bool entered = false;
    std::thread third([&] {
        std::lock_guard guard(mutex);
        entered = true;
    });
    // Gives the third thread time to reach the lock while it is still held, so that it wakes from
    // a real wait.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    leave.signal();
    other.join();
    third.join();
    EXPECT_TRUE(entered);

    mutex.destroy();
    // After a successful destroy() this lock takes no hold, so it needs no unlock and the new
    // thread can pass.
    mutex.lock();
    std::thread([&] { std::lock_guard guard(mutex); }).join();  // would hang on a live lock
}

struct Worker {
    std::atomic<bool> leave = false, ended = false;
    bool obedient = true;

    static void run(void* argument) {
        auto* self = static_cast<Worker*>(argument);
        // An obedient worker leaves on a stop request; the other kind ignores it and waits for the
        // leave flag.
        while (self->obedient ? !PlatformThread::stopRequested() : !self->leave) {
            std::this_thread::yield();
        }
        self->ended = true;
    }
};

TEST(PlatformThread, StopsWhenAsked) {
    Worker worker;
    PlatformThread thread;
    // A thread that was not started counts as stopped.
    EXPECT_TRUE(thread.stop(0));
    for (int round = 0; round < 3; round++) {  // may be started again
        worker.ended = false;
        ASSERT_TRUE(thread.start(Worker::run, &worker));
        EXPECT_FALSE(thread.start(Worker::run, &worker));
        EXPECT_TRUE(thread.isRunning());
        EXPECT_TRUE(thread.stop(10000));
        EXPECT_FALSE(thread.isRunning());
        EXPECT_TRUE(worker.ended);
    }
    // The request belongs to the stopped thread; the calling thread must not see it.
    EXPECT_FALSE(PlatformThread::stopRequested());
}

TEST(PlatformThread, MayOutliveItsOwner) {
    Worker worker;
    worker.obedient = false;
    {
        PlatformThread thread;
        thread.start(Worker::run, &worker);
        // The worker ignores the request, so the wait of one millisecond runs out.
        EXPECT_FALSE(thread.stop(1));
    }
    // The PlatformThread is gone by now, and its destructor neither waited for the worker nor
    // ended it.
    EXPECT_FALSE(worker.ended);
    worker.leave = true;
    // The worker still uses an object on this stack, so the test may not return before it has
    // ended.
    EXPECT_TRUE(waitUntil([&] { return worker.ended.load(); }));
}

TEST(WorkerPool, ClaimsIdleWorkers) {
    struct Case {
        int processors;
        bool disabled;
        int all, besidesCaller;
    };
    // The caller counts as one of the threads: 4 processors give 4 with it and 3 without. The
    // total stops at 15, zero processors count as one, and a disabled pool gives 0.
    const Case cases[] = {
        {4, false, 4, 3}, {1, false, 1, 0}, {0, false, 1, 0}, {64, false, 15, 14}, {8, true, 0, 0}};
    for (const Case& c : cases) {
        WorkerPool pool(c.processors, c.disabled);
        // With a null array workers are counted but not claimed, so the next line still finds them
        // idle.
        EXPECT_EQ(pool.dispatch(100, nullptr, true), c.all);
        EXPECT_EQ(pool.dispatch(100, nullptr, false), c.besidesCaller);
    }
    WorkerPool pool(4, false);
    WorkerThread* claimed[4];
    EXPECT_EQ(pool.dispatch(2, claimed, false), 2);
    // Two of the three workers are taken, so a request for nine gets the one that is left.
    EXPECT_EQ(pool.dispatch(9, claimed + 2, false), 1);
    EXPECT_EQ(pool.dispatch(9, nullptr, false), 0);
    claimed[1]->waitDone();  // without a job: only set free
    EXPECT_EQ(pool.dispatch(9, nullptr, false), 1);
}

TEST(WorkerPool, RunsShares) {
    WorkerPool pool(4, false);
    struct Share {
        int from, to;
        long sum;
    };
    for (int round = 0; round < 500; round++) {
        WorkerThread* claimed[3];
        int count = pool.dispatch(3, claimed, false);
        ASSERT_EQ(count, 3);
        Share shares[4];
        auto add = [](void* argument) {
            auto* share = static_cast<Share*>(argument);
            share->sum = 0;
            for (int i = share->from; i < share->to; i++) {
                share->sum += i;
            }
        };
        for (int i = 0; i < 4; i++) {
            // The shares cover 0 to 399 in hundreds. The -1 would spoil the total if a share were
            // not run.
            shares[i] = {i * 100, i * 100 + 100, -1};
            if (i < count) {
                claimed[i]->post(add, &shares[i]);
            } else {
                add(&shares[i]);
            }
        }
        long sum = 0;
        for (int i = 0; i < 4; i++) {
            if (i < count) {
                // The sum may be read only after this wait, which also frees the worker for the
                // next round.
                claimed[i]->waitDone();
            }
            sum += shares[i].sum;
        }
        ASSERT_EQ(sum, 399 * 400 / 2);
    }
}

// Parts so short that workers are often called back before they wake.
TEST(WorkerPool, SharesEachPartOnce) {
    WorkerPool pool(4, false);
    // Zero parts and four helpers, one more than the pool has workers, are among the combinations.
    for (int round = 0; round < 3000; round++) {
        const int parts = round % 50, helpers = round % 5;
        // The caller works too, so thread numbers run from 0 to helpers; at() throws on a number
        // beyond that.
        std::vector<int> done(parts), byThread(helpers + 1);
        pool.share(parts, helpers, [&](int part, int thread) {
            // Needs no lock as long as a part goes to one thread and no two threads share a
            // number.
            ++done[part];
            ++byThread.at(thread);
        });
        ASSERT_EQ(done, std::vector<int>(parts, 1));
        ASSERT_EQ(std::accumulate(byThread.begin(), byThread.end(), 0), parts);
        // All three workers must be idle again once share() has returned; the caller makes four.
        ASSERT_EQ(pool.dispatch(9, nullptr, true), 4);
    }
}

}  // namespace
