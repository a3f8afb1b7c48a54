#pragma once

#include <cstdint>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "player/movie/tag_reader.h"

class DisplayObject;
struct FontCharacter;

// The characters of a static text that a script has selected. They show on a ground of that colour.
struct TextSelection {
    uint32_t color = 0xFFFFFF00;
    std::vector<bool> selected;  // by the glyph's number in the text
};

// The glyphs of a static text, one after the other, as its movie has set them.
//
//     StaticTextReader text(object, toDevice);
//     while (text.next()) ...
class StaticTextReader {
  public:
    // `toOut` maps from the object's own space to the one wanted. The object must show a static text.
    StaticTextReader(const DisplayObject& object, const Matrix& toOut);

    bool next();  // false at the end, also at that of damaged data
    bool damaged() const { return damaged_; }
    const Matrix& textMatrix() const { return textMatrix_; }  // from where `origin` counts

    const FontCharacter* font = nullptr;  // null: unknown. One of tag 91 has no glyphs that texts can use
    uint32_t color = 0xFF000000;
    uint16_t height = 0;  // twips
    uint32_t glyph = 0;   // of the font
    int32_t advance = 0;
    int32_t index = -1;        // in the text
    int32_t indexInLine = -1;  // in its record
    bool startsLine = false;   // the first below the glyphs before it
    bool selected = false;
    Point origin;   // twips
    Matrix matrix;  // from the font's units

  private:
    bool readRecord();
    void placeGlyph();

    TagReader reader_;
    const DisplayObject& object_;
    Matrix textMatrix_;
    Matrix glyphScale_;
    bool withAlpha_, damaged_ = false;
    uint32_t glyphBits_ = 0, advanceBits_ = 0;
    uint32_t glyphsLeft_ = 0;
    int32_t x_ = 0, y_ = 0;
};

// Grows `bounds` by the ground of the selected characters.
void addSelectedGlyphBounds(const DisplayObject& text, const Matrix& toOut, Rect* bounds);

// The character nearest to a point, or the one that holds it.
struct NearestGlyph {
    int32_t nearest = -1;  // with its centre
    int64_t squaredDistance = INT64_MAX;
    int32_t hit = -1;
};
NearestGlyph findNearestGlyph(const DisplayObject& text, const Matrix& toOut, Point point);
