#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "raster/fills/fill_color_record.h"

// Text that is painted from pictures of its glyphs, not from edges. One fill serves a whole text: the text
// code adds each glyph with its place and covers the text's area with edges of the fill. The pictures are
// rendered when the first row that needs them is painted, on whatever thread paints it.

// How much of each pixel a glyph covers. Rows run from the bottom up without gaps.
struct GlyphImage {
    uint16_t width = 0, height = 0;
    // Without `hasColors` a byte for each pixel. With them 32 bits: coverage of blue, green and red, and
    // above them 0; a number n there says that this pixel and the next n are empty.
    bool hasColors = false;
    std::vector<uint8_t> pixels;
};

// With what cut-offs a glyph is rendered.
struct GlyphStyle {
    float fontSize = 0;
    int32_t colorType = 0;
    float insideCutoff = 0, outsideCutoff = 0;
    float adjustedInside = 0, adjustedOutside = 0;

    bool operator==(const GlyphStyle&) const = default;
};

struct GlyphEntry {
    // Pixels; right and bottom are exclusive. The text code gives top and bottom, the renderer corrects all
    // four.
    int32_t left = 0, right = 0, top = 0, bottom = 0;
    uint32_t color = 0;  // 0xAARRGGBB, premultiplied
    std::shared_ptr<const GlyphImage> image;

    // For the renderer
    const void* font = nullptr;
    uint32_t fontHash = 0, glyph = 0;
    float x = 0, y = 0;
    int32_t size = 0;
    uint8_t gridFitType = 0;
    size_t style = 0;  // of GlyphList::styles
};

class GlyphRenderer;

// The glyphs of one text, shared by all threads that paint it.
struct GlyphList {
    GlyphRenderer* renderer = nullptr;  // without one nothing shows

    // For the renderer
    int32_t movieVersion = 0;
    float angle = 0, scaleX = 0, scaleY = 0;
    uint8_t mode = 0;
    bool followsHints = false;
    std::vector<GlyphStyle> styles;

    std::vector<GlyphEntry> glyphs;

    std::mutex mutex;  // over the glyphs, while they are painted
    struct Top {
        int32_t top;
        uint32_t glyph;
    };
    std::vector<Top> byTop;
};

class GlyphRenderer {
  public:
    // Gives a glyph its image and its place, or leaves it without. One call at a time for each list.
    virtual void renderGlyph(const GlyphList& list, GlyphEntry* glyph) = 0;

  protected:
    ~GlyphRenderer() = default;
};

// Data of kLcdGlyphFill and kGlyphFill.
class GlyphFillData : public FillData {
  public:
    explicit GlyphFillData(std::shared_ptr<GlyphList> list = std::make_shared<GlyphList>())
        : list_(std::move(list)) {}

    GlyphList& list() { return *list_; }

    // The first glyph after a paint begins a new text.
    void addGlyph(const GlyphEntry& glyph, const GlyphStyle& style);

    void joinPass();
    void clear();
    std::unique_ptr<GlyphFillData> copyForThread() const { return std::make_unique<GlyphFillData>(list_); }

    // Puts the glyphs of a pixel row onto colours; colors[0] is pixel x0.
    void composite(int32_t row, int x0, int x1, ColorQuad* colors);

  private:
    struct Active {  // a glyph that reaches into the current row
        int32_t left, right, top;
        int32_t farthestRight;  // of this one and all before it
        uint32_t color;
        const GlyphImage* image;
    };
    void beginRow(int32_t row);
    void forgetRow();

    std::shared_ptr<GlyphList> list_;
    bool isPrepared_ = false;

    int32_t firstRow_ = 0, endRow_ = 0;  // the rows for which active_ holds
    size_t ended_ = 0;                   // so many of the list's topmost glyphs lie above them
    std::vector<Active> active_;         // from left to right
};
