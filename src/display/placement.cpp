#include "display/placement_record.h"

#include <cstdio>
#include <memory>

#include "display/action_queue.h"
#include "display/bitmap_cache.h"
#include "display/child_list.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/looks.h"
#include "display/page_view.h"
#include "display/same_character.h"
#include "player/calls/api.h"
#include "player/calls/bitmap.h"
#include "player/calls/debug.h"
#include "player/calls/ork1.h"
#include "player/calls/text.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/character.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "raster/bitmap_surface.h"
#include "security/context.h"
#include "vm1/object/ork1_object.h"

namespace {

// A clip whose first frame places the clip itself, or buttons that hold each other, would never end.
bool isBeingBuiltAround(const DisplayObject* parent, const Character* character) {
    for (; parent && parent->hasFlag(DisplayObject::kBeingBuilt); parent = parent->parent) {
        if (parent->character == character) return true;
    }
    return false;
}

class BuildScope {
  public:
    explicit BuildScope(DisplayObject& object) : object_(object) {
        object_.flags |= DisplayObject::kBeingBuilt;
    }
    ~BuildScope() { object_.flags &= ~DisplayObject::kBeingBuilt; }

  private:
    DisplayObject& object_;
};

void setCacheAsBitmap(DisplayObject& object, bool on) {
    if (BitmapCache* cache = BitmapCache::ensure(object))
        cache->state.setUse(BitmapCache::kCacheAsBitmap, on);
}

void setFilters(DisplayObject& object, const DisplayObjectFilterList* filters) {
    BitmapCache* cache = BitmapCache::ensure(object);
    if (!cache) return;
    cache->state.uses &= BitmapCache::kInSpace;  // they take the place of all other uses
    cache->setFilters(filters);
}

bool getsDefaultName(const Character& character) {
    switch (character.kind) {
        case kSpriteKind:
        case kLoadedMovieKind:
        case kButtonKind:
            return true;
        default:
            break;
    }
    if (character.movie && character.movie->usesOrk2()) return character.kind != kStageKind;
    return character.kind == kEditTextKind && getMovieVersion(character.movie) >= 6;
}

void runFirstFrame(DisplayObject& object) {
    Timeline* timeline = object.timeline;
    if (timeline->currentFrame >= 0) return;  // a script has moved it already
    BuildScope building(object);
    object.decomposeMatrix();
    timeline->seekFrame(0);
}

// The timeline becomes the object's own, and scripts can see the object.
void attachTimeline(DisplayObject& object, Timeline* timeline, bool steps) {
    Movie* movie = object.character->movie;
    const bool scripted = !movie->usesOrk2();
    object.timeline = timeline;
    timeline->displayObject = &object;
    timeline->depth = object.depth;
    timeline->ensureScriptObject(movie, false);
    timeline->attachScriptObject(object.displayList(), scripted, steps);
    // An image has no scripts, and lends the rights of its site to none: what they put into it stays theirs.
    SecurityContext* owner = movie->securityContext;
    SecurityContext* const maker = object.player().rights.asker;
    if (owner && owner->dataOnly && maker) owner = maker;
    if (timeline->scriptObject) timeline->scriptObject->securityContext = owner;
}

// Without frames there is nothing to step; those of the first machine hear of events in that way.
void giveEmptyTimeline(DisplayObject& object) {
    Player& player = object.player();
    auto* timeline = gcNew<Timeline>(player.gc, 0, &player);
    if (timeline) attachTimeline(object, timeline, !object.isOrk2Content());
}

void reportMissingCharacter(const Timeline& clip, int32_t depth) {
    reportDamage(*clip.movie, "frame " + std::to_string(clip.currentFrame + 1) +
                                  " places a character that is not defined, at depth " +
                                  std::to_string(depth));
}

void setClipActions(Timeline& timeline, const PlacementRecord& record) {
    if (!(record.flags & PlacementRecord::kClipActions) || !record.clipActions) return;
    auto* actions = gcNew<ClipActions>(timeline.player->gc, 0);
    if (!actions) return;
    actions->movieVersion = record.movieVersion;
    actions->securityContext = record.clipActionsContext;
    actions->add(record.clipActions, record.clipActionsLength, record.clipActionsOffset);
    timeline.clipActions = actions;
}

void setInitObject(Timeline& timeline, Ork1Object* initObject) {
    Player& player = *timeline.player;
    if (!initObject) return;
    const SecurityContext* running = player.rights.asker;
    const SecurityContext* its = initObject->securityContext;
    const bool foreign = running && its && its != running && its->domainRecord() != running->domainRecord();
    if (foreign && !ork1_calls::mayUseObject(player, *initObject)) return;
    timeline.pendingInitObject = initObject;
    if (getMovieVersion(timeline.movie) < 7) timeline.applyInitObject();
}

}  // namespace

// --- A new object

DisplayObject* DisplayList::placeCharacter(DisplayObject* parent, const PlacementRecord& record) {
    Character* character = record.character;
    if (parent && parent->timeline && parent->timeline == player->displayList.destroyedTimeline)
        return nullptr;
    Member<DisplayObject>* link = parent ? findDepth(parent, record.depth) : nullptr;
    if (link && *link && (*link)->depth == record.depth) {
        char depth[16];
        snprintf(depth, sizeof depth, "%d", record.depth);
        player->logMessage(Player::kWarning, Message::kDepthTaken, depth);
        const Character* there = (*link)->character;
        if (there && there->movie && getMovieVersion(there->movie) >= 6) return nullptr;
    }
    if (!character) {
        player->logMessage(Player::kWarning, Message::kNoCharacter);
        if (parent) reportMissingCharacter(*parent->timeline, record.depth);
        return nullptr;
    }
    if (player->stackExhausted() || isBeingBuiltAround(parent, character)) return nullptr;

    auto* object = gcNew<DisplayObject>(player->gc, 0);
    if (!object) return nullptr;
    object->depth = record.depth;
    if (link) {
        object->parent = parent;
        object->nextSibling = *link;
        *link = object;
        addToChildIndex(*object);
        object->timeline = parent->timeline;
    }
    object->setRenderContext((parent ? parent : stageRoot.get())->cacheOwner());
    fillNewObject(*object, record);
    object->invalidate();
    buildContent(*object, record);
    return object;
}

void DisplayList::fillNewObject(DisplayObject& object, const PlacementRecord& record) {
    using Object = DisplayObject;
    Character& character = *record.character;
    object.character = &character;
    object.matrix = record.matrix;
    object.decomposeMatrix();
    object.matrix = record.matrix;  // keeps its form, and what is drawn its pixels
    object.flags = Object::kVisible;
    if (record.flags & PlacementRecord::kByScript) object.flags |= Object::kPlacedByScript;
    if (record.scriptControlled) object.flags |= Object::kScriptControlled;
    if (record.levelRoot) object.flags |= Object::kLevelRoot;
    if (character.ownedByObject) object.flags |= Object::kOwnsCharacter;
    if (character.kind == kLoadedMovieKind) object.flags |= Object::kLoadedMovieRoot;
    if (record.ork2Object) object.setOrk2Object(record.ork2Object);

    object.setRatio(record.ratio);
    object.setColorTransform(record.colorTransform);
    object.setBlendMode(record.blendMode);
    object.setClipDepth(record.clipDepth);
    if (const auto* sprite = character.as<SpriteCharacter>()) object.setScale9Grid(sprite->scale9Grid);
    if (const auto* button = character.as<ButtonCharacter>()) object.setScale9Grid(button->scale9Grid);
    if (record.flags & PlacementRecord::kCacheAsBitmap) setCacheAsBitmap(object, record.cacheAsBitmap);
    if ((record.flags & PlacementRecord::kFilters) && record.filters) setFilters(object, record.filters);

    if (!record.name.isUndefined()) {
        setClipName(object, record.name);
    } else if (getsDefaultName(character)) {
        assignInstanceName(&object);
    }
}

void DisplayList::assignInstanceName(DisplayObject* object) {
    char text[24];
    snprintf(text, sizeof text, "instance%d", ++instanceCounter);
    setClipName(*object, ork1_calls::makeName(*player, text, player->movieVersion()));
    object->flags |= DisplayObject::kGeneratedName;
}

// What the object needs by its kind. Frames and constructors run here: they may take the object away again.
void DisplayList::buildContent(DisplayObject& object, const PlacementRecord& record) {
    const bool ork2 = object.isOrk2Content();
    const bool legacy = getMovieVersion(object.character->movie) < 6;
    switch (object.character->kind) {
        case kShapeKind:
        case kStaticTextKind:
        case kMorphShapeKind:
        case kPlacedBitmapKind:
            if (ork2) initPlacedObject(&object);
            return;

        case kButtonKind:
            if (!ork2 || (!object.ork2Object() && PageView::isOnlyShown(object))) {
                BuildScope building(object);
                showButtonState(&object, ork2 ? kButtonUp : takeOverTracking(object));
            }
            if (legacy || !object.character) return;
            giveEmptyTimeline(object);
            break;

        case kEditTextKind:
            text_calls::createField(object);
            if (!legacy) giveEmptyTimeline(object);
            if (seekTarget) {
                seekRelayoutText = true;
            } else {
                text_calls::layOut(object);
            }
            if (legacy || !object.character) return;  // showing its variable may run a script
            break;

        case kVideoKind:
            giveEmptyTimeline(object);
            break;

        case kSpriteKind:
        case kLoadedMovieKind:
            return buildClip(object, record);

        case kStageKind:
            break;

        default:
            return;
    }
    if (seekTarget) return;  // whoever rebuilds the parent does this for those that stay
    if (object.character->kind != kStageKind) initPlacedObject(&object);
    if (object.character) debug_calls::clipPlaced(object);
}

// The button under the mouse may have been placed anew: it then shows the state that the old one had.
int DisplayList::takeOverTracking(DisplayObject& button) {
    for (TrackedButton* tracked : {&mouseButton, &keyButton}) {
        const bool same = tracked->character == button.character && tracked->parent.get() == button.parent &&
                          tracked->depth == static_cast<uint16_t>(button.depth) &&
                          tracked->ratio == button.ext->ratio;
        if (!same) continue;
        tracked->object = GC::getWeakRef(&button);
        return tracked->state;
    }
    return kButtonUp;
}

void DisplayList::buildClip(DisplayObject& object, const PlacementRecord& record) {
    const auto* sprite = object.character->as<SpriteCharacter>();
    Movie* movie = object.character->movie;
    Timeline* timeline;
    if (!sprite && !movie->displayObject && !(record.flags & PlacementRecord::kOwnMovie)) {
        timeline = movie;  // plays as it arrives
    } else {
        if (!sprite && !movie->hasEnded()) {
            bitmap_calls::createPerspective(object);
            return;
        }
        timeline = gcNew<Timeline>(player->gc, 0, player);
        if (!timeline) return;
        if (sprite) {
            timeline->setFrames(movie->bytes, sprite->dataOffset, sprite->dataOffset + sprite->dataLength,
                                sprite->frameCount);
        } else {
            const TagReader tags = movie->firstTag();
            timeline->setFrames(movie->bytes, tags.position, tags.end, movie->frameCount);
        }
    }
    setClipActions(*timeline, record);
    const bool stands = sprite && movie->usesOrk2() && !timeline->clipActions && sprite->dataLength == 0 &&
                        sprite->frameCount == 1;
    attachTimeline(object, timeline, !stands);
    if (timeline->clipActions) {
        timeline->dispatchClipEvent(kInitializeEvent);
        if (timeline->frameCount > 0 || getMovieVersion(movie) < 6) {
            timeline->dispatchClipEvent(kLoadEvent);
            timeline->state |= Timeline::kLoadSent;
        }
    }
    setInitObject(*timeline, record.initObject);
    if (!seekTarget) {
        initPlacedObject(&object);
        if (object.character) debug_calls::clipPlaced(object);
    }
    if (object.timeline == timeline) runFirstFrame(object);
    if (!sprite && object.character) bitmap_calls::createPerspective(object);
}

// A movie of the second machine leaves with its object. The next one gets its own, of its own class. A guest
// that a Loader shows keeps the one that stands for it there, whatever it loads into itself.
static void releaseMainObject(DisplayObject& root) {
    if (!root.isOrk2Content()) return;
    root.flags &= ~DisplayObject::kAwaitsOrk2Object;
    if (root.ork2Object()) api_calls::releaseObject(root);
    root.setOrk2Object(nullptr);
}

// The object stays what it is to its parent: name, place, looks and clip actions.
void DisplayList::showMovieIn(DisplayObject& object, Movie& movie) {
    releaseMainObject(object);
    movie.clipActions = object.timeline->clipActions;
    object.invalidateDrawnArea();
    object.destroyChildren();
    object.setGraphics(nullptr);
    object.freeRenderCache();
    object.releaseTimeline();
    if (object.hasFlag(DisplayObject::kOwnsCharacter)) delete object.character;
    object.character = new Character(&movie, Character::kLevelRootId, kLoadedMovieKind);
    object.character->ownedByObject = true;
    object.flags |= DisplayObject::kOwnsCharacter | DisplayObject::kLoadedMovieRoot;
    attachTimeline(object, &movie, true);
    treeChanged = true;
    object.invalidate();
}

// Sets up the script side of a new object: the constructor of its class runs now, or before the next scripts.
void DisplayList::initPlacedObject(DisplayObject* object) {
    if (PageView::isOnlyShown(*object)) return;
    if (object->isOrk2Content()) return api_calls::objectPlaced(*object);
    if (!object->hasOwnTimeline() || object->hasFlag(DisplayObject::kInitialized) ||
        object->movieVersion() < 6) {
        return;
    }
    object->flags |= DisplayObject::kInitialized;
    Timeline* timeline = object->timeline;
    const bool forRunningCode = object->hasFlag(DisplayObject::kPlacedByScript) && actions.contextDepth > 0;
    if (object->isClip() && !forRunningCode) {
        queueActions(actions.actionQueues[Ork1Actions::kConstructQueue], nullptr, 0, timeline, -1,
                     timeline->movie->securityContext, nullptr, ActionEntry::kOpenEnd);
        return;
    }
    if (object->isClip()) runFirstFrame(*object);
    if (object->timeline != timeline) return;
    // Whoever has placed it by a script gets it. What a timeline has placed goes when that moves on.
    if (object->hasFlag(DisplayObject::kPlacedByScript)) object->flags |= DisplayObject::kBeingRemoved;
    ork1_calls::initClipClass(*timeline);
    object->flags &= ~DisplayObject::kBeingRemoved;
}

// --- Changes by a timeline

static bool mayBecome(const DisplayObject& object, const Character& character) {
    const Character* old = object.character;
    if (!old || isSameCharacter(old, &character)) return false;
    if (old->kind == character.kind) return true;
    auto hasContent = [](const Character& c) {
        return c.kind == kSpriteKind || c.kind == kButtonKind || c.kind == kLoadedMovieKind;
    };
    return !hasContent(*old) && !hasContent(character);
}

static void replaceCharacter(DisplayList& list, DisplayObject& object, Character* character) {
    // What a button shows comes from its definition, or from its script object of the second machine.
    const bool showsRecords = character->kind == kButtonKind && !object.ork2Object();
    const ButtonState state = shownButtonState(object);
    if (showsRecords) list.showButtonState(&object, kButtonUnset);
    const std::unique_ptr<Character> own(object.hasFlag(DisplayObject::kOwnsCharacter) ? object.character
                                                                                       : nullptr);
    object.flags &= ~DisplayObject::kOwnsCharacter;
    object.character = character;
    object.freeRenderCache();  // it may name the picture of a video
    object.setVideo(nullptr);
    if (!showsRecords) return;
    BuildScope building(object);
    list.showButtonState(&object, state);
}

// A script object keeps its class, so a text in the place of a drawing, or the other way round, is a new
// object; and what a page takes the place of comes back. It has all that the tag does not change.
static DisplayObject* placeInstead(DisplayList& list, DisplayObject& old, PlacementRecord record) {
    PlacementRecord asBefore = record;
    asBefore.flags &= PlacementRecord::kCharacter | PlacementRecord::kClipActions;
    asBefore.ratio = old.ext->ratio;
    old.placeAs(&asBefore);
    if (!old.hasFlag(DisplayObject::kGeneratedName)) asBefore.name = old.name;
    DisplayObject* const parent = old.parent;
    parent->removeChildAtDepth(record.depth);
    DisplayObject* const placed = list.placeCharacter(parent, asBefore);
    if (!placed) return nullptr;
    placed->takeFromRebuilt(old);
    record.flags &= ~PlacementRecord::kCharacter;
    return list.modifyPlacedObject(parent, record);
}

DisplayObject* DisplayList::modifyPlacedObject(DisplayObject* parent, const PlacementRecord& record) {
    DisplayObject* object = *findDepth(parent, record.depth);
    if (!object || object->depth != record.depth || object->hasFlag(DisplayObject::kScriptControlled)) {
        return nullptr;
    }
    const PageView* const page = PageView::of(parent);
    const bool comesBack = page && page->keeps(*object);
    // A clip goes on showing its own frames, so one that comes back stays as it is.
    if ((record.flags & PlacementRecord::kCharacter) && record.character &&
        mayBecome(*object, *record.character) && !(comesBack && object->isClip())) {
        object->invalidate();
        object->invalidateMasked();  // it may become one without areas, which covers nothing
        if (comesBack || (object->ork2Object() && object->character->kind != record.character->kind))
            return placeInstead(*this, *object, record);
        const bool wasField = object->ext->textField;
        replaceCharacter(*this, *object, record.character);
        const bool isField = object->isTextField();
        if (wasField) text_calls::releaseField(*object);
        if (wasField && isField) {
            text_calls::createField(*object);
            if (seekTarget) {
                seekRelayoutText = true;
            } else {
                text_calls::layOut(*object);
            }
        } else if (wasField != isField) {
            object->releaseTimeline();
            object->timeline = parent->timeline;
            object->flags &= ~DisplayObject::kInitialized;
            if (isField) buildContent(*object, record);
        }
        if (object->character && object->ork2Object()) api_calls::contentReplaced(*object);
        if (!object->character) return nullptr;  // what it shows now has run a script
    }
    const Looks before(*object);
    if (record.flags & PlacementRecord::kMatrix) {
        object->matrix = record.matrix;
        object->decomposeMatrix();
        if (object->has3DTransform()) object->ext->bitmapCache->place->takePlace(*object);
    }
    if (record.flags & PlacementRecord::kColorTransform) object->setColorTransform(record.colorTransform);
    if (record.flags & PlacementRecord::kRatio) object->setRatio(record.ratio);
    if (record.flags & PlacementRecord::kBlendMode) object->setBlendMode(record.blendMode);
    if (record.flags & PlacementRecord::kCacheAsBitmap) setCacheAsBitmap(*object, record.cacheAsBitmap);
    if (record.flags & PlacementRecord::kFilters) setFilters(*object, record.filters);
    before.markChanges(*object);
    return object;
}
