#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "raster/fills/gradient.h"
#include "raster/graphics_mesh.h"

struct BitmapSurface;
class DisplayObject;
class GraphicsDrawing;
class ShaderProgram;

// A script's bitmap as the paint of a drawing. Its owner derives from this, and invalidates the object that
// shows the drawing when pixels change.
class DrawnBitmap {
  public:
    virtual ~DrawnBitmap() = default;
    virtual BitmapSurface* surface() = 0;  // null: no pixels, and nothing is painted
    virtual std::shared_ptr<DrawnBitmap> forObject(DisplayObject& object) = 0;  // the same bitmap
};

struct SolidPaint {
    SolidPaint(uint32_t rgb, double alphaPercent);  // 0 to 100; what lies outside is limited

    uint32_t argb;
};

struct GradientPaint {
    // False: a ratio is above 255, and the gradient must not be used.
    bool setColors(int count, const uint32_t* rgb, const float* alphaPercents, const uint32_t* ratios);

    bool isLinear = true;
    uint8_t spreadInterpolation = 0;  // bits 2-3: GradientSpread, bits 0-1: GradientInterpolation
    int16_t focalRatio = 0;           // -255 to 255
    Matrix matrix;                    // of the gradient's square in the object
    GradientRecord record;
};

struct BitmapPaint {
    std::shared_ptr<DrawnBitmap> bitmap;
    Matrix matrix;  // of the pixels in the object
    bool repeats = true, smooth = false;
};

struct ShaderPaint {
    std::shared_ptr<const ShaderProgram> shader;
    Matrix matrix;
    std::vector<std::shared_ptr<DrawnBitmap>> textures = {};  // bitmaps that the shader reads
};

using Paint = std::variant<SolidPaint, GradientPaint, BitmapPaint, ShaderPaint>;

// What scripts draw into a display object: a list of commands that is drawn whenever the object is.
//
// Coordinates are twips in the object's own space. An area is open until the next one begins: then, at
// endFill() and before a new outline, a line closes it. Every addition marks the object as changed.
class Graphics {
  public:
    explicit Graphics(DisplayObject& owner) : owner_(owner) {}
    Graphics(const Graphics&) = delete;
    Graphics& operator=(const Graphics&) = delete;

    static Graphics& of(DisplayObject& object);  // made when it has none

    void clear();
    void copyFrom(const Graphics& source);  // in place of what is there

    void moveTo(Point to);
    void lineTo(Point to);
    void curveTo(Point control, Point to);

    void beginFill(Paint paint);
    void endFill();

    // Styles for the lines that follow. `flags` as movies store them; the miter limit is 8.8 and counts only
    // with such joints.
    void lineStyle(int32_t widthPixels, uint32_t rgb, double alphaPercent, uint16_t flags = 0,
                   int32_t miterLimit = 0);
    void linePaint(Paint paint);  // in place of the style's colour
    void endLines();

    // Many outlines at once: commands and their coordinates in pixels.
    void drawPath(const int32_t* commands, uint32_t commandCount, const double* data, uint32_t dataCount,
                  bool nonZero);
    // `uvt`: two or three values for each vertex, or none; `culling` 1, -1 or 0.
    void drawTriangles(const double* vertices, uint32_t vertexCount, const int32_t* indices,
                       uint32_t indexCount, const double* uvt, uint32_t uvtCount, int culling);

    Rect bounds(bool withStrokes) const;
    uint8_t lineSorts() const { return lineSorts_; }
    const LineTips& lineTips() const { return lineTips_; }

    // What has become of the drawing since the last picture. Scripts often clear it in every frame, and draw
    // the same again.
    enum class Change { kNone, kAdded, kOther };
    Change takeChange();
    struct LastPicture {
        uint64_t digest = 0;  // of what was drawn then
        bool isCleared = false;
    };
    LastPicture lastPicture;  // whoever walks through the tree for a picture elsewhere puts it back

    void forgetDrawing() { drawing_.reset(); }  // with the owner's render cache
    // The outlines of what has changed in the picture, while things are only added.
    Rect takeChanged() { return std::exchange(changed_, Rect()); }

    // Whether its picture lacks the owner's colours: those of a blended clip are for all that is in it.
    bool isColoredAsWhole = false;

  private:
    friend class GraphicsDrawing;

    struct MoveTo {
        Point to;
    };
    struct LineTo {
        Point to;
    };
    struct CurveTo {
        Point control, to;
    };
    struct BeginFill {
        uint32_t paint;  // an index, also below
    };
    struct EndFill {};
    struct SetLine {
        uint32_t style;
    };
    struct SetLinePaint {
        uint32_t paint;
    };
    struct EndLines {};
    struct DrawPath {
        uint32_t path;
        bool continues;  // the path before it: the two are one area
    };
    struct DrawTriangles {
        uint32_t triangles;
    };
    using Command = std::variant<MoveTo, LineTo, CurveTo, BeginFill, EndFill, SetLine, SetLinePaint, EndLines,
                                 DrawPath, DrawTriangles>;

    struct LineStyle {
        int32_t width = 0;  // twips
        uint16_t flags = 0, miterLimit = 0;
        uint32_t argb = 0;
    };
    struct Path {
        GraphicsMesh::Path ranges;
        bool nonZero;
    };

    void add(Command command);
    void addPaintToDigest(const Paint& paint);
    void addSegment(const QuadCurve& segment);
    void includeStroke(Rect edges);
    bool takeMeshRoom(uint64_t values);
    int32_t version() const;

    DisplayObject& owner_;
    uint64_t digest_ = 0;  // of the commands and their paints
    std::vector<Command> commands_;
    std::vector<Paint> paints_;
    std::vector<LineStyle> lineStyles_;
    std::vector<Path> paths_;
    std::vector<GraphicsMesh::Triangles> triangles_;
    GraphicsMesh mesh_;
    uint64_t meshValues_ = 0;

    Point pen_, start_;
    Rect changed_;
    Rect area_;  // of the open one, if it has sides: a line closes it, which what follows moves or restyles
    bool isFilling_ = false;
    int32_t lineWidth_ = 0, miterLimit_ = 0;
    uint8_t lineSorts_ = 0;
    LineTips lineTips_;
    Rect edgeBounds_;
    // Joints with points are measured when somebody asks.
    mutable Rect strokeBounds_;
    mutable bool mustMeasure_ = false;
    bool hasMiters_ = false;

    std::shared_ptr<GraphicsDrawing> drawing_;  // the last one, if it is worth keeping
};

// How far the widest of the lines that a script has drawn reaches beyond its outline, in sub-pixels.
int32_t reachOfDrawnLines(const DisplayObject& object, const Matrix& toDevice);
