#pragma once

#include <cstdint>

#include "raster/scan/edge_builder.h"

// The style of a line as movies store it.
enum LineStyleFlag : uint16_t {
    kPixelHinting = 1,
    kNeverClose = 1 << 10,
};
enum LineJoin { kRoundJoin = 0, kBevelJoin = 1, kMiterJoin = 2, kNoJoin = 3 };  // bits 4-5
enum LineCap { kRoundCap = 0, kNoCap = 1, kSquareCap = 2 };                     // start: bits 6-7, end: 8-9

// Turns lines and curves into the outline of a stroke along them: edges of the stroke's fill that are painted
// by winding, so that an outline may cross itself.
//
// Points and widths are in sub-pixels. For each path call setWidth(), addSegment() for its pieces in order,
// and finish(). A path that ends where it began is closed unless its style forbids it. Strokes of up to 3
// sub-pixels are bands of exactly that many rows or columns; all others have real sides, joins and caps.
class LineStroker : public EdgeBuilder {
  public:
    LineStroker(RasterClient* client, int antialiasScale, RasterEdge** edgeList, uint16_t styleFlags = 0,
                uint16_t miterLimit = 0);

    void setWidth(int width, FillColorRecord* fill);  // at least one pixel is drawn
    void addSegment(const QuadCurve& curve);
    void finish();

    uint16_t styleFlags;  // may change between paths
    uint16_t miterLimit;  // 8.8, in stroke widths

  private:
    // The two sides of a piece; "left" as seen when walking along it with y growing downwards.
    struct Sides {
        QuadCurve left, right;  // both in the direction of the piece
        Point start, end;       // of the piece itself
    };

    LineJoin join() const { return static_cast<LineJoin>(styleFlags >> 4 & 3); }
    LineCap startCap() const { return static_cast<LineCap>(styleFlags >> 6 & 3); }
    LineCap endCap() const { return static_cast<LineCap>(styleFlags >> 8 & 3); }
    bool drawsCentreLines() const { return printsVectors_ && styleFlags == 0; }
    bool isThin() const { return !wide_ && (!(styleFlags & kPixelHinting) || scale_ == 1); }

    QuadCurve snapToPixels(const QuadCurve& curve) const;
    void strokePiece(const QuadCurve& piece, int depth);
    void strokeThinPiece(const QuadCurve& piece, int depth);
    void addSides(const Sides& sides);
    void joinSides(const Sides& before, const Sides& after);
    void addCap(LineCap cap, Point from, Point to, Point centre);
    void addDot();

    void addLine(Point from, Point to);
    void addArc(Point from, Point to, Point centre);
    void addMiter(const QuadCurve& before, const QuadCurve& after, Point centre, bool backward);

    int scale_;
    bool printsVectors_;
    bool wide_ = false;
    int width_ = 0;
    bool hasPieces_ = false;
    bool hasPoint_ = false;  // something was added, be it without length
    Point lastPoint_;
    Sides first_, last_;
};
