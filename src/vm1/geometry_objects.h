#pragma once

#include "foundation/matrix.h"
#include "foundation/point.h"
#include "foundation/rect.h"
#include "vm1/ork1_atom.h"

class Ork1Machine;

// Native code takes any object with the right members as a rectangle, matrix or point. False: one is missing,
// and only those before it are set. Numbers are cut to whole ones; a value that is none gives the smallest.
bool readRectangleObject(Ork1Machine& machine, Ork1Atom value, Rect* out);  // x, y, width, height as they are
bool readMatrixObject(Ork1Machine& machine, Ork1Atom value, Matrix* out);   // a to d, tx and ty in pixels
bool readPointObject(Ork1Machine& machine, Ork1Atom value, Point* out);     // x, y as they are
