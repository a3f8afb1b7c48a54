#pragma once

#include <cstdint>

#include "foundation/geometry/point.h"

class DisplayList;
class DisplayObject;
class Player;

// Mouse, sizes and scripts count in the window's pixels. Its picture has the screen's own, and where the
// screen is scaled these are several for each pixel of the window. All that is painted counts in them:
// surfaces, dirty rectangles, sub-pixels.

int32_t pictureDensity(const Player& player);                  // how many, across and down
int32_t subpixelsPerWindowPixel(const DisplayObject& object);  // of the surface around the object
// Where its own drawing is made: on the screen, in a plane in space or in a script's bitmap.
int32_t pixelOfDrawing(const DisplayObject& object);

Point toSubpixels(const DisplayList& list, Point windowPixels);
Point toWindowPixels(const DisplayList& list, Point subpixels);  // the way back
