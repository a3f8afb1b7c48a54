#pragma once

#include <cstdint>
#include <span>

#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

class BitmapCache;
struct BitmapCharacter;
struct BitmapSurface;
struct BlendGroup;
class DisplayList;
class DisplayObject;
class DisplayObjectFilterList;
class Player;
class Raster;
class TagReader;

// What a bitmap object shows.
struct ShownBitmap {
    enum Snapping { kNever = 0, kAlways = 1, kWhenUnscaled = 2 };

    BitmapSurface* surface = nullptr;
    bool smooth = false;
    Snapping snapping = kWhenUnscaled;  // to whole pixels
};

// What the stage asks about images, the bitmaps of scripts, filters and kept pictures; bitmap/calls.cpp
// answers.
namespace bitmap_calls {

// --- JPEG, PNG and GIF
void imageSize(std::span<const uint8_t> file, int32_t* width, int32_t* height);
void decodeImage(const BitmapCharacter& bitmap, BitmapSurface* out);  // without pixels when it fails

// --- The bitmap of a script that an object shows
void scriptBitmap(const DisplayObject& object, ShownBitmap* out);
// Which of its pixels are new, once; they then count as shown. False: it has none.
bool takeChangedPixels(DisplayObject& object, Rect* pixels);
// Puts them straight into the target of a pass, from that pixel on. `group`: for a graphics card. False: not
// this time.
bool blitScriptBitmap(DisplayObject& object, Raster& raster, Point corner, const BlendGroup* group);

// --- Filters and kept pictures
DisplayObjectFilterList* readFilters(TagReader& reader);  // the caller's, until freeFilters()
void freeFilters(DisplayObjectFilterList* filters);
BitmapCache* createCache(DisplayList* list, Player* player);  // without references
void createPerspective(DisplayObject& root);                  // for the root clip of a loaded movie
// The object has another parent, or has become a mask; it, or one around it, has a place in space.
void movedInSpace(DisplayObject& object);
void leftPlaceInSpace(DisplayObject& parent);  // one of two in space is no longer the other's child

}  // namespace bitmap_calls
