/*
 * Makes function values, each one block that holds the object, its MethodEnv and, behind the
 * traits' totalSize, the ScopeChain with its own scopes. The block is sized from the declaring
 * traits' scope, so the method must have its function type before make is called.
 */
#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/exec/toplevel.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // it has no virtual base

namespace ork2 {

FunctionObject* FunctionObject::make(const MethodEnv& model, MethodEnv& maker, std::span<const Atom> scopes,
                                     Namespace* defaultXmlNamespace) {
    GCLayout::reapIfDue(model.core->gc);
    const uint32_t ownScopes = ScopeChain::ownSize(*model.method->declaringTraits->scope);
    void* block = allocateScriptObject(model.vtable, sizeof(ScopeChain) + ownScopes * sizeof(AtomField));
    return ::new (block) FunctionObject(model, maker, scopes, defaultXmlNamespace);
}

FunctionObject::FunctionObject(const MethodEnv& model, MethodEnv& maker, std::span<const Atom> scopes,
                               Namespace* defaultXmlNamespace)
    : ClassClosure(model.vtable, model.toplevel().builtinClass(CoreClass::kFunction)->prototype),
      env(model.method, model.vtable),
      maker_(maker.vtable->isOfFunction ? of(maker) : nullptr) {
    // Only noted here; the constructor makes no prototype object.
    prototypeIsDue_ = true;
    env.scope =
        ::new (&ownScopes()) ScopeChain(core(), traits()->scope, maker.scope, scopes, defaultXmlNamespace);
    // A method that is not verified yet leaves env.impl as MethodEnv set it.
    if (env.method->is(MethodInfo::kEntered)) env.impl = env.method->impl;
}

FunctionObject::~FunctionObject() {
    // It was built by placement new inside this block, so nothing else would run its destructor.
    ownScopes().~ScopeChain();
}

FunctionObject* FunctionObject::of(MethodEnv& env) {
    // Holds only for an env that is a FunctionObject's member, which is why the constructor asks
    // isOfFunction first.
    return fromWord<FunctionObject>(toWord(&env) - uint32_t{offsetof(FunctionObject, env)});
}

void FunctionObject::learnFrom(const ScriptObject& instance) {
    constexpr uint32_t kMost = 32;
    // An instance with 0 properties gives room for 1, one with 40 gives 32; without a shape the
    // old value stays.
    if (instance.shape())
        env.method->instanceRoom = static_cast<uint8_t>(std::clamp(instance.shape()->count, 1u, kMost));
}

ScopeChain& FunctionObject::ownScopes() const {
    return *fromWord<ScopeChain>(toWord(this) + traits()->totalSize);
}

}  // namespace ork2

#pragma GCC diagnostic pop
