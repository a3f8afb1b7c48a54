#pragma once

#include "api/integration/toplevel.h"
#include "vm2/exec/exception.h"

namespace ork2 {

inline void tellError(OrkCore& core, const Exception& error) {
    tryScript(core, Catch::kSwallow,
              [&] { core.console.writeString(core.string(error.atom)).writeChar('\n'); });
}

// An error of the body is told to the author, and the work around it goes on. False: there was one.
template <class Body>
bool attempt(OrkCore& core, Body body) {
    Exception* const error = tryScript(core, Catch::kSwallow, body);
    if (!error) return true;
    if (error->uncatchable) core.throwException(error);
    tellError(core, *error);
    return false;
}

}  // namespace ork2
