/*
 * Puts calls off while the debugger keeps a script waiting, and makes them later. deferCall()
 * moves the arguments from the operand stack into a QueuedCall and leaves undefined as the result.
 * runQueuedCalls() takes over the whole queue and runs the jobs in the order in which they came.
 */
#include <vector>

#include "player/calls/debug.h"
#include "player/core/debugging.h"
#include "player/core/deferred_job.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/ork1_machine.h"

namespace {

// Objects that go away meanwhile take the call with them.
class QueuedCall final : public GCRootRegion, public DeferredJob {
  public:
    QueuedCall(Ork1Machine& machine, const Ork1Machine::Call& call, uint32_t argumentCount)
        : GCRootRegion(machine.player.gc),
          call_(call),
          this_(handleOf(call.thisObject)),
          clip_(handleOf(call.clip ? call.clip->scriptObject.get() : nullptr)),
          function_(handleOf(call.function)) {
        // These raw pointers could be stale by the time of run(), which sets them anew from the
        // weak handles.
        call_.thisObject = call_.function = nullptr;
        call_.clip = nullptr;
        call_.argumentCount = argumentCount;
        arguments_ =
            static_cast<Ork1Atom*>(machine.player.gc->calloc(argumentCount, sizeof *arguments_, GC::kRecord));
        // The top of the stack goes into arguments_[0]. The values are popped even if there was no
        // memory for them, so that the stack stays balanced.
        for (uint32_t i = 0; i < argumentCount; ++i) {
            const Ork1Atom value = machine.operandStack.pop();
            if (arguments_) storeAtom(&arguments_[i], value);
        }
    }

    void run(Player& player) override {
        call_.thisObject = this_ ? this_->resolve() : nullptr;
        call_.function = function_ ? function_->resolve() : nullptr;
        Ork1Object* clip = clip_ ? clip_->resolve() : nullptr;
        call_.clip = clip ? clip->getDisplayObject() : nullptr;
        // A handle that was null from the start is no obstacle, but one that no longer resolves
        // is, and so are arguments that found no memory.
        const bool complete = (!this_ || call_.thisObject) && (!function_ || call_.function) &&
                              (!clip_ || call_.clip) && (arguments_ || !call_.argumentCount);
        if (!complete) return;
        Ork1Machine& machine = *player.ork1;
        // Pushed in reverse, for three arguments as 2, 1, 0, so that arguments_[0] is on top
        // again.
        for (uint32_t i = call_.argumentCount; i > 0; --i) machine.operandStack.push(arguments_[i - 1]);
        machine.callFunctionAndRun(call_);
        // Nobody waits for this result, since deferCall() has long answered undefined.
        machine.operandStack.pop();
    }

  private:
    static ClipHandle* handleOf(Ork1Object* object) { return object ? object->weakClipHandle() : nullptr; }

    Ork1Machine::Call call_;
    ClipHandle *this_, *clip_, *function_;
    Ork1Atom* arguments_;  // collected
};

}  // namespace

// A script waits for the debugger: what comes in from outside must not run in the middle of it.
bool Ork1Machine::defersCalls() const {
    // Calls on the worker's own thread and those during an evaluation are not put off.
    return player.debugging.workerBusy && !player.worker.isCurrentThread() &&
           !debug_calls::isEvaluating(player);
}

// For the caller this looks like a finished call: the arguments are gone and one result is on the
// stack, even if 2048 jobs are waiting already and the call is dropped.
void Ork1Machine::deferCall(const Call& call, uint32_t argumentCount) {
    constexpr size_t kMostJobs = 2048;
    if (player.debugging.deferredJobs.size() < kMostJobs) {
        player.debugging.deferredJobs.push_back(std::make_unique<QueuedCall>(*this, call, argumentCount));
    } else {
        operandStack.drop(argumentCount);
    }
    operandStack.push(Ork1Atom::undefined());
}

void Ork1Machine::runQueuedCalls() {
    // What is put off meanwhile waits for the next time.
    std::vector<std::unique_ptr<DeferredJob>> jobs;
    jobs.swap(player.debugging.deferredJobs);
    // The jobs have left the queue by now, so without a running worker they are discarded.
    if (!player.worker.isRunning()) return;
    for (const std::unique_ptr<DeferredJob>& job : jobs) job->run(player);
}
