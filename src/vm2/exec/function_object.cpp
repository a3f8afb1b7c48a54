#include "vm2/exec/function_object.h"

#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/core/core.h"
#include "vm2/exec/toplevel.h"

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof"  // it has no virtual base

namespace ork2 {

// Stands here so that it becomes a part of FunctionObject::make, which makes most chains.
//
// Code knows from the types how the values are divided. Two places that make the same function may have
// divided them in other ways.
ScopeChain::ScopeChain(OrkCore& core, ScopeTypeChain* types, ScopeChain* before, std::span<const Atom> inner,
                       Namespace* defaultXmlNamespace)
    : types(types), defaultXmlNamespace(defaultXmlNamespace) {
    if (ScopeTypeChain* first = types->outer) {
        const bool isSame = before && (before->types == first || !first->size);
        outer = isSame ? before : make(core, first, before, inner, defaultXmlNamespace);
        outerSize = first->size;
    }
    const uint32_t sizeBefore = before ? before->size() : 0;
    const uint32_t count = std::min<uint32_t>(types->size, sizeBefore + uint32_t(inner.size()));
    for (uint32_t i = outerSize; i < count; ++i)
        set(i, i < sizeBefore ? before->at(i) : inner[i - sizeBefore]);
}

[[gnu::flatten]] FunctionObject* FunctionObject::make(const MethodEnv& model, MethodEnv& maker,
                                                      std::span<const Atom> scopes,
                                                      Namespace* defaultXmlNamespace) {
    GCLayout::reapIfDue(model.core->gc);
    const uint32_t ownScopes = ScopeChain::ownSize(*model.method->declaringTraits->scope);
    void* block = allocateScriptObject(model.vtable, sizeof(ScopeChain) + ownScopes * sizeof(AtomField));
    return ::new (block) FunctionObject(model, maker, scopes, defaultXmlNamespace);
}

FunctionObject::FunctionObject(const MethodEnv& model, MethodEnv& maker, std::span<const Atom> scopes,
                               Namespace* defaultXmlNamespace)
    : ClassClosure(model.vtable, model.toplevel().builtinClass(CoreClass::kFunction)->prototype),
      env(model),
      maker_(maker.vtable->isOfFunction ? of(maker) : nullptr) {
    prototypeIsDue_ = true;
    // First: when the memory ends in there, these scopes die with the object, and no others.
    env.scope = &ownScopes();
    ::new (env.scope.get()) ScopeChain(core(), traits()->scope, maker.scope, scopes, defaultXmlNamespace);
    if (env.method->is(MethodInfo::kEntered)) env.impl = env.method->impl;
}

FunctionObject* FunctionObject::of(MethodEnv& env) {
    return fromWord<FunctionObject>(toWord(&env) - uint32_t{offsetof(FunctionObject, env)});
}

// Never less than the first had, so that few properties need only one Shape for all.
void FunctionObject::learnFrom(const ScriptObject& instance) {
    constexpr uint32_t kMost = 32;
    if (const Shape* shape = instance.shape())
        env.method->instanceRoom =
            static_cast<uint8_t>(std::clamp(shape->count + shape->isBesideTable, Shape::kUsualRoom, kMost));
}

ScopeChain& FunctionObject::ownScopes() const {
    return *fromWord<ScopeChain>(toWord(this) + traits()->totalSize);
}

}  // namespace ork2

#pragma GCC diagnostic pop
