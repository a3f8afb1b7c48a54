// How a method with exception handlers runs, interpreted or compiled.
#pragma once

#include "vm2/exec/env.h"
#include "vm2/exec/exception.h"

namespace ork2 {

// Calls `run` until it returns by itself. When it throws, `position()` tells the offset in the file's code at
// which it did, and `resume(index of the handler, thrown value)` makes the next `run` begin at that handler.
// What no handler takes is thrown on.
template <class Run, class Position, class Resume>
void runProtected(MethodEnv& env, Run run, Position position, Resume resume) {
    struct Handlers final : ProtectedCode {
        Handlers(MethodEnv& env, Position& position) : env(env), position(position) {}
        bool catches(Exception* exception) const override {
            return env.core->findExceptionHandler(env.method, position(), exception);
        }
        MethodEnv& env;
        Position& position;
    } handlers(env, position);

    OrkCore& core = *env.core;
    const auto attempt = [&] {
        core.exceptionFrame->protectedCode = &handlers;
        run();
    };
    while (Exception* exception = tryScript(core, Catch::kHandlers, attempt)) {
        const ExceptionHandler* handler = core.findHandlerOrRethrow(env.method, position(), exception);
        resume(static_cast<size_t>(handler - env.method->exceptions->handlers().data()),
               exception->atom.get());
    }
}

}  // namespace ork2
