#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/rect.h"
#include "text/classic/lines/seen_letters.h"

class Raster;

// The way to the surface's pixels for what stands on whole ones, as texts in device fonts do: halves go up,
// or a text that moves by whole pixels would shake.
Matrix wayToPixels(const Matrix& toSubpixels, const Raster& raster);

// Where the layout of a field in device fonts lies on a surface. Lines are laid out once, and may be shown in
// any size: only who paints them, or looks for what lies under the mouse, asks for this.
struct SurfacePlace {
    // `toSurface` leads from the field's twips. Texts that are turned or mirrored there are not shown.
    explicit SurfacePlace(const Matrix& toSurface);

    LetterSize letterSize() const {
        return scaleX == 1 && scaleY == 1 ? LetterSize::kAsLaidOut : LetterSize::kOther;
    }
    double across(double x) const { return x * scaleX + originX; }
    double down(double y) const { return y * scaleY + originY; }
    Point operator()(double x, double y) const;  // to whole pixels
    Rect operator()(const Rect& rect) const;     // likewise: what touches goes on touching
    FloatPoint back(double x, double y) const;   // to the layout

    double scaleX, scaleY;  // pixels of the surface for one of the layout
    int32_t originX, originY;
};
