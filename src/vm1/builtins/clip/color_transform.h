#pragma once

#include "raster/color_transform.h"
#include "vm1/builtins/native_call.h"

bool readColorTransform(Ork1Atom value, ColorTransform* out);  // false: it is no such object
Ork1Atom newColorTransform(Ork1NativeCall& call, const ColorTransform& transform);
