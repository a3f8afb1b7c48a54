#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "bitmap/data/pixel.h"
#include "foundation/geometry/rect.h"
#include "raster/bitmap_surface.h"
#include "raster/gpu_card.h"
#include "raster/raster_target.h"

struct BitmapCharacter;
class BitmapDataRef;
class DisplayObject;
struct DrawContext;
class Player;

// Pixels that scripts read and write, and that display objects and filters show or read.
//
// Plain memory, shared by all who use it; script thread only. The operations on its pixels are functions of
// their own (pixel_ops.h and its neighbours) that work on target(); whoever changes pixels through them ends
// with invalidateRect(). dispose() takes the pixels away while the object lives on, so target() may be null
// after any script has run.
class BitmapData {
  public:
    // These give null when there is no memory, and may collect garbage. Only the first asks whether the
    // running movie may have a bitmap of that size.
    static std::shared_ptr<BitmapData> create(Player& player, int32_t width, int32_t height, bool transparent,
                                              uint32_t fillColor);
    static std::shared_ptr<BitmapData> blank(Player& player, int32_t width, int32_t height, bool transparent);
    static std::shared_ptr<BitmapData> fromBitmapCharacter(Player& player, BitmapCharacter& character);
    std::shared_ptr<BitmapData> clone() const;

    BitmapData(Player& player, std::unique_ptr<RasterTarget> target);
    ~BitmapData();

    RasterTarget* target() const { return target_.get(); }
    bool isValid() const { return target_ != nullptr; }
    int32_t width() const { return surface_.width; }  // 0 without pixels
    int32_t height() const { return surface_.height; }
    Rect bounds() const { return {0, width(), 0, height()}; }
    BitmapSurface& surface() { return surface_; }  // for the renderer
    Player& player() const { return player_; }

    void dispose();

    // Straight colours. Outside the bitmap one reads 0 and writes nothing. Writing invalidates.
    uint32_t getPixel32(int32_t x, int32_t y) const {
        return contains(x, y) ? unmultiplyPixel(*pixelAddress(*target_, x, y)) : 0;
    }
    void setPixel32(int32_t x, int32_t y, uint32_t argb);
    void setPixel(int32_t x, int32_t y, uint32_t rgb);  // the pixel keeps its alpha

    void invalidateRect(const Rect& pixels) {
        scaledCopyValid_ = false;
        if (acceleratedCopy.surface) acceleratedCopy.markChanged(pixels);  // a new one gets all
        const bool isShown = surface_.halfLevel || !holders_.empty();
        if (isShown && !locked) showChange(pixels);
    }
    bool locked = false;  // objects that show the bitmap are not told of changes meanwhile
    AcceleratedCopy acceleratedCopy;

    // --- bitmap_drawing.cpp. `context` maps the source's twips to this bitmap's pixels times the stage's
    // antialias scale. Both invalidate.
    void drawBitmap(BitmapData& source, const DrawContext& context, const Rect& clip, bool smoothing);
    void drawDisplayObject(DisplayObject& object, const DrawContext& context, const Rect& clip);
    // The pixels drawn at another size; kept until they change. Null when that cannot be had.
    const RasterTarget* scaledCopy(int32_t width, int32_t height, bool smoothing);

  private:
    friend class BitmapDataRef;
    class ShownAsBefore;

    bool contains(int32_t x, int32_t y) const {
        return uint32_t(x) < uint32_t(width()) && uint32_t(y) < uint32_t(height());
    }

    void showChange(const Rect& pixels);
    void shareChange();

    Player& player_;
    std::unique_ptr<RasterTarget> target_;
    BitmapSurface surface_;
    std::unique_ptr<RasterTarget> scaledCopy_;
    bool scaledCopyValid_ = false;
    std::vector<BitmapDataRef*> holders_;
    Rect changed_;                       // the pictures among them have not been told where
    std::optional<uint32_t> markedFor_;  // the update walk for which all are marked, as Rendering counts them
};

// The link from a display object to a bitmap that it shows: the object is drawn again when pixels change. It
// must not outlive the object.
class BitmapDataRef {
  public:
    // `isPicture`: the object shows nothing but the bitmap, and draws only what is new in it.
    BitmapDataRef(std::shared_ptr<BitmapData> bitmap, DisplayObject& holder, bool isPicture = false);
    ~BitmapDataRef();
    BitmapDataRef(const BitmapDataRef&) = delete;
    BitmapDataRef& operator=(const BitmapDataRef&) = delete;

    const std::shared_ptr<BitmapData>& bitmap() const { return bitmap_; }
    Rect takeChange();  // with `isPicture`: pixels that are new since it was asked last

  private:
    friend class BitmapData;

    std::shared_ptr<BitmapData> bitmap_;
    DisplayObject& holder_;
    const bool isPicture_;
    Rect changed_;
    size_t index_;  // among the bitmap's holders
};
