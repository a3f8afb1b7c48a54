/*
 * Makes bitmaps, writes single pixels and tells display objects of changes. The factories get
 * memory from makeTarget() and wrap it in a BitmapData, whose surface_ is a view of target_ and
 * also supplies width() and height(). A write ends in invalidateRect(), which may call
 * showChange(): that gathers the area in changed_ and marks the holders. When a picture later asks
 * takeChange(), shareChange() hands the gathered area to all picture holders, so each can collect
 * it at its own time.
 */
#include "bitmap/data/bitmap_data.h"

#include <cassert>
#include <cstring>
#include <utility>

#include "bitmap/data/pixel.h"
#include "bitmap/data/pixel_ops.h"
#include "display/display_object.h"
#include "memory/plain_account.h"
#include "memory/script_thread.h"
#include "player/core/player.h"
#include "player/core/rendering.h"
#include "player/movie/character.h"
#include "raster/scan/destination.h"

namespace {

std::unique_ptr<RasterTarget> makeTarget(Player& player, int32_t width, int32_t height, bool transparent) {
    // Widened before multiplying: 40000 by 40000 pixels take 6.4 billion bytes, more than 32 bits
    // hold.
    const int64_t bytes = int64_t{width} * height * 4;
    auto attempt = [&]() -> std::unique_ptr<RasterTarget> {
        if (!PlainAccount::makeRoomFor(bytes)) return nullptr;
        return makeSurface(width, height, transparent ? kPixels32Alpha : kPixels32);
    };
    if (auto target = attempt()) return target;
    player.gc->reapZeroCountTable();  // among the dead there may be others
    player.gc->collect();
    return attempt();
}

}  // namespace

std::shared_ptr<BitmapData> BitmapData::blank(Player& player, int32_t width, int32_t height,
                                              bool transparent) {
    if (width <= 0 || height <= 0) return nullptr;
    auto target = makeTarget(player, width, height, transparent);
    return target ? std::make_shared<BitmapData>(player, std::move(target)) : nullptr;
}

std::shared_ptr<BitmapData> BitmapData::create(Player& player, int32_t width, int32_t height,
                                               bool transparent, uint32_t fillColor) {
    if (!player.isBitmapSizeAllowed(width, height, player.movieVersion())) return nullptr;
    auto bitmap = blank(player, width, height, transparent);
    if (bitmap) bitmap->target_->fillRect(bitmap->bounds(), storedPixel(*bitmap->target_, fillColor));
    return bitmap;
}

std::shared_ptr<BitmapData> BitmapData::fromBitmapCharacter(Player& player, BitmapCharacter& character) {
    assert(script_thread::isCurrent());
    // This pointer keeps the decoded surface alive for as long as `source` refers to it.
    const std::shared_ptr<BitmapSurface> decoded = character.surfaceToCopy();
    BitmapSurface& source = *decoded;
    auto bitmap = source.pixels ? blank(player, source.width, source.height, source.hasAlpha) : nullptr;
    if (!bitmap) return nullptr;
    const uint32_t alpha = source.hasAlpha ? 0 : kOpaque;
    source.lock();
    for (int32_t y = 0; y < source.height; ++y) {
        uint32_t* row = pixelAddress(*bitmap->target_, 0, y);
        // Rows of this format are copied as they are, width * 4 bytes each, because rowBytes may
        // be larger. Other formats are converted pixel by pixel, with full alpha put in where the
        // source has none.
        if (source.format == kSurface32) {
            std::memcpy(row, source.pixels + size_t(y) * source.rowBytes, size_t(source.width) * 4);
        } else {
            for (int32_t x = 0; x < source.width; ++x)
                row[x] = packPixel32(source.sampleNearest(x, y)) | alpha;
        }
    }
    source.unlock();
    return bitmap;
}

std::shared_ptr<BitmapData> BitmapData::clone() const {
    auto copy = target_ ? blank(player_, width(), height(), isTransparent(*target_)) : nullptr;
    if (copy) copyPixels(*target_, *copy->target_, bounds(), {});
    return copy;
}

BitmapData::BitmapData(Player& player, std::unique_ptr<RasterTarget> target)
    : player_(player), target_(std::move(target)) {
    // Reads the target's size, so a BitmapData cannot be built on a null target.
    surface_.initView(target_.get(), target_->width(), target_->height());
}

BitmapData::~BitmapData() {
    assert(script_thread::isCurrent());
}

void BitmapData::dispose() {
    assert(script_thread::isCurrent());
    // With a size of 0, contains() refuses each coordinate, so reading or setting a pixel
    // afterwards never reaches the null target_. The holders stay linked and are only told to draw
    // again.
    surface_.initView(nullptr, 0, 0);
    target_.reset();
    scaledCopy_.reset();
    acceleratedCopy = {};
    for (BitmapDataRef* ref : holders_) ref->holder_.invalidate();
}

void BitmapData::setPixel32(int32_t x, int32_t y, uint32_t argb) {
    if (!contains(x, y)) return;
    *pixelAddress(*target_, x, y) = storedPixel(*target_, argb);
    // The order is xmin, xmax, ymin, ymax with the upper ends excluded: pixel (3, 5) gives {3, 4,
    // 5, 6}.
    invalidateRect({x, x + 1, y, y + 1});
}

void BitmapData::setPixel(int32_t x, int32_t y, uint32_t rgb) {
    // The alpha byte is the same in stored and straight form, so it can be joined to the straight
    // `rgb`: a stored alpha of 0x80 and 0x123456 give 0x80123456.
    if (contains(x, y)) setPixel32(x, y, (*pixelAddress(*target_, x, y) & kOpaque) | (rgb & ~kOpaque));
}

void BitmapData::showChange(const Rect& pixels) {
    assert(script_thread::isCurrent());
    Rect changed;
    pixels.intersect(bounds(), &changed);
    if (changed.isEmpty()) return;
    surface_.refreshHalfLevels(changed.xmin, changed.xmax, changed.ymin, changed.ymax);
    // Gathered before the test below, since holders that are already marked must still learn of
    // this area later.
    changed_.unionWith(changed, &changed_);
    // Thousands of objects may show a bitmap of which a script sets each pixel.
    if (markedFor_ == player_.rendering.updateWalks) return;
    markedFor_ = player_.rendering.updateWalks;
    for (BitmapDataRef* ref : holders_)
        ref->holder_.invalidate(ref->isPicture_ ? DisplayObject::kPixelsChanged : DisplayObject::kChanged);
}

void BitmapData::shareChange() {
    if (changed_.isEmpty()) return;
    Rect around = std::exchange(changed_, Rect());
    // A change of {3, 4, 5, 6} grows to {2, 5, 4, 7}; the next line cuts off what lies outside the
    // bitmap.
    around.outset(1);  // smoothing shows a pixel in its neighbours too
    around.intersect(bounds(), &around);
    for (BitmapDataRef* ref : holders_)
        if (ref->isPicture_) ref->changed_.unionWith(around, &ref->changed_);
}

BitmapDataRef::BitmapDataRef(std::shared_ptr<BitmapData> bitmap, DisplayObject& holder, bool isPicture)
    : bitmap_(std::move(bitmap)), holder_(holder), isPicture_(isPicture), index_(bitmap_->holders_.size()) {
    bitmap_->holders_.push_back(this);
    if (bitmap_->isValid()) bitmap_->surface_.noHalfLevels = false;
}

BitmapDataRef::~BitmapDataRef() {
    auto& holders = bitmap_->holders_;
    // The last holder moves into the gap, so nothing has to be searched: taking B from A, B, C
    // puts C at index 1. If this is the last one itself, both assignments change nothing.
    holders[index_] = holders.back();
    holders[index_]->index_ = index_;
    holders.pop_back();
}

Rect BitmapDataRef::takeChange() {
    // Brings in what is still pending in the bitmap. Without `isPicture` nothing is ever added to
    // changed_, and the result is empty.
    bitmap_->shareChange();
    return std::exchange(changed_, Rect());
}
