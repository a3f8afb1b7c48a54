// Opens the input as a font, lays out text of several scripts in it and scales its glyphs.
#include "fonts/cff/glyph_scaler.h"
#include "memory/script_thread.h"
#include "tests/fonts/text_fixture.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace fonts;
    FontError error = FontError::kNone;
    const auto font = SfntFont::open(error, {data, size});
    if (!font) return 0;
    for (const char16_t* text : {u"office AV\u00ADA q\u0323\u0301\uFE00", u"مُحَمَّد لا", u"क्षत्रिय कर्मों", u"ที่น้ำ"})
        runOnScriptThread(
            [&] { test::layOutParagraph(text, *font, EastAsianRules(), 3 * font->unitsPerEm(), 0); });
    font->verticalOrigin(error, 1);

    error = FontError::kNone;
    auto scaler = cff::CffGlyphScaler::createForFont(error, *font, {true, true, true});
    cff::GlyphOutline outline;
    for (Glyph glyph = 0; scaler && glyph < 16; ++glyph)
        scaler->getOutline(glyph, {14 * cff::kOne, 0, 0, -14 * cff::kOne}, outline);
    return 0;
}
