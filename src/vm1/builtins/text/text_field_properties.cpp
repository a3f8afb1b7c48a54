/*
 * Gives scripts the properties of a text field, from its text and colours to scrolling and glyph
 * smoothing. Two tables pair each name with a getter and, where it can be written, a setter; the
 * accessor methods are derived from these tables, so a call leads through access to one row.
 * access asks thisField for the field, lets the row work on it and calls showChange when
 * accessProperty answers true. Setters such as setTabIndex and setAmount convert the value first
 * and then check that the display object is still there. Whatever depends on lines brings the
 * layout up to date before it is read or set.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "foundation/strings/byte_text.h"
#include "text/classic/bound_variables.h"
#include "text/classic/editing/restrict_set.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/render_settings.h"
#include "text/classic/script_properties.h"
#include "text/classic/script_text_format.h"
#include "text/classic/set_text.h"
#include "text/classic/text_field.h"
#include "vm1/builtins/native_properties.h"
#include "vm1/builtins/text/style_sheet.h"
#include "vm1/builtins/text/text_field_class.h"
#include "vm1/ork1_machine.h"

// The properties of TextField. Converting a value may run a script that removes the field.
namespace {

using Machine = Ork1Machine;

// Null and undefined both mean "no value" to the setters of variable, restrict and tabIndex.
bool isNothing(Ork1Atom value) {
    return value.isUndefined() || value.isNull();
}

// --- The text

Ork1Atom getPlainText(Machine& m, TextField& field) {
    // The string is kept with the edit count it was made at, so repeated reads of an unchanged
    // field share one string. An undefined atom means that none has been made yet. Code that
    // changes the text has to move editCount, or this goes on answering the old text.
    auto& [text, edit] = field.readText;
    if (text.get().isUndefined() || edit != field.editCount()) {
        text = m.text(getText(field, 0, field.textLength()).c_str(), field.movieVersion());
        edit = field.editCount();
    }
    return text;
}
Ork1Atom getHtml(Machine& m, TextField& field) {
    return m.text(getHtmlTextProperty(field).value_or("").c_str(), field.movieVersion());
}
template <bool html>
void setAllText(Machine& m, TextField& field, Ork1Atom value) {
    const std::string text = bytesFor(field, m, value);
    // The answer of setText decides whether the field is shown anew, but the bound variable is
    // written in either case.
    if (setText(field, text, html, LinkWriters::ofRunningScript(field))) showChange(field);
    storeToVariable(field);
}

Ork1Atom getLength(Machine& m, TextField& field) {
    return m.integer(field.textLength());
}

Ork1Atom getVariable(Machine& m, TextField& field) {
    // An empty name stands for "no variable", so writing null, undefined or "" reads back as null.
    return field.variableName.empty() ? Ork1Atom::null() : m.text(field.variableName.c_str());
}
void setVariable(Machine& m, TextField& field, Ork1Atom value) {
    // The asker is noted before the name is set, so setVariableName already finds it in the field.
    field.variableChooser = m.nativeCall->asker();
    setVariableName(field, isNothing(value) ? "" : bytesOf(m, value));
    showChange(field);
}

Ork1Atom getSheet(Machine&, TextField& field) {
    return styleSheetOf(field);
}
void setSheet(Machine& m, TextField& field, Ork1Atom value) {
    // A value that is no object takes the sheet away. Without a sheet there is nothing to take
    // away, and the field is not shown anew.
    if (!value.isObject() && !field.styleSheet) return;
    setStyleSheet(field, value.isObject() ? newStyleSheetRef(m, value) : nullptr);
    showChange(field);
}

// --- Switches

template <TextField::Flag flag, bool whenSet = true>
Ork1Atom getFlag(Machine&, TextField& field) {
    // With whenSet false the property is the opposite of the flag: "selectable" reads true while
    // kNoSelect is clear.
    return Ork1Atom::boolean(field.hasFlag(flag) == whenSet);
}
template <TextField::Flag flag, bool whenSet = true>
void setFlag(Machine& m, TextField& field, Ork1Atom value) {
    // The comparison turns the value round for whenSet false: selectable = true gives true ==
    // false, so kNoSelect is cleared.
    changeFlag(field, flag, m.toBoolean(value) == whenSet);
}

template <bool TextField::*member>
Ork1Atom getSwitch(Machine&, TextField& field) {
    return Ork1Atom::boolean(field.*member);
}
template <bool TextField::*member>
void setSwitch(Machine& m, TextField& field, Ork1Atom value) {
    field.*member = m.toBoolean(value);
}

// --- Input

Ork1Atom getType(Machine& m, TextField& field) {
    return m.text(field.hasFlag(TextField::kReadOnly) ? "dynamic" : "input");
}
void setType(Machine& m, TextField& field, Ork1Atom value) {
    const std::string type = bytesOf(m, value);
    // Case does not matter here, and a text other than these two leaves the field as it was.
    if (equalsNoCase(type.c_str(), "dynamic")) changeFlag(field, TextField::kReadOnly, true);
    if (equalsNoCase(type.c_str(), "input")) changeFlag(field, TextField::kReadOnly, false);
}

Ork1Atom getMaxChars(Machine& m, TextField& field) {
    // 0 stands for "no limit set" and reads as null.
    return field.maxChars ? m.integer(field.maxChars) : Ork1Atom::null();
}
void setMaxChars(Machine& m, TextField& field, Ork1Atom value) {
    field.maxChars = m.toInt32(value);
}

Ork1Atom getRestrictText(Machine& m, TextField& field) {
    return field.restrict ? m.text(field.restrict->c_str(), field.movieVersion()) : Ork1Atom::null();
}
void setRestrictText(Machine& m, TextField& field, Ork1Atom value) {
    // An absent set and an empty one are different: null gives nullopt and reads back as null,
    // while "" is kept as an empty text.
    setRestrict(field, isNothing(value) ? std::nullopt : std::optional(bytesFor(field, m, value)));
}

Ork1Atom getTabIndex(Machine& m, TextField& field) {
    const int32_t index = field.displayObject->ext->tabIndex;
    // -1 marks a field without an index, so a script that writes -1 also reads undefined
    // afterwards.
    return index == -1 ? Ork1Atom::undefined() : m.integer(index);
}
void setTabIndex(Machine& m, TextField& field, Ork1Atom value) {
    const int32_t index = isNothing(value) ? -1 : m.toInt32(value);
    // Checked after the conversion above, which may have run a script that removed the field.
    if (field.displayObject) field.displayObject->setTabIndex(index);
}

// --- Colours

uint32_t opaque(Machine& m, Ork1Atom value) {
    // Fields keep colours with full alpha, and the getters mask it off again: 0x00FF00 is stored
    // as 0xFF00FF00 and reads as 0x00FF00. -1 becomes 0xFFFFFFFF and reads as 0xFFFFFF.
    return 0xFF000000 | static_cast<uint32_t>(m.toInt32(value));
}

template <uint32_t FieldLooks::*member>
Ork1Atom getColor(Machine& m, TextField& field) {
    return m.integer(field.*member & 0xFFFFFF);
}
template <uint32_t FieldLooks::*member>
void setColor(Machine& m, TextField& field, Ork1Atom value) {
    field.*member = opaque(m, value);
}

Ork1Atom getTextColor(Machine& m, TextField& field) {
    return m.integer(field.defaultFormat.color & 0xFFFFFF);
}
void setTextColor(Machine& m, TextField& field, Ork1Atom value) {
    field.setTextColor(opaque(m, value));
}

// --- Size and scrolling. Lines count from 1

constexpr const char* kAutoSizeNames[] = {"none", "left", "center", "right"};

Ork1Atom getAutoSize(Machine& m, TextField& field) {
    return m.text(kAutoSizeNames[field.autoSize]);
}
void setAutoSize(Machine& m, TextField& field, Ork1Atom value) {
    // A boolean true counts as 1, which is "left"; false and unknown texts stay 0, which is
    // "none".
    int mode = value.type() == Ork1Atom::kBoolean && value.isTrue();
    const std::string name = bytesOf(m, value);
    // The place of a name in kAutoSizeNames is its AutoSize value, so "Center" gives 2. The search
    // starts at 1 because 0 is what remains when nothing matches.
    for (int each = 1; each < std::ssize(kAutoSizeNames); ++each)
        if (equalsNoCase(name.c_str(), kAutoSizeNames[each])) mode = each;
    field.setAutoSize(static_cast<TextField::AutoSize>(mode));
}

// What depends on the lines is asked for only when they are up to date.
template <int32_t (*measure)(TextField&)>
Ork1Atom getMeasure(Machine& m, TextField& field) {
    validateSizeAndLayout(field);
    return m.integer(measure(field));
}

template <void (*set)(TextField&, int32_t)>
void setMeasure(Machine& m, TextField& field, Ork1Atom value) {
    // The value is converted before the layout is validated, since a script run by the conversion
    // could change the text and make the lines stale again.
    const int32_t amount = m.toInt32(value);
    validateSizeAndLayout(field);
    set(field, amount);
}

// --- Smoothing of the glyphs

using Settings = TextRenderSettings;
// The order is that of the stored numbers: setSmoothing saves a name's position, and the getters
// use the number as an index.
constexpr const char* kGridFitNames[] = {"none", "pixel", "subpixel"};
constexpr const char* kAntiAliasNames[] = {"normal", "advanced"};

Ork1Atom getGridFit(Machine& m, TextField& field) {
    const int32_t type = gridFitTypeOf(ensureTextRenderSettings(*field.displayObject));
    // A stored type beyond the names reads as undefined instead of reaching past the array.
    return type < std::ssize(kGridFitNames) ? m.text(kGridFitNames[type]) : Ork1Atom::undefined();
}
Ork1Atom getAntiAlias(Machine& m, TextField& field) {
    // The comparison serves as index: kAdvanced picks entry 1, and whatever else is stored reads
    // as "normal".
    return m.text(kAntiAliasNames[antiAliasTypeOf(*field.displayObject) == Settings::kAdvanced]);
}
template <int32_t Settings::*member, auto& names>
void setSmoothing(Machine& m, TextField& field, Ork1Atom value) {
    // The match is exact, unlike that of type and autoSize: "subpixel" stores 2, "SubPixel"
    // changes nothing.
    const auto* found = std::ranges::find(names, bytesOf(m, value));
    if (found != std::end(names)) changeSmoothing(field, member, static_cast<int32_t>(found - names));
}

template <float Settings::*member>
Ork1Atom getAmount(Machine& m, TextField& field) {
    return m.number(ensureTextRenderSettings(*field.displayObject).*member);
}
template <float Settings::*member, int limit>
void setAmount(Machine& m, TextField& field, Ork1Atom value) {
    double amount = m.toNumber(value);
    // Movies before version 9 keep the amount as given; later ones have it held between -limit and
    // limit.
    if (field.movieVersion() >= 9) amount = std::clamp<double>(amount, -limit, limit);
    if (field.displayObject)
        ensureTextRenderSettings(*field.displayObject).*member = static_cast<float>(amount);
}

// --- The tables

using F = TextField;
using Property = NativeProperty<TextField>;

template <F::Flag flag, bool whenSet = true>
constexpr Property flagProperty(const char* name) {
    return {name, getFlag<flag, whenSet>, setFlag<flag, whenSet>};
}

// Accessors are numbered by the place of a row, and the names are listed in the same order, so one
// row must hold both sides of a property. Rows with a single function have no setter.
constexpr Property kProperties[] = {
    {"scroll", getMeasure<topLine>, setMeasure<setTopLine>},
    {"maxscroll", getMeasure<lastTopLine>},
    {"borderColor", getColor<&F::borderColor>, setColor<&F::borderColor>},
    {"backgroundColor", getColor<&F::backgroundColor>, setColor<&F::backgroundColor>},
    {"textColor", getTextColor, setTextColor},
    {"tabIndex", getTabIndex, setTabIndex},
    {"autoSize", getAutoSize, setAutoSize},
    {"text", getPlainText, setAllText<false>},
    {"type", getType, setType},
    {"htmlText", getHtml, setAllText<true>},
    {"variable", getVariable, setVariable},
    {"hscroll", getMeasure<sideways>, setMeasure<setSideways>},
    {"maxhscroll", getMeasure<mostSideways>},
    {"maxChars", getMaxChars, setMaxChars},
    flagProperty<F::kUseOutlines>("embedFonts"),
    flagProperty<F::kHtml>("html"),
    flagProperty<F::kBorder>("border"),
    flagProperty<F::kBackground>("background"),
    flagProperty<F::kWordWrap>("wordWrap"),
    flagProperty<F::kPassword>("password"),
    flagProperty<F::kMultiline>("multiline"),
    flagProperty<F::kNoSelect, false>("selectable"),
    {"length", getLength},
    {"bottomScroll", getMeasure<bottomLine>},
    {"textWidth", getMeasure<textWidth>},
    {"textHeight", getMeasure<textHeight>},
    {"restrict", getRestrictText, setRestrictText},
    {"condenseWhite", getSwitch<&F::condenseWhite>, setSwitch<&F::condenseWhite>},
    {"mouseWheelEnabled", getSwitch<&F::mouseWheelEnabled>, setSwitch<&F::mouseWheelEnabled>},
    {"styleSheet", getSheet, setSheet},
};

// The class library binds these.
constexpr Property kSmoothingProperties[] = {
    {"gridFitType", getGridFit, setSmoothing<&Settings::gridFitType, kGridFitNames>},
    {"antiAliasType", getAntiAlias, setSmoothing<&Settings::antiAliasType, kAntiAliasNames>},
    {"thickness", getAmount<&Settings::thickness>, setAmount<&Settings::thickness, kMostThickness>},
    {"sharpness", getAmount<&Settings::sharpness>, setAmount<&Settings::sharpness, kMostSharpness>},
};

template <auto& properties, uint32_t first>
void access(Ork1NativeCall& call) {
    // Null when `this` has no field; the call then does nothing.
    TextField* field = thisField(call);
    if (field && accessProperty<TextField>(call, properties, first, *field)) showChange(*field);
}

// Both tables are registered under class 104, so their method numbers must not overlap: one range
// starts at 1, the other at 300. Keep the first table small enough to end below that.
constexpr uint32_t kClass = 104, kFirstAccessor = 1, kFirstSmoothingAccessor = 300;
constexpr auto kAccessors =
    accessorMethods<std::size(kProperties)>(kFirstAccessor, access<kProperties, kFirstAccessor>);
constexpr auto kSmoothingAccessors = accessorMethods<std::size(kSmoothingProperties)>(
    kFirstSmoothingAccessor, access<kSmoothingProperties, kFirstSmoothingAccessor>);

}  // namespace

void installFieldProperties(Ork1Object& field) {
    // Built on the first call and kept, so later calls use the same list.
    static const std::string names = propertyNames<TextField>(kProperties);
    field.addNativeAccessors(names.c_str(), kClass, kFirstAccessor);
}

const Ork1NativeClass textFieldPropertiesClass{kClass, kAccessors};
const Ork1NativeClass textFieldSmoothingClass{kClass, kSmoothingAccessors};
