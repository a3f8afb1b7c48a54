#pragma once

#include "raster/color_transform.h"
#include "vm1/builtins/native_call.h"

// What an object of the class zindo.geom.ColorTransform holds. Nothing limits the values.
struct ColorFactors {
    double redMultiplier = 1, greenMultiplier = 1, blueMultiplier = 1, alphaMultiplier = 1;
    double redOffset = 0, greenOffset = 0, blueOffset = 0, alphaOffset = 0;
};

bool readColorTransform(Ork1Atom value, ColorTransform* out);  // false: it is no such object
Ork1Atom newColorTransform(Ork1NativeCall& call, const ColorTransform& transform);
