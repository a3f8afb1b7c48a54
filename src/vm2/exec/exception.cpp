#include "vm2/exec/exception.h"

#include <cassert>

#include "memory/script_thread.h"
#include "vm2/classes/errors/error.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

Exception* Exception::make(OrkCore& core, Atom thrown) {
    assert(script_thread::isCurrent());
    auto* exception = gcNew<Exception>(core.gc, 0);
    exception->atom = thrown;
    exception->stackTrace = core.istype(thrown, core.traits.error)
                                ? static_cast<ErrorObject*>(thrown.object())->stackTrace.get()
                                : StackTrace::capture(core);
    return exception;
}

Exception* ExceptionFrame::beginCatch() {
    core->exceptionFrame = prevFrame;
    core->callStack = savedCallStack;
    for (CallObserver* observer = core->hooks; observer; observer = observer->next) {
        observer->caught(savedCallStack);
    }
    return std::exchange(core->thrownException, nullptr);
}

void ExceptionFrame::jumpTo(Exception* exception) {
    core->thrownException = exception;
    UnwindScope::undoTo(savedScopes);
    _longjmp(jump, 1);
}

}  // namespace ork2
