/*
 * Gives an error its stack trace when it is constructed, and gives scripts that trace and the
 * messages of numbered errors.
 */
#include "vm2/classes/errors/error.h"

#include "vm2/classes/errors/error.natives.h"
#include "vm2/exec/native.h"

namespace ork2 {

ErrorObject::ErrorObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {
    stackTrace = StackTrace::capture(core());
}

ErrorClass::ErrorClass(VTable* vtable) : NativeErrorClass(vtable) {
    prototype = newScriptObject<ErrorObject>(ivtable(), toplevel().objectPrototype());
}

String* ErrorNatives::getStackTrace(NativeCall& call, ErrorObject* self) {
    // The heading is made anew at each request, while the frames remain those of construction.
    return call.core.concatStrings({self->toString(), "\n", self->stackTrace->format(call.core)});
}

String* ErrorNatives::getErrorMessage(NativeCall& call, ErrorClass*, int32_t id) {
    return call.core.getErrorMessage(ErrorId(id));
}

}  // namespace ork2
