#pragma once

#include <optional>

#include "foundation/geometry/matrix.h"
#include "raster/color_transform.h"
#include "raster/scan/blend_groups.h"

class DisplayObject;

// The drawing state that is handed down the display tree; each object works on a copy of its own.
struct DrawContext {
    Matrix matrix;  // from the object's parent, later from the object itself, to sub-pixels
    ColorTransform colorTransform;
    BlendGroupStack groups;  // around the object, outermost first
    // Where on the surface it is seen, in sub-pixels: lines beside that may be left out. None: everywhere.
    std::optional<Rect> shown = std::nullopt;
    // For hits: as on a screen that is not scaled, whatever the surface has.
    bool inWindowPixels = false;

    // --- transform.cpp
    void enter(const DisplayObject& object);  // from its parent into the object
    // For what is in an object on the stage, as it was last drawn.
    static DrawContext inside(const DisplayObject& object);
    // Whether what the object blends as a whole takes the colours as a whole, too: what is in it does not
    // have them.
    static bool takesColorsAsWhole(const DisplayObject& object);
    bool isFlat() const;                // without extent in one direction
    void precede(const Matrix& first);  // puts a transform in front of the matrix
};
