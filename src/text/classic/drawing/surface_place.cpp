#include "text/classic/drawing/surface_place.h"

#include <algorithm>
#include <cmath>

#include "raster/raster.h"
#include "text/classic/lines/line_geometry.h"

Matrix wayToPixels(const Matrix& toSubpixels, const Raster& raster) {
    Matrix toPixels;
    raster.unscaleMatrix(toSubpixels, &toPixels);
    toPixels.tx = roundToInt(roundHalfUp(double(toSubpixels.tx) / raster.scale()));
    toPixels.ty = roundToInt(roundHalfUp(double(toSubpixels.ty) / raster.scale()));
    toPixels.keepsRest = false;
    toPixels.restX = toPixels.restY = 0;  // else each letter would be rounded by itself
    return toPixels;
}

// In steps that are more exact than the matrices of older movies are, so that those of newer ones show the
// same. What is nearly as large as it is laid out keeps its letters on whole pixels. What shrinks away
// does not reach 0: points are divided by it.
static double scaleOf(double toSurface) {
    constexpr double kSteps = 1000, kNearly = 0.002;
    const double scale = std::max(1.0, std::round(toSurface * kTwipsPerPixel * kSteps)) / kSteps;
    return std::abs(scale - 1) >= kNearly ? scale : 1;
}

SurfacePlace::SurfacePlace(const Matrix& toSurface)
    : scaleX(scaleOf(toSurface.getA())),
      scaleY(scaleOf(toSurface.getD())),
      originX(toSurface.tx),
      originY(toSurface.ty) {}

Point SurfacePlace::operator()(double x, double y) const {
    return {toLayoutUnits(std::round(across(x))), toLayoutUnits(std::round(down(y)))};
}

Rect SurfacePlace::operator()(const Rect& rect) const {
    if (rect.isEmpty()) return rect;
    const Point from = (*this)(rect.xmin, rect.ymin), to = (*this)(rect.xmax, rect.ymax);
    return {from.x, to.x, from.y, to.y};
}

FloatPoint SurfacePlace::back(double x, double y) const {
    return {float((x - originX) / scaleX), float((y - originY) / scaleY)};
}
