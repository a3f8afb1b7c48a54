// What binds code to one toplevel.
//
// Pools, types and methods are parsed once and shared by all security domains; they hold no objects. Each has
// a counterpart here that belongs to one toplevel: PoolEnv to a pool, VTable to a type, MethodEnv to a
// method. All are collected records without destructor.
#pragma once

#include <cstdint>
#include <span>

#include "memory/member.h"
#include "vm2/core/atom.h"
#include "vm2/core/method.h"
#include "vm2/core/names.h"
#include "vm2/core/tables.h"
#include "vm2/core/traits.h"
#include "vm2/exec/call_stack.h"
#include "vm2/exec/entry.h"

namespace ork2 {

class ArrayObject;
class ClassClosure;
class DomainEnv;
class FunctionObject;
class ScriptEnv;
class ScriptObject;
class Toplevel;
class VTable;

// Whose code a pool is. The player derives from it; the machine only hands it back.
class CodeContext : public GCFinalizable {};

class PoolEnv {
  public:
    static PoolEnv* make(ConstantPool& pool, DomainEnv* domainEnv, CodeContext* context);

    // The first environment that was made for a method of the pool: the one that `callstatic` calls. Of a
    // function it is the model for those in its objects, and never runs.
    Member<MethodEnv>& methodEnv(uint32_t id) { return reinterpret_cast<Member<MethodEnv>*>(this + 1)[id]; }

    Member<ConstantPool> pool;
    Member<DomainEnv> domainEnv;
    Member<uint32_t>
        definitions;  // by multiname: the global object of ConstantPool::boundScripts, once it is known
    Member<CodeContext> codeContext;            // null for the class libraries
    DefinitionTable<ScriptEnv> privateScripts;  // names that no other file can spell, to their ScriptEnv
};

// The scopes that a method was defined in, from the global object inward. That of a function keeps only the
// innermost, and begins with the chain of the code that has made it.
class ScopeChain {
  public:
    // Takes the values of `before` (which may be null), then as many of `inner` as `types` has room for.
    static ScopeChain* make(OrkCore& core, ScopeTypeChain* types, ScopeChain* before,
                            std::span<const Atom> inner, Namespace* defaultXmlNamespace);
    // What `make` does, over zeroed memory with room for its own values behind it.
    ScopeChain(OrkCore& core, ScopeTypeChain* types, ScopeChain* before, std::span<const Atom> inner,
               Namespace* defaultXmlNamespace);
    ~ScopeChain() {
        for (uint32_t i = ownSize(*types); i-- > 0;) values()[i].~AtomField();
    }

    static uint32_t ownSize(const ScopeTypeChain& types) {
        return types.size - (types.outer ? types.outer->size : 0);
    }
    uint32_t size() const { return types->size; }
    Atom at(uint32_t index) const {
        const ScopeChain* chain = this;
        while (index < chain->outerSize) chain = chain->outer;
        return chain->values()[index - chain->outerSize];
    }
    Atom globalObject() const { return size() ? at(0) : Atom::null(); }
    void set(uint32_t index, Atom scope) { values()[index - outerSize] = scope; }

    Member<ScopeTypeChain> types;
    Member<Namespace> defaultXmlNamespace;
    Member<ScopeChain> outer;
    uint32_t outerSize = 0;

  private:
    AtomField* values() const { return reinterpret_cast<AtomField*>(const_cast<ScopeChain*>(this) + 1); }
};

// The methods of a type, by dispatch id. Every object points to one.
class VTable {
  public:
    static VTable* make(Traits* traits, VTable* base, ScopeChain* scope, PoolEnv* poolEnv,
                        Toplevel* toplevel);

    // Links the type and makes the environments; needed once before the table is used.
    void resolveSignatures() {
        if (!resolved_) resolve();
    }
    MethodEnv* method(uint32_t dispId) const { return methods()[dispId]; }
    uint64_t size() const;  // bytes, as the sampler reports them

    Member<Traits> traits;
    Member<Toplevel> toplevel;
    Member<VTable> base;
    Member<ScopeChain> scope;
    Member<PoolEnv> poolEnv;
    Member<MethodEnv> init;
    Member<VTable> ivtable;        // of a class or function object: the table of its instances
    Member<ClassClosure> factory;  // of instances: the nearest class with a C++ type of its own, or null
    bool isOfFunction = false;     // its objects are FunctionObjects

  private:
    Member<MethodEnv>* methods() const {
        return reinterpret_cast<Member<MethodEnv>*>(const_cast<VTable*>(this) + 1);
    }
    void resolve();
    MethodEnv* makeMethodEnv(MethodInfo* method);

    bool resolved_ = false;
};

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
    int32_t hasnext(Atom object, int32_t index) const;
    bool hasnext2(Atom& object, int32_t& index) const;  // goes on along the prototypes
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
