// A method as it runs for one toplevel. Its counterparts for types and files are in core/vtable.h.
#pragma once

#include <cstdint>
#include <span>

#include "memory/member.h"
#include "vm2/core/method.h"
#include "vm2/core/vtable.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

class ArrayObject;
class ClassClosure;
class FunctionObject;
class ScriptEnv;
class ScriptObject;

// The scopes that a running method has pushed, outermost first.
struct LocalScopes {
    static constexpr uint32_t kNoWith = UINT32_MAX;

    std::span<const Atom> values;
    uint32_t withBase = kNoWith;  // index of the lowest one that `pushwith` pushed
};

// A method as it runs for one class, function or script, and the routines that its instructions call.
// In every `argv` the receiver comes first, and `argc` does not count it. A callee may overwrite `argv[0]`.
class MethodEnv {
  public:
    MethodEnv(MethodInfo* method, VTable* vtable);

    Toplevel& toplevel() const { return *vtable->toplevel; }
    bool isOfLibrary() const { return !vtable->poolEnv->codeContext; }  // not of a movie

    // --- Calling (method_env.cpp)

    // Checks the count, converts the arguments and boxes the result.
    Atom coerceEnter(int32_t argc, const Atom* argv);
    Atom coerceEnter(Atom receiver) { return coerceEnter(0, &receiver); }
    void checkArgumentCount(int32_t argc) const;

    // Prepares the method unless that has been done, and makes `impl` its real entry.
    void prepare();
    static Result lazyEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId);

    // Tell the CallObservers; only called while OrkCore::hooks is set. The node is on the stack.
    void debugEnter(CallStackNode& node);
    void debugExit(CallStackNode& node);

    // Receivers to the closures of this method that have been made for them, both held weakly.
    WeakKeyHashtable& getMethodClosureTable();

    // --- Finding names (lookup.cpp)

    // The object that holds the name.
    Atom findproperty(LocalScopes scopes, const Multiname& name, bool strict);
    ScriptObject* finddef(const Multiname& name) const;  // the global object of the script that defines it
    ScriptEnv* findScript(const Multiname& name) const;  // null when none does
    bool hasScopeProperty(Atom scope, const Multiname& name) const;

    // --- Properties (env_properties.cpp). No receiver here is null or undefined.

    Atom getsuper(Atom object, const Multiname& name) const;
    void setsuper(Atom object, const Multiname& name, Atom value) const;
    Atom callsuper(const Multiname& name, int32_t argc, Atom* argv) const;

    void initproperty(Atom object, const Multiname& name, Atom value, VTable* table) const;
    bool delproperty(Atom object, const Multiname& name) const;
    Atom getdescendants(Atom object, const Multiname& name) const;
    bool in(Atom name, Atom object) const;

    // Index 0 starts; the answer 0 ends.
    int32_t hasnext(Atom object, int32_t index, ForInSite site) const;
    bool hasnext2(Atom& object, int32_t& index, ForInSite site) const;  // goes on along the prototypes
    Atom nextname(Atom object, int32_t index) const;
    Atom nextvalue(Atom object, int32_t index) const;

    // --- Types (env_properties.cpp)

    [[noreturn]] void throwNullError(Atom value) const;
    void checkfilter(Atom value) const;
    Traits* toClassITraits(Atom classObject) const;
    Namespace* internRtns(Atom ns) const;

    // --- Making things (creation.cpp)

    // `classInit` is the static initializer, whose declaring type is that of the class object.
    ClassClosure* newclass(MethodInfo* classInit, ClassClosure* base, std::span<const Atom> scopes) const;
    FunctionObject* newfunction(MethodInfo* function, std::span<const Atom> scopes);
    ScriptObject* newcatch(Traits* scopeTraits) const;
    ScriptObject* newactivation();
    ScriptObject* op_newobject(std::span<const Atom> namesAndValues) const;
    ArrayObject* createRest(int32_t argc, const Atom* argv) const;
    ArrayObject* createArguments(int32_t argc, const Atom* argv);

    Entry impl = lazyEntry;
    OrkCore* const core;
    Member<MethodInfo> method;
    Member<VTable> vtable;
    Member<ScopeChain> scope;  // what its code sees
    uint64_t invocationCount = 0;

  private:
    MethodEnv& modelOf(MethodInfo* function) const;

    Member<VTable> activation_;  // a function has that of its model
    Member<WeakKeyHashtable> closures_;
};

// The environment of a script's initializer.
class ScriptEnv final : public MethodEnv {
  public:
    ScriptEnv(MethodInfo* method, VTable* vtable);

    // The first call makes the global object and runs the initializer. When that fails the object stays.
    ScriptObject* global() { return global_ ? global_.get() : run(); }
    ScriptObject* initGlobal();
    void setGlobal(ScriptObject* object);

  private:
    ScriptObject* run();

    Member<ScriptObject> global_;
};

}  // namespace ork2
