/*
 * Natives behind font descriptions and element formats: they translate between the strings and
 * numbers scripts use and the records that layout reads. Tables pair each script word with its
 * stored value, and three macros turn them into getters and setters. Setters first check the
 * object's lock, then validate or convert the value, then store it, so a refused call leaves the
 * record as it was. Giving a description to a format locks the description. Fonts are resolved
 * from a description's record on demand, and the font metrics are computed from the resolved font
 * at the format's size.
 */
#include "api/text/engine/formats.h"

#include <cmath>

#include "api/geom/values.h"
#include "api/text/engine/formats.natives.h"
#include "api/text/font.h"
#include "display/drawing/engine_font.h"
#include "player/movie/movie.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using fonts::FontError;
using layout::TypographicCase;

// These tables serve both directions: the getters look up the word for a stored value, the setters
// the value for a word. A value missing here would have no word to be read back as.
constexpr Choice<bool> kWeights[] = {{"bold", true}, {"normal", false}};
constexpr Choice<bool> kPostures[] = {{"italic", true}, {"normal", false}};
// The flag says whether the font is an embedded one, so "device" is stored as false.
constexpr Choice<bool> kLookups[] = {{"embeddedCFF", true}, {"device", false}};
constexpr Choice<layout::RenderingMode> kRenderingModes[] = {{"cff", layout::RenderingMode::kCff},
                                                             {"normal", layout::RenderingMode::kNormal}};
constexpr Choice<bool> kHintings[] = {{"horizontalStem", true}, {"none", false}};

// The same pairs as kRotations in formats.h, plus "auto", which a format may have and an element
// may not. "rotate90" goes with kThreeQuarters and "rotate270" with kQuarter, so the two must not
// be matched up by their names. Keep both tables in step, or the same word would turn a format and
// an element differently.
constexpr Choice<fonts::Rotation> kFormatRotations[] = {{"rotate0", fonts::Rotation::kNone},
                                                        {"rotate90", fonts::Rotation::kThreeQuarters},
                                                        {"rotate180", fonts::Rotation::kHalf},
                                                        {"rotate270", fonts::Rotation::kQuarter},
                                                        {"auto", fonts::Rotation::kAuto}};
// The six baselines of kBaselines and one more: "useDominantBaseline" is stored as an empty
// optional, so whoever reads the record must check for a value before using it.
constexpr Choice<std::optional<fonts::Baseline>> kAlignmentBaselines[] = {
    {"ideographicTop", fonts::Baseline::kIdeographicTop},
    {"ideographicCenter", fonts::Baseline::kIdeographicCenter},
    {"ideographicBottom", fonts::Baseline::kIdeographicBottom},
    {"roman", fonts::Baseline::kRoman},
    {"ascent", fonts::Baseline::kAscent},
    {"descent", fonts::Baseline::kDescent},
    {"useDominantBaseline", std::nullopt}};
constexpr Choice<fonts::Kerning> kKernings[] = {
    {"on", fonts::Kerning::kOn}, {"off", fonts::Kerning::kOff}, {"auto", fonts::Kerning::kAuto}};
// The words and the constants differ: "any" permits a break (kAllowed), while "all" demands one
// (kRequired).
constexpr Choice<fonts::BreakOpportunity> kBreakOpportunities[] = {
    {"auto", fonts::BreakOpportunity::kAuto},
    {"any", fonts::BreakOpportunity::kAllowed},
    {"none", fonts::BreakOpportunity::kNone},
    {"all", fonts::BreakOpportunity::kRequired}};
constexpr Choice<fonts::DigitCase> kDigitCases[] = {{"default", fonts::DigitCase::kDefault},
                                                    {"lining", fonts::DigitCase::kLining},
                                                    {"oldStyle", fonts::DigitCase::kOldStyle}};
constexpr Choice<fonts::DigitWidth> kDigitWidths[] = {{"default", fonts::DigitWidth::kDefault},
                                                      {"proportional", fonts::DigitWidth::kProportional},
                                                      {"tabular", fonts::DigitWidth::kTabular}};
constexpr Choice<fonts::LigatureLevel> kLigatureLevels[] = {{"none", fonts::LigatureLevel::kNone},
                                                            {"minimum", fonts::LigatureLevel::kMinimum},
                                                            {"common", fonts::LigatureLevel::kCommon},
                                                            {"uncommon", fonts::LigatureLevel::kUncommon},
                                                            {"exotic", fonts::LigatureLevel::kExotic}};
constexpr Choice<TypographicCase> kTypographicCases[] = {
    {"default", TypographicCase::kDefault},
    {"title", TypographicCase::kTitle},
    {"caps", TypographicCase::kCaps},
    {"smallCaps", TypographicCase::kSmallCaps},
    {"uppercase", TypographicCase::kUppercase},
    {"lowercase", TypographicCase::kLowercase},
    {"capsAndSmallCaps", TypographicCase::kCapsAndSmallCaps}};

// Overloaded on the object's class, so the macros below can call it by one name for descriptions
// and formats alike. It must come before the first write of a setter.
void checkUnlocked(PlayerToplevel& top, const FontDescriptionObject* self) {
    if (self->locked) top.throwIllegalOperationError(ErrorId::kFontDescriptionLocked);
}

void checkUnlocked(PlayerToplevel& top, const ElementFormatObject* self) {
    if (self->locked) top.throwIllegalOperationError(ErrorId::kElementFormatLocked);
}

// Refuses null before the field is touched. The name goes into the error, so it should be the
// script's name for the property.
void setText(NativeCall& call, std::string& field, const String* value, const char* name) {
    PlayerToplevel::of(call).checkNullArgument(value, name);
    field = value->toUTF8();
}

// Replaces NaN only; infinities and negative numbers pass through.
double orZero(double value) {
    return std::isnan(value) ? 0 : value;
}

// What the movie has, or what a script has registered, and a font that opens.
FontCharacter* findEmbeddedFont(PlayerToplevel& top, const std::string& name, uint8_t style) {
    // The movie's own font wins over a registered one of the same name and style, so registering a
    // font cannot replace one that the movie brings along.
    FontCharacter* const own = top.currentMovie().findFont(name.c_str(), style, true);
    return own ? own : findRegisteredFont(top, name.c_str(), style, FontTechnique::kCff);
}

}  // namespace

// A null description, which a format has until a script assigns one, is resolved like a
// default-constructed record. The lambda lets the resolver look for embedded fonts by name and
// style without knowing about movies or scripts.
const fonts::SfntFont& resolveFont(PlayerToplevel& top, const FontDescriptionObject* description) {
    static const layout::FontDescriptionRecord kNone;
    return layout::EngineFonts::get().resolve(
        description ? description->record : kNone,
        [&](const std::string& name, uint8_t style) { return findEmbeddedFont(top, name, style); });
}

void throwIfFailed(PlayerToplevel& top, FontError error) {
    if (fonts::failed(error)) top.throwError(ErrorId::kTextLayoutFailed);
}

// The property gives the native's name and, as a string, the one passed to the lookup; the field
// is where the value lives in the record. The two may differ: fontWeight is kept in bold, so
// "bold" is stored as true and read back through the same table. As the lock is checked first, a
// locked object reports its lock even for an unknown word.
#define CHOICE(Natives, Object, property, field, table)                                 \
    String* Natives::get_##property(NativeCall& call, Object* self) {                   \
        return PlayerToplevel::of(call).enumName(table, #property, self->record.field); \
    }                                                                                   \
    void Natives::set_##property(NativeCall& call, Object* self, String* value) {       \
        PlayerToplevel& top = PlayerToplevel::of(call);                                 \
        checkUnlocked(top, self);                                                       \
        self->record.field = top.enumValue(table, #property, value);                    \
    }
// The lock works one way. The setter checks it too, so once it is true, setting it to false
// throws, and so does setting it to true again.
#define LOCK(Natives, Object)                                              \
    bool Natives::get_locked(NativeCall&, Object* self) {                  \
        return self->locked;                                               \
    }                                                                      \
    void Natives::set_locked(NativeCall& call, Object* self, bool value) { \
        checkUnlocked(PlayerToplevel::of(call), self);                     \
        self->locked = value;                                              \
    }
// Here the property is also the field's name in the record. An empty convert leaves just (value),
// so color and baselineShift are stored as given, while tracking turns NaN into 0. Alpha is held
// between 0 and 1: 1.7 becomes 1, and both -0.5 and NaN become 0, as neither is greater than 0.
#define NUMBER(Type, property, convert)                                                                  \
    Type ElementFormatNatives::get_##property(NativeCall&, ElementFormatObject* self) {                  \
        return self->record.property;                                                                    \
    }                                                                                                    \
    void ElementFormatNatives::set_##property(NativeCall& call, ElementFormatObject* self, Type value) { \
        checkUnlocked(PlayerToplevel::of(call), self);                                                   \
        self->record.property = convert(value);                                                          \
    }

// --- FontDescription

CHOICE(FontDescriptionNatives, FontDescriptionObject, fontWeight, bold, kWeights)
CHOICE(FontDescriptionNatives, FontDescriptionObject, fontPosture, italic, kPostures)
CHOICE(FontDescriptionNatives, FontDescriptionObject, fontLookup, embedded, kLookups)
CHOICE(FontDescriptionNatives, FontDescriptionObject, renderingMode, renderingMode, kRenderingModes)
CHOICE(FontDescriptionNatives, FontDescriptionObject, cffHinting, hintsStems, kHintings)
LOCK(FontDescriptionNatives, FontDescriptionObject)

String* FontDescriptionNatives::get_fontName(NativeCall& call, FontDescriptionObject* self) {
    return call.core.newString(self->record.names);
}

void FontDescriptionNatives::set_fontName(NativeCall& call, FontDescriptionObject* self, String* value) {
    checkUnlocked(PlayerToplevel::of(call), self);
    // Stored as one string, without checking that such a font exists; that shows only when the
    // font is resolved.
    setText(call, self->record.names, value, "fontName");
}

bool FontDescriptionNatives::isFontCompatible(NativeCall& call, ClassClosure*, String* fontName,
                                              String* fontWeight, String* fontPosture) {
    // A null name is answered with false before the other arguments are looked at, so it hides a
    // null weight or posture, which would throw otherwise.
    if (!fontName) return false;
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(fontWeight, "fontWeight");
    top.checkNullArgument(fontPosture, "fontPosture");
    const bool bold = top.enumValue(kWeights, "fontWeight", fontWeight),
               italic = top.enumValue(kPostures, "fontPosture", fontPosture);
    // The flags combine: "bold" with "italic" sets both bits, and "normal" twice gives 0.
    const int style = (bold ? FontCharacter::kBold : 0) | (italic ? FontCharacter::kItalic : 0);
    Unwound<std::string> name(fontName->toUTF8());
    FontCharacter* const font = findEmbeddedFont(top, *name, uint8_t(style));
    // Finding a font is not enough: it must also yield an engine font. Only the movie's and the
    // registered fonts are asked, so a font known to the system alone gives false.
    return font && EngineFont::of(*font);
}

// --- ElementFormat

NUMBER(uint32_t, color, )
NUMBER(double, baselineShift, )
NUMBER(double, trackingRight, orZero)
NUMBER(double, trackingLeft, orZero)
NUMBER(double, alpha, [](double value) { return value > 0 ? std::min(value, 1.0) : 0.0; })
CHOICE(ElementFormatNatives, ElementFormatObject, textRotation, textRotation, kFormatRotations)
CHOICE(ElementFormatNatives, ElementFormatObject, dominantBaseline, dominantBaseline, kBaselines)
CHOICE(ElementFormatNatives, ElementFormatObject, alignmentBaseline, alignmentBaseline, kAlignmentBaselines)
CHOICE(ElementFormatNatives, ElementFormatObject, kerning, kerning, kKernings)
CHOICE(ElementFormatNatives, ElementFormatObject, breakOpportunity, breakOpportunity, kBreakOpportunities)
CHOICE(ElementFormatNatives, ElementFormatObject, digitCase, digitCase, kDigitCases)
CHOICE(ElementFormatNatives, ElementFormatObject, digitWidth, digitWidth, kDigitWidths)
CHOICE(ElementFormatNatives, ElementFormatObject, ligatureLevel, ligatureLevel, kLigatureLevels)
CHOICE(ElementFormatNatives, ElementFormatObject, typographicCase, typographicCase, kTypographicCases)
LOCK(ElementFormatNatives, ElementFormatObject)
#undef CHOICE
#undef LOCK
#undef NUMBER

double ElementFormatNatives::get_fontSize(NativeCall&, ElementFormatObject* self) {
    return self->record.fontSize;
}

void ElementFormatNatives::set_fontSize(NativeCall& call, ElementFormatObject* self, double value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    checkUnlocked(top, self);
    // NaN is not less than 0, so it gets past this check and is stored as 0 by orZero(). A size of
    // 0 is allowed.
    if (value < 0) top.throwArgumentError(ErrorId::kInvalidParameter);
    self->record.fontSize = orZero(value);
}

String* ElementFormatNatives::get_locale(NativeCall& call, ElementFormatObject* self) {
    return call.core.newString(self->record.locale);
}

void ElementFormatNatives::set_locale(NativeCall& call, ElementFormatObject* self, String* value) {
    checkUnlocked(PlayerToplevel::of(call), self);
    // Any string but null is taken; the locale is not checked here.
    setText(call, self->record.locale, value, "locale");
}

FontDescriptionObject* ElementFormatNatives::get_fontDescription(NativeCall&, ElementFormatObject* self) {
    return self->fontDescription;
}

void ElementFormatNatives::set_fontDescription(NativeCall& call, ElementFormatObject* self,
                                               FontDescriptionObject* value) {
    // Null is refused, so a format that has been given a description can change to another one but
    // not go back to none.
    PlayerToplevel& top = PlayerToplevel::of(call);
    checkUnlocked(top, self);
    top.checkNullArgument(value, "fontDescription");
    self->fontDescription = value;
    // Other formats may share the description, so it is frozen from now on. A description that is
    // replaced stays locked as well.
    value->locked = true;
}

ScriptObject* ElementFormatNatives::getFontMetrics(NativeCall& call, ElementFormatObject* self) {
    using fonts::Axis, fonts::Baseline;
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Works without a description too, as resolveFont() accepts null.
    const fonts::SfntFont& font = resolveFont(top, self->fontDescription);
    // All readings below report into this one variable, which is checked once after the last of
    // them. No value read may be used before that check.
    FontError error = FontError::kNone;
    // A font without underline metrics gets a stroke of zeros, so its underline offset and
    // thickness come out as 0.
    const fonts::SfntFont::Stroke strikeout = font.strikeoutMetrics(error),
                                  underline =
                                      font.underlineMetrics(error).value_or(fonts::SfntFont::Stroke{});
    const fonts::SfntFont::ScriptMetrics subscript = font.subscriptMetrics(error),
                                         superscript = font.superscriptMetrics(error);
    // The horizontal edges of the em box come from the baselines of vertical text, the vertical
    // edges from those of horizontal text.
    const int32_t left = font.baseline(error, Baseline::kIdeographicBottom, Axis::kVertical),
                  right = font.baseline(error, Baseline::kIdeographicTop, Axis::kVertical),
                  bottom = font.baseline(error, Baseline::kIdeographicBottom, Axis::kHorizontal),
                  topEdge = font.baseline(error, Baseline::kIdeographicTop, Axis::kHorizontal);
    throwIfFailed(top, error);

    const double em = font.unitsPerEm();
    // From font units to the format's size: at size 12 with 1000 units per em, a thickness of 50
    // becomes 0.6.
    const auto scaled = [&](double units) { return self->record.fontSize * units / em; };
    // Font units grow upwards and the rectangle's y grows downwards, hence the negated top. With a
    // top of 880, a bottom of -120, 1000 units per em and size 12, y is -10.56 and the height 12.
    // Going to double before negating or subtracting keeps extreme 32-bit values from overflowing.
    ScriptObject* const emBox = newRectangle(top, scaled(left), scaled(-double(topEdge)),
                                             scaled(double(right) - left), scaled(double(topEdge) - bottom));
    // Arguments go by position and all but the first are numbers, so a swapped pair would still
    // compile. Stroke positions are negated like the top of the box. The script values are divided
    // by em but not multiplied by the size, so they are fractions of the em: a superscript offset
    // of 350 in 1000 gives -0.35 at any size.
    return top.make(FontMetricsNatives::kClass, emBox, scaled(-double(strikeout.position)),
                    scaled(strikeout.thickness), scaled(-double(underline.position)),
                    scaled(underline.thickness), subscript.yOffset / em, subscript.ySize / em,
                    -superscript.yOffset / em, superscript.ySize / em);
}

}  // namespace ork2
