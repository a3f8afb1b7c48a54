// The class object of Function, and methods that are bound to their receiver.
#pragma once

#include "vm2/core/object.h"
#include "vm2/exec/foreign_objects.h"

namespace ork2 {

class FunctionClass final : public ClassClosure {
  public:
    explicit FunctionClass(VTable* vtable);

    ClassClosure* createEmptyFunction();

    Atom call(int32_t argc, Atom* argv) override { return construct(argc, argv); }
    Atom construct(int32_t argc, Atom* argv) override;
};

// What reading a method gives. It is a ClassClosure because the natives of Function take every Function for
// one. Its toplevel is of the site whose code has taken the method: a library's works for that, whoever calls
// it.
class MethodClosure final : public ClassClosure {
  public:
    MethodClosure(VTable* vtable, ScriptObject* prototype, MethodEnv* env, Atom savedThis);

    Atom call(int32_t argc, Atom* argv) override;
    Atom construct(int32_t argc, Atom* argv) override;
    bool isMethodClosure() const override { return true; }
    MethodEnv* getMethodEnv() const override { return env; }
    String* format(OrkCore& core) const override;
    uint64_t size() const override { return ScriptObject::size(); }
    CodeContext* contextOfCall() const {
        return contextWithTaker ? contextOfCallFor(toplevel(), *env) : nullptr;
    }

    Member<MethodEnv> env;
    AtomField savedThis;
};

class MethodClosureClass final : public ClassClosure {
  public:
    explicit MethodClosureClass(VTable* vtable);

    // The same object for the same method and receiver, as long as anybody could tell.
    MethodClosure* create(MethodEnv* env, Atom receiver);

    Atom call(int32_t, Atom*) override { return Atom::null(); }
    Atom construct(int32_t, Atom*) override { return Atom::null(); }
};

}  // namespace ork2
