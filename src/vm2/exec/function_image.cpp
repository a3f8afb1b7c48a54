/*
 * Copies a newly made function with its scopes into the memory behind its model environment, then
 * zeroes the references there that each copy has to get for itself.
 */
#include "vm2/exec/function_image.h"

#include <cstring>

#include "memory/references.h"
#include "memory/usual_finalizer.h"
#include "vm2/core/plain_finalizer.h"

namespace ork2 {

// What differs from one to the next is left out, so that the image keeps nothing alive.
void FunctionImage::take(const FunctionObject& made) {
    const MethodInfo& method = *made.env.method;
    const Traits& type = *method.declaringTraits;
    MethodEnv* const model = made.vtable->poolEnv->methodEnv(static_cast<uint32_t>(method.id));
    char* const image = reinterpret_cast<char*>(model) + kInModel;
    const uint32_t size = sizeFor(type), scopes = type.totalSize;
    std::memcpy(image, static_cast<const void*>(&made), size);
    std::memset(image + kMaker, 0, sizeof(Member<FunctionObject>));
    std::memset(image + Layout::kFunctionEnv + Layout::kEnvScope, 0, sizeof(Member<ScopeChain>));
    std::memset(image + scopes + Layout::kScopeXmlNamespace, 0, sizeof(Member<Namespace>));
    std::memset(image + scopes + Layout::kScopeOuter, 0, sizeof(Member<ScopeChain>));
    // The length is what sizeFor adds for the values alone: with an ownSize of 3, three AtomFields
    // are cleared, and the rest of the ScopeChain keeps what was copied.
    std::memset(image + scopes + Layout::kScopeValues, 0, size - scopes - sizeof(ScopeChain));
    stopCounting(*made.delegate);
    UsualFinalizer::setSecond(made, finalizeFunction);
}

}  // namespace ork2
