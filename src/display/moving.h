#pragma once

#include "display/display_object.h"
#include "foundation/geometry/point.h"

// How scripts of both machines move, fade and hide an object by its properties; drags and matrices go past
// this. The functions mark what must be drawn anew, and but for hiding take the object out of its timeline's
// hands. One in space is where its matrix there tells: see has3DTransform().

Point shownPosition(DisplayObject& object);  // twips in its parent; a text by the corner of its box
void setX(DisplayObject& object, double pixels);
void setY(DisplayObject& object, double pixels);

// Scales in percent, sizes in pixels, the angle in degrees from -180 to 180.
double transformOf(DisplayObject& object, DisplayObject::TransformProperty property);
void setTransform(DisplayObject& object, DisplayObject::TransformProperty property, double value);

double alphaOf(const DisplayObject& object);  // percent
void setAlpha(DisplayObject& object, double percent);
void setVisible(DisplayObject& object, bool visible);  // scripts may run: a hidden object has no focus
