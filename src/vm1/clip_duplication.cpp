#include "display/display_list.h"
#include "display/display_object.h"
#include "display/placement_record.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/context.h"
#include "vm1/ork1_machine.h"

namespace {

// A movie that was loaded into a clip shows there through a character that goes with the clip.
Character* copyOfRoot(const Character& root) {
    auto* copy = new Character(root.movie, root.id, kLoadedMovieKind, root.tagCode);
    copy->shapeBounds = root.shapeBounds;
    copy->edgeBounds = root.edgeBounds;
    copy->ownedByObject = true;
    return copy;
}

PlacementRecord recordOf(const DisplayObject& object) {
    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter | PlacementRecord::kMatrix | PlacementRecord::kByScript;
    record.character = object.character;
    if (object.character->kind == kLoadedMovieKind) {
        record.character = copyOfRoot(*object.character);
        record.flags |= PlacementRecord::kOwnMovie;
    }
    object.placeAs(&record);
    const ClipActions* actions = object.timeline->clipActions;
    if (const ClipActionRun* run = actions ? actions->firstRun.get() : nullptr; run && run->data) {
        record.flags |= PlacementRecord::kClipActions;
        record.clipActions = run->data;
        record.clipActionsLength = uint32_t(run->records - run->data) + run->recordsLength;
        record.clipActionsOffset = run->dataOffset;
        record.movieVersion = actions->movieVersion;
        record.clipActionsContext = actions->securityContext;
    }
    return record;
}

}  // namespace

DisplayObject* Ork1Machine::duplicateClip(Timeline* source, Ork1Atom name, int32_t depth,
                                          Ork1Object* initObject) {
    constexpr int32_t kLastDepth = 2130706428;
    DisplayObject* const original = source->displayObject;
    if (!original || !original->character || depth > kLastDepth || source == source->movie) return nullptr;
    DisplayObject* const parent = original->parent;
    if (!parent || !parent->timeline || !mayPlace(*original)) return nullptr;

    PlacementRecord record = recordOf(*original);
    record.depth = depth;
    record.initObject = initObject;
    record.name = name.plain();
    if (!name.isUndefined()) record.flags |= PlacementRecord::kName;

    // What is there goes, the source itself too; then its timeline is no more.
    parent->removeChildAtDepth(depth);
    DisplayObject* copy = player.displayList.placeCharacter(parent, record);
    if (!copy && (record.flags & PlacementRecord::kOwnMovie)) delete record.character;
    if (copy && original->timeline == source) copy->takeFromOriginal(*original);
    return copy;
}

void Ork1Machine::removeClipForScript(const DisplayObject* clip) {
    constexpr int32_t kFirstDepth = 16384;
    const int32_t endDepth = version() < 9 ? 0x104000 : 0x7EFFFFF0;
    if (clip && clip->depth >= kFirstDepth && clip->depth < endDepth && mayReplace(*clip))
        removeClip(clip->timeline);
}

void Ork1Machine::removeClip(Timeline* clip) {
    DisplayObject* object = clip->displayObject;
    if (!object || !object->parent) return;
    if (clip == clip->movie && object->parent == player.displayList.stageRoot) {
        return player.closeLevel(clip->movie->levelNumber);
    }
    object->parent->removeChildAtDepth(object->depth);
}
