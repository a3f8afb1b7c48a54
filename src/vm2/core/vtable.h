// What binds a file's code to one toplevel.
//
// Pools, types and methods are parsed once and shared by all security domains; they hold no objects. Each has
// a counterpart that belongs to one toplevel: PoolEnv to a pool, VTable to a type, MethodEnv (exec/env.h) to
// a method. All are collected records without destructor.
#pragma once

#include <cstdint>
#include <span>

#include "memory/member.h"
#include "vm2/core/atom.h"
#include "vm2/core/names.h"
#include "vm2/core/tables.h"
#include "vm2/core/traits.h"

namespace ork2 {

class ClassClosure;
class DomainEnv;
class MethodEnv;
class ScriptEnv;
class Toplevel;
class VTable;

// Whose code a pool is. The player derives from it; the machine only hands it back.
class CodeContext : public GCFinalizable {
  public:
    explicit CodeContext(int version) : version(version) {}

    bool isVersion10() const { return version >= 10; }

    const int version;  // whose rules its code follows
};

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

}  // namespace ork2
