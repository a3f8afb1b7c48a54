#pragma once

#include <cstdint>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/quad_curve.h"
#include "player/movie/tag_reader.h"
#include "raster/fills/gradient.h"

struct Character;

struct ShapeFill {
    enum Code : uint8_t {  // as movies store it; gradients and bitmaps as the renderer's types
        kSolid = 0x00,
        kLinear = 0x10,
        kRadial = 0x12,
        kFocal = 0x13,
        kFirstBitmap = 0x40,
        kLastBitmap = 0x43,
    };

    uint8_t code = kSolid;
    uint32_t color = 0;  // 0xAARRGGBB
    Matrix matrix;       // of the gradient's square or the bitmap's pixels in the shape
    GradientRecord gradient;
    uint8_t spreadInterpolation = 0;  // bits 2-3 spread, bits 0-1 interpolation
    int16_t focalRatio = 0;           // 8.8
    uint16_t bitmapId = 0;

    bool isGradient() const { return code == kLinear || code == kRadial || code == kFocal; }
    bool isBitmap() const { return code >= kFirstBitmap && code <= kLastBitmap; }
};

struct ShapeLine {
    static constexpr uint16_t kHasFill = 0x08, kMiterJoin = 0x20, kJoinMask = 0x30;

    uint16_t width = 0;       // twips
    uint16_t flags = 0;       // scaling, caps, joins as tag 83 stores them
    uint16_t miterLimit = 0;  // 8.8
    ShapeFill fill;           // a solid one is the plain colour
};

// The outlines of a shape, of a morph shape at a ratio, or of a glyph: edges and the styles that hold for
// them, one record at a time, in twips of the shape's own space.
//
//     ShapeReader reader(character, ratio);
//     while (ShapeReader::Record record = reader.next()) ...
//
// Damaged data end the outlines; damaged() tells.
class ShapeReader {
  public:
    enum Record { kEnd = 0, kEdge, kStyles };

    explicit ShapeReader(const Character& shape, uint16_t ratio = 0);
    ShapeReader(const uint8_t* glyph, uint32_t length);  // every fill but 0 is the text's colour

    Record next();
    bool damaged() const { return damaged_; }

    QuadCurve edge;  // after kEdge

    // After kStyles: what holds from now on. Numbers in `fills` and `lines` count from 1; 0 is none. fill0
    // lies to the left of the edges as they run.
    int fill0 = 0, fill1 = 0, line = 0;
    bool fillChanged = false, lineChanged = false;
    bool moved = false;      // the next edge starts elsewhere
    bool newStyles = false;  // `fills` and `lines` are others than before
    std::vector<ShapeFill> fills;
    std::vector<ShapeLine> lines;

  private:
    // Plain records, one side of a morph.
    struct Side {
        TagReader reader;
        uint32_t fillBits = 0, lineBits = 0;
        Point pen;

        void readBits();
        void readMove();
        void readEdge(QuadCurve* out);
    };
    enum StyleChange : uint32_t {
        kMove = 0x01,
        kFill0 = 0x02,
        kFill1 = 0x04,
        kLine = 0x08,
        kNewStyles = 0x10
    };

    void readStyles();
    void readFill(ShapeFill* out);
    void readLine(ShapeLine* out);
    void readGradient(ShapeFill* out);
    uint32_t readCount(uint32_t smallest);
    int readIndex(uint32_t bits) { return static_cast<int>(start_.reader.readUBits(bits)); }
    void readStyleChange(uint32_t change);
    bool readEndEdge(QuadCurve* out);
    Record damage();

    // A value of the start and, in a morph, one of the end behind it.
    uint32_t readColor();
    uint32_t mixColors(uint32_t start, uint32_t end) const;
    uint16_t readU16();
    int16_t readI16();
    void readMatrix(Matrix* out);
    int64_t mix(int64_t start, int64_t end) const { return start + (((end - start) * ratio_ + 32768) >> 16); }

    Side start_, end_;
    uint16_t tagCode_ = 0;
    uint16_t ratio_ = 0;
    bool morph_ = false, withAlpha_ = false, secondLineFormat_ = false;
    bool damaged_ = false;
};
