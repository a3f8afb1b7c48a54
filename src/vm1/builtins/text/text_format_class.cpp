/*
 * Makes TextFormat objects and gives scripts their properties. The values live in a
 * ScriptTextFormat that the object owns as native data, mostly as optionals, so that "not set" can
 * be told from any real value. A property write passes through set, which unsets or hands the
 * value to a take function, and that one converts and stores; a read goes through get and the
 * valueOf overload for the stored type. Both the constructor and newTextFormatObject end in
 * makeTextFormat, which attaches the data and the accessors.
 */
#include "vm1/builtins/text/text_format_class.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <type_traits>

#include "foundation/numbers.h"
#include "text/classic/script_text_format.h"
#include "vm1/builtins/native_properties.h"
#include "vm1/builtins/text/text_field_class.h"
#include "vm1/ork1_machine.h"

// TextFormat. A property that is not set reads null, and null or undefined unset it.
namespace {

using Machine = Ork1Machine;
using Format = ScriptTextFormat;
// The constructor is method 0 and the accessors count up from 1 in the same class, so
// kGetTextExtent has to stay behind the last accessor number.
constexpr uint32_t kClass = 110, kFirstAccessor = 1, kGetTextExtent = 43;

// --- From values of scripts

std::u16string toText(Machine& m, Ork1Atom value) {
    return m.toString(value)->chars();
}
bool toSwitch(Machine& m, Ork1Atom value) {
    return m.toBoolean(value);
}
double asItIs(Machine&, double number) {
    return number;
}
int32_t toInteger(Machine&, double number) {
    return doubleToInt32(number);
}
int32_t toRounded(Machine& m, double number) {  // older movies cut the fraction off
    // In a version 7 movie 12.7 gives 12 and -3.9 gives -3.
    return m.version() >= 8 ? roundedForFormat(number) : doubleToInt32(number);
}
int32_t toMargin(Machine& m, double number) {
    // Negative margins become 0, in movies of all versions.
    return std::max(toRounded(m, number), 0);
}
int32_t toIndent(Machine& m, double number) {
    // From version 8 on an indent may be negative: -5 stays -5 there and becomes 0 in older
    // movies.
    return m.version() >= 8 ? toRounded(m, number) : toMargin(m, number);
}

template <auto member, auto convert>
void take(Machine& m, Format& format, Ork1Atom value) {
    // Assigning to the optional also marks the property as set.
    format.*member = convert(m, value);
}
// "20px" changes nothing.
template <auto member, auto convert>
void takeNumber(Machine& m, Format& format, Ork1Atom value) {
    const double number = m.toNumber(value);
    // A number that is not finite leaves the property as it was: a set one keeps its value, an
    // unset one stays unset.
    if (std::isfinite(number)) format.*member = convert(m, number);
}
void takeFont(Machine& m, Format& format, Ork1Atom value) {
    format.setFontFromChars(toText(m, value));
}
void takeAlign(Machine& m, Format& format, Ork1Atom value) {
    format.setAlignFromName(bytesOf(m, value).c_str());
}
void takeTabStops(Machine& m, Format& format, Ork1Atom value) {
    Ork1Object* const list = m.toObject(&value);
    // The length is a script's to choose, so it is held between 0 and kMostTabStops before memory
    // is taken for it. A value that gives no object counts as an empty list.
    std::vector<int32_t> stops(list ? std::clamp(list->getLength(), 0, kMostTabStops) : 0);
    for (size_t i = 0; i < stops.size(); ++i) {
        Ork1Atom element;
        list->getElement(static_cast<int32_t>(i), &element);
        stops[i] = toRounded(m, m.toNumber(element));
    }
    // An empty list empties tab stops that are set, but leaves unset ones unset, so they go on
    // reading null.
    if (format.tabStops || !stops.empty()) format.tabStops = std::move(stops);
}

// --- To values of scripts

Ork1Atom valueOf(Machine& m, const std::u16string& text) {
    return Ork1Atom::string(Ork1String::fromUtf16(m.player, text.c_str(), m.version()));
}
// Needed beside the template below: as an exact match that is no template it wins for bool, which
// would otherwise be answered as a number.
Ork1Atom valueOf(Machine&, bool on) {
    return Ork1Atom::boolean(on);
}
Ork1Atom valueOf(Machine& m, const std::vector<int32_t>& numbers) {
    // A new array for each read. Changing its elements does not reach the format; a script has to
    // assign the array back.
    Ork1Object* const array = m.newArray();
    for (size_t i = 0; array && i < numbers.size(); ++i) array->arrayPush(m.integer(numbers[i]));
    return m.objectAtom(array);
}
template <class Number>
Ork1Atom valueOf(Machine& m, Number number) {
    return m.number(number);
}

// --- Properties

using Take = void (*)(Machine& m, Format& format, Ork1Atom value);

bool isGiven(Ork1Atom value) {
    return !value.isUndefined() && !value.isNull();
}

template <auto member>
Ork1Atom get(Machine& m, Format& format) {
    return format.*member ? valueOf(m, *(format.*member)) : Ork1Atom::null();
}
template <auto member, Take takeValue>
void set(Machine& m, Format& format, Ork1Atom value) {
    // Null and undefined never get to the take functions, so these need not tell them from real
    // values.
    if (isGiven(value)) return takeValue(m, format, value);
    (format.*member).reset();
}
template <auto member, auto convert>
constexpr NativeProperty<Format> property(const char* name) {
    return {name, get<member>, set<member, take<member, convert>>};
}
template <auto member, auto convert>
constexpr NativeProperty<Format> numberProperty(const char* name) {
    return {name, get<member>, set<member, takeNumber<member, convert>>};
}

Ork1Atom getAlign(Machine& m, Format& format) {
    if (!format.align) return Ork1Atom::null();
    // A stored value beyond the names reads as the first name.
    return m.text(kAlignNames[uint32_t(*format.align) < std::size(kAlignNames) ? *format.align : 0]);
}

Ork1Atom getDisplay(Machine& m, Format& format) {
    // display is no optional: it has a value at all times, so this pair does without the templates
    // for null and unsetting.
    return m.text(kDisplayNames[format.display]);
}
void setDisplay(Machine& m, Format& format, Ork1Atom value) {
    const auto* found = std::ranges::find(kDisplayNames, bytesOf(m, value));
    // An unknown name sets kBlock instead of leaving the old value. The position in kDisplayNames
    // is the enum value, so both must keep the same order.
    format.display =
        found == std::end(kDisplayNames) ? Format::kBlock : Format::Display(found - kDisplayNames);
}

// The first 17 rows, "font" to "display". Movies before version 8 get no accessors for "kerning"
// and "letterSpacing" behind them, so a new property for all movies has to go in front of those
// two and raise this count.
constexpr size_t kPropertiesBefore8 = 17;
constexpr NativeProperty<Format> kProperties[] = {
    {"font", get<&Format::font>, set<&Format::font, takeFont>},
    numberProperty<&Format::size, toRounded>("size"),
    numberProperty<&Format::color, toInteger>("color"),
    property<&Format::url, toText>("url"),
    property<&Format::target, toText>("target"),
    property<&Format::bold, toSwitch>("bold"),
    property<&Format::italic, toSwitch>("italic"),
    property<&Format::underline, toSwitch>("underline"),
    {"align", getAlign, set<&Format::align, takeAlign>},
    numberProperty<&Format::leftMargin, toMargin>("leftMargin"),
    numberProperty<&Format::rightMargin, toMargin>("rightMargin"),
    numberProperty<&Format::indent, toIndent>("indent"),
    numberProperty<&Format::leading, toIndent>("leading"),
    numberProperty<&Format::blockIndent, toIndent>("blockIndent"),
    {"tabStops", get<&Format::tabStops>, set<&Format::tabStops, takeTabStops>},
    property<&Format::bullet, toSwitch>("bullet"),
    {"display", getDisplay, setDisplay},
    property<&Format::kerning, toSwitch>("kerning"),
    numberProperty<&Format::letterSpacing, asItIs>("letterSpacing"),
};

void access(Ork1NativeCall& call) {
    // On a `this` that is no TextFormat the accessors do nothing.
    if (Format* format = textFormatOf(call.thisValue))
        accessProperty<Format>(call, kProperties, kFirstAccessor, *format);
}

// --- Making

void makeTextFormat(Machine& m, Ork1Object& object, Format format) {
    // Both lists are made once; the comparison below picks the second one from version 8 on. The
    // shorter is a prefix of the longer, so a name has the same accessor number in both.
    static const std::string names[] = {propertyNames<Format>({kProperties, kPropertiesBefore8}),
                                        propertyNames<Format>(kProperties)};
    // The object owns the format from here on, and the function given with it deletes it as the
    // type it was made as.
    object.setNativeData(new Format(std::move(format)),
                         [](Ork1Object*, void* data) { delete static_cast<Format*>(data); });
    // textFormatOf casts the native data on the strength of this kind alone, so the kind and the
    // data must be set together.
    object.kind = kTextFormatObject;
    object.addNativeAccessors(names[m.version() >= 8].c_str(), kClass, kFirstAccessor);
    object.setMemberByName("getTextExtent", m.objectAtom(m.createNativeFunction(kClass, kGetTextExtent)));
}

void construct(Ork1NativeCall& call) {
    // In the order of the constructor's arguments. Numbers go through toInteger here and not
    // through the conversions of the properties: a size of 12.7 becomes 12 in every version, and a
    // margin of -5 is kept, where writing leftMargin would give 0.
    constexpr Take kArguments[] = {
        takeFont,
        takeNumber<&Format::size, toInteger>,
        takeNumber<&Format::color, toInteger>,
        take<&Format::bold, toSwitch>,
        take<&Format::italic, toSwitch>,
        take<&Format::underline, toSwitch>,
        take<&Format::url, toText>,
        take<&Format::target, toText>,
        takeAlign,
        takeNumber<&Format::leftMargin, toInteger>,
        takeNumber<&Format::rightMargin, toInteger>,
        takeNumber<&Format::indent, toInteger>,
        takeNumber<&Format::leading, toInteger>,
        takeNumber<&Format::letterSpacing, asItIs>,
        take<&Format::kerning, toSwitch>,
    };
    Ork1Object* const object = call.constructed();
    if (!object) return;
    // Filled apart from the object, which stays untouched until all arguments are converted.
    Format format;
    for (uint32_t i = 0; i < std::size(kArguments); ++i)
        if (isGiven(call.argument(i))) kArguments[i](call.machine(), format, call.arguments[i]);
    // Asked after the conversions, as these may run scripts that make something else of the
    // object. An object that already has a kind keeps its data.
    if (object->kind == kPlainObject) makeTextFormat(call.machine(), *object, std::move(format));
}

constexpr Ork1NativeMethod kMethods[] = {{0, construct}, {kGetTextExtent, getTextExtent}};
constexpr auto kAccessors = accessorMethods<std::size(kProperties)>(kFirstAccessor, access);

}  // namespace

ScriptTextFormat* textFormatOf(Ork1Atom value) {
    // The kind is checked before the cast, as native data of other kinds has another type.
    const bool isOne = value.isObject() && value.object()->kind == kTextFormatObject;
    return isOne ? static_cast<ScriptTextFormat*>(value.object()->behind().nativeData) : nullptr;
}

Ork1Atom newTextFormatObject(Ork1Machine& machine, ScriptTextFormat format) {
    Ork1Object* const object = machine.newObject();
    // Without an object the format is dropped and the caller gets undefined.
    if (!object) return Ork1Atom::undefined();
    machine.setPrototypeFromClass(object, machine.makeName("TextFormat"));
    makeTextFormat(machine, *object, std::move(format));
    return machine.objectAtom(object);
}

// Methods and accessors are two tables of one class number.
const Ork1NativeClass textFormatClass{kClass, kMethods};
const Ork1NativeClass textFormatPropertiesClass{kClass, kAccessors};
