#include "player/movie/placement_tags.h"

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/placement_record.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/movie/filter_list.h"
#include "player/movie/movie_hooks.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_object.h"

namespace {

Ork1Atom makeName(const MovieThread& movie, const char* text) {
    if (!text || !ork1Hooks.makeName) return Ork1Atom::undefined();
    return ork1Hooks.makeName(*movie.player, text, getMovieVersion(&movie));
}

Character* characterOfClass(MovieThread& movie, const char* name) {
    bool known = name && movie.usesOrk2() && movieHooks.characterOfClass;
    return known ? movieHooks.characterOfClass(movie, name) : nullptr;
}

// A bitmap that the placement shows as an image needs a character that can be drawn.
Character* asImage(Character* character) {
    auto* bitmap = character ? character->as<BitmapCharacter>() : nullptr;
    return bitmap ? bitmap->image() : character;
}

void place(TimelineThread& timeline, PlacementRecord& record, const TagReader& body) {
    if (body.truncated || !timeline.displayObject) return;
    DisplayList& list = *timeline.displayList;
    record.movieVersion = getMovieVersion(timeline.movie);
    if (record.flags & PlacementRecord::kMove) {
        list.modifyPlacedObject(timeline.displayObject, record);
    } else {
        list.placeCharacter(timeline.displayObject, record);
    }
}

// Behind the flags, tags 26 and 70 are the same.
void placeWithFlags(TimelineThread& timeline, TagReader& body, uint32_t flags) {
    using Record = PlacementRecord;
    MovieThread& movie = *timeline.movie;
    Record record;
    record.depth = body.readU16();
    if (flags & Record::kClassName) record.character = characterOfClass(movie, body.readString());
    if (flags & Record::kCharacter) {
        uint16_t id = body.readU16();
        if (!record.character) record.character = movie.dictionary.find(id);
    }
    if (record.character) flags |= Record::kCharacter;
    if (flags & Record::kMatrix) body.readMatrix(&record.matrix);
    if (flags & Record::kColorTransform) body.readColorTransform(&record.colorTransform, true);
    if (flags & Record::kRatio) record.ratio = body.readU16();
    if (flags & Record::kName) record.name = makeName(movie, body.readString());
    if (flags & Record::kClipDepth) record.clipDepth = body.readU16();
    MovieFilters filters;
    if (flags & Record::kFilters) record.filters = filters.read(body);
    if (flags & Record::kBlendMode) record.blendMode = readBlendMode(body);
    if (flags & Record::kCacheAsBitmap) record.cacheAsBitmap = body.atEnd() || body.readU8();
    if (movie.usesOrk2()) flags &= ~Record::kClipActions;
    if (flags & Record::kClipActions) {
        record.clipActions = body.here();
        record.clipActionsLength = body.remaining();
        record.clipActionsOffset = body.position;
    }
    if (flags & Record::kImage) record.character = asImage(record.character);
    record.flags = flags;
    place(timeline, record, body);
}

void remove(TimelineThread& timeline, TagReader& body) {
    int32_t depth = body.readU16();
    if (!body.truncated && timeline.displayObject) timeline.displayObject->removeChildAtDepth(depth);
}

}  // namespace

void placeObject1(TimelineThread& timeline, TagReader& body) {
    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter | PlacementRecord::kMatrix;
    record.character = timeline.movie->dictionary.find(body.readU16());
    record.depth = body.readU16();
    body.readMatrix(&record.matrix);
    if (!body.atEnd()) {
        record.flags |= PlacementRecord::kColorTransform;
        body.readColorTransform(&record.colorTransform, false);
    }
    place(timeline, record, body);
}

void placeObject2(TimelineThread& timeline, TagReader& body) {
    placeWithFlags(timeline, body, body.readU8());
}

void placeObject3(TimelineThread& timeline, TagReader& body) {
    placeWithFlags(timeline, body, body.readU16());
}

void removeObject1(TimelineThread& timeline, TagReader& body) {
    body.readU16();  // the character's id
    remove(timeline, body);
}

void removeObject2(TimelineThread& timeline, TagReader& body) {
    remove(timeline, body);
}
