#pragma once

#include <optional>
#include <string>

#include "fonts/layout/glyph_run.h"

// Formats of the line-layout engine as scripts set them. All lengths are pixels.
namespace layout {

enum class RenderingMode : uint8_t {
    kCff,
    kNormal
};  // small glyphs from cached pictures, or all from outlines

struct FontDescriptionRecord {
    std::string names;  // UTF-8; with commas between them: the first that is found counts
    bool bold = false, italic = false;
    bool embedded = false;  // a font of a movie, not of the device
    RenderingMode renderingMode = RenderingMode::kNormal;
    bool hintsStems = true;  // of embedded fonts
};

enum class TypographicCase : uint8_t {
    kDefault,
    kTitle,
    kCaps,
    kSmallCaps,
    kUppercase,
    kLowercase,
    kCapsAndSmallCaps
};

struct ElementFormatRecord {
    double fontSize = 0;  // 0 stands for 12
    uint32_t color = 0;
    double alpha = 1;
    fonts::Rotation textRotation = fonts::Rotation::kNone;
    fonts::Baseline dominantBaseline = fonts::Baseline::kRoman;
    std::optional<fonts::Baseline> alignmentBaseline = fonts::Baseline::kRoman;  // none: the dominant one
    double baselineShift = 0;
    fonts::Kerning kerning = fonts::Kerning::kOn;
    double trackingRight = 0, trackingLeft = 0;
    std::string locale;
    fonts::BreakOpportunity breakOpportunity = fonts::BreakOpportunity::kAuto;
    fonts::DigitCase digitCase = fonts::DigitCase::kDefault;
    fonts::DigitWidth digitWidth = fonts::DigitWidth::kDefault;
    fonts::LigatureLevel ligatureLevel = fonts::LigatureLevel::kCommon;
    TypographicCase typographicCase = TypographicCase::kDefault;
};

// NaN and what does not fit give the smallest number, which no line has room for.
inline int32_t toLayoutUnits(double pixels) {
    const double units = pixels * fonts::kFix11One + 0.5;
    return units > -2147483649.0 && units < 2147483648.0 ? int32_t(units) : INT32_MIN;
}

inline double toPixels(int32_t layoutUnits) {
    return double(layoutUnits) / fonts::kFix11One;
}

}  // namespace layout
