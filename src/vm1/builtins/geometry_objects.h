#pragma once

#include <initializer_list>

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "vm1/builtins/native_call.h"

// Native code takes any object with the right members as a rectangle, matrix or point. False: one is missing,
// and only those before it are set. Numbers are cut to whole ones; a value that is none gives the smallest.
bool readRectangleObject(Ork1Machine& machine, Ork1Atom value, Rect* out);  // x, y, width, height as they are
bool readMatrixObject(Ork1Machine& machine, Ork1Atom value, Matrix* out);   // a to d, tx and ty in pixels
bool readPointObject(Ork1Machine& machine, Ork1Atom value, Point* out);     // x, y as they are

// --- The other way: new objects of the classes in zindo.geom

// Classes by their full names, as scripts have them at that time: one may have taken the place of another.
Ork1Object* findClass(Ork1NativeCall& call, const char* name);  // null: there is none
Ork1Atom newInstance(Ork1NativeCall& call, const char* className, std::initializer_list<double> arguments);
Ork1Atom newRectangle(Ork1NativeCall& call, double x, double y, double width, double height);
Ork1Atom newRectangleOfTwips(Ork1NativeCall& call, const Rect& rect);  // in whole pixels
Ork1Atom newMatrix(Ork1NativeCall& call, const Matrix& matrix);
