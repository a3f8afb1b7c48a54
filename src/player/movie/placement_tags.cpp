/*
 * Turns placement and removal tags into changes of a timeline's display list. placeObject peeks at
 * the depth through a copy of the reader, lets a PlacementTag fill a record from the body, and
 * hands that to the list as a modification or a new character. The fields carry no lengths of
 * their own, so they have to be read in the fixed order that the flags select. A body that ends
 * too early changes nothing in the list.
 */
#include "player/movie/placement_tags.h"

#include "display/display_list.h"
#include "display/display_object.h"
#include "display/page_view.h"
#include "player/calls/ork1.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "vm1/object/ork1_object.h"

namespace {

Ork1Atom makeName(const Movie& movie, const char* text) {
    if (!text) return Ork1Atom::undefined();
    return ork1_calls::makeName(*movie.player, text, getMovieVersion(&movie));
}

// A bitmap that the placement shows as an image needs a character that can be drawn.
Character* asImage(Character* character) {
    // Characters of other kinds, and null, pass through unchanged.
    auto* bitmap = character ? character->as<BitmapCharacter>() : nullptr;
    return bitmap ? bitmap->image() : character;
}

}  // namespace

void PlacementTag::read(Movie& movie, int code, TagReader& body) {
    record.movieVersion = getMovieVersion(&movie);
    if (code == kTagPlace2) return readFields(movie, body.readU8(), body);
    if (code == kTagPlace3) return readFields(movie, body.readU16(), body);

    // The first format stores no flags, so they are made up here for the list to treat all formats
    // alike. Only the end of the body tells whether a color transform follows.
    record.flags = PlacementRecord::kCharacter | PlacementRecord::kMatrix;
    readCharacter(movie, body);
    record.depth = body.readU16();
    body.readMatrix(&record.matrix);
    if (body.atEnd()) return;
    record.flags |= PlacementRecord::kColorTransform;
    body.readColorTransform(&record.colorTransform, false);
}

void PlacementTag::readCharacter(const Movie& movie, TagReader& body) {
    const uint16_t id = body.readU16();
    // The id had to be read before this return, or the next field would start two bytes early.
    if (record.character) return;  // by the name of its class
    record.character = movie.dictionary.find(id);
    // Only an id that is known as an alias but has no character counts as a failed import; an id
    // unknown in both ways does not.
    importFailed = !record.character && movie.dictionary.findAlias(id);
}

void PlacementTag::readFields(Movie& movie, uint32_t flags, TagReader& body) {
    using Record = PlacementRecord;
    record.depth = body.readU16();
    if (flags & Record::kClassName) record.character = movie.characterOfClass(body.readString());
    if (flags & Record::kCharacter) readCharacter(movie, body);
    // A character found by class name alone also has to show in the flags that the list gets.
    if (record.character) flags |= Record::kCharacter;
    if (flags & Record::kMatrix) body.readMatrix(&record.matrix);
    if (flags & Record::kColorTransform) body.readColorTransform(&record.colorTransform, true);
    if (flags & Record::kRatio) record.ratio = body.readU16();
    if (flags & Record::kName) record.name = makeName(movie, body.readString());
    if (flags & Record::kClipDepth) record.clipDepth = body.readU16();
    if (flags & Record::kFilters) record.filters = filters_.read(body);
    if (flags & Record::kBlendMode) record.blendMode = readBlendMode(body);
    // The flag without its byte means true: the body may end here.
    if (flags & Record::kCacheAsBitmap) record.cacheAsBitmap = body.atEnd() || body.readU8();
    // With the flag cleared, the list does not see clip actions in such a movie either.
    if (movie.usesOrk2()) flags &= ~Record::kClipActions;
    if (flags & Record::kClipActions) {
        // The actions are not parsed here. The record points at the rest of the body, and the
        // reader does not move past it, so no field can be read after them.
        record.clipActions = body.here();
        record.clipActionsLength = body.remaining();
        record.clipActionsOffset = body.position;
        record.clipActionsContext = movie.securityContext;
    }
    if (flags & Record::kImage) record.character = asImage(record.character);
    record.flags = flags;
}

// The reader comes by value, so looking ahead leaves the caller's position alone.
DepthChange depthChangeOf(int code, TagReader body) {
    uint32_t flags = 0;
    const bool removes = code == kTagRemove1 || code == kTagRemove2;
    switch (code) {
        case kTagPlace1:
        case kTagRemove1:
            body.readU16();  // the character's id
            break;
        case kTagPlace2:
            flags = body.readU8();
            break;
        case kTagPlace3:
            flags = body.readU16();
            break;
        case kTagRemove2:
            break;
        default:
            return {};
    }
    const uint16_t depth = body.readU16();
    if (body.truncated) return {};
    // At depth 5, a removal gives {5, -1}, a placement with kMove {5, 0} and one without {5, 1}.
    // The first placement format has no flags to read, so it adds 1.
    return {depth, removes ? -1 : flags & PlacementRecord::kMove ? 0 : 1};
}

void placeObject(Timeline& timeline, int code, TagReader& body) {
    const PageView* const page = PageView::of(timeline.displayObject);
    // Asked before anything is read, so a placement that the page view turns down costs no look-up
    // of its character.
    if (page && page->lacks(depthChangeOf(code, body).depth, body.position)) return;
    PlacementTag tag;
    tag.read(*timeline.movie, code, body);
    if (body.truncated || !timeline.displayObject) return;
    DisplayList& list = *timeline.displayList;
    // Tested before importFailed: a move whose new character failed to import still goes to the
    // list, and no warning is logged.
    if (tag.record.flags & PlacementRecord::kMove) {
        list.modifyPlacedObject(timeline.displayObject, tag.record);
    } else if (tag.importFailed) {
        // Another movie is missing or has changed: this one plays on without its part.
        timeline.player->logMessage(Player::kWarning, Message::kNoCharacter);
    } else {
        list.placeCharacter(timeline.displayObject, tag.record);
    }
}

void removeObject(Timeline& timeline, int code, TagReader& body) {
    if (code == kTagRemove1) body.readU16();  // the character's id
    int32_t depth = body.readU16();
    if (!body.truncated && timeline.displayObject) timeline.displayObject->removeChildAtDepth(depth);
}
