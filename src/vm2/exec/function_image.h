// How compiled code makes functions that are no methods: it copies the image of a new one, which lies behind
// the model of the function's environments, and fills in the scopes and who has made it.
#pragma once

#include "vm2/exec/layout.h"

namespace ork2 {

struct FunctionImage {
    static constexpr int32_t kInModel = sizeof(MethodEnv);
    static constexpr int32_t kMaker = Layout::kFunctionEnv + int32_t{sizeof(MethodEnv)};
    static_assert(sizeof(FunctionObject) == kMaker + sizeof(Member<FunctionObject>));

    // Of the object with its own scopes.
    static uint32_t sizeFor(const Traits& type) {
        return type.totalSize + sizeof(ScopeChain) +
               ScopeChain::ownSize(*type.scope) * uint32_t{sizeof(AtomField)};
    }
    // `made` is new. Its prototype is not counted any more.
    static void take(const FunctionObject& made);
};

}  // namespace ork2
