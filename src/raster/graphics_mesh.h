#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "foundation/geometry/matrix.h"
#include "raster/line_stroker.h"

class Raster;

// How far a stroke reaches beyond its path; the miter limit is 8.8, below 1 for other joins.
int32_t strokeOutset(int32_t lineWidth, int32_t miterLimit);

// The fills that a drawing makes: records go to the head of its list and are numbered in the order of their
// making.
struct FillList {
    FillColorRecord** head;
    Raster* raster;
    uint32_t nextNumber = 0;

    FillColorRecord* add();
    FillColorRecord* addCopy(const FillColorRecord& original);
};

// Where a mesh draws to. Every builder and stroker may be null. The second pair belongs to a scaling grid: it
// gets the same outlines with each point mapped by `grid`.
struct MeshOutput {
    Matrix matrix;  // to sub-pixels
    EdgeBuilder* builder = nullptr;
    LineStroker* stroker = nullptr;
    int width = 0;  // of strokes, in sub-pixels

    std::function<FloatPoint(FloatPoint)> grid;  // from the drawing's own units; empty without a grid
    EdgeBuilder* gridBuilder = nullptr;
    LineStroker* gridStroker = nullptr;
    int gridWidth = 0;
};

// The mass data of paths and triangles that scripts draw with one call; a drawing's command list refers to
// ranges of it. Coordinates are in twips.
class GraphicsMesh {
  public:
    struct Range {
        uint32_t start = 0, end = 0;
        uint32_t size() const { return end - start; }
    };
    struct Path {
        Range commands, data;  // of `integers` and `coordinates`
    };
    struct Triangles {
        Range vertices, indices, uvt;  // of `coordinates`, `integers` and `uvt`
        int culling = 0;               // 1 or -1: leave out triangles that turn that way
    };
    enum PathCommand { kNoOp = 0, kMoveTo = 1, kLineTo = 2, kCurveTo = 3, kWideMoveTo = 4, kWideLineTo = 5 };

    // Room for n more entries; their values are for the caller to set.
    int32_t* appendIntegers(uint32_t n, Range* range) { return append(&integers_, n, range); }
    float* appendCoordinates(uint32_t n, Range* range) { return append(&coordinates_, n, range); }
    float* appendUvt(uint32_t n, Range* range) { return append(&uvt_, n, range); }
    void reset();

    // Both rectangles grow by what is drawn, the second one with its strokes. A path goes on from the pen.
    void pathBounds(const Path& path, Point pen, int32_t lineWidth, int32_t miterLimit, Rect* edges,
                    Rect* strokes, LineTips* tips) const;
    void triangleBounds(const Triangles& triangles, int32_t lineWidth, int32_t miterLimit, Rect* edges,
                        Rect* strokes) const;

    // The pens, in sub-pixels, are where the drawing stands before and after.
    void renderPath(const Path& path, const MeshOutput& output, Point* pen, Point* gridPen) const;
    // Every triangle gets a fill of its own, made from the builder's.
    void renderTriangles(const Triangles& triangles, const MeshOutput& output, FillList* fills) const;

  private:
    template <typename T>
    static T* append(std::vector<T>* values, uint32_t n, Range* range) {
        range->start = static_cast<uint32_t>(values->size());
        values->resize(values->size() + n);
        range->end = static_cast<uint32_t>(values->size());
        return values->data() + range->start;
    }

    std::vector<int32_t> integers_;
    std::vector<float> coordinates_, uvt_;
};
