/*
 * Builds a font's bytes into the program and hands out a view of them.
 */
#include "fonts/sfnt/sfnt_font.h"

namespace fonts {
namespace {

constexpr uint8_t kFallbackFontData[] = {
#include "fonts/sfnt/fallback_font.inc"
};

}  // namespace

FontBytes fallbackFontFile() {
    return kFallbackFontData;
}

}  // namespace fonts
