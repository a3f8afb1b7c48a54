#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "raster/color_transform.h"
#include "raster/scan/blend_groups.h"
#include "raster/scan/edge_run.h"

class BandPainter;
class Raster;
struct FillColorRecord;

enum FillKindNumber : uint8_t {
    kSolidFill = 0,
    kBitmapFill = 1,
    kGradientFill = 2,
    kLcdGlyphFill = 3,  // text with its own coverage for each colour channel
    kGlyphFill = 4,
    kNoFill = 5,  // paints nothing: new records, and the fills of masks
    kPerspectiveFill = 6,
    kShaderFill = 7,
    kFillKindCount
};

// What a kind of fill needs beyond the record; each kind derives its own.
struct FillData {
    virtual ~FillData() = default;
    virtual std::unique_ptr<FillData> clone() const { return nullptr; }  // for kinds that drawings copy
};

// All three work on the row that `painter` paints (BandPainter::destY); x in pixels, x1 exclusive. A fill
// record belongs to one thread, so its fields may be used as scratch; its data only where copyForWorker()
// says so.
//
// SpanProc stores the fill's pixels into the destination; it serves opaque fills only.
using SpanProc = void (*)(FillColorRecord& fill, const BandPainter& painter, int x0, int x1);
// Puts the fill's colours onto `colors`, one for each pixel: colors[0] is pixel x0. At most kSpanPixels.
using ColorRunProc = void (*)(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                              ColorQuad* colors);
// The fill's 32-bit pixels for a run in which nothing below shows through; null: it may, or they must be
// made.
using OpaquePixelsProc = const uint32_t* (*)(const FillColorRecord& fill, const BandPainter& painter, int x0,
                                             int x1);
// Leaves the colour of one pixel in fill.color.
using PixelColorProc = void (*)(FillColorRecord& fill, const BandPainter& painter, int x);

// What a kind of fill does. One constant for each kind, defined in the kind's own file; members may be null.
struct FillKind {
    std::unique_ptr<FillData> (*newData)(const Raster& owner) = nullptr;

    // Chooses fill.spanProc and fill.colorRunProc and makes everything ready for painting into the owner's
    // target. False: the fill can be painted, but the next chooseSpanProcs() shall try again.
    bool (*prepare)(FillColorRecord& fill) = nullptr;
    void (*releaseCache)(FillColorRecord& fill) = nullptr;  // gives back what prepare() got

    // Several threads paint at once, each with its own copy of the fill. Null: the copies share the data,
    // which painting then must not change.
    std::unique_ptr<FillData> (*copyForWorker)(const FillColorRecord& original,
                                               FillColorRecord& copy) = nullptr;

    void (*joinPass)(FillColorRecord& fill) = nullptr;  // a raster has taken the fill for its next paint

    bool (*repeatsByRow)(const FillColorRecord& fill) = nullptr;  // its colours are the same in every row
    bool (*isEvenInRow)(const FillColorRecord& fill) = nullptr;   // it has one colour in a row

    PixelColorProc colorAt = nullptr;
    ColorRunProc blendedRun = nullptr;  // the colorRunProc inside blend groups
    OpaquePixelsProc opaquePixels = nullptr;
};

extern const FillKind solidFill, bitmapFill, gradientFill, lcdGlyphFill, glyphFill, noFill, perspectiveFill,
    shaderFill;
extern const FillKind* const fillKinds[kFillKindCount];

// How a drawing was made from which lines were left out, because they lie beside the area that shows.
struct PartialDrawing {
    Rect area;  // in sub-pixels
    Matrix toDevice;
    ColorTransform colors;

    bool covers(const std::optional<Rect>& shown) const { return shown && area.contains(*shown); }
};

// An area's paint: which colour each covered pixel gets, and how it combines with what lies below.
//
// Drawing code makes records, chains them through nextFill, hands them to Raster::addEdges() with the edges
// that bound them and frees them after the paint. After a change of colour or data call releaseCache(); the
// next chooseSpanProcs() then prepares the fill anew.
struct FillColorRecord {
    static constexpr uint32_t kNoPixel = 0x80008000;

    explicit FillColorRecord(Raster* owner) : owner(owner) {}
    ~FillColorRecord();
    FillColorRecord(const FillColorRecord&) = delete;
    FillColorRecord& operator=(const FillColorRecord&) = delete;
    // Pictures of small shapes take them by the ten thousand, so each thread keeps some for the next picture.
    static void* operator new(size_t size);
    static void operator delete(void* record);

    void setKind(FillKindNumber newKind);  // fresh data, unless it is of that kind already
    void setSolidColor(const ColorTransform& transform, uint8_t red, uint8_t green, uint8_t blue,
                       uint8_t alpha);
    void copyPaint(const FillColorRecord& other);  // kind, colour, data; then choose the procedures
    void chooseSpanProcs();
    void releaseCache();

    std::unique_ptr<FillColorRecord> copyForWorker() const;

    // Two rectangles, empty at first: an EdgeBuilder can collect the bounds of what the fill covers in them.
    Rect* clipBounds();

    template <class Data>
    Data& data() const {
        return static_cast<Data&>(*kindData);
    }

    ColorQuad color{};             // of a solid fill; else of the pixel computed last
    uint32_t pixelKey = kNoPixel;  // row << 16 | x of that pixel
    uint64_t layerKey = 0;         // shape << 32 | number in the shape; higher lies nearer to the viewer
    FillKindNumber kind = kSolidFill;
    uint8_t blendMode = kBlendOpaque;
    bool procsChosen = false;
    Raster* owner;
    SpanProc spanProc = nullptr;
    ColorRunProc colorRunProc = nullptr;
    FillData* kindData = nullptr;  // owned by the record, in a worker's copy maybe by the original
    std::shared_ptr<const BlendGroupStack> blendStack;  // the groups it is painted in, or none
    FillColorRecord* nextFill = nullptr;                // for the drawing code
    std::unique_ptr<const PartialDrawing> partial;  // the same, of a drawing's first fill; null: it is whole

    // The clip fills that must cover a pixel too for this fill to show there: none, or the first of a chain.
    FillColorRecord* clipChain = nullptr;
    static FillColorRecord* clipChainEnd() { return reinterpret_cast<FillColorRecord*>(1); }

    EdgeRun edgeRun;  // the last one that an EdgeBuilder has made

    int32_t crossings = 0;  // while a hit test counts the outlines on one side of its point

    // While it is painted in a blend group
    ShaderBlend shaderBlend;  // for the run that is being drawn
    uint8_t blendLevel = 0;   // the level of blendStack that is being drawn

  private:
    friend class EdgeTable;
    std::unique_ptr<Rect[]> bounds_;
    bool ownsData_ = true;
    uint32_t pass_ = 0, number_ = 0;  // its place in the edge table of that pass
};
