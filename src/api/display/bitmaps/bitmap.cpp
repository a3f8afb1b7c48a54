/*
 * Ties a script's bitmap object to the native object that is drawn. Pixels, snapping and smoothing
 * change together in show(), which stores them and attaches them to the native object's own
 * character. A picture placed by a timeline belongs to a character shared with other objects, so
 * adoptPlacedPicture() first replaces that by an own one. This happens on construction and again
 * before the natives read or replace the pixels, because the timeline may have changed the picture
 * meanwhile.
 */
#include "api/display/bitmaps/bitmap.h"

#include "api/display/bitmaps/bitmap.natives.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/integration/toplevel.h"
#include "bitmap/data/shown_bitmaps.h"
#include "player/core/player.h"

namespace ork2 {

namespace {

// Read in both directions: names from scripts to values, and values back to names.
constexpr Choice<ShownBitmap::Snapping> kSnappings[] = {
    {"never", ShownBitmap::kNever}, {"always", ShownBitmap::kAlways}, {"auto", ShownBitmap::kWhenUnscaled}};

}  // namespace

BitmapObject::BitmapObject(VTable* vtable, ScriptObject* prototype) : DisplayObjectObject(vtable, prototype) {
    // A native object that is already there was placed by a timeline. Otherwise a script creates
    // the bitmap, and the native object has to be made here.
    if (nativeObject) {
        adoptPlacedPicture();
        return;
    }
    PlayerToplevel& top = PlayerToplevel::of(this);
    Character* linked = top.codeContext().findCharacterForClass(traits());
    // Checked before the native object is made, so a class linked to some other kind of character
    // fails without leaving one behind.
    if (linked && linked->kind != kBitmapKind) top.throwTypeError(ErrorId::kSymbolNotBitmap);
    createNativeObject(AttachedBitmap::makeCharacter(&top.currentMovie()).release());
    // Without a linked picture the bitmap starts empty, with null as its pixels.
    if (linked) show(pixelsOf(*linked->as<BitmapCharacter>()));
}

BitmapObject* BitmapObject::of(const DisplayObject& object) {
    DisplayObjectObject* const script = DisplayObjectObject::of(&object);
    return script ? PlayerToplevel::of(script).as<BitmapObject>(script->atom(), BitmapNatives::kClass)
                  : nullptr;
}

// Null for a picture that cannot be decoded.
BitmapDataObject* BitmapObject::pixelsOf(BitmapCharacter& picture) const {
    PlayerToplevel& top = PlayerToplevel::of(this);
    BitmapDataObject* pixels =
        BitmapDataObject::wrap(top, BitmapData::fromBitmapCharacter(top.player(), picture));
    // Null has two causes: a damaged picture is passed on as null, anything else is taken for a
    // lack of memory and thrown.
    if (!pixels && !picture.isDamaged()) top.core().throwOutOfMemory();
    return pixels;
}

// The character is the movie's, and other objects show it too.
void BitmapObject::adoptPlacedPicture() {
    PlayerToplevel& top = PlayerToplevel::of(this);
    const auto* placed = nativeObject && nativeObject->character
                             ? nativeObject->character->as<PlacedBitmapCharacter>()
                             : nullptr;
    // Nothing to adopt if the object is gone, shows no placed bitmap or has one without a picture.
    if (!placed || !placed->bitmap) return;
    BitmapCharacter& picture = *placed->bitmap;
    ClassClosure* linked = top.codeContext().classForCharacter(picture);
    const bool makesItsOwnPixels =
        linked && linked->instanceTraits()->isSubtypeOf(top.vm().classTraits(BitmapDataNatives::kClass));
    // A linked subclass of BitmapData is constructed by its own class. The size of 1 by 1 is a
    // mere filler, since the native constructor finds the linked picture and ignores its
    // arguments.
    BitmapDataObject* pixels =
        makesItsOwnPixels ? top.make<BitmapDataObject>(linked, 1, 1) : pixelsOf(picture);
    if (!nativeObject || nativeObject->character != placed)
        return;  // that constructor may have done anything
    // The new character keeps the movie and id of the placed one. The flag below makes the native
    // object its owner and also lets show() attach pixels to it.
    nativeObject->character = AttachedBitmap::makeCharacter(picture.movie, placed->id).release();
    nativeObject->flags |= DisplayObject::kOwnsCharacter;
    // Snapping and smoothing that a script has set survive the change of picture.
    show(pixels, snapping_, smooth_);
}

// A movie may have linked the class to a character that cannot show any.
void BitmapObject::show(BitmapDataObject* pixels, ShownBitmap::Snapping snapping, bool smooth) {
    // Stored before the test below, so the getters return what was set even if the native object
    // cannot show it.
    bitmapData_ = pixels;
    snapping_ = snapping;
    smooth_ = smooth;
    DisplayObject* object = nativeObject;
    // Without the ownership test, pixels could be attached to a character that other objects
    // share.
    if (!object || !object->hasFlag(DisplayObject::kOwnsCharacter) ||
        object->character->kind != kPlacedBitmapKind)
        return;
    // Called while the old picture is still attached; the new one comes last.
    object->invalidate();
    object->freeRenderCache();
    AttachedBitmap::attach(*object, pixels ? pixels->bitmap : nullptr, snapping, smooth);
}

void BitmapNatives::constructor(NativeCall& call, BitmapObject* self, BitmapDataObject* pixels,
                                String* snapping, bool smoothing) {
    // Null for the pixels keeps the picture that the object was created with, linked or placed.
    self->show(pixels ? pixels : self->bitmapData(),
               PlayerToplevel::of(call).enumValue(kSnappings, "pixelSnapping", snapping), smoothing);
}

// Scripts may ask before those of the frame that brings another picture have their turn.
static BitmapObject* withItsPicture(BitmapObject* bitmap) {
    bitmap->adoptPlacedPicture();
    return bitmap;
}

BitmapDataObject* BitmapNatives::get_bitmapData(NativeCall&, BitmapObject* self) {
    return withItsPicture(self)->bitmapData();
}

void BitmapNatives::set_bitmapData(NativeCall&, BitmapObject* self, BitmapDataObject* value) {
    withItsPicture(self);
    // Assigning pixels also resets snapping and smoothing to their defaults. A smoothed bitmap
    // that is given its own pixels again thus loses its smoothing; nothing is done only if all
    // three already match.
    if (value != self->bitmapData() || self->snapping() != ShownBitmap::kWhenUnscaled || self->isSmooth())
        self->show(value);
}

String* BitmapNatives::get_pixelSnapping(NativeCall& call, BitmapObject* self) {
    return PlayerToplevel::of(call).enumName(kSnappings, "pixelSnapping", self->snapping());
}

void BitmapNatives::set_pixelSnapping(NativeCall& call, BitmapObject* self, String* value) {
    const ShownBitmap::Snapping snapping =
        PlayerToplevel::of(call).enumValue(kSnappings, "pixelSnapping", value);
    // Takes the pixels after adoption, so a picture that the timeline has just brought is shown
    // with the new snapping, not replaced by the former one.
    if (snapping != self->snapping())
        self->show(withItsPicture(self)->bitmapData(), snapping, self->isSmooth());
}

bool BitmapNatives::get_smoothing(NativeCall&, BitmapObject* self) {
    return self->isSmooth();
}

void BitmapNatives::set_smoothing(NativeCall&, BitmapObject* self, bool value) {
    // Adopts first for the same reason as the snapping setter.
    if (value != self->isSmooth()) self->show(withItsPicture(self)->bitmapData(), self->snapping(), value);
}

}  // namespace ork2
