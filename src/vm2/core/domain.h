// Loaded code lies in a tree of domains. A look-up asks the root first, so no movie can replace a definition
// of its parent, least of all one of the libraries.
//
// A Domain holds what the parser declares, and may be shared by toplevels; a DomainEnv holds the scripts that
// run for it in one toplevel. Definitions only accumulate.
#pragma once

#include <cstdint>

#include "memory/member.h"
#include "vm2/core/tables.h"

namespace ork2 {

class Domain;
class MethodInfo;
class ScriptEnv;
class Toplevel;
class Traits;

// A script object whose bytes can serve as domain memory.
class DomainMemoryProvider {
  public:
    // False refuses. Otherwise it calls resizeGlobalMemory now and whenever its bytes move or change length,
    // and never has fewer than Domain::kMinMemorySize.
    virtual bool subscribe(Domain* domain) = 0;
    virtual void unsubscribe(Domain* domain) = 0;
    virtual ScriptObject* scriptObject() = 0;

  protected:
    ~DomainMemoryProvider() = default;
};

class Domain final : public GCFinalizable {
  public:
    static constexpr uint32_t kMinMemorySize = 1024;

    explicit Domain(Domain* base);
    ~Domain() override;

    Traits* getNamedTraits(const Multiname& name) const;            // of one namespace
    Found<MethodInfo> getNamedScript(const Multiname& name) const;  // the initializer of the defining script

    // --- The bytes behind the memory instructions. Code reads base and size anew at each access.

    bool setGlobalMemory(DomainMemoryProvider* provider);  // null: the built-in area; false when refused
    void resizeGlobalMemory(uint8_t* base, uint32_t size);
    ScriptObject* globalMemory() const { return memoryOwner_; }

    uint8_t* memoryBase = defaultMemory_;
    uint32_t memorySize = kMinMemorySize;

    Member<Domain> base;
    DefinitionTable<Traits> namedTraits;
    DefinitionTable<MethodInfo> namedScripts;

  private:
    Member<ScriptObject> memoryOwner_;
    DomainMemoryProvider* provider_ = nullptr;  // lies inside memoryOwner_
    uint8_t defaultMemory_[kMinMemorySize] = {};
};

class DomainEnv {
  public:
    DomainEnv(Domain* domain, DomainEnv* base);

    Found<ScriptEnv> getNamedScriptEnv(const Multiname& name) const;
    Toplevel* toplevel() const;  // its own, else the nearest base's
    void setToplevel(Toplevel* toplevel);

    Member<Domain> domain;
    Member<DomainEnv> base;
    DefinitionTable<ScriptEnv> namedScripts;

  private:
    Member<Toplevel> toplevel_;
};

}  // namespace ork2
