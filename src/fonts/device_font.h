#pragma once

#include <compare>
#include <cstdint>
#include <string_view>

#include "fonts/font_names.h"
#include "platform/host/font.h"

// Letter spacing counts them: marks stay with theirs.
int32_t countLetters(std::u16string_view text);

// An installed font at one size. A small value; all lengths are whole pixels.
//
// Measuring is the hot path of text layout, so what the platform has answered is kept, for all players alike.
// Script thread only.
struct DeviceFont {
    host::FontId id = host::kNoFont;
    int32_t size = 0;   // of the em
    int32_t style = 0;  // host::kBold, host::kItalic

    auto operator<=>(const DeviceFont&) const = default;

    struct Metrics {
        int32_t ascent = 0, descent = 0;
        int32_t halfHeight = 0;  // of the family itself, whatever a generic name adds to the ascent
    };
    // `names` and `sizeTwips` are what the movie asked for. Generic names add nothing before version 6.
    Metrics metrics(std::string_view names, int32_t sizeTwips, int movieVersion = 10) const;

    int32_t measure(std::u16string_view text) const;
    // `letterSpacing` is added behind each letter.
    std::vector<host::PlacedGlyph> layOut(std::u16string_view text, int32_t letterSpacing = 0) const;
    // As host::TextLine has them: none for most texts.
    std::vector<host::PlacedLetter> reorderedLetters(std::u16string_view text, int32_t letterSpacing) const;
};
