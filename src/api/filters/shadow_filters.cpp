/*
 * Gives scripts the properties of the drop shadow, glow, bevel and gradient filters. The native
 * filters can all be handled as a DropShadowFilter, so properties that several classes share are
 * written once, as macros, and put together for each class at the end. Some are stored in another
 * form than scripts see: hideObject, for one, is the reverse of compositeSource.
 */
#include "bitmap/filters/shadow_filters.h"

#include "api/filters/properties.h"
#include "api/filters/shadow_filters.natives.h"

namespace ork2 {

namespace {

using Shadow = DropShadowFilter;

void setType(NativeCall& call, Shadow& filter, const String* name) {
    // Refuses null before the name is dereferenced.
    PlayerToplevel::of(call).checkNullArgument(name, "type");
    filter_settings::setType(filter, name->toUTF8());
}

// Reads at most kMaxStops numbers and hands them to `set`, one of the three setters named in
// GRADIENT. A null array arrives there as an empty span.
void setStops(NativeCall& call, GradientFilter& filter, ArrayObject* array,
              void (*set)(GradientFilter&, std::span<const double>)) {
    withNumbers(call, array, GradientRecord::kMaxStops,
                [&](std::span<const double> numbers) { set(filter, numbers); });
}

}  // namespace

// The strength is converted on its way in and back on its way out; knockout is stored as given.
#define EFFECT(Class)                                                                         \
    FILTER_BLUR(Class, Shadow)                                                                \
    FILTER_PROPERTY(Class, Shadow, double, strength, filter_settings::strengthOf(f.strength), \
                    f.strength = filter_settings::strength(value))                            \
    FILTER_FIELD(Class, Shadow, bool, knockout, value)
// Scripts see the angle in degrees, and both directions convert it. The distance is taken
// unchanged.
#define OFFSET(Class)                                                                  \
    FILTER_FIELD(Class, Shadow, double, distance, value)                               \
    FILTER_PROPERTY(Class, Shadow, double, angle, filter_settings::degreesOf(f.angle), \
                    f.angle = filter_settings::angle(value))
// No field is read here: typeOf works the name out from the filter's state, and setType changes
// that state.
#define TYPE(Class)                                                                                       \
    FILTER_PROPERTY(Class, Shadow, String*, type, call.core.internStringUTF8(filter_settings::typeOf(f)), \
                    setType(call, f, value))
// The getter shows just the first `count` entries of the storage: with three stops in use a script
// gets three elements, however many there is room for.
#define STOPS(Class, name, field, toNumber, set)                                                    \
    FILTER_PROPERTY(Class, GradientFilter, ArrayObject*, name,                                      \
                    numbersToArray(call, std::span(f.stops.field.data(), f.stops.count), toNumber), \
                    setStops(call, f, value, filter_settings::set))
// Colors and alphas are two views of the same stored field, one taking the RGB part and the other
// the alpha, so their setters work on shared entries. All three arrays are read with the one
// count.
#define GRADIENT(Class)                                               \
    STOPS(Class, colors, colors, filter_settings::rgbOf, setColors)   \
    STOPS(Class, alphas, colors, filter_settings::alphaOf, setAlphas) \
    STOPS(Class, ratios, ratios, std::identity(), setRatios)

// clang-format off
EFFECT(DropShadowFilter) OFFSET(DropShadowFilter)
FILTER_COLOR(DropShadowFilter, Shadow, color, color, alpha)
FILTER_FIELD(DropShadowFilter, Shadow, bool, inner, value)
FILTER_PROPERTY(DropShadowFilter, Shadow, bool, hideObject, !f.compositeSource, f.compositeSource = !value)

EFFECT(GlowFilter)
FILTER_COLOR(GlowFilter, Shadow, color, color, alpha)
FILTER_FIELD(GlowFilter, Shadow, bool, inner, value)

EFFECT(BevelFilter) OFFSET(BevelFilter) TYPE(BevelFilter)
FILTER_COLOR(BevelFilter, Shadow, color, highlightColor, highlightAlpha)
FILTER_COLOR(BevelFilter, Shadow, shadowColor, shadowColor, shadowAlpha)

EFFECT(GradientGlowFilter) OFFSET(GradientGlowFilter) TYPE(GradientGlowFilter) GRADIENT(GradientGlowFilter)
EFFECT(GradientBevelFilter) OFFSET(GradientBevelFilter) TYPE(GradientBevelFilter) GRADIENT(GradientBevelFilter)
// clang-format on

}  // namespace ork2
