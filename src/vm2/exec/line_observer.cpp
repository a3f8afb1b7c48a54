/*
 * Announces a reached line to the core's debugger first, then to line observers; walking
 * core.hooks passes over those of other cores, which share LineObserver's static list.
 */
#include "vm2/exec/line_observer.h"

#include "vm2/core/core.h"
#include "vm2/core/debugger.h"
#include "vm2/exec/env.h"

namespace ork2 {

void announceLine(CallStackNode& node) {
    OrkCore& core = *node.env->core;
    if (core.debugger) core.debugger->debugLine(node);
    if (!LineObserver::exist()) return;
    for (CallObserver* observer = core.hooks; observer; observer = observer->next) {
        if (LineObserver* const lines = LineObserver::from(observer)) lines->lineReached(node);
    }
}

}  // namespace ork2
