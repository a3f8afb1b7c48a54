// TextField: its making and its properties. The methods are in text_field_methods.cpp.
#include "api/text/text_field.h"

#include <algorithm>
#include <cmath>

#include "api/integration/toplevel.h"
#include "api/text/style_sheet.h"
#include "api/text/text_field.natives.h"
#include "player/calls/api_text.h"
#include "text/classic/editing/restrict_set.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/image_clips.h"
#include "text/classic/lines/auto_size.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/script_properties.h"
#include "text/classic/set_text.h"

namespace ork2 {
namespace {

using Self = TextFieldObject;
using Settings = TextRenderSettings;

constexpr int32_t kSizeOfNewField = 100;  // pixels
// Scripts see colors without alpha, while the field stores them opaque: 0x336699 is kept as
// 0xFF336699 and read back as 0x336699.
constexpr uint32_t kOpaque = 0xFF000000;

constexpr Choice<bool> kReadOnlyTypes[] = {{"dynamic", true}, {"input", false}};
constexpr Choice<TextField::AutoSize> kAutoSizes[] = {{"none", TextField::kFixedSize},
                                                      {"left", TextField::kSizeFromLeft},
                                                      {"center", TextField::kSizeFromCenter},
                                                      {"right", TextField::kSizeFromRight}};
// get_antiAliasType indexes this table with a bool, so "normal" must stay first and "advanced"
// second.
constexpr Choice<int32_t> kAntiAliasTypes[] = {{"normal", Settings::kNormal},
                                               {"advanced", Settings::kAdvanced}};
// get_gridFitType uses the setting's value as an index here, so the entries must stand in the
// order of those values.
constexpr Choice<int32_t> kGridFitTypes[] = {
    {"none", Settings::kNoFit}, {"pixel", Settings::kPixelFit}, {"subpixel", Settings::kSubpixelFit}};

// Serves both text and htmlText. Setting HTML turns kHtml on before the text is parsed, and it
// stays on even if setText reports no change; setting plain text leaves the flag alone. The field
// is shown again only when setText returns true.
void setAllText(NativeCall& call, Self* self, const String* text, bool html) {
    PlayerToplevel::of(call).checkNullArgument(text, html ? "htmlText" : "text");
    if (html) self->field().setFlag(TextField::kHtml, true);
    if (setText(self->field(), text->toUTF8(), html)) self->show();
}

// Null when the field has no display object any more, because the settings belong to that object.
// Callers must test for it.
Settings* settingsOf(const Self* self) {
    return self->field().displayObject ? &ensureTextRenderSettings(*self->field().displayObject) : nullptr;
}

// Limits the value to the range from -limit to limit before it is narrowed to float: with a limit
// of 200, -350 becomes -200. NaN needs its own case, since std::clamp would let it through; it
// becomes 0.
void setAmount(Self* self, float Settings::*amount, double value, double limit) {
    if (Settings* const settings = settingsOf(self))
        settings->*amount = std::isnan(value) ? 0 : float(std::clamp(value, -limit, limit));
    self->show();
}

}  // namespace

// Handles three origins: a field already placed by the movie (nativeObject is set), a class linked
// to a text character, and a plain new field, which starts from the movie's empty character. Just
// the last gets the default size and the read-only flag; the others keep what their character
// gives them.
TextFieldObject::TextFieldObject(VTable* vtable, ScriptObject* prototype)
    : InteractiveObjectObject(vtable, prototype) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    Character* const linked = linkedCharacter(kEditTextKind);
    const bool isEmpty = !nativeObject && !linked;
    createNativeObject(isEmpty ? emptyFieldCharacter(top.currentMovie()) : linked);
    field_ = TextField::of(*nativeObject);
    // A class may end up with a native object that holds no text field. It must fail here, since
    // field() and the other methods dereference field_ unchecked.
    if (!field_) top.throwArgumentError(ErrorId::kCannotInstantiate, traits()->name);
    if (!isEmpty) return;
    setFieldSize(*field_, kSizeOfNewField, kSizeOfNewField);
    field_->setFlag(TextField::kReadOnly, true);
}

// The display object must already have its script object, which is dereferenced to reach the
// toplevel before the class is tested.
TextFieldObject* TextFieldObject::of(const DisplayObject& field) {
    const DisplayObjectObject* const any = DisplayObjectObject::of(&field);
    return PlayerToplevel::of(any).as<TextFieldObject>(any->atom(), TextFieldNatives::kClass);
}

// Setters leave the layout to be done later. Whatever reads lines, measures or scroll positions
// has to get the field through here, or it would see the state before the last change.
TextField& TextFieldObject::laidOutField() const {
    validateSizeAndLayout(*field_);
    PlayerVmCore::of(core()).checkPatience();
    return *field_;
}

// Setters call this as their last step, since delivering "scroll" can run script that changes the
// field again. The events go out after the change has been shown, and for the whole player rather
// than this field alone.
void TextFieldObject::show() {
    showChange(*field_);
    PlayerVmCore::of(core()).checkPatience();
    if (scrollEventIsDue) api_calls::deliverScrollEvents(field_->player);
}

// The first text of a placed field is there before this object.
void TextFieldNatives::constructor(NativeCall&, Self* self) {
    if (!self->field().images) return;
    // Loading comes before the new layout, so that the layout can take the images into account.
    loadImages(self->field());
    relayoutText(self->laidOutField());
}

// --- The text

String* TextFieldNatives::get_text(NativeCall& call, Self* self) {
    const TextField& field = self->field();
    // The string is built again only after an edit, so repeated reads return the same one. The
    // edit count belongs to one field, which is why takeField drops the string: another field
    // could have the same count. Line ends are given to scripts as carriage returns.
    if (!self->readText || self->readEdit != field.editCount()) {
        self->readText = call.core.newString(field.textOfRange(0, field.textLength(), u'\r'));
        self->readEdit = field.editCount();
    }
    return self->readText;
}

void TextFieldNatives::set_text(NativeCall& call, Self* self, String* value) {
    setAllText(call, self, value, false);
}

String* TextFieldNatives::get_htmlText(NativeCall& call, Self* self) {
    // Reading has a lasting effect too: the field counts as HTML from here on.
    self->field().setFlag(TextField::kHtml, true);
    return call.core.newString(getHtmlTextProperty(self->field()).value_or(""));
}

void TextFieldNatives::set_htmlText(NativeCall& call, Self* self, String* value) {
    setAllText(call, self, value, true);
}

int32_t TextFieldNatives::get_length(NativeCall&, Self* self) {
    return self->field().textLength();
}

StyleSheetObject* TextFieldNatives::get_styleSheet(NativeCall&, Self* self) {
    return StyleSheetObject::of(self->field());
}

void TextFieldNatives::set_styleSheet(NativeCall&, Self* self, StyleSheetObject* value) {
    // Removing a sheet from a field that has none must not cause a restyle.
    if (!value && !self->field().styleSheet) return;
    // A new sheet is set through attachTo, which also records the field for later updates. Removal
    // needs no such step: the old sheet's userAt stops counting the field once its sheet differs.
    value ? value->attachTo(self->field()) : setStyleSheet(self->field(), nullptr);
    self->show();
}

// --- Switches and plain values

#define FLAG(name, flag, whenSet)                                            \
    bool TextFieldNatives::get_##name(NativeCall&, Self* self) {             \
        return self->field().hasFlag(TextField::flag) == whenSet;            \
    }                                                                        \
    void TextFieldNatives::set_##name(NativeCall&, Self* self, bool value) { \
        changeFlag(self->field(), TextField::flag, value == whenSet);        \
        self->show();                                                        \
    }
// The last argument is the flag's state for which the property is true. With false the sense is
// reversed: setting selectable to true clears kNoSelect, and reading it gives true while kNoSelect
// is off.
FLAG(border, kBorder, true)
FLAG(background, kBackground, true)
FLAG(embedFonts, kUseOutlines, true)
FLAG(multiline, kMultiline, true)
FLAG(wordWrap, kWordWrap, true)
FLAG(password, kPassword, true)
FLAG(selectable, kNoSelect, false)
FLAG(useRichTextClipboard, kUseRichTextClipboard, true)
#undef FLAG

#define FIELD(Type, name)                                                    \
    Type TextFieldNatives::get_##name(NativeCall&, Self* self) {             \
        return self->field().name;                                           \
    }                                                                        \
    void TextFieldNatives::set_##name(NativeCall&, Self* self, Type value) { \
        self->field().name = value;                                          \
        self->show();                                                        \
    }
FIELD(bool, condenseWhite)
FIELD(bool, mouseWheelEnabled)
FIELD(bool, alwaysShowSelection)
FIELD(int32_t, maxChars)
#undef FIELD

uint32_t TextFieldNatives::get_borderColor(NativeCall&, Self* self) {
    return self->field().borderColor & ~kOpaque;
}

void TextFieldNatives::set_borderColor(NativeCall&, Self* self, uint32_t value) {
    self->field().borderColor = value | kOpaque;
    self->show();
}

uint32_t TextFieldNatives::get_backgroundColor(NativeCall&, Self* self) {
    return self->field().backgroundColor & ~kOpaque;
}

void TextFieldNatives::set_backgroundColor(NativeCall&, Self* self, uint32_t value) {
    self->field().backgroundColor = value | kOpaque;
    self->show();
}

uint32_t TextFieldNatives::get_textColor(NativeCall&, Self* self) {
    // This is the color of the default format; runs of text with a color of their own are not
    // consulted.
    return self->field().defaultFormat.color & ~kOpaque;
}

void TextFieldNatives::set_textColor(NativeCall&, Self* self, uint32_t value) {
    self->field().setTextColor(value | kOpaque);
    self->show();
}

// --- Input

String* TextFieldNatives::get_type(NativeCall& call, Self* self) {
    return PlayerToplevel::of(call).enumName(kReadOnlyTypes, "type",
                                             self->field().hasFlag(TextField::kReadOnly));
}

void TextFieldNatives::set_type(NativeCall& call, Self* self, String* value) {
    // "dynamic" sets kReadOnly and "input" clears it.
    changeFlag(self->field(), TextField::kReadOnly,
               PlayerToplevel::of(call).enumValue(kReadOnlyTypes, "type", value));
    self->show();
}

String* TextFieldNatives::get_restrict(NativeCall& call, Self* self) {
    // Null means that there is no restriction, which is not the same as a restriction by an empty
    // string.
    return self->field().restrict ? call.core.newString(*self->field().restrict) : nullptr;
}

void TextFieldNatives::set_restrict(NativeCall&, Self* self, String* value) {
    // The null of the script becomes nullopt, so that get_restrict can return null again.
    setRestrict(self->field(), value ? std::optional(value->toUTF8()) : std::nullopt);
}

// --- Size and scrolling

String* TextFieldNatives::get_autoSize(NativeCall& call, Self* self) {
    return PlayerToplevel::of(call).enumName(kAutoSizes, "autoSize", self->field().autoSize);
}

void TextFieldNatives::set_autoSize(NativeCall& call, Self* self, String* value) {
    self->field().setAutoSize(PlayerToplevel::of(call).enumValue(kAutoSizes, "autoSize", value));
    self->show();
}

#define MEASURE(Type, name, measure)                             \
    Type TextFieldNatives::get_##name(NativeCall&, Self* self) { \
        return measure(self->laidOutField());                    \
    }
// Each of these lays the field out first: sizes, line numbers and scroll limits depend on where
// the lines break now.
MEASURE(double, textWidth, textWidth)
MEASURE(double, textHeight, textHeight)
MEASURE(int32_t, scrollV, topLine)
MEASURE(int32_t, maxScrollV, lastTopLine)
MEASURE(int32_t, bottomScrollV, bottomLine)
MEASURE(int32_t, scrollH, sideways)
MEASURE(int32_t, maxScrollH, mostSideways)
#undef MEASURE

void TextFieldNatives::set_scrollV(NativeCall&, Self* self, int32_t value) {
    // The layout comes first, so that the value is applied to the lines of the present text and
    // not to those before the last change.
    setTopLine(self->laidOutField(), value);
    self->show();
}

void TextFieldNatives::set_scrollH(NativeCall&, Self* self, int32_t value) {
    setSideways(self->laidOutField(), value);
    self->show();
}

// --- Smoothing of the glyphs

String* TextFieldNatives::get_antiAliasType(NativeCall& call, Self* self) {
    // Any type other than kAdvanced reads as "normal", and so does a field without settings.
    const bool isAdvanced =
        settingsOf(self) && antiAliasTypeOf(*self->field().displayObject) == Settings::kAdvanced;
    return call.core.internStringUTF8(kAntiAliasTypes[isAdvanced].name);
}

void TextFieldNatives::set_antiAliasType(NativeCall& call, Self* self, String* value) {
    // The member pointer tells changeSmoothing which setting to write, so this and set_gridFitType
    // share one way of changing them.
    changeSmoothing(self->field(), &Settings::antiAliasType,
                    PlayerToplevel::of(call).enumValue(kAntiAliasTypes, "antiAliasType", value));
    self->show();
}

String* TextFieldNatives::get_gridFitType(NativeCall& call, Self* self) {
    // Without settings the answer is "none". A stored value may lie outside the table, which gives
    // null; as size_t a negative one becomes huge and is caught by the same test.
    const size_t type = settingsOf(self) ? gridFitTypeOf(*settingsOf(self)) : Settings::kNoFit;
    return type < std::size(kGridFitTypes) ? call.core.internStringUTF8(kGridFitTypes[type].name) : nullptr;
}

void TextFieldNatives::set_gridFitType(NativeCall& call, Self* self, String* value) {
    changeSmoothing(self->field(), &Settings::gridFitType,
                    PlayerToplevel::of(call).enumValue(kGridFitTypes, "gridFitType", value));
    self->show();
}

double TextFieldNatives::get_thickness(NativeCall&, Self* self) {
    // A field without a display object reports 0, and setting the value there has no effect on
    // later reads.
    return settingsOf(self) ? settingsOf(self)->thickness : 0;
}

void TextFieldNatives::set_thickness(NativeCall&, Self* self, double value) {
    setAmount(self, &Settings::thickness, value, kMostThickness);
}

double TextFieldNatives::get_sharpness(NativeCall&, Self* self) {
    return settingsOf(self) ? settingsOf(self)->sharpness : 0;
}

void TextFieldNatives::set_sharpness(NativeCall&, Self* self, double value) {
    // The limit holds for both signs, as it does for thickness, and NaN is stored as 0.
    setAmount(self, &Settings::sharpness, value, kMostSharpness);
}

}  // namespace ork2
