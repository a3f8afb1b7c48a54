// Timer, setInterval and setTimeout, over the timers that the player keeps for both machines.
#include "api/utils/timer.h"

#include <cmath>

#include "api/events/raise.h"
#include "api/utils/intervals.natives.h"
#include "api/utils/timer.natives.h"
#include "foundation/interval_timers.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

// Runs for the movie whose code has made it.
class ScriptCallback : public GCRootRegion, public TimerCallback {
  public:
    // The context is taken now, while the movie's code is running, because call comes later from
    // the player's timers. As a root region the object keeps alive what its plain pointers refer
    // to, such as the function and arguments of a FunctionCallback.
    explicit ScriptCallback(PlayerToplevel& top)
        : GCRootRegion(top.gc()), context_(&top.contextForLater()), core_(top.vm()) {}

    Result call(int32_t) final {
        enterScripts(core_, nullptr, context_, [&] { run(); });
        return Result::kDone;
    }
    bool finish() final { return !core_.player.lifetime.closing; }
    // A null caller is the player's side, as in TimerObject::stop. Otherwise the caller must have
    // the same context, or the owner's context must accept its domain.
    bool mayCancel(const SecurityContext* caller) const final {
        const SecurityContext* const own = context_->securityContext;
        return !caller || caller == own || own->asks(*caller->domainRecord());
    }
    const SecurityContext* owner() const final { return context_->securityContext; }

  private:
    virtual void run() = 0;

    PlayerCodeContext* const context_;
    PlayerVmCore& core_;
};

class FunctionCallback final : public ScriptCallback {
  public:
    FunctionCallback(PlayerToplevel& top, ScriptObject* function, AtomField* argv, int32_t argc)
        : ScriptCallback(top), function_(function), argv_(argv), argc_(argc) {}

  private:
    void run() override {
        // A callee may overwrite its arguments.
        auto* argv = static_cast<Atom*>(function_->core().allocRecord((argc_ + size_t{1}) * sizeof(Atom)));
        // Copied anew for each run, so a repeating interval passes its original arguments every
        // time. With two arguments three atoms are copied, the receiver included.
        std::copy_n(argv_, argc_ + 1, argv);
        function_->call(argc_, argv);
    }

    ScriptObject* const function_;
    const AtomField* const argv_;  // collected; the receiver comes first
    const int32_t argc_;
};

// Makes sure that nothing can fail any more between making a callback and handing it over.
void requireRoomForTimer(PlayerToplevel& top) {
    // The result is dropped; the call is made for what it may throw, which has to happen before a
    // callback exists.
    top.codeContext();
    if (top.player().timers.isFull()) top.throwMemoryError();
}

// NaN is not below 0, so it is caught by the second test, like the infinities. A delay of 0
// passes.
void checkDelay(Toplevel& toplevel, double delay) {
    if (delay < 0 || !std::isfinite(delay)) toplevel.throwRangeError(ErrorId::kTimerDelayRange);
}

// All checks come before the allocation and the callback, so a refused call leaves no timer
// behind. The receiver in argv[0] is null, and the arguments follow from index 1.
uint32_t addInterval(NativeCall& call, ScriptObject* function, double delay, Rest arguments, bool repeats) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(function, "callback");
    checkDelay(top, delay);
    requireRoomForTimer(top);
    auto* argv = static_cast<AtomField*>(call.core.allocRecord((arguments.size() + 1) * sizeof(AtomField)));
    argv[0] = Atom::null();
    std::ranges::copy(arguments, argv + 1);
    return uint32_t(top.player().timers.add(
        std::make_unique<FunctionCallback>(top, function, argv, int32_t(arguments.size())), delay, repeats,
        &top.currentMovie()));
}

}  // namespace

// Timer and ticker point at each other: the constructor enters itself in ticker_, and the
// destructor takes itself out when the player drops the callback.
class TimerObject::Ticker final : public ScriptCallback {
  public:
    explicit Ticker(TimerObject& timer) : ScriptCallback(PlayerToplevel::of(&timer)), timer_(timer) {
        timer.ticker_ = this;
    }
    ~Ticker() override {
        // stop may have cleared the field already, or schedule may have put a newer ticker there,
        // and that one must stay.
        if (timer_.ticker_ == this) timer_.ticker_ = nullptr;
    }

  private:
    void run() override { timer_.tick(); }

    TimerObject& timer_;
};

// The old ticker is stopped first, so a timer has at most one. If there is no room for the new
// one, the error leaves the timer stopped.
void TimerObject::schedule() {
    PlayerToplevel& top = PlayerToplevel::of(this);
    stop();
    requireRoomForTimer(top);
    // Added as repeating in every case; tick counts and ends it.
    timerId_ = top.player().timers.add(std::make_unique<Ticker>(*this), delay, true, &top.currentMovie());
}

void TimerObject::stop() {
    // The field is cleared before the cancel, so a second stop does nothing and the ticker's
    // destructor no longer finds itself there.
    if (std::exchange(ticker_, nullptr)) PlayerToplevel::of(this).player().timers.cancel(timerId_, nullptr);
}

// The count goes up before the event, so handlers see the new value. With repeats at 3, the third
// tick stops the timer and sends timerComplete; 0 or less runs without end. repeats is read after
// the handlers, which may have changed it. stop comes before timerComplete, so that a handler of
// it can start the timer again.
void TimerObject::tick() {
    PlayerVmCore& vm = PlayerVmCore::of(core());
    ++count;
    dispatchTimerEvent(*this, vm.name<"timer">());
    if (repeats <= 0 || count < repeats) return;
    stop();
    dispatchTimerEvent(*this, vm.name<"timerComplete">());
}

double TimerNatives::get_delay(NativeCall&, TimerObject* self) {
    return self->delay;
}

void TimerNatives::set_delay(NativeCall& call, TimerObject* self, double value) {
    checkDelay(call.toplevel(), value);
    self->delay = value;
    // A running timer begins a whole new delay, while its count stays.
    if (self->isRunning()) self->schedule();
}

int32_t TimerNatives::get_repeats(NativeCall&, TimerObject* self) {
    return self->repeats;
}

void TimerNatives::set_repeats(NativeCall&, TimerObject* self, int32_t value) {
    // Takes effect at the next tick: with a count of 5 and repeats set to 3, that tick is the
    // last.
    self->repeats = value;
}

int32_t TimerNatives::get_count(NativeCall&, TimerObject* self) {
    return self->count;
}

bool TimerNatives::get_running(NativeCall&, TimerObject* self) {
    return self->isRunning();
}

void TimerNatives::start(NativeCall&, TimerObject* self) {
    // Starting a running timer changes nothing, not even the count.
    if (self->isRunning()) return;
    self->count = 0;
    self->schedule();
}

void TimerNatives::stop(NativeCall&, TimerObject* self) {
    self->stop();
}

uint32_t IntervalsNatives::setInterval(NativeCall& call, ScriptObject*, ClassClosure* callback, double delay,
                                       Rest args) {
    return addInterval(call, callback, delay, args, true);
}

uint32_t IntervalsNatives::setTimeout(NativeCall& call, ScriptObject*, ClassClosure* callback, double delay,
                                      Rest args) {
    return addInterval(call, callback, delay, args, false);
}

void IntervalsNatives::clearInterval(NativeCall& call, ScriptObject*, uint32_t id) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    IntervalTimerManager& timers = top.player().timers;
    SecurityContext& caller = top.currentSecurityContext();
    // Only a refusal is reported; any other outcome, such as an id without a timer, passes in
    // silence. After a refusal the timer still exists, so its owner can be named in the error.
    if (timers.cancel(int32_t(id), &caller) != IntervalTimerManager::Cancelled::kRefused) return;
    top.throwSecurityError(ErrorId::kSandboxClearInterval, urlOf(caller),
                           urlOf(*timers.ownerOf(int32_t(id))));
}

void IntervalsNatives::clearTimeout(NativeCall& call, ScriptObject* global, uint32_t id) {
    // Intervals and timeouts share one range of ids, so either function clears both kinds.
    clearInterval(call, global, id);
}

}  // namespace ork2
