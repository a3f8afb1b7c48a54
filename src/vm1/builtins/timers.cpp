/*
 * Lets scripts start repeating or single timers and end them by number. setTimer sorts out the
 * arguments, packs the target, the method name and the rest into a ScriptTimer and hands it to
 * player.timers, whose number for it is the script's result. A firing makes the call under the
 * requester recorded at the start, and finish then runs the actions left pending. If the machine
 * puts the call off, a TimerCompletion is queued behind it to report the end of the firing later.
 */
#include "foundation/interval_timers.h"

#include <memory>

#include "foundation/numbers.h"
#include "player/core/debugging.h"
#include "player/core/deferred_job.h"
#include "player/core/lifetime.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"
#include "vm1/requester.h"

// setInterval, setTimeout, and the function that ends both.
namespace {

// Waits behind the call that a timer could not make at once.
class TimerCompletion final : public DeferredJob {
  public:
    explicit TimerCompletion(int32_t timerId) : timerId_(timerId) {}
    void run(Player& player) override { player.timers.finishFire(timerId_); }

  private:
    const int32_t timerId_;
};

// Calls a function, or a method by its name, which an object may give to another function meanwhile.
class ScriptTimer final : public GCRootRegion, public TimerCallback {
  public:
    // Without a name the target is the function.
    ScriptTimer(const Ork1NativeCall& call, const Requester& requester, Ork1Atom target, Ork1Atom methodName,
                uint32_t firstArgument)
        : GCRootRegion(call.player.gc),
          player_(call.player),
          target_(target),
          methodName_(methodName),
          requester_(requester) {
        if (call.argumentCount <= firstArgument) return;
        const uint32_t count = call.argumentCount - firstArgument;
        arguments_ = static_cast<Ork1Atom*>(player_.gc->calloc(count, sizeof *arguments_, GC::kRecord));
        // The count grows with each stored atom, so it covers just what is filled, and stays 0 if
        // the allocation failed. For (f, 100, "a", "b") firstArgument is 2, count is 2, and
        // arguments 2 and 3 are kept.
        for (; arguments_ && argumentCount_ < count; ++argumentCount_) {
            storeAtom(&arguments_[argumentCount_], call.arguments[firstArgument + argumentCount_].plain());
        }
    }
    ~ScriptTimer() override { GC::free(arguments_); }

    Result call(int32_t timerId) override {
        const Requester::Scope scope(requester_);
        Ork1Machine& machine = *player_.ork1;
        const bool isDeferred = machine.defersCalls();
        const size_t jobs = player_.debugging.deferredJobs.size();
        // Cleared first, so that finish sees only what became pending from this call on.
        player_.scriptRun.actionsPending = false;
        // toObject takes the atom by address, so it gets a copy and target_ stays as given for
        // later firings.
        Ork1Atom target = target_;
        if (Ork1Object* object = machine.toObject(&target)) {
            if (methodName_.get().isUndefined()) {
                machine.callObject(object, nullptr, arguments_, argumentCount_);
            } else {
                machine.callMethod(object, methodName_, arguments_, argumentCount_);
            }
        }
        // Only a longer queue shows that the call was put off: with 3 jobs before and 4 after, the
        // completion becomes the fifth, behind the call. A target that gives no object adds no
        // job, and the firing is done at once.
        if (!isDeferred || player_.debugging.deferredJobs.size() == jobs) return Result::kDone;
        player_.debugging.deferredJobs.push_back(std::make_unique<TimerCompletion>(timerId));
        return Result::kDeferred;
    }

    bool finish() override {
        if (player_.lifetime.closing) return false;
        if (player_.scriptRun.actionsPending) player_.runActions(false);
        return true;
    }

    // A missing caller or a missing owner lets the cancelling through.
    bool mayCancel(const SecurityContext* caller) const override {
        const SecurityContext* const own = owner();
        return !caller || !own || caller->exactRecord == own->exactRecord ||
               own->asks(*caller->domainRecord());
    }
    const SecurityContext* owner() const override { return requester_.rights; }

  private:
    Player& player_;
    AtomMember1 target_, methodName_;
    const Requester requester_;
    Ork1Atom* arguments_ = nullptr;  // collected
    uint32_t argumentCount_ = 0;
};

// (function, interval, arguments...) or (object, "method", interval, arguments...)
template <bool repeats>
void setTimer(Ork1NativeCall& call) {
    Ork1Machine& machine = call.machine();
    const Ork1Atom target = call.argument(0).plain(), second = call.argument(1);
    const bool isFunction = target.isObject() && target.object()->isFunction();
    // A class is a function, and may have the method.
    const bool namesMethod = !isFunction || (second.isText() && isNaN(machine.toNumber(second)));
    const uint32_t intervalAt = namesMethod ? 2 : 1;
    if (call.argumentCount <= intervalAt || !(target.isObject() || target.isClip())) return;
    if (call.player.timers.isFull()) return;
    const double interval = machine.toNumber(call.arguments[intervalAt]);
    const Ork1Atom name = namesMethod ? machine.toName(second) : Ork1Atom::undefined();
    const Requester requester(call.player, call.clip);
    auto timer = std::make_unique<ScriptTimer>(call, requester, target, name, intervalAt + 1);
    call.result =
        machine.integer(call.player.timers.add(std::move(timer), interval, repeats, requester.movie()));
}

// A refusal is only logged: the script gets no result and no error from it.
void clearTimer(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const int32_t id = call.machine().toInt32(call.arguments[0]);
    if (call.player.timers.cancel(id, call.asker()) == IntervalTimerManager::Cancelled::kRefused) {
        call.player.logMessage(Player::kError, Message::kSandboxViolation);
    }
}

constexpr Ork1NativeMethod kMethods[] = {{0, setTimer<true>}, {1, clearTimer}, {2, setTimer<false>}};

}  // namespace

const Ork1NativeClass timerClass{250, kMethods};
