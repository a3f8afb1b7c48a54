#pragma once

#include <cstdint>
#include <limits>

#include "raster/scan/edge_builder.h"

// The style of a line as movies store it.
enum LineStyleFlag : uint16_t {
    kPixelHinting = 1,
    kNeverClose = 1 << 10,
};
enum LineJoin { kRoundJoin = 0, kBevelJoin = 1, kMiterJoin = 2, kNoJoin = 3 };  // bits 4-5
enum LineCap { kRoundCap = 0, kNoCap = 1, kSquareCap = 2 };                     // start: bits 6-7, end: 8-9

inline LineJoin joinOf(uint16_t styleFlags) {
    return static_cast<LineJoin>(styleFlags >> 4 & 3);
}
inline LineCap startCapOf(uint16_t styleFlags) {
    return static_cast<LineCap>(styleFlags >> 6 & 3);
}
inline LineCap endCapOf(uint16_t styleFlags) {
    return static_cast<LineCap>(styleFlags >> 8 & 3);
}

// How far the lines of a drawing reach beyond half their width: at the corners of square caps, at miters, and
// a little where a curve turns back sharply.
class LineTips {
  public:
    void includeLine(int32_t width, uint16_t styleFlags, uint16_t miterLimit);
    void includeCurve(const QuadCurve& curve);

    int32_t widestLine() const { return widestLine_; }
    int32_t widestMiter() const { return widestMiter_; }  // of the lines with miter joins
    int32_t miterReach(int32_t halfWidth) const;          // from the corner; 0: there are none

    // For lines with that half width. `evenness`: how much the curves are stretched where they are stretched
    // least, in relation to where they are most.
    int32_t reach(int32_t halfWidth, double evenness) const;

  private:
    int32_t widestLine_ = 0, widestMiter_ = 0;
    uint16_t miterLimit_ = 0;
    bool hasSquareCaps_ = false;
    double opening_ = std::numeric_limits<double>::infinity();  // tangent of half the angle between the legs
};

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

    // What lies beyond that area, in sub-pixels, may be left out from the next path on. Within it, the
    // strokes stay as they are.
    void setShown(const Rect& area) { shown_ = area; }
    bool hasLeftOut() const { return hasLeftOut_; }

    void setWidth(int width, FillColorRecord* fill);                  // at least one pixel is drawn
    void addSegment(const QuadCurve& curve, bool hadLength = false);  // `hadLength`: before it was rounded
    void finish();

    uint16_t styleFlags;  // may change between paths
    uint16_t miterLimit;  // 8.8, in stroke widths

  private:
    // The two sides of a piece; "left" as seen when walking along it with y growing downwards.
    struct Sides {
        QuadCurve left, right;   // both in the direction of the piece
        Point start, end;        // of the piece itself
        Point startWay, endWay;  // its directions there
        bool isStraightened;     // its own bends are too small to tell where it goes
    };

    bool isBeside(const QuadCurve& curve) const;
    LineJoin join() const { return joinOf(styleFlags); }
    bool drawsCentreLines() const { return printsVectors_ && styleFlags == 0; }
    bool isThin() const { return !wide_ && (!(styleFlags & kPixelHinting) || scale_ == 1); }

    QuadCurve snapToPixels(const QuadCurve& curve) const;
    // `style`: how the piece is joined to what is there.
    void strokePiece(const QuadCurve& piece, LineJoin style, int depth, bool isStraightened = false);
    void strokeTurn(const QuadCurve& piece, Point startWay, Point endWay, LineJoin style);
    void strokeThinPiece(const QuadCurve& piece, int depth);
    void addSides(const Sides& sides, LineJoin style);
    void addSide(const QuadCurve& side, Point from, Point to);  // beside the way between the points
    void joinSides(const Sides& before, const Sides& after, LineJoin style);
    void addCap(LineCap cap, Point from, Point to, Point centre);
    void addDot();

    void addLine(Point from, Point to);
    void addArc(Point from, Point to, Point centre);
    void addMiter(const Sides& pieceBefore, const Sides& pieceAfter, bool isLeft);

    int scale_;
    bool printsVectors_;
    bool wide_ = false;
    int width_ = 0;
    Rect shown_ = {INT32_MIN, INT32_MAX, INT32_MIN, INT32_MAX};
    Rect reached_ = shown_;  // by lines of that style
    bool hasLeftOut_ = false;
    bool hasPieces_ = false;
    bool hasGap_ = false;    // what came last was left out
    bool hasPoint_ = false;  // something was added, be it without length
    Point lastPoint_;
    Sides first_, last_;
};
