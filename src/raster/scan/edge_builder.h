#pragma once

#include <cstdint>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/quad_curve.h"
#include "raster/raster_client.h"
#include "raster/scan/raster_edge.h"

struct FillColorRecord;

// Turns the lines and curves of an outline, in sub-pixels, into edges that a raster can scan: running
// downwards, monotonic in y, and short enough to be stepped in integers.
//
// Set the fills and the rule, then add every curve. Instead of edges it can collect the bounds of the curves
// in the fills' clipBounds().
class EdgeBuilder {
  public:
    enum BoundsFlag : uint32_t {
        kOnlyBounds = 1,     // make no edges
        kSampledSecond = 2,  // into the second rectangle of bitmap and gradient fills
        kSampledFirst = 4,   // into their first one
        kEveryFirst = 8,     // into the first one of every fill; not together with kSampledFirst
    };

    EdgeBuilder(RasterClient* client, RasterEdge** edgeList);

    // The points go by registers: a curve that has just been written cannot be read in larger pieces at once.
    void addCurve(const QuadCurve& c) { addPoints(c.start(), c.control(), c.end(), c.isLine); }

    FillColorRecord* fill0 = nullptr;  // must be set before edges are made
    FillColorRecord* fill1 = nullptr;
    FillRule rule = kToggleBoth;
    uint16_t width = 0;       // stroke width, for centre lines
    bool isForPaper = false;  // outlines are closed there, however far they go on beyond a sheet
    RasterEdge** edgeList;

    uint32_t boundsFlags = 0;
    bool hasBoundsMatrix = false;
    Matrix boundsMatrix;  // maps the curves before their bounds are taken

  private:
    void addPoints(Point start, Point control, Point end, bool isLine);
    bool isOrdinary(Point start, Point control, Point end) const;
    bool addShort(Point start, Point control, Point end, bool isLine, int direction);
    void addPart(Point start, Point control, Point end, bool isLine, int direction);
    void addOtherPoints(Point start, Point control, Point end, bool isLine);
    void extendRun(Point start, Point control, Point end, const RasterEdge* before);
    void addOther(Point start, Point control, Point end, bool isLine, int direction);
    void halve(Point start, Point control, Point end, bool isLine, int direction);
    void split(Point start, Point control, Point end, bool isLine, int32_t part, int direction);
    void addPiece(const QuadCurve& piece, int direction);
    bool addOutsidePiece(const QuadCurve& piece, int direction);
    void addEdge(const QuadCurve& piece, bool straight, int direction);
    void collectBounds(const QuadCurve& piece);

    EdgeRecordAllocator* records_;
    int movieVersion_;
    bool vectorOutput_;
    int splitDepth_ = 0;
};
