#include "vm2/classes/library_support.natives.h"

#include "vm2/exec/native.h"

namespace ork2 {

void LibrarySupportNatives::method(NativeCall&, ScriptObject*, Atom object, String* name, Atom value) {
    object.object()->defineHiddenProperty(name->atom(), value);
}

void LibrarySupportNatives::raise(NativeCall& call, ScriptObject*, ClassClosure* type, int32_t id, Atom first,
                                  Atom second) {
    String* firstText = call.core.coerce_s(first);
    call.core.throwErrorV(type, ErrorId(id), firstText, call.core.coerce_s(second));
}

}  // namespace ork2
