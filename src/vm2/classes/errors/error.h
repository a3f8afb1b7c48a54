// Error and its subclasses. Calling one of these classes constructs an error, as `new` does.
#pragma once

#include "vm2/core/object.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

class ErrorObject final : public ScriptObject {
  public:
    ErrorObject(VTable* vtable, ScriptObject* prototype);

    Member<StackTrace> stackTrace;  // of the moment it was made, however often it is thrown
};

class NativeErrorClass : public ClassClosure {
  public:
    using ClassClosure::ClassClosure;

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }
};

class ErrorClass final : public NativeErrorClass {
  public:
    explicit ErrorClass(VTable* vtable);
};

}  // namespace ork2
