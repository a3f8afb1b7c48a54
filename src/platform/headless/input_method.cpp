/*
 * Plays an input method with two flags: it counts as used while it is both there and wanted, and
 * `setInputMethod` makes it wanted again.
 */
#include "platform/host/input_method.h"

#include "platform/headless/headless.h"

namespace host {

static bool isThere = false, isWanted = true;

void setInputMethod(bool there) {
    isThere = there;
    isWanted = true;
}

bool hasInputMethod() {
    return isThere;
}

void useInputMethod(bool on) {
    isWanted = on;
}

bool usesInputMethod() {
    return isThere && isWanted;
}

}  // namespace host
