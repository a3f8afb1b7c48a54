/*
 * Gives library scripts two services: defining hidden methods on prototypes, and raising numbered
 * errors.
 */
#include "vm2/classes/library_support.natives.h"

#include "vm2/exec/native.h"

namespace ork2 {

void LibrarySupportNatives::method(NativeCall& call, ScriptObject*, Atom object, String* name, Atom value) {
    ScriptObject& prototype = *object.object();
    prototype.defineHiddenProperty(name->atom(), value);
    const MethodEnv* function = value.isObject() ? value.object()->functionEnv() : nullptr;
    // Both the prototype's traits and the name must match, so a `push` of another class stays
    // unmarked.
    if (function && prototype.traits() == call.core.traits.array && name->equalsLatin1("push"))
        function->method->library = LibraryMethod::kArrayPush;  // for `push.call(array, value)`
}

void LibrarySupportNatives::raise(NativeCall& call, ScriptObject*, ClassClosure* type, int32_t id, Atom first,
                                  Atom second) {
    // Converted in a statement of its own, since C++ leaves the order of evaluating arguments
    // open.
    String* firstText = call.core.coerce_s(first);
    call.core.throwErrorV(type, ErrorId(id), firstText, call.core.coerce_s(second));
}

}  // namespace ork2
