/*
 * Turns script objects into bitmap filters and back. Each filter class is described by a struct
 * with two tables of getters and setters: kProperties for the numbered accessors, kArguments for
 * what the constructor's arguments set. construct() makes a filter, runs the argument setters and
 * attaches it to the object as a Record; access() finds that Record again and picks the property
 * by the method's number. Rules such as Blur or Angle convert between script values and stored
 * ones. filtersToOrk1Array and filtersFromOrk1Array clone filters between script arrays and a
 * filter list, so the two sides share none.
 */
#include "vm1/builtins/bitmap/filters.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"
#include "bitmap/filters/filter_list.h"
#include "bitmap/filters/filter_settings.h"
#include "bitmap/filters/shadow_filters.h"
#include "player/core/player.h"
#include "security/scoped_context.h"
#include "vm1/builtins/bitmap/bitmap_data.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/ork1_machine.h"

// A class is a table of properties. Its constructor sets some of them from its arguments.
namespace {

// --- Objects and their filters

// Shared, so that it outlives whatever a script does while one of its values is converted.
using Record = std::shared_ptr<BitmapFilter>;

// attach() indexes this with filterType(), so the order must follow the enumeration of types.
constexpr Ork1Kind kKinds[] = {  // by the filter's type; there is no class for kShader
    kDropShadowFilterObject,
    kBlurFilterObject,
    kGlowFilterObject,
    kBevelFilterObject,
    kGradientGlowFilterObject,
    kConvolutionFilterObject,
    kColorMatrixFilterObject,
    kGradientBevelFilterObject,
    kDisplacementMapFilterObject,
    kPlainObject};
// Catches a new filter type that has no entry here, but not entries in the wrong order.
static_assert(std::size(kKinds) == BitmapFilter::kTypeCount);

Ork1Object* objectOf(Ork1Atom value) {
    return value.isObject() ? value.plain().object() : nullptr;
}

// A test of range: the filter kinds must stay together in Ork1Kind, with the drop shadow first and
// the displacement map last. A kind put between them would be taken for a filter, and its native
// data cast to a Record.
bool isFilter(const Ork1Object* object) {
    return object && object->kind >= kDropShadowFilterObject && object->kind <= kDisplacementMapFilterObject;
}

// An object that belongs to another native class is left alone, and so is null; the filter is then
// simply dropped.
void attach(Ork1Object* object, Record filter) {
    if (!object || (object->kind != kPlainObject && !isFilter(object))) return;
    // The type must be read before the filter is moved away below.
    object->kind = kKinds[filter->filterType()];
    // The object owns this Record and the deleter frees it. The filter lives on while another
    // Record shares it.
    object->setNativeData(new Record(std::move(filter)),
                          [](Ork1Object*, void* data) { delete static_cast<Record*>(data); });
}

// --- Arrays

template <class Value, class Convert>
Ork1Atom toArray(Ork1Machine& machine, std::span<const Value> values, Convert toNumber) {
    // `toNumber` turns a stored value into what scripts see, for example rgbOf for a gradient's
    // colours. If no array can be made, the result is undefined.
    Ork1Object* array = machine.newArray();
    if (!array) return Ork1Atom::undefined();
    for (Value value : values) array->arrayPush(machine.number(toNumber(value)));
    return Ork1Atom::rawObject(array);
}

Ork1Atom elementOf(Ork1Object& array, int32_t index) {
    // A missing element stays undefined, and the caller converts it like any other value.
    Ork1Atom value = Ork1Atom::undefined();
    array.getElement(index, &value);
    return value;
}

Ork1Atom floatsToOrk1Array(Ork1Machine& machine, std::span<const float> values) {
    return toArray(machine, values, std::identity());
}

// 0 beyond the array's end, and for all when it is none.
std::vector<float> ork1ArrayToFloats(Ork1Machine& machine, Ork1Atom value, int32_t count) {
    // The vector starts as zeros and always has `count` elements: four array elements with a count
    // of 9 leave five zeros at the end.
    std::vector<float> floats(count);
    Ork1Object* const array = objectOf(value);
    // The length is asked for in each round, because toNumber may run a script that changes the
    // array.
    for (int32_t i = 0; array && i < count && i < array->getLength(); ++i)
        floats[i] = float(machine.toNumber(elementOf(*array, i)));
    return floats;
}

// --- How values are stored, and what scripts read back

struct Number {
    // A rule has two halves: `get` makes the script's value from the stored one, `convert` makes
    // the stored one from the script's. Field calls both. The rules derived from this one replace
    // a half by hiding it.
    static Ork1Atom get(Ork1Machine& m, double stored) { return m.number(stored); }
    static double convert(Ork1Machine& m, Ork1Atom value) { return m.toNumber(value); }
};
// `store` gives the form in which the filter keeps the number, and its return type is what gets
// assigned to the member. Reading back goes through Number::get unless a derived rule has its own.
template <auto store>
struct FromNumber : Number {
    static auto convert(Ork1Machine& m, Ork1Atom value) { return store(m.toNumber(value)); }
};
// Reading back through Number::get loses nothing, as a double holds any int32_t exactly.
struct Integer : Number {
    static int32_t convert(Ork1Machine& m, Ork1Atom value) { return m.toInt32(value); }
};
// The value becomes an integer before `store` sees it, so 2.7 arrives there as 2.
template <auto store>
struct FromInteger : Number {
    static int32_t convert(Ork1Machine& m, Ork1Atom value) { return store(m.toInt32(value)); }
};
using Blur = FromNumber<filter_settings::blur>;
using MapScale = FromNumber<filter_settings::mapScale>;
using Quality = FromInteger<filter_settings::quality>;
using MatrixSide = FromInteger<filter_settings::matrixSide>;
// Kept as an integer, so scripts read back what strengthOf makes of it and not the very number
// that they set.
struct Strength : FromNumber<filter_settings::strength> {
    static Ork1Atom get(Ork1Machine& m, int32_t stored) {
        return m.number(filter_settings::strengthOf(stored));
    }
};
// Scripts deal in degrees, the filter in radians: a stored pi reads back as 180.
struct Angle : FromNumber<filter_settings::angle> {
    static Ork1Atom get(Ork1Machine& m, double radians) {
        return m.number(filter_settings::degreesOf(radians));
    }
};
// Flag<false> keeps the opposite of what scripts see. With hideObject set to true, `true == false`
// stores false in compositeSource; reading gives `false == false`, which is true again.
template <bool when>
struct Flag {
    static Ork1Atom get(Ork1Machine&, bool stored) { return Ork1Atom::boolean(stored == when); }
    static bool convert(Ork1Machine& m, Ork1Atom value) { return m.toBoolean(value) == when; }
};
using Boolean = Flag<true>;
// Scripts see the mode as text, while the filter keeps the enumerator.
struct Mode {
    static Ork1Atom get(Ork1Machine& m, DisplacementMode mode) {
        return m.text(displacementModeToString(mode));
    }
    static DisplacementMode convert(Ork1Machine& m, Ork1Atom value) {
        return displacementModeFromString(bytesOf(m, value).c_str());
    }
};

// --- Properties

template <class Filter>
struct Property {
    // Plain function pointers, so that the tables can be constexpr. `get` is null in the
    // properties made just for constructors; these may stand in kArguments, where only `set` is
    // called, but not in kProperties.
    Ork1Atom (*get)(Ork1NativeCall& call, const Filter& filter);
    void (*set)(Ork1Machine& machine, Filter& filter, Ork1Atom value);
};

// These serve every class that has the member.
template <auto member, class Rule>
struct Field {
    // Becomes a Property for whichever filter's table names it. This compiles if the member
    // belongs to that filter or to a base of it, which is how one constant serves several classes.
    template <class Filter>
    constexpr operator Property<Filter>() const {
        return {[](Ork1NativeCall& call, const Filter& f) { return Rule::get(call.machine(), f.*member); },
                [](Ork1Machine& m, Filter& f, Ork1Atom value) { f.*member = Rule::convert(m, value); }};
    }
};
// Rgb and Alpha are two views of one stored colour. Their setters hand the whole member to a
// helper, so that each can change its part and leave the other.
template <auto member>
struct Rgb {
    template <class Filter>
    constexpr operator Property<Filter>() const {
        return {[](Ork1NativeCall& call, const Filter& f) {
                    return call.machine().integer(filter_settings::rgbOf(f.*member));
                },
                [](Ork1Machine& m, Filter& f, Ork1Atom value) {
                    filter_settings::setRgb(&(f.*member), m.toInt32(value));
                }};
    }
};
template <auto member>
struct Alpha {
    template <class Filter>
    constexpr operator Property<Filter>() const {
        return {[](Ork1NativeCall& call, const Filter& f) {
                    return call.machine().number(filter_settings::alphaOf(f.*member));
                },
                [](Ork1Machine& m, Filter& f, Ork1Atom value) {
                    filter_settings::setAlpha(&(f.*member), m.toNumber(value));
                }};
    }
};

// --- Shadows, glows and bevels

using Shadow = DropShadowFilter;
// These are written with DropShadowFilter's members, but the glow, bevel and gradient tables use
// them as well.
constexpr Field<&Shadow::distance, Number> kDistance;
constexpr Field<&Shadow::angle, Angle> kAngle;
constexpr Rgb<&Shadow::color> kColor;
constexpr Alpha<&Shadow::color> kAlpha;
constexpr Rgb<&Shadow::shadowColor> kShadowColor;
constexpr Alpha<&Shadow::shadowColor> kShadowAlpha;
constexpr Field<&Shadow::blurX, Blur> kBlurX;
constexpr Field<&Shadow::blurY, Blur> kBlurY;
constexpr Field<&Shadow::strength, Strength> kStrength;
constexpr Field<&Shadow::quality, Quality> kQuality;
constexpr Field<&Shadow::inner, Boolean> kInner;
constexpr Field<&Shadow::knockout, Boolean> kKnockout;
// The script's property is the reverse of the member: hiding the object means not compositing the
// source.
constexpr Field<&Shadow::compositeSource, Flag<false>> kHideObject;

template <class Filter>
constexpr Property<Filter> kType = {
    [](Ork1NativeCall& call, const Filter& f) { return call.machine().text(filter_settings::typeOf(f)); },
    [](Ork1Machine& m, Filter& f, Ork1Atom value) { filter_settings::setType(f, bytesOf(m, value)); }};

// The first `most` elements; none without an array.
std::vector<double> numbersOf(Ork1Machine& machine, Ork1Object* array, int32_t most) {
    // The length is taken once, before any conversion: five elements with `most` at 3 give three
    // numbers. If a conversion shortens the array, the elements that are gone are converted from
    // undefined.
    std::vector<double> numbers(array ? std::clamp(array->getLength(), 0, most) : 0);
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = machine.toNumber(elementOf(*array, int32_t(i)));
    return numbers;
}

// Colours are bounded by kMaxStops, whereas alphas and ratios are bounded by the stops that the
// filter has at that moment. So colours have to be set before the other two. A value that is no
// object changes nothing.
constexpr Property<GradientFilter> kColors = {
    [](Ork1NativeCall& call, const GradientFilter& f) {
        return toArray(call.machine(), std::span(f.stops.colors.data(), f.stops.count),
                       filter_settings::rgbOf);
    },
    [](Ork1Machine& m, GradientFilter& f, Ork1Atom value) {
        if (Ork1Object* array = objectOf(value))
            filter_settings::setColors(f, numbersOf(m, array, GradientRecord::kMaxStops));
    }};

constexpr Property<GradientFilter> kAlphas = {
    [](Ork1NativeCall& call, const GradientFilter& f) {
        return toArray(call.machine(), std::span(f.stops.colors.data(), f.stops.count),
                       filter_settings::alphaOf);
    },
    [](Ork1Machine& m, GradientFilter& f, Ork1Atom value) {
        Ork1Object* const array = objectOf(value);
        // Null counts as an empty list here, while for colours and ratios it is ignored like any
        // other value that is no object.
        if (array || value.isNull()) filter_settings::setAlphas(f, numbersOf(m, array, f.stops.count));
    }};

constexpr Property<GradientFilter> kRatios = {
    [](Ork1NativeCall& call, const GradientFilter& f) {
        return toArray(call.machine(), std::span(f.stops.ratios.data(), f.stops.count), std::identity());
    },
    [](Ork1Machine& m, GradientFilter& f, Ork1Atom value) {
        // Elements beyond the present number of stops are not even converted.
        if (Ork1Object* array = objectOf(value))
            filter_settings::setRatios(f, numbersOf(m, array, f.stops.count));
    }};

// For each class: its properties in the order of their natives, and those that the constructor's arguments
// set.
struct DropShadowClass {
    using Filter = DropShadowFilter;
    // access() compares the filter's type with this list before it casts, so a getter borrowed by
    // an object of another filter class does nothing.
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kDropShadow};
    // The position gives the numbers of the natives: property i is read by 2i + 1 and set by 2i +
    // 2. kColor, at index 2, has 5 and 6. Moving an entry changes what scripts reach under a
    // number.
    static constexpr Property<Filter> kProperties[] = {kDistance, kAngle,    kColor,     kAlpha,
                                                       kQuality,  kInner,    kKnockout,  kBlurX,
                                                       kBlurY,    kStrength, kHideObject};
    // The order of the script constructor's arguments, which is not that of the natives: quality
    // stands at index 4 above but at 7 here.
    static constexpr Property<Filter> kArguments[] = {kDistance, kAngle,    kColor,     kAlpha,
                                                      kBlurX,    kBlurY,    kStrength,  kQuality,
                                                      kInner,    kKnockout, kHideObject};
};

struct GlowClass {
    using Filter = GlowFilter;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kGlow};
    // Numbers count from each table's own start, so kColor has 1 and 2 here and not the 5 and 6 of
    // the drop shadow.
    static constexpr Property<Filter> kProperties[] = {kColor,    kAlpha, kQuality, kInner,
                                                       kKnockout, kBlurX, kBlurY,   kStrength};
    static constexpr Property<Filter> kArguments[] = {kColor,    kAlpha,   kBlurX, kBlurY,
                                                      kStrength, kQuality, kInner, kKnockout};
};

struct BevelClass {
    using Filter = BevelFilter;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kBevel};
    // A bevel has two colours, each with its alpha: kColor and kAlpha work on `color`,
    // kShadowColor and kShadowAlpha on `shadowColor`.
    static constexpr Property<Filter> kProperties[] = {kDistance,    kAngle,       kColor,   kAlpha,
                                                       kShadowColor, kShadowAlpha, kQuality, kStrength,
                                                       kKnockout,    kBlurX,       kBlurY,   kType<Filter>};
    static constexpr Property<Filter> kArguments[] = {kDistance,    kAngle,       kColor,        kAlpha,
                                                      kShadowColor, kShadowAlpha, kBlurX,        kBlurY,
                                                      kStrength,    kQuality,     kType<Filter>, kKnockout};
};

struct GradientClass {
    using Filter = GradientFilter;
    // Both gradient filters share one C++ class and one set of accessors, so access() must let
    // either type through. They are told apart by the flag given to construct().
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kGradientGlow,
                                                    BitmapFilter::kGradientBevel};
    static constexpr Property<Filter> kProperties[] = {kDistance, kAngle,    kColors,      kAlphas,
                                                       kRatios,   kBlurX,    kBlurY,       kQuality,
                                                       kStrength, kKnockout, kType<Filter>};
    // kColors must stay ahead of kAlphas and kRatios, as these two take no more elements than
    // there are stops.
    static constexpr Property<Filter> kArguments[] = {kDistance, kAngle,        kColors,  kAlphas,
                                                      kRatios,   kBlurX,        kBlurY,   kStrength,
                                                      kQuality,  kType<Filter>, kKnockout};
};

// --- The others

struct BlurClass {
    using Filter = BlurFilter;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kBlur};
    static constexpr Property<Filter> kProperties[] = {
        Field<&Filter::blurX, Blur>(), Field<&Filter::blurY, Blur>(), Field<&Filter::quality, Quality>()};
    // Here the arguments come in the order of the natives, so one table serves for both.
    static constexpr auto& kArguments = kProperties;
};

constexpr Property<ColorMatrixFilter> kColorMatrix = {
    [](Ork1NativeCall& call, const ColorMatrixFilter& f) {
        return floatsToOrk1Array(call.machine(), f.matrix);
    },
    [](Ork1Machine& m, ColorMatrixFilter& f, Ork1Atom value) {
        // The helper returns exactly as many floats as the matrix has, so the copy fits; a short
        // array is padded with zeros. A value that is no object keeps the old matrix, though
        // prepare() runs in either case.
        if (objectOf(value))
            std::ranges::copy(ork1ArrayToFloats(m, value, f.matrix.size()), f.matrix.begin());
        f.prepare();
    }};

struct ColorMatrixClass {
    using Filter = ColorMatrixFilter;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kColorMatrix};
    static constexpr Property<Filter> kProperties[] = {kColorMatrix};
    static constexpr auto& kArguments = kProperties;
};

// A constructor's colour is opaque, unless an alpha follows.
template <class Filter>
constexpr Property<Filter> kColorArgument = {
    nullptr, [](Ork1Machine& m, Filter& f, Ork1Atom value) { f.color = m.toInt32(value) | 0xFF000000; }};

// A `property` whose setter calls a method of the filter afterwards.
template <class Filter, auto property, auto afterwards>
constexpr Property<Filter> kThen = {Property<Filter>(property).get,
                                    [](Ork1Machine& m, Filter& f, Ork1Atom value) {
                                        // The order matters: `afterwards` has to see the new
                                        // value. The getter is taken over unchanged.
                                        Property<Filter>(property).set(m, f, value);
                                        (f.*afterwards)();
                                    }};

// Setting either side calls fitMatrix(), so that the weights are brought into line with the new
// size at once.
template <auto side>
constexpr Property<ConvolutionFilter> kMatrixSide =
    kThen<ConvolutionFilter, Field<side, MatrixSide>{}, &ConvolutionFilter::fitMatrix>;

constexpr Property<ConvolutionFilter> kWeights = {
    [](Ork1NativeCall& call, const ConvolutionFilter& f) {
        return floatsToOrk1Array(call.machine(), f.matrix);
    },
    [](Ork1Machine& m, ConvolutionFilter& f, Ork1Atom value) {
        Ork1Object* const array = objectOf(value);
        // Takes the array's own length, up to kMostWeights, and leaves it to fitMatrix() to bring
        // that into line with the sides. Unlike the colour matrix, a value that is no object is
        // not ignored: it empties the weights first.
        f.matrix = ork1ArrayToFloats(
            m, value, array ? std::clamp(array->getLength(), 0, filter_settings::kMostWeights) : 0);
        f.fitMatrix();
    }};

// A constructor takes just as many as the matrix has. Their sum is the divisor, unless one follows.
constexpr Property<ConvolutionFilter> kWeightsArgument = {
    nullptr, [](Ork1Machine& m, ConvolutionFilter& f, Ork1Atom value) {
        // Relies on the sides having been set by arguments 0 and 1. A 3 by 3 matrix takes nine
        // weights: an array of five gives four zeros, and no array gives nine.
        f.matrix = ork1ArrayToFloats(m, value, f.matrixX * f.matrixY);
    }};

struct ConvolutionClass {
    using Filter = ConvolutionFilter;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kConvolution};
    static constexpr Property<Filter> kProperties[] = {kMatrixSide<&Filter::matrixX>,
                                                       kMatrixSide<&Filter::matrixY>,
                                                       kWeights,
                                                       Field<&Filter::divisor, Number>(),
                                                       Field<&Filter::bias, Number>(),
                                                       Field<&Filter::preserveAlpha, Boolean>(),
                                                       Field<&Filter::clamp, Boolean>(),
                                                       Rgb<&Filter::color>(),
                                                       Alpha<&Filter::color>()};
    // Differs from kProperties in two places: the weights, and the colour, which a constructor
    // makes opaque. Alpha must come after the colour, which would otherwise overwrite it.
    static constexpr Property<Filter> kArguments[] = {
        kProperties[0], kProperties[1], kWeightsArgument,       kProperties[3], kProperties[4],
        kProperties[5], kProperties[6], kColorArgument<Filter>, kProperties[8]};
};

using Displacing = DisplacementMapFilter;

constexpr Property<Displacing> kMapBitmap = {[](Ork1NativeCall& call, const Displacing& f) {
                                                 // Each read makes a new script object around the
                                                 // same shared bitmap, so pixels drawn through that
                                                 // object are the filter's own map.
                                                 return f.mapBitmap ? newBitmapDataObject(call, f.mapBitmap)
                                                                    : Ork1Atom::undefined();
                                             },
                                             [](Ork1Machine&, Displacing& f, Ork1Atom value) {
                                                 // A value that is no bitmap object keeps the old
                                                 // map, but mapChanged() is called all the same.
                                                 if (auto bitmap = ork1BitmapDataOfAtom(value))
                                                     f.mapBitmap = std::move(bitmap);
                                                 f.mapChanged();
                                             }};

constexpr Property<Displacing> kMapPoint = {
    [](Ork1NativeCall& call, const Displacing& f) {
        // A new Point for each read: changing its x does not move the map, and a script has to
        // assign the point again.
        return newInstance(call, "zindo.geom.Point", {double(f.mapPoint.x), double(f.mapPoint.y)});
    },
    [](Ork1Machine& m, Displacing& f, Ork1Atom value) {
        // An unreadable value resets the point, whereas an unreadable map bitmap is ignored.
        if (!readPointObject(m, value, &f.mapPoint)) f.mapPoint = {};
    }};

// The components decide how the map is read, so changing one calls mapChanged() just as a new
// bitmap does.
template <auto component>
constexpr Property<Displacing> kComponent =
    kThen<Displacing, Field<component, Integer>{}, &Displacing::mapChanged>;

struct DisplacementClass {
    using Filter = Displacing;
    static constexpr BitmapFilter::Type kTypes[] = {BitmapFilter::kDisplacementMap};
    static constexpr Property<Filter> kProperties[] = {kMapBitmap,
                                                       kMapPoint,
                                                       kComponent<&Filter::componentX>,
                                                       kComponent<&Filter::componentY>,
                                                       Field<&Filter::scaleX, MapScale>(),
                                                       Field<&Filter::scaleY, MapScale>(),
                                                       Field<&Filter::mode, Mode>(),
                                                       Rgb<&Filter::color>(),
                                                       Alpha<&Filter::color>()};
    // As kProperties, except that the colour argument also makes the colour opaque until an alpha
    // follows.
    static constexpr Property<Filter> kArguments[] = {kProperties[0], kProperties[1],         kProperties[2],
                                                      kProperties[3], kProperties[4],         kProperties[5],
                                                      kProperties[6], kColorArgument<Filter>, kProperties[8]};
};

// --- The natives

constexpr uint32_t kGradientBevelConstructor = 1000;

// Goes from left to right, and the gradient and convolution setters depend on that. Properties
// without an argument keep the filter's defaults, and surplus arguments are ignored. An undefined
// that is passed explicitly still counts as an argument and is converted.
template <class Class>
void initFromArgs(Ork1NativeCall& call, typename Class::Filter& filter) {
    for (uint32_t i = 0; i < call.argumentCount && i < std::size(Class::kArguments); ++i)
        Class::kArguments[i].set(call.machine(), filter, call.arguments[i]);
}

template <class Class, auto... kind>
void construct(Ork1NativeCall& call) {
    // Called without `new`, a filter class does nothing.
    if (!call.construct) return;
    // `kind` reaches the filter's own constructor. Only the gradient classes pass one: false in
    // gradientFilterClass, true for the bevel.
    auto filter = std::make_shared<typename Class::Filter>(kind...);
    initFromArgs<Class>(call, *filter);
    if constexpr (std::is_same_v<Class, ConvolutionClass>) {
        // The divisor is argument 3, so one to three arguments lack it, and the sum of the weights
        // takes its place: nine weights of 1 give 9. With no arguments at all the filter's default
        // stays.
        const bool lacksDivisor = call.argumentCount > 0 && call.argumentCount < 4;
        if (lacksDivisor)
            filter->divisor = std::accumulate(filter->matrix.begin(), filter->matrix.end(), 0.0f);
    }
    // Comes last, so the object turns into a filter only after its arguments have been converted.
    attach(call.constructed(), std::move(filter));
}

// Natives from 1 on: the getter and the setter of each property.
template <class Class>
void access(Ork1NativeCall& call) {
    // Holding a Record of its own keeps the filter alive even if the setter's conversion runs a
    // script that drops the object.
    const Record record = ork1FilterOfAtom(call.thisValue);
    // The cast below is valid only for the types of this Class. For any other `this` the call's
    // result stays as it was.
    if (!record || !std::ranges::count(Class::kTypes, record->filterType())) return;
    auto& filter = static_cast<typename Class::Filter&>(*record);
    // Methods 5 and 6 both give index 2: (5 - 1) / 2 is 2, and (6 - 1) / 2 rounds down to 2.
    const auto& property = Class::kProperties[(call.method - 1) / 2];
    // Odd numbers are getters, even ones setters.
    if (call.method % 2) {
        call.result = property.get(call, filter);
    } else {
        property.set(call.machine(), filter, call.argument(0));
    }
}

template <class Class, auto... kind>
constexpr auto kMethods = [] {
    // Number 0 is the constructor, followed by two natives for each property. The drop shadow's
    // eleven properties give 23 entries, numbered 0 to 22.
    std::array<Ork1NativeMethod, 1 + 2 * std::size(Class::kProperties)> methods{
        {{0, construct<Class, kind...>}}};
    // All accessors are the same function, which tells them apart by call.method.
    for (uint32_t i = 1; i < methods.size(); ++i) methods[i] = {i, access<Class>};
    return methods;
}();

// The base class has no filter of its own to attach, so an object made from it gets no filter kind
// here.
void constructNothing(Ork1NativeCall&) {}

// Serves the filters of all classes, since it goes through the virtual-looking clone() of the
// Record and the prototype of `this`. The copy gets a filter of its own, but no properties that a
// script has added to the object.
void clone(Ork1NativeCall& call) {
    const Record record = ork1FilterOfAtom(call.thisValue);
    Ork1Object* const copy = record ? call.machine().newObject() : nullptr;
    if (!copy) return;
    if (const Ork1Property* proto = objectOf(call.thisValue)->findPropertyByCString("__proto__"))
        copy->setProto(proto->value);
    attach(copy, record->clone());
    call.result = Ork1Atom::rawObject(copy);
}

// Number 0 makes no filter, and 1 is the method that the filter classes have in common.
constexpr Ork1NativeMethod kBaseMethods[] = {{0, constructNothing}, {1, clone}};
constexpr Ork1NativeMethod kGradientBevelMethods[] = {
    {kGradientBevelConstructor, construct<GradientClass, true>}};

}  // namespace

// The caller gets a share in the object's filter, not a copy, so access() changes the object's
// own. Whoever needs independence calls clone(), as the two functions below do.
std::shared_ptr<BitmapFilter> ork1FilterOfAtom(Ork1Atom value) {
    Ork1Object* const object = objectOf(value);
    const auto* const record =
        isFilter(object) ? static_cast<const Record*>(object->behind().nativeData) : nullptr;
    return record ? *record : nullptr;
}

Ork1Atom filtersToOrk1Array(Ork1NativeCall& call, const DisplayObjectFilterList& filters) {
    // Iterating over a copy keeps the loop valid if such a script changes the clip's filters
    // meanwhile.
    const DisplayObjectFilterList copy(filters);  // constructors may be scripts
    Ork1Object* const array = call.machine().newArray();
    if (!array) return Ork1Atom::undefined();
    for (size_t i = 0; i < copy.size(); ++i) {
        if (copy[i].filterType() == BitmapFilter::kShader) continue;  // there is no such class
        const Ork1Atom object = newInstance(call, copy[i].className(), {});
        // The object gets a clone, so a script that changes it does not touch the filter list. If
        // no object was made, attach() ignores the null, and the element is pushed as it is.
        attach(objectOf(object), copy[i].clone());
        array->arrayPush(object);
    }
    return Ork1Atom::rawObject(array);
}

// Appends to `out` without clearing it. Elements that are no filters are skipped, and the loop
// ends early when the script's time is up.
void filtersFromOrk1Array(Ork1Machine& machine, Ork1Atom value, DisplayObjectFilterList* out) {
    Ork1Object* const array = objectOf(value);
    // The length is taken once. Elements that have gone since then read as undefined and are
    // skipped.
    for (int32_t i = 0, length = array ? array->getLength() : 0; i < length && !machine.isOutOfTime(); ++i) {
        const Ork1Atom element = elementOf(*array, i);
        // The rights last for one round of the loop, and the element has been fetched before they
        // begin.
        const AllRights rights(machine.player);  // pages make the filters that they set on clips of guests
        if (const Record filter = ork1FilterOfAtom(element)) out->append(filter->clone());
    }
}

const Ork1NativeClass dropShadowFilterClass{1101, kMethods<DropShadowClass>};
const Ork1NativeClass blurFilterClass{1102, kMethods<BlurClass>};
const Ork1NativeClass glowFilterClass{1103, kMethods<GlowClass>};
const Ork1NativeClass bevelFilterClass{1107, kMethods<BevelClass>};
const Ork1NativeClass gradientFilterClass{1108, kMethods<GradientClass, false>};
// Shares the class number 1108 with gradientFilterClass and adds just a constructor. Its number
// 1000 lies far beyond the 0 to 22 of that table, whose accessors serve both gradient types.
const Ork1NativeClass gradientBevelFilterClass{1108, kGradientBevelMethods};
const Ork1NativeClass convolutionFilterClass{1109, kMethods<ConvolutionClass>};
const Ork1NativeClass colorMatrixFilterClass{1110, kMethods<ColorMatrixClass>};
const Ork1NativeClass displacementMapFilterClass{1111, kMethods<DisplacementClass>};
const Ork1NativeClass bitmapFilterClass{1112, kBaseMethods};
