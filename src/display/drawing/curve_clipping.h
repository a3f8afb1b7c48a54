#pragma once

#include "foundation/geometry/quad_curve.h"
#include "foundation/geometry/rect.h"

class OutlineDrawing;

// Adds a curve of an area's outline so that only what lies in `clip` is filled: what runs outside is pressed
// onto the rectangle's sides, which keeps the outline closed. Cheaper than a mask where few curves cross.
void addClippedCurve(const QuadCurve& curve, const Rect& clip, OutlineDrawing* drawing);
