#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

class GC;

// What the movie of one collector holds of plain memory: pixels, files, samples, decoders, drawings, texts.
// The collector paces itself by it, and ends a movie that goes beyond its budget.
//
// Nobody reports anything. Each block of `operator new` and plain_blocks.h belongs to the account that
// its thread was in when it was taken, and goes back there whoever frees it. So two things are left to do:
//
//     const PlainAccount::Scope work(gc);           // where a player's work begins: a timer, an event
//     std::thread(PlainAccount::sharing([] {...}))  // a thread that works for the movie of its maker
//
// Outside of these, memory is the program's own.
class PlainAccount {
  public:
    class Scope {
      public:
        explicit Scope(const GC* gc) : Scope(&of(gc)) {}
        explicit Scope(PlainAccount* account) : before_(enter(account)) {}
        ~Scope() { enter(before_); }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

      private:
        PlainAccount* const before_;
    };

    template <class Work>
    static auto sharing(Work work) {
        return [account = current(), work = std::move(work)]() mutable {
            const Scope scope(account);
            work();
        };
    }

    // Beside memory that the system has given directly: keeps it counted.
    class Share {
      public:
        Share() : account_(current()) {}
        ~Share() { resize(0); }
        Share(const Share&) = delete;
        Share& operator=(const Share&) = delete;

        int64_t bytes() const { return bytes_; }
        void resize(int64_t bytes) { count(account_, bytes - std::exchange(bytes_, bytes)); }

      private:
        PlainAccount* const account_;
        int64_t bytes_ = 0;
    };

    static PlainAccount& of(const GC* gc);
    int64_t bytes() const { return bytes_.load(std::memory_order_relaxed); }  // nearly

    // What one movie may hold: half of the machine's memory. Together they may hold half as much again.
    static int64_t budget;

    // --- For the script thread. What can be had again goes first.

    // Whether the current movie may take so much at once, and still has some left for all that is small.
    static bool makeRoomFor(int64_t bytes);
    // For any thread that the system has refused memory. True: there may be some now.
    static bool makeRoom();
    // Frees a piece of plain memory that can be had again, of that collector's movie or of any. False: there
    // is none.
    static inline bool (*dropSpare)(const GC*) = nullptr;

  private:
    friend class GC;
    friend struct PlainBlock;

    static constexpr int64_t kStep = 64 << 10;  // a thread may owe so much

    // Accounts outlive their collectors, because blocks do.
    static void open(GC* gc);
    void close() {
        swept();
        gc_ = nullptr;
    }

    static PlainAccount* current() { return here_.account; }
    static PlainAccount* enter(PlainAccount* account);  // answers the one before

    [[gnu::always_inline]] static void count(PlainAccount* account, int64_t bytes) {
        if (!account) return;
        if (account != here_.account) return account->add(bytes);
        here_.unsettled += bytes;
        if (here_.unsettled > kStep || here_.unsettled < -kStep) [[unlikely]]
            settle();
    }
    static void settle();
    void add(int64_t bytes);

    // --- The collector's side, on the script thread

    // May be taken beyond what the last sweep has left, before the next collection begins.
    int64_t allowance() const;
    bool isCollectionDue() const { return bytes() > afterSweep_ + allowance(); }
    int64_t takeGrowth();  // since the last call
    void swept();
    int64_t unreturned() const { return most_ - bytes(); }  // free, and perhaps still the program's
    // Whose movie has to end: the largest, when it is beyond its budget or there is no room for all. Or null.
    static GC* beyondBudget();

    struct Use {
        PlainAccount* largest = nullptr;
        int64_t together = 0;
    };
    static Use use();

    // Of each thread. Most blocks come and go in one account, which then costs no more than an addition.
    struct Here {
        PlainAccount* account;
        int64_t unsettled;
    };
    static inline constinit thread_local Here here_ = {};

    std::atomic<int64_t> bytes_ = 0;
    GC* gc_ = nullptr;  // null: free for the next collector
    int64_t afterSweep_ = 0;
    int64_t seen_ = 0;  // by the last takeGrowth
    int64_t most_ = 0;  // since free memory last went back to the system
    PlainAccount* next_ = nullptr;
    static inline PlainAccount* all_ = nullptr;
};
