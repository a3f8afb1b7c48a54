/*
 * Gives scripts access to the pixels of a BitmapData through an object that shares its ownership.
 * Such an object gets its bitmap from wrap(), around an existing one, or from the native
 * constructor, which takes a linked picture or creates new pixels. The pixel natives then pass
 * through valid() or target() and leave the work to the bitmap; throwInvalid() raises the error
 * for one that cannot be used.
 */
#include "api/display/bitmaps/bitmap_data.h"

#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "bitmap/data/pixel.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"

namespace ork2 {

// Shares the bitmap and does not copy it, so changes made through one object show in others around
// the same bitmap. Null comes back as null, which callers use to notice a failure.
BitmapDataObject* BitmapDataObject::wrap(Toplevel& toplevel, const std::shared_ptr<BitmapData>& bitmap) {
    if (!bitmap) return nullptr;
    auto* object =
        static_cast<BitmapDataObject*>(toplevel.playerClass(BitmapDataNatives::kClass)->newInstance());
    object->bitmap = bitmap;
    return object;
}

void BitmapDataObject::throwInvalid() const {
    toplevel().throwArgumentError(ErrorId::kInvalidBitmapData);
}

Rect BitmapDataObject::clipped(const ScriptObject* rectangle) const {
    Rect area;
    toIntRect(rectangle).intersect(valid().bounds(), &area);
    // An area without width or height becomes the default rectangle, so callers need to know one
    // empty form. In a bitmap 100 wide, a rectangle from 90 to 120 is cut to 90 to 100, and one
    // that starts at 120 gives the empty form.
    return area.width() > 0 && area.height() > 0 ? area : Rect();
}

// The pool belongs to the globals, not to this object, and the caller must not delete it.
WorkerPool* BitmapDataObject::workers() const {
    return &PlayerToplevel::of(this).player().globals->workerPool();
}

uint64_t BitmapDataObject::size() const {
    // Counts the pixels too, at four bytes each: 100 by 50 adds 20,000. As sizeof comes first, the
    // product is computed in its wide unsigned type and not in int.
    return ScriptObject::size() + (bitmap ? sizeof(uint32_t) * bitmap->width() * bitmap->height() : 0);
}

// A class that is linked to a picture starts with that, whatever the arguments say.
void BitmapDataNatives::constructor(NativeCall& call, BitmapDataObject* self, int32_t width, int32_t height,
                                    bool transparent, uint32_t fillColor) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    if (Character* linked = top.codeContext().findCharacterForClass(self->traits(), kBitmapKind)) {
        self->bitmap = BitmapData::fromBitmapCharacter(top.player(), *linked->as<BitmapCharacter>());
    } else {
        self->bitmap = BitmapData::create(top.player(), width, height, transparent, fillColor);
    }
    // Either way above may have given no usable bitmap, for instance for a refused size; this
    // turns that into an error for the script.
    self->valid();
}

BitmapDataObject* BitmapDataNatives::clone(NativeCall& call, BitmapDataObject* self) {
    // First wraps the original's bitmap and then swaps in the copy. If there was none to wrap, the
    // check below falls on `self`, otherwise on the copy, so a failed copy is reported too. The
    // result is of the plain class, even for an object of a subclass.
    BitmapDataObject* copy = BitmapDataObject::wrap(call.toplevel(), self->bitmap);
    if (copy) copy->bitmap = self->bitmap->clone();
    (copy ? copy : self)->valid();
    return copy;
}

void BitmapDataNatives::dispose(NativeCall&, BitmapDataObject* self) {
    // No check by valid() here, so disposing of an object without a bitmap is no error. The
    // pointer stays, and other objects that share the bitmap find it disposed of as well.
    if (self->bitmap) self->bitmap->dispose();
}

int32_t BitmapDataNatives::get_width(NativeCall&, BitmapDataObject* self) {
    return self->valid().width();
}

int32_t BitmapDataNatives::get_height(NativeCall&, BitmapDataObject* self) {
    return self->valid().height();
}

bool BitmapDataNatives::get_transparent(NativeCall&, BitmapDataObject* self) {
    return isTransparent(self->target());
}

uint32_t BitmapDataNatives::getPixel(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y) {
    // Clears the alpha bits: 0xFF336699 is returned as 0x336699. getPixel32() keeps them.
    return self->valid().getPixel32(x, y) & ~kOpaque;
}

uint32_t BitmapDataNatives::getPixel32(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y) {
    return self->valid().getPixel32(x, y);
}

void BitmapDataNatives::setPixel(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y, uint32_t color) {
    self->valid().setPixel(x, y, color);
}

void BitmapDataNatives::setPixel32(NativeCall&, BitmapDataObject* self, int32_t x, int32_t y,
                                   uint32_t color) {
    self->valid().setPixel32(x, y, color);
}

void BitmapDataNatives::lock(NativeCall&, BitmapDataObject* self) {
    // A flag and no counter: after two calls of lock(), one unlock() is enough.
    self->valid().locked = true;
}

void BitmapDataNatives::unlock(NativeCall&, BitmapDataObject* self, ScriptObject* changeRect) {
    BitmapData& bitmap = self->valid();
    bitmap.locked = false;
    // Without a rectangle the whole bitmap counts as changed. A given one is passed on as it is,
    // not clipped here.
    bitmap.invalidateRect(changeRect ? toIntRect(changeRect) : bitmap.bounds());
}

}  // namespace ork2
