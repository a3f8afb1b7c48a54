#pragma once

#include "api/integration/enter.h"
#include "debug/vm2/members.h"

namespace ork2 {

// Runs code for the debugger: nothing stops it but its time limit, and no error leaves it. The body must own
// nothing that a destructor has to free.
template <class Body>
PlayerDebugger::Result PlayerDebugger::evaluate(int32_t limitMs, Body body) {
    Result result{Atom::undefined(), 0};
    ++evaluating_;
    core_.watchdog.start(limitMs);
    Exception* error = tryScript(core_, Catch::kSwallow, [&] { result.value = body(); });
    if (error) {
        result = {core_.names.empty->atom(), MemberVisitor::kThrown};
        core_.watchdog.start(limitMs);
        tryScript(core_, Catch::kSwallow, [&] { result.value = core_.string(error->atom)->atom(); });
    }
    startScriptTimer(core_);
    --evaluating_;
    return result;
}

}  // namespace ork2
