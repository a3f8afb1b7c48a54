/*
 * Carries display-object properties over to a placement record, to a copy, or to an old object
 * that survives a timeline jump. Each of the three methods at the end expands properties.def once,
 * and a row's copy or jump column decides whether its property goes along. What is taken goes
 * through takeIf to the take overload that fits the member pointer's type.
 * DisplayList::staysInPlaceOf calls takeFromRebuilt while the rebuilt object still exists.
 */
#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "display/graphics.h"
#include "display/placement_record.h"
#include "player/movie/movie_bytes.h"
#include "player/movie/tags.h"
#include "player/movie/timeline.h"

namespace {

// --- How an object takes a property from another

template <class Value>
void take(DisplayObject& to, const DisplayObject& from, Value DisplayObjectExtension::*property) {
    // Equal values end here, so a merge that changes nothing asks for no redraw.
    if (to.ext->*property == from.ext->*property) return;
    to.setProperty(property, from.ext->*property);
    to.invalidate();
}

// The unnamed member pointer only selects this overload. A source without graphics leaves the
// target's own drawing alone.
void take(DisplayObject& to, const DisplayObject& from, std::shared_ptr<Graphics> DisplayObjectExtension::*) {
    if (from.ext->graphics) Graphics::of(to).copyFrom(*from.ext->graphics);
}

void take(DisplayObject& to, const DisplayObject& from, BitmapCache* DisplayObjectExtension::*) {
    const BitmapCache* wanted = from.ext->bitmapCache;
    // Checked before ensure(), so that two objects without a cache do not get one.
    if (!wanted && !to.ext->bitmapCache) return;
    BitmapCache* cache = BitmapCache::ensure(to);
    if (!cache) return;
    BitmapCache::State state = wanted ? wanted->state : BitmapCache::State();
    // Added before the comparison below; otherwise a cache with a place would lose this use
    // whenever the source lacks it.
    if (cache->place) state.uses |= BitmapCache::kInSpace;
    const bool filtersDiffer = cache->setFilters(wanted ? wanted->filters() : nullptr);
    if (cache->state == state && !filtersDiffer) return;
    cache->state = state;
    cache->contentStale = true;
    to.invalidate();
}

// Where it is not set, the object keeps that of its character.
void take(DisplayObject& to, const DisplayObject& from, Rect DisplayObjectExtension::*grid) {
    if (!(from.ext->*grid).isEmpty()) to.setProperty(grid, from.ext->*grid);
}

// In any frame, not only in those that have run.
bool timelineSetsTabIndexOf(const DisplayObject& object) {
    const Timeline* const timeline = object.parent ? object.parent->timeline.get() : nullptr;
    if (!timeline || !timeline->bytes) return false;
    TagReader tags = timeline->firstTag();
    // Jumping to tagEnd makes the walk independent of how much of a body was read.
    for (int code; (code = tags.readTagHeader(timeline->bytes->size())) > 0; tags.position = tags.tagEnd) {
        if (code == kTagTabIndex && tags.tagBody().readU16() == object.depth) return true;
    }
    return false;
}

// What a script gave the object stays where the timeline has nothing to say.
void take(DisplayObject& to, const DisplayObject& from, int32_t DisplayObjectExtension::*tabIndex) {
    const int32_t index = from.ext->*tabIndex;
    // The tag scan comes last because it is the costly part. With -1 against a present 5, the 5
    // stays unless the parent's timeline has a tab index tag for this depth.
    if (to.ext->*tabIndex != index && (index != -1 || timelineSetsTabIndexOf(to)))
        to.setProperty(tabIndex, index);
}

// Not every type can be copied, so what is never taken must not ask for it.
template <bool ever, class Value>
void takeIf(bool now, DisplayObject& to, const DisplayObject& from, Value DisplayObjectExtension::*property) {
    if constexpr (ever) {
        if (now) take(to, from, property);
    }
}

// --- Which ones: the columns of properties.def

enum Copy { kNew, kPlaced, kAdded, kAddedFrom9 };
enum Jump { kKept, kReplayed, kUnscripted, kUnscripted9 };

bool isAdded(Copy how, const DisplayObject& original) {
    return how == kAdded || (how == kAddedFrom9 && original.movieVersion() >= 9);
}

// For a script-controlled object of version 8, kUnscripted9 is replayed; from version 9 on it is
// not. kKept never gets this far in effect: takeIf drops it at compile time.
bool isReplayed(Jump how, const DisplayObject& old) {
    const bool scripted = old.hasFlag(DisplayObject::kScriptControlled);
    return !scripted || how == kReplayed || (how == kUnscripted9 && old.movieVersion() < 9);
}

}  // namespace

// The lambda is generic so that a discarded row may name a member that PlacementRecord does not
// have.
void DisplayObject::placeAs(PlacementRecord* record) const {
    record->matrix = matrix;
#define PROPERTY(copy, jump, type, name, ...)                         \
    [this](auto& placed) {                                            \
        if constexpr (copy == kPlaced) placed.name = this->ext->name; \
    }(*record);
#include "display/properties.def"
}

// Relies on the order of Copy: kAdded and what follows it can be taken, what precedes it cannot.
void DisplayObject::takeFromOriginal(const DisplayObject& original) {
#define PROPERTY(copy, jump, type, name, ...) \
    takeIf<copy >= kAdded>(isAdded(copy, original), *this, original, &DisplayObjectExtension::name);
#include "display/properties.def"
}

void DisplayObject::takeFromRebuilt(const DisplayObject& rebuilt) {
#define PROPERTY(copy, jump, type, name, ...) \
    takeIf<jump != kKept>(isReplayed(jump, *this), *this, rebuilt, &DisplayObjectExtension::name);
#include "display/properties.def"
}
