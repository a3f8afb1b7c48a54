/*
 * Backs the justifier and tab stop objects that scripts hold. The natives check a script's value
 * and store it in the object's fields, and the Choice tables translate enumerated settings between
 * script strings and enum values in both directions. When rules are wanted, rules() asks the
 * subclass's makeRules() for them, adds the line justification common to both kinds and keeps the
 * result. The fields are read at that moment, so a setter called later changes the field but not
 * the rules already kept.
 */
#include "api/text/engine/justifiers.h"

#include "api/text/engine/justifiers.natives.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using Alignment = fonts::TabStop::Alignment;
using fonts::JustificationStyle, fonts::LineJustification;

// This table and the two below serve getters through enumName and setters through enumValue, so a
// new enum value needs a row before scripts can read or set it.
constexpr Choice<LineJustification> kLineJustifications[] = {{"unjustified", LineJustification::kUnjustified},
                                                             {"allButLast", LineJustification::kAllButLast},
                                                             {"allIncludingLast", LineJustification::kAll}};
constexpr Choice<JustificationStyle> kStyles[] = {
    {"prioritizeLeastAdjustment", JustificationStyle::kLeastAdjustment},
    {"pushInKinsoku", JustificationStyle::kPushInKinsoku},
    {"pushOutOnly", JustificationStyle::kPushOutOnly}};
constexpr Choice<Alignment> kAlignments[] = {{"start", Alignment::kStart},
                                             {"center", Alignment::kCenter},
                                             {"end", Alignment::kEnd},
                                             {"decimal", Alignment::kDecimal}};

// Also the length of the language prefix in getJustifierForLocale, so a locale that passes the
// check has two characters to compare.
constexpr int32_t kShortestLocale = 2;

}  // namespace

std::shared_ptr<const fonts::JustificationRules> TextJustifierObject::rules() {
    if (rules_) return rules_;
    const std::shared_ptr<fonts::JustificationRules> made = makeRules();
    // Set here and not in each makeRules(), while the pointer is still non-const; callers get only
    // a const view. A null result leaves rules_ empty, so the next call asks makeRules() again.
    if (made) made->lineJustification = lineJustification;
    return rules_ = made;
}

std::shared_ptr<fonts::JustificationRules> SpaceJustifierObject::makeRules() const {
    // An object whose locale has not been set falls back to the root locale.
    auto made = std::make_shared<fonts::SpaceRules>(locale ? fonts::Locale::parse(locale->toUTF8())
                                                           : fonts::Locale::root());
    if (letterSpacing) made->setLetterSpacing(0, 0, fonts::kFix11One);
    return made;
}

std::shared_ptr<fonts::JustificationRules> EastAsianJustifierObject::makeRules() const {
    // Unlike the space rules, these take nothing from the locale; only the style goes in.
    auto made = std::make_shared<fonts::EastAsianRules>();
    made->style = style;
    return made;
}

// --- Justifiers

String* TextJustifierNatives::get_locale(NativeCall&, TextJustifierObject* self) {
    return self->locale;
}

void TextJustifierNatives::setLocale(NativeCall& call, TextJustifierObject* self, String* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Null must be refused before length() is called on it. Both checks come before the
    // assignment, so a refused value leaves the old locale in place.
    top.checkNullArgument(value, "locale");
    if (value->length() < kShortestLocale) top.throwArgumentError(ErrorId::kInvalidParameter);
    self->locale = call.core.internString(value);
}

String* TextJustifierNatives::get_lineJustification(NativeCall& call, TextJustifierObject* self) {
    return PlayerToplevel::of(call).enumName(kLineJustifications, "lineJustification",
                                             self->lineJustification);
}

void TextJustifierNatives::set_lineJustification(NativeCall& call, TextJustifierObject* self, String* value) {
    self->lineJustification =
        PlayerToplevel::of(call).enumValue(kLineJustifications, "lineJustification", value);
}

TextJustifierObject* TextJustifierNatives::getJustifierForLocale(NativeCall& call, ClassClosure*,
                                                                 String* locale) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Here null and a locale that is too short give the same error, whereas setLocale reports null
    // as a null argument.
    if (!locale || locale->length() < kShortestLocale) top.throwArgumentError(ErrorId::kInvalidParameter);
    // "ja-JP" is cut to "ja" and gives the East Asian class, "en" the space class. The comparison
    // is exact, so "JA" also gives the space class. The whole locale, not the prefix, goes to the
    // constructor.
    const std::u16string_view language = locale->view().substr(0, kShortestLocale);
    const bool eastAsian = language == u"zh" || language == u"ja" || language == u"ko";
    return top.make<TextJustifierObject>(
        eastAsian ? EastAsianJustifierNatives::kClass : SpaceJustifierNatives::kClass, locale);
}

bool SpaceJustifierNatives::get_letterSpacing(NativeCall&, SpaceJustifierObject* self) {
    return self->letterSpacing;
}

void SpaceJustifierNatives::set_letterSpacing(NativeCall&, SpaceJustifierObject* self, bool value) {
    self->letterSpacing = value;
}

String* EastAsianJustifierNatives::get_justificationStyle(NativeCall& call, EastAsianJustifierObject* self) {
    return PlayerToplevel::of(call).enumName(kStyles, "justificationStyle", self->style);
}

void EastAsianJustifierNatives::set_justificationStyle(NativeCall& call, EastAsianJustifierObject* self,
                                                       String* value) {
    self->style = PlayerToplevel::of(call).enumValue(kStyles, "justificationStyle", value);
}

// --- TabStop

String* TabStopNatives::get_alignment(NativeCall& call, TabStopObject* self) {
    return PlayerToplevel::of(call).enumName(kAlignments, "alignment", self->alignment);
}

void TabStopNatives::set_alignment(NativeCall& call, TabStopObject* self, String* value) {
    self->alignment = PlayerToplevel::of(call).enumValue(kAlignments, "alignment", value);
}

double TabStopNatives::get_position(NativeCall&, TabStopObject* self) {
    return self->position;
}

void TabStopNatives::set_position(NativeCall& call, TabStopObject* self, double value) {
    // Zero is allowed; a negative position throws before the field changes.
    if (value < 0) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    self->position = value;
}

String* TabStopNatives::get_decimalAlignmentToken(NativeCall&, TabStopObject* self) {
    return self->decimalAlignmentToken;
}

void TabStopNatives::set_decimalAlignmentToken(NativeCall& call, TabStopObject* self, String* value) {
    PlayerToplevel::of(call).checkNullArgument(value, "decimalAlignmentToken");
    self->decimalAlignmentToken = value;
}

}  // namespace ork2
