#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Installed fonts and lines of text set in them. Main thread only; needs no display.
namespace host {

typedef uint32_t FontId;  // stays valid until the program ends
constexpr FontId kNoFont = 0xFFFFFFFF;

struct PlacedGlyph {
    FontId font = kNoFont;  // not always the font that was asked for: others supply missing characters
    uint32_t glyph = 0;
    float x = 0, y = 0;  // from the line's start on the baseline, y down
    int at = 0;          // UTF-16 index of its character
};

struct PlacedLetter {
    int begin, end;   // UTF-16 indexes
    int left, right;  // pixels from the line's start
    bool runsLeft;    // as Hebrew and Arabic do
};

struct TextLine {
    std::vector<PlacedGlyph> glyphs;    // from left to right
    std::vector<PlacedLetter> letters;  // likewise; empty: they stand in the order of the text
    int width = 0, ascent = 0, descent = 0;
};

// Bits of `style`.
constexpr int kBold = 1, kItalic = 2;

// Finds by family, if that has a plain style, then by full name, any family and PostScript name, without
// regard to case; names that movies use and this system lacks have stand-ins. A name that is no UTF-8 is read
// as Shift-JIS.
FontId findFont(const char* name);
std::vector<std::string> fontFamilies();
std::vector<std::string> fontFamiliesWith(char32_t c);  // that have it, the one that the system prefers first

bool fontHeight(FontId font, float* ascent, float* descent);  // as parts of the em, both positive

// Sets one line without such kerning and ligatures as can be done without, each advance a whole number of
// pixels. `size` is the em in pixels.
TextLine layoutText(FontId font, int size, int style, const char16_t* text, int count);

// For each UTF-16 unit whether a line may begin there. Knows the words of Thai, Lao, Burmese and Khmer, which
// have no blanks between them.
std::vector<bool> findLineBreaks(const char16_t* text, int count);

// In pixels from the glyph's origin, y down.
struct GlyphPath {
    virtual void move(float x, float y) = 0;
    virtual void line(float x, float y) = 0;
    virtual void curve(const float points[6]) = 0;  // a cubic: two control points and the end
    virtual void close() = 0;

  protected:
    ~GlyphPath() = default;
};
bool glyphOutline(FontId font, float size, uint32_t glyph,
                  GlyphPath* path);  // unhinted; false without a font, or when it has none

}  // namespace host
