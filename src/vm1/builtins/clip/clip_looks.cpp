/*
 * Script natives that read and change how clips and buttons look and behave: mask, depth, tab
 * order, blending, stretching grid, filters and the uses of the bitmap cache. Getters leave
 * call.result alone when there is no clip or nothing is set, while setters turn their argument
 * into a plain value before they touch the clip. Setters that alter the looks take a Looks
 * snapshot, make the change and end in scriptChanged; those that go through the bitmap cache share
 * changeCache for this. The tables at the end bind the functions to numbers, and buttons reach the
 * same functions through ofButton.
 */
#include "vm1/builtins/clip/clip_looks.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>
#include <span>

#include "bitmap/filters/filter_list.h"
#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "vm1/builtins/bitmap/filters.h"
#include "vm1/builtins/geometry_objects.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// MovieClip and Button: masks, tab order, blending, stretching, and what goes through the bitmap cache.
namespace {

// Undefined or null takes the mask away. A value that names no clip leaves the present mask in
// place and returns false, so a wrong name does not unmask by accident.
void setMask(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    call.result = Ork1Atom::boolean(false);
    const Ork1Atom value = call.arguments[0];
    const bool clears = value.isUndefined() || value.isNull();
    DisplayObject* const mask = clears ? nullptr : call.clipNamedBy(value);
    DisplayObject* const clip = call.thisClip();
    if (clip && (clears || mask)) call.result = Ork1Atom::boolean(clip->setMask(mask));
}

void getDepth(Ork1NativeCall& call) {
    constexpr uint32_t kFirstDepth = 16384;  // that timelines leave to scripts
    const DisplayObject* clip = call.thisClip();
    if (!clip) return;
    const int32_t depth = isOldGuest(*clip) ? 0 : clip->depth;  // for its scripts it is the main movie
    // Timeline depths come out negative: 1 gives -16383, 16384 gives 0, and an old guest gives
    // -16384. The subtraction is unsigned because it may wrap there, where a signed overflow would
    // be undefined.
    call.result = call.machine().integer(int32_t(uint32_t(depth) - kFirstDepth));
}

void getTabIndex(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    // An index of -1 stands for none, which is what setTabIndex stores for undefined and null; the
    // script then sees no value rather than -1.
    if (clip && clip->ext->tabIndex != -1) call.result = call.machine().integer(clip->ext->tabIndex);
}

void setTabIndex(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const Ork1Atom value = call.arguments[0];
    const bool clears = value.isUndefined() || value.isNull();
    const int32_t index = clears ? -1 : truncToInt(call.machine().toNumber(value));
    // The clip is looked up only now because toNumber can run a script's valueOf, and that may
    // remove the clip; a pointer taken before it could dangle.
    if (DisplayObject* clip = call.thisClip()) clip->setTabIndex(index);
}

void getLockroot(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    if (clip) call.result = Ork1Atom::boolean(clip->hasFlag(DisplayObject::kLevelRoot));
}

void setLockroot(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const bool locks = call.machine().toBoolean(call.arguments[0]);
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    clip->flags &= ~DisplayObject::kLevelRoot;
    if (locks) clip->flags |= DisplayObject::kLevelRoot;
}

// --- Blending

void getBlendMode(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    const uint8_t mode = clip ? clip->ext->blendMode : uint8_t(0);
    // Neither 0 nor kBlendShader and above is looked up: parseBlendMode spans the name table with
    // kBlendShader entries, so that index already lies past the names used here.
    if (mode && mode < kBlendShader) call.result = call.machine().text(kBlendModeNames[mode].data());
}

void setBlendMode(Ork1NativeCall& call) {
    DisplayObject* const clip = call.thisClip();
    uint8_t mode;
    // parseBlendMode stands last, and mode has a meaning only once it has returned true. It takes
    // numbers and text but refuses objects instead of converting them, so the clip can be fetched
    // ahead of it.
    if (!clip || !call.argumentCount || !parseBlendMode(call.machine(), call.arguments[0], &mode)) return;
    const Looks before(*clip);
    clip->setBlendMode(mode);
    scriptChanged(*clip, before);
}

void getForceSmoothing(Ork1NativeCall& call) {
    if (const DisplayObject* clip = call.thisClip())
        call.result = Ork1Atom::boolean(clip->ext->forceSmoothing);
}

void setForceSmoothing(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const bool on = call.machine().toBoolean(call.arguments[0]);
    DisplayObject* const clip = call.thisClip();
    // Setting the value it already has returns early, which spares the clip a needless redraw.
    if (!clip || clip->ext->forceSmoothing == on) return;
    clip->setForceSmoothing(on);
    clip->invalidate();
}

// --- The grid by which it is stretched

void getScale9Grid(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    if (clip && !clip->ext->scale9Grid.isEmpty())
        call.result = newRectangleOfTwips(call, clip->ext->scale9Grid);
}

void setScale9Grid(Ork1NativeCall& call) {
    Rect grid;
    // A wrong argument count or a value that is no rectangle is no error: the empty grid it leaves
    // takes the clip's grid away.
    if (call.argumentCount != 1 || !readRectangleObject(call.machine(), call.arguments[0], &grid))
        grid.setEmpty();
    if (!grid.isEmpty()) {
        // The object gives whole pixels but the clip keeps twips, 20 to a pixel, so a side at 10
        // becomes 200. An empty grid is passed on unconverted.
        for (int32_t* side : {&grid.xmin, &grid.xmax, &grid.ymin, &grid.ymax}) {
            *side = wholePixelsToTwips(*side);
        }
    }
    DisplayObject* const clip = call.thisClip();
    if (!clip) return;
    const Looks before(*clip);
    clip->setScale9Grid(grid);
    scriptChanged(*clip, before);
}

// --- The bitmap cache

// Null: `this` does not use its cache so.
const BitmapCache::State* stateWith(Ork1NativeCall& call, uint32_t uses) {
    // With several bits in `uses`, one that is set is enough. The pointer leads into the clip's
    // own cache, so use it at once and don't keep it.
    const DisplayObject* clip = call.thisClip();
    const BitmapCache* cache = clip ? clip->ext->bitmapCache : nullptr;
    return cache && (cache->state.uses & uses) ? &cache->state : nullptr;
}

// After all conversions: they may run scripts, and those may remove the clip.
template <class Change>
void changeCache(Ork1NativeCall& call, Change change) {
    DisplayObject* const clip = call.thisClip();
    BitmapCache* const cache = clip ? BitmapCache::ensure(*clip) : nullptr;
    if (!cache) return;
    // The snapshot has to come before change runs, or scriptChanged would compare the new state
    // with itself and find no difference.
    const Looks before(*clip);
    change(*cache);
    scriptChanged(*clip, before);
}

void getOpaqueBackground(Ork1NativeCall& call) {
    if (const auto* state = stateWith(call, BitmapCache::kOpaqueBackground))
        call.result = call.machine().integer(state->background & 0xFFFFFF);
}

void setOpaqueBackground(Ork1NativeCall& call) {
    const Ork1Atom value = call.argument(0);
    changeCache(call, [&](BitmapCache& cache) {
        // Anything but a number turns the background off, yet leaves the last colour stored.
        cache.state.setUse(BitmapCache::kOpaqueBackground, value.isNumber());
        // The value is known to be a number, so this conversion runs no script although it happens
        // inside the change. The top byte is forced to full: 0x123456 is kept as 0xFF123456, and
        // getOpaqueBackground masks that byte off again.
        if (value.isNumber()) cache.state.background = call.machine().toInt32(value) | 0xFF000000;
    });
}

void getScrollRect(Ork1NativeCall& call) {
    if (const auto* state = stateWith(call, BitmapCache::kScrollRect)) {
        call.result = newRectangle(call, state->scrollX / kTwipsPerPixel, state->scrollY / kTwipsPerPixel,
                                   state->scrollWidth / kTwipsPerPixel, state->scrollHeight / kTwipsPerPixel);
    }
}

// An object that is no rectangle turns the last one on again.
void setScrollRect(Ork1NativeCall& call) {
    Rect pixels;
    // Read before changeCache fetches the clip, since reading an object's members may run scripts.
    const bool isRectangle = readRectangleObject(call.machine(), call.argument(0), &pixels);
    changeCache(call, [&](BitmapCache& cache) {
        BitmapCache::State& state = cache.state;
        // A value that is no object only switches the use off; the position and size stay for a
        // later switch-on.
        state.setUse(BitmapCache::kScrollRect, call.argument(0).isObject());
        if (!isRectangle) return;
        state.scrollX = wholePixelsToTwips(pixels.xmin);
        state.scrollY = wholePixelsToTwips(pixels.ymin);
        // Size is stored, not the far side: a rectangle from x 10 to 60 gives scrollX 200 and
        // scrollWidth 1000 twips.
        state.scrollWidth = wholePixelsToTwips(pixels.width());
        state.scrollHeight = wholePixelsToTwips(pixels.height());
    });
}

// --- Buttons

constexpr uint32_t kButtonClass = 105;

// The first button gives its class the accessor. `new Button()` makes an object that shows nothing.
void makeButton(Ork1NativeCall& call) {
    Ork1Object* const object = call.construct ? call.thisObject() : nullptr;
    // The 1 is the getter's number in kButtonMethods and the setter follows at 2, so those two
    // entries must keep their places. A call without `new` does nothing.
    if (object) object->addNativeAccessors("tabIndex\0", kButtonClass, 1);
}

// The methods are those of clips, but serve buttons only; some need one of a movie from `version` on.
template <void (*method)(Ork1NativeCall&), int version = 0>
void ofButton(Ork1NativeCall& call) {
    // As the method is a template argument, each instance is a plain function that fits the table.
    // On anything but a button it returns without touching the result. The version asked is that
    // of the button's own movie, and the method fetches `this` again for itself.
    const DisplayObject* object = call.thisClip();
    const bool isButton = object && object->character && object->character->kind == kButtonKind;
    if (isButton && object->movieVersion() >= version) method(call);
}

// A getter and its setter have neighbouring numbers, the getter first; 10 and 11 are plain
// methods.
constexpr Ork1NativeMethod kClipMethods[] = {
    {10, getDepth},
    {11, setMask},
    {200, getTabIndex},
    {201, setTabIndex},
    {300, getLockroot},
    {301, setLockroot},
    {500, getBlendMode},
    {501, setBlendMode},
    {502, getForceSmoothing},
    {503, setForceSmoothing},
    {401, getCacheAsBitmap},
    {402, setCacheAsBitmap},
    {403, getOpaqueBackground},
    {404, setOpaqueBackground},
    {405, getScrollRect},
    {406, setScrollRect},
    {417, getFilters},
    {418, setFilters},
};
constexpr Ork1NativeMethod kStretchMethods[] = {{12, getScale9Grid}, {13, setScale9Grid}};
constexpr Ork1NativeMethod kButtonMethods[] = {
    {0, makeButton},
    {1, ofButton<getTabIndex>},
    {2, ofButton<setTabIndex>},
    {3, ofButton<getDepth>},
    {4, ofButton<getScale9Grid, 8>},
    {5, ofButton<setScale9Grid, 8>},
    {6, ofButton<getFilters>},
    {7, ofButton<setFilters>},
    {8, ofButton<getCacheAsBitmap>},
    {9, ofButton<setCacheAsBitmap>},
    {10, ofButton<getBlendMode>},
    {11, ofButton<setBlendMode>},
};

}  // namespace

// Call it after the change, with a snapshot of the same clip from before it. Only clips of movies
// from version 9 on are also flagged as script controlled; in older ones the flag stays as it was.
void scriptChanged(DisplayObject& clip, const Looks& before) {
    if (clip.movieVersion() >= 9) clip.flags |= DisplayObject::kScriptControlled;
    before.markChanges(clip);
}

// On false *mode may still have been written, so callers must not use it: an unknown name leaves
// kBlendShader there.
bool parseBlendMode(Ork1Machine& machine, Ork1Atom value, uint8_t* mode) {
    if (value.isUndefined() || value.isNull()) {
        *mode = kBlendNormal;
        return true;
    }
    if (value.isNumber()) {
        *mode = uint8_t(truncToInt(value.number()));
        return *mode >= kBlendNormal && *mode <= kBlendShader;
    }
    const OwnedText text(value.isText() ? machine.toCString(value) : nullptr);
    const std::span names(kBlendModeNames, kBlendShader);
    // A value that is neither number nor text has no text here and ends up as not found. A name's
    // place in the table is its mode number, so the order of the names matters.
    const auto found = text ? std::ranges::find(names, text.get()) : names.end();
    *mode = uint8_t(found - names.begin());
    return found != names.end();
}

// A clip without a cache gives an empty array, not undefined. The array holds new filter objects,
// so a script that edits them has to assign the array back for the clip to change.
void getFilters(Ork1NativeCall& call) {
    const DisplayObject* clip = call.thisClip();
    if (!clip) return;
    const DisplayObjectFilterList none;
    call.result =
        filtersToOrk1Array(call, clip->ext->bitmapCache ? *clip->ext->bitmapCache->filters() : none);
}

void setFilters(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    DisplayObjectFilterList filters;
    // The list is complete before changeCache looks up the clip, because reading the array may run
    // scripts.
    filtersFromOrk1Array(call.machine(), call.arguments[0], &filters);
    changeCache(call, [&](BitmapCache& cache) { cache.setFilters(&filters); });
}

// Filters need the cache too, so while kFilters is in use this reads true even after a script has
// set the property to false. The state pointer serves as the boolean.
void getCacheAsBitmap(Ork1NativeCall& call) {
    if (call.thisClip())
        call.result = Ork1Atom::boolean(stateWith(call, BitmapCache::kCacheAsBitmap | BitmapCache::kFilters));
}

void setCacheAsBitmap(Ork1NativeCall& call) {
    if (!call.argumentCount) return;
    const bool on = call.machine().toBoolean(call.arguments[0]);
    changeCache(call, [&](BitmapCache& cache) { cache.state.setUse(BitmapCache::kCacheAsBitmap, on); });
}

const Ork1NativeClass clipLooksClass{900, kClipMethods};
const Ork1NativeClass stretchingClass{901, kStretchMethods};
// It shares kButtonClass with makeButton, whose accessors are found by that number.
const Ork1NativeClass buttonClass{kButtonClass, kButtonMethods};
