/*
 * Backs the script properties of a text format with a ScriptTextFormat whose fields, apart from
 * display, may be unset. Getters turn an unset field into null, and setters given null clear it
 * again. Numbers and switches share accessors made by macros, because they differ only in how a
 * value is converted; strings, alignment, display and tab stops have accessors of their own.
 * Values are converted before they are stored, so a getter may return something other than what
 * the script wrote.
 */
#include "api/text/text_format.h"

#include <algorithm>
#include <cmath>

#include "api/integration/toplevel.h"
#include "api/text/text_format.natives.h"
#include "foundation/numbers.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Clamps after rounding, so a margin that rounds below zero is stored as 0. Indents and leading go
// through roundedForFormat alone and are not clamped here.
int32_t toMargin(double number) {
    return std::max(roundedForFormat(number), 0);
}

// The cast keeps the bits of the signed integer, so -1 is stored as 0xFFFFFFFF.
uint32_t toColor(double number) {
    return static_cast<uint32_t>(doubleToInt32(number));
}

double asItIs(double number) {
    return number;
}

// Unset text becomes null, while text that is set but empty becomes an empty string, so scripts
// can tell the two apart.
String* textOrNull(NativeCall& call, const std::optional<std::u16string>& text) {
    return text ? call.core.newString(*text) : nullptr;
}

// Copies the characters, so the format does not depend on how long the script's string lives.
std::optional<std::u16string> unitsOrNone(const String* text) {
    return text ? std::optional(std::u16string(text->view())) : std::nullopt;
}

}  // namespace

TextFormatObject* TextFormatObject::make(PlayerToplevel& top) {
    return static_cast<TextFormatObject*>(top.playerClass(TextFormatNatives::kClass)->newInstance());
}

// The name is pasted into the method's name and used as the field's name too, so both must be
// spelled alike.
#define GETTER(name)                                                                                   \
    Atom TextFormatNatives::get_##name(NativeCall& call, TextFormatObject* self) {                     \
        return self->format.name ? PlayerToplevel::of(call).toAtom(*self->format.name) : Atom::null(); \
    }
// Null unsets the switch and any other value is converted to a Boolean. A stored false is
// therefore different from unset, which reads back as null.
#define SWITCH(name)                                                                                      \
    GETTER(name)                                                                                          \
    void TextFormatNatives::set_##name(NativeCall&, TextFormatObject* self, Atom value) {                 \
        self->format.name = value.isNull() ? std::nullopt : std::optional<bool>(OrkCore::boolean(value)); \
    }
// "20px" changes nothing.
#define NUMBER(name, convert)                                                                  \
    GETTER(name)                                                                               \
    void TextFormatNatives::set_##name(NativeCall& call, TextFormatObject* self, Atom value) { \
        if (value.isNull()) return self->format.name.reset();                                  \
        const double number = call.core.number(value);                                         \
        if (std::isfinite(number)) self->format.name = convert(number);                        \
    }
// The second argument is the conversion, run only on finite numbers. After size = 12, setting NaN
// or infinity leaves 12 in place, while null clears it.
NUMBER(size, roundedForFormat)
NUMBER(color, toColor)
SWITCH(bold)
SWITCH(italic)
SWITCH(underline)
SWITCH(kerning)
SWITCH(bullet)
NUMBER(letterSpacing, asItIs)
NUMBER(leftMargin, toMargin)
NUMBER(rightMargin, toMargin)
NUMBER(indent, roundedForFormat)
NUMBER(blockIndent, roundedForFormat)
NUMBER(leading, roundedForFormat)
#undef NUMBER
#undef SWITCH
#undef GETTER

String* TextFormatNatives::get_font(NativeCall& call, TextFormatObject* self) {
    return textOrNull(call, self->format.font);
}

void TextFormatNatives::set_font(NativeCall&, TextFormatObject* self, String* value) {
    // The name goes through setFontFromChars, unlike url and target, which are copied as given.
    value ? self->format.setFontFromChars(value->view()) : self->format.font.reset();
}

String* TextFormatNatives::get_url(NativeCall& call, TextFormatObject* self) {
    return textOrNull(call, self->format.url);
}

void TextFormatNatives::set_url(NativeCall&, TextFormatObject* self, String* value) {
    self->format.url = unitsOrNone(value);
}

String* TextFormatNatives::get_target(NativeCall& call, TextFormatObject* self) {
    return textOrNull(call, self->format.target);
}

void TextFormatNatives::set_target(NativeCall&, TextFormatObject* self, String* value) {
    self->format.target = unitsOrNone(value);
}

String* TextFormatNatives::get_align(NativeCall& call, TextFormatObject* self) {
    // The stored number is an index into kAlignNames, so that table and alignByName must agree on
    // the order.
    return self->format.align ? call.core.internStringUTF8(kAlignNames[*self->format.align]) : nullptr;
}

void TextFormatNatives::set_align(NativeCall& call, TextFormatObject* self, String* value) {
    if (!value) return self->format.align.reset();
    const int32_t align = alignByName(value->toUTF8().c_str());
    // Throws before the store, so an unknown name leaves the earlier alignment as it was.
    if (align < 0) call.toplevel().throwArgumentError(ErrorId::kNotAcceptedValue, "align");
    self->format.align = align;
}

String* TextFormatNatives::get_display(NativeCall& call, TextFormatObject* self) {
    return call.core.internStringUTF8(kDisplayNames[self->format.display]);
}

void TextFormatNatives::set_display(NativeCall&, TextFormatObject* self, String* value) {
    // Null matches no name because of the test inside the lambda, so null and unknown names both
    // end up as block instead of throwing as align does. The position found becomes the Display
    // value, the second name giving Display(1), so the names must stand in the order of the enum.
    const auto* found = std::ranges::find_if(
        kDisplayNames, [value](const char* name) { return value && value->equalsLatin1(name); });
    self->format.display = found == std::end(kDisplayNames)
                               ? ScriptTextFormat::kBlock
                               : ScriptTextFormat::Display(found - kDisplayNames);
}

ArrayObject* TextFormatNatives::get_tabStops(NativeCall& call, TextFormatObject* self) {
    // Unset gives null, but a list that was set empty gives an empty array. The array is new on
    // each read, so a script that changes it must assign it back to affect the format.
    if (!self->format.tabStops) return nullptr;
    ArrayObject* const stops = ArrayObject::make(call.toplevel());
    for (const int32_t stop : *self->format.tabStops) stops->push(call.core.intToAtom(stop));
    return stops;
}

void TextFormatNatives::set_tabStops(NativeCall& call, TextFormatObject* self, ArrayObject* value) {
    if (!value) return self->format.tabStops.reset();
    // At most kMostTabStops entries are taken and the rest of a longer array is ignored. They are
    // collected here and moved into the format at the end, so an exception during a conversion
    // leaves the earlier stops whole.
    Unwound<std::vector<int32_t>> stops(std::min<uint32_t>(value->length(), kMostTabStops));
    for (uint32_t i = 0; i < stops->size(); ++i)
        (*stops)[i] = roundedForFormat(call.core.number(value->getUintProperty(i)));
    self->format.tabStops = std::move(*stops);
}

}  // namespace ork2
