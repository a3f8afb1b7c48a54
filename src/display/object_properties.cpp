/*
 * Tells whether an object acts as a button or lies in one, whose variables it uses and where its
 * focus rectangle goes. Objects of the second script machine are asked through MouseRules and
 * api_calls, those of the first through their timelines and ork1_calls.
 */
#include "display/bitmap_cache.h"
#include "display/button_areas.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/mouse_rules.h"
#include "display/stage_space.h"
#include "player/calls/api.h"
#include "player/calls/ork1.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

// What the mouse and the keyboard focus ask of objects; mostly scripts have the answers.

MouseRules MouseRules::of(const DisplayObject& object) {
    MouseRules rules;
    if (object.ork2Object()) api_calls::mouseRules(object, &rules);
    return rules;
}

bool DisplayObject::hasButtonHandlers() const {
    if (!hasOwnTimeline()) return false;
    if (isOrk2Content()) return MouseRules::of(*this).buttonMode;  // a main timeline's too
    if (!isClip()) return false;
    // Handlers can come from the class or from the script object itself; one mouse event in either
    // is enough.
    uint32_t events = timeline->classEventFlags();
    if (timeline->scriptObject) events |= timeline->scriptObject->eventFlags;
    return events & kMouseHandlerEvents;
}

bool DisplayObject::isInsideButton() const {
    if (!parent) return false;
    // Only the direct parent counts: a clip in a button is inside it, a text in that clip is not.
    const Character* around = parent->character;
    return (around && around->kind == kButtonKind) || MouseRules::of(*parent).isButton;
}

bool DisplayObject::hasButtonModeAncestor() const {
    const DisplayObject* root = player().displayList.stageRoot;
    // Starts above the object, so its own button mode does not count, and stops before the stage
    // or a level is asked.
    for (const DisplayObject* above = parent; above; above = above->parent) {
        if (above == root || above->hasFlag(kLevelRoot)) return false;
        if (MouseRules::of(*above).buttonMode) return true;
    }
    return false;
}

bool DisplayObject::boolMember(const char* memberName, bool defaultValue) {
    if (ork2Object() && isOrk2Content())
        return api_calls::preference(*this, memberName).value_or(defaultValue);
    if (!character || !timeline) return defaultValue;
    return ork1_calls::boolMember(*timeline, memberName, defaultValue);
}

bool DisplayObject::trackAsMenu() {
    const auto* button = character ? character->as<ButtonCharacter>() : nullptr;
    return boolMember("trackAsMenu", button && button->trackAsMenu);
}

// Whose variables the object's texts and code mean: buttons and texts have none of their own.
Timeline* DisplayObject::scopeTimeline() const {
    auto boundTimeline = [](const DisplayObject& object) -> Timeline* {
        const DisplayObject* owner = object.timeline ? object.timeline->displayObject.get() : nullptr;
        return owner ? owner->timeline.get() : nullptr;
    };
    // Before version 6 only the object itself is asked. Later the search climbs past buttons and
    // texts: a text in a button in a clip gets the timeline of the clip, if that is bound.
    if (movieVersion() < 6) return boundTimeline(*this);
    for (const DisplayObject* object = this; object; object = object->parent) {
        const CharacterKind kind = object->character ? object->character->kind : kStageKind;
        if (kind == kButtonKind || kind == kEditTextKind) continue;
        if (Timeline* scope = boundTimeline(*object)) return scope;
    }
    return nullptr;
}

void DisplayObject::focusBounds(Rect* out) {
    out->setEmpty();
    if (!displayList()) return;
    if (has3DTransform()) {
        // Measured with no outer matrix, then projected to the stage. The inverse of the stage
        // matrix takes the result back to twips.
        computeBounds(Matrix(), out, true, false);
        ext->bitmapCache->place->projectToStage(*this, out);
        Matrix toTwips;
        if (player().displayList.stageMatrix.invert(&toTwips)) toTwips.transformRect(*out, out);
        return;
    }
    Matrix toStage;
    toStage.setIdentity(player().version8RulesApply());
    const DisplayObject* root = player().displayList.stageRoot;
    for (const DisplayObject* above = parent; above && above != root; above = above->parent) {
        // The scroll is in the coordinates of the ancestor's content, so it comes off before that
        // ancestor's matrix is applied.
        const Point scrolled = scrollOf(above);
        toStage.tx -= scrolled.x;
        toStage.ty -= scrolled.y;
        if (above->has3DTransform()) break;
        Matrix next = above->matrix;
        toStage.concat(next, &toStage);
    }
    if (!character || character->kind != kButtonKind) return computeBounds(toStage, out, false, false);

    // The areas are placed in the button, and toStage starts at its parent, so the button's own
    // matrix goes in between.
    Matrix fromButton = matrix;
    fromButton.concat(toStage, &fromButton);
    auto add = [&](DisplayObject& area) {
        Rect bounds;
        area.computeBounds(fromButton, &bounds, false, false);
        out->unionWith(bounds, out);
        // Never reports a hit, so that anyHitArea() goes on and all areas are joined.
        return false;
    };
    if (!isOrk2Content()) {
        anyHitArea(*this, add);
    } else if (DisplayObject* area = MouseRules::of(*this).hitArea) {
        add(*area);
    }
}
