/*
 * Runs callbacks off a multimap sorted by due time: a timer enters itself through setDue, and each
 * call of fireNextDue takes the earliest one if its time has come.
 */
#include "peer/base/timers.h"

#include <algorithm>

namespace peer {

PeerTimerList::~PeerTimerList() {
    for (const auto& entry : entries_) entry.second->running_ = false;
}

Milliseconds PeerTimerList::timeUntilNext(Milliseconds cap) const {
    if (entries_.empty()) return cap;
    const Milliseconds now = clock_.now();
    // An overdue timer counts as due now, so the unsigned difference does not wrap.
    return std::clamp(entries_.begin()->first, now, now + cap) - now;
}

bool PeerTimerList::fireNextDue() {
    if (timeUntilNext(1) > 0) return false;
    const auto [due, timer] = *entries_.begin();
    const Milliseconds now = clock_.now(), period = timer->period_;
    if (period) {
        // Stays on the original beat: due 100, period 30 and now 170 give 190, with 130 and 160
        // skipped.
        timer->setDue(now + period - (now - due) % period);
    } else {
        timer->cancel();
    }
    // A copy, because the action may destroy the timer that holds it.
    const std::function<void()> action = timer->action_;
    action();
    return true;
}

void PeerTimer::schedule(Milliseconds delay, Milliseconds period) {
    period_ = period;
    setDue(list_.clock_.now() + delay);
}

void PeerTimer::setDue(Milliseconds time) {
    cancel();
    entry_ = list_.entries_.emplace(time, this);
    running_ = true;
}

void PeerTimer::cancel() {
    if (running_) list_.entries_.erase(entry_);
    running_ = false;
}

}  // namespace peer
