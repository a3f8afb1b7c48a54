#include "fonts/sfnt/sfnt_font.h"

namespace fonts {
namespace {

constexpr uint8_t kFallbackFontData[] = {
#include "fonts/sfnt/fallback_font.inc"
};

}  // namespace

std::unique_ptr<SfntFont> openFallbackFont() {
    FontError error = FontError::kNone;
    return SfntFont::open(error, kFallbackFontData);
}

}  // namespace fonts
