/*
 * Ties script objects to shared bitmaps and serves the methods that need no source rectangle.
 * construct, loadBitmap, clone and newBitmapDataObject end in giveBitmap, which stores a shared
 * pointer in the object and sets its kind; BitmapCall::bitmapIn goes by that kind to find the
 * pointer again. The pixel methods convert their arguments, ask for self(), change the target and
 * mark the changed area. Other native classes get at bitmaps through ork1BitmapDataOfAtom and
 * newBitmapDataObject.
 */
#include "vm1/builtins/bitmap/bitmap_data.h"

#include "bitmap/data/color_ops.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/data/pixel_search.h"
#include "foundation/strings/byte_text.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/exports.h"
#include "player/movie/timeline.h"
#include "vm1/builtins/bitmap/bitmap_call.h"
#include "vm1/builtins/geometry_objects.h"

// BitmapData: its objects, and the methods that take no source.
namespace {

using enum BitmapCall::Result;

// --- Objects

// False: the object is of another native class.
bool giveBitmap(Ork1Object& object, std::shared_ptr<BitmapData> bitmap) {
    using Held = std::shared_ptr<BitmapData>;
    if (object.kind != kPlainObject && object.kind != kBitmapDataObject) return false;
    // The object owns this heap-allocated pointer, and the deleter frees it. The bitmap itself
    // lives on while others share it.
    object.setNativeData(new Held(std::move(bitmap)),
                         [](Ork1Object*, void* data) { delete static_cast<Held*>(data); });
    // bitmapIn() casts the native data on the strength of this kind, so the two must be set
    // together.
    object.kind = kBitmapDataObject;
    return true;
}

// Answers with a new object whose prototype is a member of `this`; without a bitmap the answer stays.
void answerObject(Ork1NativeCall& call, std::shared_ptr<BitmapData> bitmap, const char* prototypeMember) {
    // Without a bitmap no object is made at all.
    Ork1Object* const object = bitmap ? call.machine().newObject() : nullptr;
    if (!object) return;
    // clone passes "__proto__", so the copy gets the prototype of `this`. loadBitmap passes
    // "prototype", the member that a constructor function has for its instances.
    const Ork1Property* prototype = call.thisObject()->findPropertyByCString(prototypeMember);
    if (prototype) object->setProto(prototype->value);
    giveBitmap(*object, std::move(bitmap));
    call.result = call.machine().objectAtom(object);
}

// Sets `this` to undefined if there are fewer than two arguments, if no bitmap can be created, or
// if the object is of another native class. Absent arguments count as transparent and as colour
// -1, which is 0xFFFFFFFF.
void construct(Ork1NativeCall& call) {
    Ork1Object* const object = call.constructed();
    if (!object) return;
    // Used only to convert arguments. BitmapCall::native could not wrap this, as it turns away a
    // `this` that has no bitmap yet.
    const BitmapCall arguments(call);
    std::shared_ptr<BitmapData> bitmap;
    if (arguments.has(1)) {
        const int32_t width = arguments.integer(0), height = arguments.integer(1);
        const bool transparent = arguments.boolean(2, true);
        bitmap = BitmapData::create(call.player, width, height, transparent, arguments.integer(3, -1));
    }
    if (!bitmap || !giveBitmap(*object, std::move(bitmap))) call.thisValue = Ork1Atom::undefined();
}

void loadBitmap(Ork1NativeCall& call) {
    Timeline* const clip = call.clip ? call.clip : call.player.currentMovie;
    if (!call.thisObject() || !call.argumentCount || !clip) return;
    // Refused access leaves the call's result as it was, and so does a name that leads to no
    // bitmap character.
    if (clip->scriptObject && !call.machine().canAccessObject(clip->scriptObject, Access::kUse)) return;
    const OwnedText name = call.machine().toCString(call.arguments[0]);
    Character* character = name ? findExportFor(call.asker(), *clip, name.get()) : nullptr;
    if (auto* picture = character ? character->as<BitmapCharacter>() : nullptr)
        answerObject(call, BitmapData::fromBitmapCharacter(call.player, *picture), "prototype");
}

void clone(BitmapCall& c) {
    // self() needs no test here or in the next few methods: native() has just made it, and no
    // argument is converted in between.
    answerObject(c.call, c.self()->clone(), "__proto__");
}

void dispose(BitmapCall& c) {
    // The object keeps its emptied BitmapData. From then on self() is null, and native() answers
    // -1 without entering a method.
    c.self()->dispose();
}

void getWidth(BitmapCall& c) {
    c.answer(c.self()->width());
}

void getHeight(BitmapCall& c) {
    c.answer(c.self()->height());
}

void getRectangle(BitmapCall& c) {
    c.answer(c.self()->bounds());
}

void getTransparent(BitmapCall& c) {
    c.call.result = Ork1Atom::boolean(isTransparent(*c.self()->target()));
}

// Stands after each getter of the properties 100 to 106 in kMethods, so that assigning to one
// changes nothing.
void readOnly(BitmapCall&) {}

// --- Pixels

template <uint32_t mask>
void getPixel(BitmapCall& c) {
    // The mask decides about alpha: 0x80FF0000 gives 0xFF0000 with the mask 0xFFFFFF. With the
    // full mask it is kept and, as an int32_t, reads as -2130771968.
    const int32_t x = c.integer(0), y = c.integer(1);
    if (const BitmapData* self = c.self()) c.answer(int32_t(self->getPixel32(x, y) & mask));
}

template <void (BitmapData::*set)(int32_t, int32_t, uint32_t)>
void setPixel(BitmapCall& c) {
    const int32_t x = c.integer(0), y = c.integer(1), color = c.integer(2);
    BitmapData* const self = c.self();
    if (!self) return;
    (self->*set)(x, y, color);
    c.answer(kDone);
}

void fillRect(BitmapCall& c) {
    Rect area;
    if (!readRectangleObject(c.machine, c[0], &area)) return;
    const uint32_t color = c.integer(1);
    BitmapData* const self = c.self();
    if (!self) return;
    // storedPixel needs the target, so the colour can be converted to its stored form only once
    // self() is known.
    self->target()->fillRect(area, storedPixel(*self->target(), color));
    self->invalidateRect(area);
    c.answer(kDone);
}

void floodFill(BitmapCall& c) {
    const Point seed{c.integer(0), c.integer(1)};
    const uint32_t color = c.integer(2);
    BitmapData* const self = c.self();
    if (!self) return;
    const Rect changed = ::floodFill(*self->target(), seed, storedPixel(*self->target(), color));
    self->invalidateRect(changed);
    // The answer is the number 1 or 0: whether any area was changed.
    c.answer(!changed.isEmpty());
}

void getColorBoundsRect(BitmapCall& c) {
    const uint32_t mask = c.integer(0), color = c.integer(1);
    const bool findColor = c.boolean(2, true);
    if (const BitmapData* self = c.self())
        c.answer(::getColorBoundsRect(*self->target(), mask, color, findColor));
}

void scroll(BitmapCall& c) {
    const int32_t dx = c.integer(0), dy = c.integer(1);
    BitmapData* const self = c.self();
    if (!self) return;
    scrollPixels(*self->target(), dx, dy);
    // The whole bitmap is marked, however small the offsets.
    self->invalidateRect(self->bounds());
    c.answer(kDone);
}

void compare(BitmapCall& c) {
    constexpr int32_t kWidthsDiffer = -3, kHeightsDiffer = -4;
    // Looking up a bitmap runs no script, so self() is still good when it is used below. A
    // disposed `other` answers -2 here, not the -3 that Block gives; -3 and -4 stand for differing
    // sizes. A 10x10 bitmap against a 10x12 one answers -4.
    const std::shared_ptr<BitmapData> other = ork1BitmapDataOfAtom(c[0]);
    if (!other || !other->isValid()) return c.answer(kBadSource);
    const RasterTarget &first = *c.self()->target(), &second = *other->target();
    if (first.width() != second.width()) return c.answer(kWidthsDiffer);
    if (first.height() != second.height()) return c.answer(kHeightsDiffer);
    if (haveSamePixels(first, second)) return c.answer(kDone);
    auto differences = BitmapData::blank(c.call.player, first.width(), first.height(), true);
    // If the result bitmap cannot be made, the answer stays -1.
    if (!differences) return;
    ::compare(first, second, *differences->target());
    c.call.result = newBitmapDataObject(c.call, std::move(differences));
}

// construct and loadBitmap stand here unwrapped, because their `this` need not hold a bitmap.
constexpr Ork1NativeMethod kMethods[] = {
    {0, construct},
    {1, BitmapCall::native<getPixel<0xFFFFFF>, 2>},
    {2, BitmapCall::native<setPixel<&BitmapData::setPixel>, 3>},
    {3, BitmapCall::native<fillRect, 2>},
    {6, BitmapCall::native<scroll, 2>},
    {10, BitmapCall::native<getPixel<0xFFFFFFFF>, 2>},
    {11, BitmapCall::native<setPixel<&BitmapData::setPixel32>, 3>},
    {12, BitmapCall::native<floodFill, 3>},
    {13, BitmapCall::native<getColorBoundsRect, 2>},
    {21, BitmapCall::native<clone>},
    {22, BitmapCall::native<dispose>},
    {24, BitmapCall::native<compare, 1>},
    {40, loadBitmap},
    {100, BitmapCall::native<getWidth>},
    {101, BitmapCall::native<readOnly>},
    {102, BitmapCall::native<getHeight>},
    {103, BitmapCall::native<readOnly>},
    {104, BitmapCall::native<getRectangle>},
    {105, BitmapCall::native<readOnly>},
    {106, BitmapCall::native<getTransparent>},
    {107, BitmapCall::native<readOnly>},
};

}  // namespace

void BitmapCall::answer(const Rect& pixels) {
    // If no rectangle object can be made, the earlier answer stays.
    const Ork1Atom rectangle = newRectangle(call, pixels.xmin, pixels.ymin, pixels.width(), pixels.height());
    if (!rectangle.isUndefined()) call.result = rectangle;
}

std::shared_ptr<BitmapData> ork1BitmapDataOfAtom(Ork1Atom value) {
    const auto* bitmap = BitmapCall::bitmapIn(value);
    return bitmap ? *bitmap : nullptr;
}

Ork1Atom newBitmapDataObject(Ork1NativeCall& call, std::shared_ptr<BitmapData> bitmap) {
    // The class is found by name, and construct() makes no bitmap from fewer than two arguments;
    // hence the 1x1 bitmap, whose place the real one then takes. If what comes back holds no
    // bitmap, it is returned as it is.
    const Ork1Atom made = newInstance(call, "zindo.display.BitmapData", {1, 1});
    if (BitmapCall::bitmapIn(made)) giveBitmap(*made.plain().object(), std::move(bitmap));
    return made;
}

const Ork1NativeClass bitmapDataClass{1100, kMethods};
