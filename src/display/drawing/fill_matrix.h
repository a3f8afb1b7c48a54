#pragma once

struct FillColorRecord;
struct Matrix;

// Places a gradient, bitmap or shader in the raster that owns the fill: computes `inverse` of the fill's data
// from its `matrix`. `toDevice` maps the object's own space to sub-pixels. Other fills stay as they are.
void placeFill(FillColorRecord& fill, const Matrix& toDevice);
