/*
 * Paints into a bitmap: plain noise, Perlin noise, and other bitmaps or display objects through
 * draw(). Each method first turns its arguments into a settings object or a DrawContext, then asks
 * for self(), paints and answers kDone. draw() asks for self() several times, because updating
 * text fields and resolving a clip's path can run scripts that dispose of the bitmap.
 */
#include <algorithm>

#include "bitmap/data/draw_object.h"
#include "bitmap/data/pixel_noise.h"
#include "display/drawing/draw_context.h"
#include "player/calls/text.h"
#include "vm1/builtins/bitmap/bitmap_call.h"
#include "vm1/builtins/clip/clip_looks.h"
#include "vm1/builtins/clip/color_transform.h"
#include "vm1/builtins/geometry_objects.h"

// BitmapData: the methods that paint noise, and draw().
namespace {

using enum BitmapCall::Result;

// Grayscale is the argument after the channels: 3 and 4 for noise, 6 and 7 for perlinNoise. Absent
// channels keep the default of the settings.
void readChannels(BitmapCall& c, uint32_t argument, NoiseSettings* settings) {
    settings->channels = c.integer(argument, settings->channels);
    settings->grayscale = c.boolean(argument + 1);
}

void noise(BitmapCall& c) {
    NoiseSettings settings;
    settings.seed = c.integer(0);
    // `low` is the lower limit for `high`, so the range is never reversed: 200 and 100 give 200
    // and 200.
    const int32_t low = std::clamp(c.integer(1), 0, 255), high = std::clamp(c.integer(2, 255), low, 255);
    readChannels(c, 3, &settings);
    BitmapData* const self = c.self();
    if (!self) return;
    ::noise(*self->target(), settings, low, high);
    self->invalidateRect(self->bounds());
    c.answer(kDone);
}

// Takes the members that are there. False: one is missing.
bool readOffset(Ork1Machine& machine, Ork1Object& point, PerlinSettings::Offset* out) {
    Ork1Atom x, y;
    const bool hasX = machine.getMemberByName(&point, "x", &x),
               hasY = machine.getMemberByName(&point, "y", &y);
    if (hasX) out->x = machine.toNumber(x);
    if (hasY) out->y = machine.toNumber(y);
    return hasX && hasY;
}

// One point for all octaves, or an array with one for each.
void readOffsets(Ork1Machine& machine, Ork1Object& offsets, std::vector<PerlinSettings::Offset>& octaves) {
    // Something with both x and y counts as the single point. Otherwise `all` is dropped, even if
    // one member was read, and the object is taken as an array.
    if (PerlinSettings::Offset all; readOffset(machine, offsets, &all)) {
        std::ranges::fill(octaves, all);
        return;
    }
    Ork1Atom length;
    machine.getMemberByName(&offsets, "length", &length);
    // Never more than there are octaves. With three octaves and two points, the third keeps its
    // default offset.
    const int32_t count = std::min<int32_t>(machine.toInt32(length), octaves.size());
    for (int32_t i = 0; i < count; ++i) {
        Ork1Atom point;
        if (offsets.getElement(i, &point) && point.isObject() && point.plain().object())
            readOffset(machine, *point.plain().object(), &octaves[i]);
    }
}

void perlinNoise(BitmapCall& c) {
    constexpr int32_t kMostOctaves = 30;
    PerlinSettings settings;
    settings.baseX = c.machine.toNumber(c[0]);
    settings.baseY = c.machine.toNumber(c[1]);
    // Clamped to 0..30, so 100 gives 30. The size must be set before readOffsets, which fills the
    // octaves that are there and adds none.
    settings.octaves.resize(std::clamp(c.integer(2), 0, kMostOctaves));
    settings.seed = c.integer(3);
    settings.stitch = c.boolean(4);
    settings.fractalNoise = c.boolean(5);
    readChannels(c, 6, &settings);
    if (Ork1Object* offsets = c.object(8)) readOffsets(c.machine, *offsets, settings.octaves);
    BitmapData* const self = c.self();
    if (!self) return;
    ::perlinNoise(*self->target(), settings, c.workers());
    self->invalidateRect(self->bounds());
    c.answer(kDone);
}

void draw(BitmapCall& c) {
    constexpr int32_t kNoMatrix = -4, kRefused = -5;
    DrawContext context;
    // The default for argument 4: the whole bitmap.
    Rect clip = c.self()->bounds();
    // The matrix may be absent, but one that is given must be readable. An unreadable colour
    // transform or clip rectangle, in contrast, is no failure.
    if (c.has(1) && !readMatrixObject(c.machine, c[1], &context.matrix)) return c.answer(kNoMatrix);
    readColorTransform(c[2], &context.colorTransform);
    // A group is added only for a mode beyond normal; otherwise the context keeps its groups as
    // they are.
    if (uint8_t mode; parseBlendMode(c.machine, c[3], &mode) && mode > kBlendNormal)
        context.groups.groups.emplace_back().mode = BlendMode(mode);
    readRectangleObject(c.machine, c[4], &clip);
    const bool smoothing = c.boolean(5);
    scaleToSubpixels(c.call.player, &context.matrix);
    text_calls::updateAllFields(c.call.player);  // may run scripts

    BitmapData* const self = c.self();
    if (!self) return;
    if (const std::shared_ptr<BitmapData> source = ork1BitmapDataOfAtom(c[0])) {
        if (!source->isValid()) return c.answer(kInvalidSource);
        self->drawBitmap(*source, context, clip, smoothing);
        return c.answer(kDone);
    }
    // Text is taken as a path to a clip. Anything else that is neither clip nor bitmap answers -2.
    DisplayObject* const object = c[0].isClip() || c[0].isText() ? c.call.clipNamedBy(c[0]) : nullptr;
    if (!object) return c.answer(kBadSource);
    if (!c.self()) return;  // a path may lead through getters
    if (checkDrawAccess(c.call.asker(), *object)) return c.answer(kRefused);
    // self() is asked for anew and the older pointer left alone, since resolving the path may have
    // run scripts.
    c.self()->drawDisplayObject(*object, context, clip);
    c.answer(kDone);
}

constexpr Ork1NativeMethod kMethods[] = {
    {8, BitmapCall::native<draw, 1>},
    {14, BitmapCall::native<perlinNoise, 6>},
    {19, BitmapCall::native<noise, 1>},
};

}  // namespace

const Ork1NativeClass bitmapPaintingClass{1100, kMethods};
