#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/geometry/point.h"

// In the units that the field is laid out in.
struct FontMetrics {
    double ascent = 0, descent = 0;
    double halfHeight = 0;  // (ascent + descent) / 2
};

// How characters look, and where they link to. A plain value; a field keeps each distinct one once.
//
// Whoever writes `size` or a bit that picks the font calls clearExtras() afterwards.
struct TextFormatRecord {
    enum Style : uint32_t {
        kBold = 0x1,
        kItalic = 0x2,
        kUnderline = 0x8,
        kShiftJis = 0x40,  // the encoding of the font that the field's definition names
        kKerning = 0x100,
    };
    static constexpr int32_t kNoPlatformFont = -1;

    std::string legacyFontName;  // for movies up to version 5, in their encoding
    std::string fontName;        // for later ones, UTF-8
    std::string target;          // the link's window
    std::string url;             // empty: no link
    uint32_t linkWriter = 0;     // whose script has written that: see LinkWriters
    std::string imageMarkup;     // the HTML of the inline image that the characters stand for
    uint32_t styleFlags = 0;
    uint32_t color = 0xFF000000;
    int32_t size = -1;          // the height in twips, negated
    int32_t letterSpacing = 0;  // twips

    // What measuring has found out. No part of the value.
    std::optional<FontMetrics> metrics;
    int32_t platformFont = kNoPlatformFont;

    // All but the letter spacing anew.
    void init(std::string_view name, int32_t size, uint32_t styleFlags, uint32_t color, int movieVersion);
    void setFontName(std::string_view name, int movieVersion);
    void setUrl(std::string_view url, bool keepLong);
    void setTarget(std::string_view name);
    void clearExtras() { metrics.reset(); }

    const std::string& name(int movieVersion) const { return movieVersion > 5 ? fontName : legacyFontName; }
    int32_t height() const { return size < 0 ? -size : size; }  // twips
    int32_t points() const { return size < 0 ? -size / kTwipsPerPixel : size / 10; }

    bool operator==(const TextFormatRecord& other) const;
    bool isSetLike(const TextFormatRecord& other) const;  // by the device: in all but colour, line and link
};
