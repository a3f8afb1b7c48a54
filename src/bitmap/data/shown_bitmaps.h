#pragma once

#include <memory>

#include "bitmap/data/bitmap_data.h"
#include "display/graphics.h"
#include "player/calls/bitmap.h"
#include "player/movie/character.h"

// The two ways in which a script's bitmap comes onto the stage. Either follows its pixels from then on.

// As an object of its own. This is what the object's character keeps.
class AttachedBitmap final : public CharacterAttachment {
  public:
    // For the object that is to show the bitmap, and to own the character; attach() follows the placement.
    // `id`: of the movie's picture that it stands for.
    static constexpr uint16_t kNoId = 0xFFFF;
    static std::unique_ptr<Character> makeCharacter(Movie* movie, uint16_t id = kNoId);
    // In place of what it has shown; null: nothing. The caller invalidates an object that has been drawn.
    static void attach(DisplayObject& object, std::shared_ptr<BitmapData> bitmap,
                       ShownBitmap::Snapping snapping, bool smooth);

    // As in player/calls/bitmap.h
    static void describe(const DisplayObject& object, ShownBitmap* out);
    static bool takeChangedPixels(DisplayObject& object, Rect* pixels);
    static bool blit(DisplayObject& object, Raster& raster, Point corner, const BlendGroup* group);

    AttachedBitmap(std::shared_ptr<BitmapData> bitmap, DisplayObject& object, ShownBitmap shown)
        : ref_(std::move(bitmap), object, true), shown_(shown) {}

  private:
    BitmapDataRef ref_;
    ShownBitmap shown_;
};

// As the paint of an object's drawing.
class BitmapDataPaint final : public DrawnBitmap {
  public:
    BitmapDataPaint(std::shared_ptr<BitmapData> bitmap, DisplayObject& object)
        : ref_(std::move(bitmap), object) {}

    BitmapSurface* surface() override;
    std::shared_ptr<DrawnBitmap> forObject(DisplayObject& object) override;

  private:
    BitmapDataRef ref_;
};
