/*
 * Makes the record of a thrown value and takes control to whoever catches it. jumpTo goes to a C++
 * frame, whose beginCatch fetches the record from the core; Landing finds a compiled method's
 * handler and enters it directly. Either way the UnwindScopes are undone first, then the call
 * stack is cut back and the observers are told.
 */
#include "vm2/exec/exception.h"

#include <cassert>

#include "memory/script_thread.h"
#include "vm2/classes/errors/error.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/env.h"

namespace ork2 {

Exception* Exception::make(OrkCore& core, Atom thrown) {
    assert(script_thread::isCurrent());
    auto* exception = gcNew<Exception>(core.gc, 0);
    exception->atom = thrown;
    // An Error brings its own trace; any other value, such as a string, gets one of the calls
    // running now.
    exception->stackTrace = core.istype(thrown, core.traits.error)
                                ? static_cast<ErrorObject*>(thrown.object())->stackTrace.get()
                                : StackTrace::capture(core);
    return exception;
}

static void endCallsInside(OrkCore& core, CallStackNode* innermost) {
    core.callStack = innermost;
    for (CallObserver* observer = core.hooks; observer; observer = observer->next) {
        observer->caught(innermost);
    }
}

Exception* ExceptionFrame::beginCatch() {
    core->exceptionFrame = prevFrame;
    endCallsInside(*core, savedCallStack);
    return std::exchange(core->thrownException, nullptr);
}

void ExceptionFrame::jumpTo(Exception* exception) {
    core->thrownException = exception;
    // Has to come before the jump, which abandons the stack these scopes lie on.
    UnwindScope::undoTo(savedScopes);
    _longjmp(jump, 1);
}

Landing Landing::find(OrkCore& core, const ExceptionFrame& frame, Exception* exception) {
    // The stack grows downwards, so a node at a lower address than the frame was entered after it.
    const void* const end = &frame;
    for (CallStackNode* node = core.callStack; node && node < end; node = node->next) {
        if (!node->landing) continue;
        MethodInfo* method = node->method();
        const uint32_t position = static_cast<const CompiledFrame*>(node)->position;
        const ExceptionHandler* handler = core.findExceptionHandler(method, position, exception);
        if (handler) return {node, static_cast<uint32_t>(handler - method->exceptions->handlers().data())};
    }
    return {};
}

void Landing::enter(Exception* exception) const {
    typedef void (*Code)(CallStackNode*, uint32_t, Value) __attribute__((noreturn));
    UnwindScope::undoInside(node);
    endCallsInside(*node->env->core, node);
    reinterpret_cast<Code>(uintptr_t{node->landing})(node, handler, Value::of(exception->atom));
}

}  // namespace ork2
