#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "foundation/geometry/rect.h"
#include "raster/fills/fill_color_record.h"
#include "raster/raster_client.h"
#include "raster/raster_target.h"
#include "raster/scan/edge_table.h"
#include "raster/scan/raster_edge.h"
#include "raster/scan/side_outline.h"

struct Matrix;
class WorkerPool;

// Turns shapes, given as edges and the fills between them, into the pixels of a target.
//
// A pass: setTarget(), reset(), maybe setBackground(), addEdges() for each shape from back to front, then
// flush() or another paint operation, which paints and resets. Edges, fills and group stacks must live until
// then; the raster owns none of them. Coordinates are sub-pixels: pixels times the antialias scale of 1, 2
// or 4.
class Raster {
  public:
    explicit Raster(WorkerPool* workers = nullptr);  // without workers one thread paints everything
    ~Raster();
    Raster(const Raster&) = delete;
    Raster& operator=(const Raster&) = delete;

    RasterClient* client = nullptr;  // must be set before setTarget()

    // `clip` in pixels; null: all of the target. Without a target: a printer's page. Scale 0 keeps the last.
    void setTarget(RasterTarget* target, const Rect* clip, int antialiasScale);
    void reset();

    // Adds one shape in front of what is there and returns the layer counter. `clip`: null, or the clip fill
    // that must cover it too. The shape becomes part of the innermost of `groups`, if any.
    uint64_t addEdges(RasterEdge* edges, FillColorRecord* fills, FillColorRecord* clip,
                      BlendGroupStack* groups);
    Rect addEdgeList(RasterEdge* edges);             // more edges of fills that are added apart: their bounds
    uint64_t advanceLayer(BlendGroupStack* groups);  // takes a layer for something drawn by other means

    void setBackground(uint8_t blue, uint8_t green, uint8_t red);  // right after reset()
    void releaseBackgroundCache() { backgroundFill_.releaseCache(); }

    // paintThreaded() paints and keeps the shapes. flush() paints and resets. paint() does so for targets
    // that a graphics card presents. Unless `destinationPainted` is set, painting starts from white, not from
    // the target's pixels; whoever has cleared a target to transparent must set it.
    void paintThreaded();
    void flush();
    void paint();
    void beginGpuPass();
    void flushToGpuSurface();
    bool destinationPainted = false;

    // Shapes in an alpha or erase group that no other group surrounds change the target's own alpha. Else
    // they are left out.
    bool erasesTarget = false;

    // In nanoseconds: for less it is not worth waking a worker.
    static constexpr int64_t kWorkPerThread = 200000;
    int64_t workPerThread = kWorkPerThread;

    void scaleRectToSubpixels(Rect* r) const;
    void scaleRectToPixels(Rect* r) const;
    void scalePointToSubpixels(Point* p) const;
    void scalePointToPixels(Point* p) const;
    void unscaleMatrix(const Matrix& in, Matrix* out) const;  // in may be *out

    // Quality, set by the stage layout; read when fills are prepared.
    enum Quality : uint32_t { kSmoothBitmaps = 1, kHighQualityReduction = 4 };
    uint32_t qualityFlags = 0;

    int scale() const { return scale_; }
    RasterTarget* target() const { return target_; }
    PixelFormat pixelFormat() const { return pixelFormat_; }
    int movieVersion() const { return movieVersion_; }  // as it was at setTarget()
    int maxFillDepth() const {
        return maxFillDepth_;
    }  // layers that a sample shows, if there is antialiasing
    const Rect& clipPixels() const { return clipPx_; }
    const Rect& clipSubpixels() const { return clipSub_; }
    const Rect& bounds() const { return bounds_; }  // of all edges since reset()
    std::optional<Rect> surroundings() const;       // in sub-pixels: the target, and a little beside it
    bool isEmpty() const { return isEmpty_; }
    bool hasBlendGroups() const { return hasBlendGroups_; }

  private:
    friend class BandPainter;

    enum class Side { kInside, kLeft, kRight };  // of the clip
    Side sideOf(int32_t xmin, int32_t xmax, bool straight) const;
    bool reachesRowsOf(const RasterEdge& edge) const;
    void addEdge(const RasterEdge& edge, Rect* bounds);
    bool addWhole(const EdgeRun& run, Rect* bounds);
    void fileOpenOutlines();

    int64_t pixelsIn(const Rect& bounds) const;  // inside the clip
    Rect paintedArea() const;                    // in sub-pixels, whole pixel rows and columns
    Rect paintedPixels() const;
    int countHelpers(const Rect& pixels);
    std::vector<int32_t> bandBorders(int threads) const;
    void resetAfterPaint();

    WorkerPool* workers_;
    RasterTarget* target_ = nullptr;
    PixelFormat pixelFormat_ = kPixels32;
    int scale_ = 1;
    int movieVersion_ = 0;
    int maxFillDepth_ = 0;
    Rect clipPx_, clipSub_, bounds_;
    uint64_t layerCounter_ = 0;
    bool isEmpty_ = true;          // no edge reaches the clip
    bool hasEdges_ = false;        // there were edges, be it outside
    bool hasBlendGroups_ = false;  // never again false

    EdgeTable table_;
    std::vector<const RasterEdge*> lists_;  // that it was made from
    SideOutline left_, right_;
    bool hasSideEdges_ = false;                 // that wait there
    bool hasSideOutlines_ = false;              // which stand for edges in the table
    std::vector<FillColorRecord*> shapeFills_;  // while a shape is added
    FillColorRecord backgroundFill_{this};
    RasterEdge backgroundEdges_[2];
    std::vector<std::unique_ptr<BandPainter>> painters_;  // [0] for the calling thread

    GpuRenderTarget* gpuPass_ = nullptr;
};
