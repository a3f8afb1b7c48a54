#pragma once

#include <functional>

#include "odc/words.h"
#include "odc/writer.h"

namespace odc {

struct Color {
    uint8_t red = 0, green = 0, blue = 0, alpha = 255;
};

Color toColor(const std::string& text, const Words& line);  // RRGGBB or RRGGBBAA

struct Matrix {
    double a = 1, b = 0, c = 0, d = 1;
    double tx = 0, ty = 0;  // in twips
};

void writeMatrix(const Matrix& m, Writer* out);

struct Paint {
    int code = 0;  // that of the stored fill style
    Color color;
    Matrix matrix;
    struct Stop {
        uint8_t ratio;
        Color color;
    };
    int gradientBits = 0;
    std::vector<Stop> stops;
    double focus = 0;
    int bitmap = 0;
};

struct Stroke {
    int width = 0;  // twips
    int flags = 0;  // of the stored line style, second format
    double miterLimit = 0;
    Paint paint;
};

struct Point {
    int x, y;  // twips
};

// One piece of an outline; a Move begins the next outline and says how it is painted.
struct Edge {
    enum Kind { Move, Line, Curve } kind;
    Point to;
    Point control = {};
    int fill = 0, line = 0;  // Move: numbers of the styles, from 1; 0 for none
};

// A shape as its text describes it. Outlines may run either way; one inside another with the same fill is a
// hole. An outline that is left open is only a line.
class Drawing {
  public:
    using BitmapId = std::function<int(const std::string& name, const Words& line)>;

    explicit Drawing(BitmapId bitmapId) : bitmapId_(std::move(bitmapId)) {}

    // For the second end of a morph: it may leave its fills and lines out.
    void needsNoStyles() { hasStyles_ = true; }

    void read(Words line);  // fill, line or a piece of outline
    void finish(const Words& line);

    std::vector<Paint> fills;
    std::vector<Stroke> strokes;
    std::vector<Edge> edges;

  private:
    Paint paint(Words* line);
    Stroke stroke(Words* line);
    void outline(Words* line);
    void requireOutline(const Words& line) const;
    void ellipse(const Words& line, double x, double y, double radiusX, double radiusY);
    void add(const Words& line, Edge::Kind kind, Point to, Point control = {});
    void move(const Words& line, Point to);

    BitmapId bitmapId_;
    int fill_ = 0, line_ = 0;
    bool hasStyles_ = false;  // a line has said how outlines are painted, or that they are not
    bool begins_ = true;      // its next outline: none has begun with the styles that hold now
    char command_ = 0;
    Point start_ = {}, pen_ = {};
};

// Both write a whole tag: the simplest that holds the drawing, or a later one that `line` asks for by
// tag=CODE.
void writeShape(const Drawing& drawing, int id, bool winding, Words* line, Writer* out);
// The end of a morph shape keeps the styles of the start when it has none.
void writeMorph(const Drawing& from, Drawing to, int id, Words* line, Writer* out);

}  // namespace odc
