/*
 * Makes the script objects around native bitmap filters and carries lists of filters between
 * display objects and scripts. The table kClasses joins both sides: createInstance searches it by
 * script class, and make() indexes it by native type. Filters cross as clones in both directions,
 * so changing one that was read from a display object has no effect there until a list is assigned
 * again.
 */
#include "api/filters/filter.h"

#include "api/display/display_object.natives.h"
#include "api/display/objects.h"
#include "api/filters/filter.natives.h"
#include "api/filters/pixel_filters.natives.h"
#include "api/filters/shader_filter.natives.h"
#include "api/filters/shadow_filters.natives.h"
#include "api/integration/toplevel.h"
#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"
#include "bitmap/filters/filter_list.h"
#include "bitmap/filters/shader_filter.h"
#include "bitmap/filters/shadow_filters.h"
#include "display/bitmap_cache.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {

namespace {

// Gives the table a plain function pointer for each row. The template arguments go to the
// constructor, which is how GradientFilter serves two classes: false for the glow, true for the
// bevel.
template <class Filter, auto... arguments>
std::unique_ptr<BitmapFilter> makeFilter() {
    return std::make_unique<Filter>(arguments...);
}

// By BitmapFilter::Type.
constexpr struct {
    const ApiClass& id;
    std::unique_ptr<BitmapFilter> (*make)();
} kClasses[] = {
    {DropShadowFilterNatives::kClass, makeFilter<DropShadowFilter>},
    {BlurFilterNatives::kClass, makeFilter<BlurFilter>},
    {GlowFilterNatives::kClass, makeFilter<GlowFilter>},
    {BevelFilterNatives::kClass, makeFilter<BevelFilter>},
    {GradientGlowFilterNatives::kClass, makeFilter<GradientFilter, false>},
    {ConvolutionFilterNatives::kClass, makeFilter<ConvolutionFilter>},
    {ColorMatrixFilterNatives::kClass, makeFilter<ColorMatrixFilter>},
    {GradientBevelFilterNatives::kClass, makeFilter<GradientFilter, true>},
    {DisplacementMapFilterNatives::kClass, makeFilter<DisplacementMapFilter>},
    {ShaderFilterNatives::kClass, makeFilter<ShaderFilter>},
};
// Checks the number of rows, not their order. Swapped rows would compile, and make() would then
// wrap a filter in the class of another type, whose properties cast it wrongly.
static_assert(std::size(kClasses) == BitmapFilter::kTypeCount);

}  // namespace

ScriptObject* BitmapFilterClass::createInstance(VTable* ivtable, ScriptObject* prototype) {
    for (const auto& each : kClasses) {
        // Compares for the very same traits, so a subclass written in a script matches no row and
        // ends at the error below, as does the base class.
        if (ivtable->traits != PlayerVmCore::of(core()).classTraits(each.id)) continue;
        auto* object = newScriptObject<BitmapFilterObject>(ivtable, prototype);
        object->filter = each.make();
        return object;
    }
    // Must not return, since no result follows it.
    toplevel().throwArgumentError(ErrorId::kCannotInstantiate, ivtable->traits->name.get());
}

BitmapFilterObject* BitmapFilterObject::make(Toplevel& toplevel, const BitmapFilter& model) {
    auto* object = static_cast<BitmapFilterObject*>(
        toplevel.playerClass(kClasses[model.filterType()].id)->newInstance());
    // Replaces the filter that the new instance came with; `model` stays the caller's.
    object->filter = model.clone();
    return object;
}

BitmapFilterObject* BitmapFilterNatives::clone(NativeCall& call, BitmapFilterObject* self) {
    return BitmapFilterObject::make(call.toplevel(), *self->filter);
}

// --- DisplayObject

ArrayObject* DisplayObjectNatives::get_filters(NativeCall& call, DisplayObjectObject* self) {
    // Null stands for a missing native object; an object without filters gives an empty array.
    // Each call builds a new array with new filter objects.
    if (!self->nativeObject) return nullptr;
    ArrayObject* result = ArrayObject::make(call.toplevel());
    const BitmapCache* cache = self->nativeObject->ext->bitmapCache;
    const DisplayObjectFilterList* filters = cache ? cache->filters() : nullptr;
    for (size_t i = 0; filters && i < filters->size(); ++i) {
        result->push(BitmapFilterObject::make(call.toplevel(), (*filters)[i])->atom());
    }
    return result;
}

// The object keeps its filters unless all the new ones are fit.
void DisplayObjectNatives::set_filters(NativeCall& call, DisplayObjectObject* self, ArrayObject* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Unwound<DisplayObjectFilterList> filters;
    // A null array leaves the list empty, which removes the filters. The length is read anew in
    // each round, because fetching an element may run a script that changes the array.
    for (uint32_t i = 0; value && i < value->length(); ++i) {
        auto* filter = top.coerceTo<BitmapFilterObject>(value->getUintProperty(i),
                                                        BitmapFilterNatives::kClass, "Filter");
        // Before the clone, so that the clone takes the freshly made shader program with it.
        filter->prepare();
        filters->append(filter->filter->clone());
    }
    DisplayObject* object = self->nativeObject;
    // Comes after the loop, so a list that is refused does not leave a new cache behind.
    BitmapCache* cache = object ? BitmapCache::ensure(*object) : nullptr;
    if (!cache) return;
    // Taken before the change, for changedByScript to compare with afterwards.
    const Looks before(*object);
    cache->setFilters(&*filters);
    changedByScript(*object, before);
}

}  // namespace ork2
