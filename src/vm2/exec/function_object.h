// A function that is no method. All that its code needs lies in this one block and dies with it: its own part
// of the scope chain behind the dynamic properties.
#pragma once

#include "vm2/core/object.h"
#include "vm2/exec/env.h"

namespace ork2 {

class FunctionObject final : public ClassClosure {
  public:
    // `model` tells the method and the table, and `maker` is the running method.
    static FunctionObject* make(const MethodEnv& model, MethodEnv& maker, std::span<const Atom> scopes,
                                Namespace* defaultXmlNamespace);
    // Only through make.
    FunctionObject(const MethodEnv& model, MethodEnv& maker, std::span<const Atom> scopes,
                   Namespace* defaultXmlNamespace);
    ~FunctionObject() override;

    // The one that an environment lies in.
    static FunctionObject* of(MethodEnv& env);
    MethodEnv* getMethodEnv() const override { return functionEnv(); }
    void learnFrom(const ScriptObject& instance);  // how much room the next ones want

    MethodEnv env;

  private:
    ScopeChain& ownScopes() const;

    Member<FunctionObject> maker_;  // keeps the outer scopes; null when that is a method
};

inline MethodEnv* ScriptObject::functionEnv() const {
    if (!vtable->isOfFunction) return nullptr;
    return const_cast<MethodEnv*>(&static_cast<const FunctionObject*>(this)->env);
}

}  // namespace ork2
