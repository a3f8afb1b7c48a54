#pragma once

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/objects.h"
#include "player/calls/bitmap.h"

namespace ork2 {

// Shows a BitmapData, and follows its pixels. Its native object has a character of its own for that.
class BitmapObject final : public DisplayObjectObject {
  public:
    // One that a timeline has placed, or whose class is linked to a picture, starts with that picture.
    BitmapObject(VTable* vtable, ScriptObject* prototype);

    static BitmapObject* of(const DisplayObject& object);  // null for any other

    // The picture of the movie that the native object shows, if it does, becomes the BitmapData.
    void adoptPlacedPicture();
    BitmapDataObject* bitmapData() const { return bitmapData_; }
    ShownBitmap::Snapping snapping() const { return snapping_; }
    bool isSmooth() const { return smooth_; }

    void show(BitmapDataObject* pixels, ShownBitmap::Snapping snapping = ShownBitmap::kWhenUnscaled,
              bool smooth = false);

  private:
    BitmapDataObject* pixelsOf(BitmapCharacter& picture) const;

    Member<BitmapDataObject> bitmapData_;
    ShownBitmap::Snapping snapping_ = ShownBitmap::kWhenUnscaled;
    bool smooth_ = false;
};

}  // namespace ork2
