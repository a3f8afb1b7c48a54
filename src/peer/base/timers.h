#pragma once

#include <cstdint>
#include <functional>
#include <map>

// A timer is a member of what it works for, and stops when that goes. Times have 64 bits and do not wrap.
namespace peer {

using Milliseconds = uint64_t;

class PeerClock {
  public:
    virtual ~PeerClock() = default;
    virtual Milliseconds now() const = 0;
};

class PeerTimer;

// Timers that are due at the same time fire in the order in which they were set.
class PeerTimerList {
  public:
    explicit PeerTimerList(const PeerClock& clock) : clock_(clock) {}
    ~PeerTimerList();  // timers may outlive it, stopped

    Milliseconds timeUntilNext(Milliseconds cap) const;
    bool fireNextDue();  // false when none is

  private:
    friend class PeerTimer;
    using Entries = std::multimap<Milliseconds, PeerTimer*>;

    const PeerClock& clock_;
    Entries entries_;
};

class PeerTimer {
  public:
    // The action may move, stop or destroy its timer.
    PeerTimer(PeerTimerList& list, std::function<void()> action) : list_(list), action_(std::move(action)) {}
    PeerTimer(const PeerTimer&) = delete;
    ~PeerTimer() { cancel(); }

    // Without a period it fires once. Periods that were missed are skipped.
    void schedule(Milliseconds delay, Milliseconds period = 0);
    void setDue(Milliseconds time);  // keeps the period
    void cancel();

    bool isRunning() const { return running_; }
    Milliseconds due() const { return entry_->first; }  // while it runs

  private:
    friend class PeerTimerList;

    PeerTimerList& list_;
    std::function<void()> action_;
    Milliseconds period_ = 0;
    bool running_ = false;
    PeerTimerList::Entries::iterator entry_;
};

}  // namespace peer
