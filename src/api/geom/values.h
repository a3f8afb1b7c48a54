// The small classes of zindo.geom are scripts. Native code reads and makes their instances here, straight in
// their variables: no constructor or getter runs. No object is null.
#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/color_transform.h"
#include "raster/matrix4.h"

namespace ork2 {

class PlayerToplevel;
class ScriptObject;

struct PointValue {
    double x, y;
};
struct RectangleValue {
    double x, y, width, height;
};

PointValue readPoint(const ScriptObject* point);
Point toIntPoint(const ScriptObject* point);  // toward zero
ScriptObject* newPoint(PlayerToplevel& top, double x, double y);

RectangleValue readRectangle(const ScriptObject* rectangle);
Rect toIntRect(const ScriptObject* rectangle);  // each side to the nearest; not put in order
ScriptObject* newRectangle(PlayerToplevel& top, double x, double y, double width, double height);
ScriptObject* newRectangle(PlayerToplevel& top, const Rect& pixels);

// The translation is twips in the record, and pixels in the object. The four factors are multiplied by
// `scale`.
Matrix readMatrix(const ScriptObject* matrix, double scale = 1);
ScriptObject* newMatrix(PlayerToplevel& top, const Matrix& matrix);

ColorTransform readColorTransform(const ScriptObject* transform);
ScriptObject* newColorTransform(PlayerToplevel& top, const ColorTransform& transform);

Vector4 readVector3D(const ScriptObject* vector);
ScriptObject* newVector3D(PlayerToplevel& top, const Vector4& vector);

}  // namespace ork2
