/*
 * Ties a script's shader to a native shader filter. The setter merely swaps the reference; prepare
 * makes the program from it later, so a newly set shader has no effect on the program until then.
 */
#include "bitmap/filters/shader_filter.h"

#include "api/filters/properties.h"
#include "api/filters/shader_filter.natives.h"
#include "api/shader/shader.h"
#include "memory/root_region.h"

namespace ork2 {

namespace {

// Filters are plain memory, and give the shader back to whoever asks.
class ShaderReference final : public GCRootRegion {
  public:
    // Being a root region, it keeps the shader from being collected while a filter holds the
    // reference.
    explicit ShaderReference(ShaderObject* shader) : GCRootRegion(GC::of(shader)), shader(shader) {}

    ShaderObject* const shader;
};

ShaderObject* shaderOf(const ShaderFilter& filter) {
    // The cast relies on `script` holding nothing but what setShader stores.
    const auto* reference = static_cast<const ShaderReference*>(filter.script.get());
    return reference ? reference->shader : nullptr;
}

void setShader(ShaderFilter& filter, ShaderObject* shader) {
    if (shader == shaderOf(filter)) return;
    // The shared_ptr remembers how to delete a ShaderReference, although its type is const void.
    filter.script = shader ? std::shared_ptr<const void>(new ShaderReference(shader)) : nullptr;
}

}  // namespace

void BitmapFilterObject::prepare() {
    if (filter->filterType() != BitmapFilter::kShader) return;
    auto& own = static_cast<ShaderFilter&>(*filter);
    own.program = makeShaderProgram(PlayerToplevel::of(this), shaderOf(own), ShaderUse::kFilter);
}

FILTER_PROPERTY(ShaderFilter, ShaderFilter, ShaderObject*, shader, shaderOf(f), setShader(f, value))
FILTER_FIELD(ShaderFilter, ShaderFilter, int32_t, leftExtension, value)
FILTER_FIELD(ShaderFilter, ShaderFilter, int32_t, rightExtension, value)
FILTER_FIELD(ShaderFilter, ShaderFilter, int32_t, topExtension, value)
FILTER_FIELD(ShaderFilter, ShaderFilter, int32_t, bottomExtension, value)

}  // namespace ork2
