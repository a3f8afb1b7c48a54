/*
 * Keeps the four state objects of a button and shows one of them at a time as its child. The
 * constructor and rebuild make the states from the records of the button's definition, and scripts
 * replace single ones through setState. These ask the display list to show a state, while
 * showState exchanges the children and sends the events. Constructors and listeners run on the way
 * and may take the native object away, so it is tested again after them.
 */
#include "api/display/simple_button.h"

#include <algorithm>

#include "api/display/construction.h"
#include "api/display/script_objects.h"
#include "api/display/simple_button.natives.h"
#include "api/display/sprite.natives.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/button_records.h"
#include "display/child_list.h"
#include "display/display_list.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

namespace ork2 {
namespace {

// A file can define two buttons in terms of each other.
bool isWithin(const DisplayObject* object, const Character* character) {
    while (object && object->character != character) object = object->parent;
    // Not null if the walk stopped at a match, which may be the object itself; null if it ran past
    // the top.
    return object;
}

}  // namespace

SimpleButtonObject::SimpleButtonObject(VTable* vtable, ScriptObject* prototype)
    : DisplayObjectContainerObject(vtable, prototype) {
    // The player's own placement brings a native object along. For a script's button, the
    // character linked to the class is used, or else an empty one.
    if (!nativeObject) {
        PlayerToplevel& top = PlayerToplevel::of(this);
        Character* character = linkedCharacter(kButtonKind);
        if (!character) character = top.currentMovie().emptyButtonCharacter();
        createNativeObject(character);
    }
    const auto* definition = nativeObject->character->as<ButtonCharacter>();
    // A class can be linked to a character of another kind, which has no button definition; the
    // states then stay null.
    if (!definition || !definition->data) return;
    buildStates(*definition);
    if (nativeObject) nativeObject->player().displayList.showButtonState(nativeObject, kButtonUp, true);
}

// Each record gives an object of its own to every state that it names. A state is the only object that it
// has, or else a Sprite with all of them in the order of their depths.
void SimpleButtonObject::buildStates(const ButtonCharacter& definition) {
    // The order here is also the order in which the parts of one record are constructed.
    static constexpr std::pair<ButtonRecordReader::Use, StateField> kStates[] = {
        {ButtonRecordReader::kUp, &SimpleButtonObject::upState},
        {ButtonRecordReader::kOver, &SimpleButtonObject::overState},
        {ButtonRecordReader::kDown, &SimpleButtonObject::downState},
        {ButtonRecordReader::kHitArea, &SimpleButtonObject::hitTestState}};
    struct Part {
        Member<DisplayObjectObject> object;
        int32_t depth;
        ButtonRecordReader::Use use;
    };
    PlayerToplevel& top = PlayerToplevel::of(this);
    Unwound<CollectedList<Part>> parts(gc());
    Unwound<ButtonRecordReader> records(definition);
    while (records->next()) {
        const int32_t depth = records->placement.depth;
        for (const auto& [use, field] : kStates) {
            // A record used for both up and over makes two objects, because an object can have
            // only one parent and each state needs its own.
            DisplayObjectObject* object = records->uses & use ? makePart(records->placement) : nullptr;
            if (!object) continue;
            // The list stays sorted by depth, and a new part goes behind those of equal depth.
            // With depths 1, 3 and 5, another 3 is inserted at index 2.
            const Part* behind = std::ranges::upper_bound(*parts, depth, {}, &Part::depth);
            parts->insert(uint32_t(behind - parts->begin()), Part{object, depth, use});
        }
    }
    // Thrown before any field is assigned, so the states stay as they were, although constructors
    // of parts have already run.
    if (records->damaged()) top.throwVerifyError(ErrorId::kCorruptKob);

    for (const auto& [use, field] : kStates) {
        const auto isOfState = [use = use](const Part& part) { return part.use == use; };
        // No part at all also leads to a Sprite, an empty one, so a state built here is not null
        // for lack of records.
        if (std::ranges::count_if(*parts, isOfState) == 1) {
            // Assigned directly and not through setState, so that nothing is shown halfway; the
            // callers show a state once all four are there.
            this->*field = std::ranges::find_if(*parts, isOfState)->object.get();
            continue;
        }
        auto* sprite = top.make<SpriteObject>(SpriteNatives::kClass);
        // Adding without an index puts each part in front, so going through the sorted list gives
        // the right stacking.
        for (const Part& part : *parts) {
            if (isOfState(part)) sprite->addChildAt(part.object);
        }
        this->*field = sprite;
    }
}

// It is a child of the button while its constructor runs.
DisplayObjectObject* SimpleButtonObject::makePart(PlacementRecord& record) {
    // A character that is already around this button would be constructed inside itself without
    // end, so such a part is left out.
    if (!nativeObject || !record.character || isWithin(nativeObject, record.character)) return nullptr;
    const int32_t ownDepth = record.depth;
    // Depths in the record are relative to the button: 2 in a button at 100 is placed at 102. The
    // sum is made in 64 bits and limited, so it cannot overflow.
    record.depth = saturateToInt32(int64_t{nativeObject->depth} + ownDepth);
    DisplayObject* placed = nativeObject->player().displayList.placeCharacter(nativeObject, record);
    // The same record serves the next state too, and would otherwise have the button's depth added
    // twice.
    record.depth = ownDepth;
    if (!placed) return nullptr;
    DisplayObjectObject* object = createScriptObjectFor(*placed, AddedEvents::kLeaveOut);
    // The constructor may have moved the part or removed the button, so it is taken out only if it
    // is still a child here.
    if (nativeObject && placed->parent == nativeObject) nativeObject->removeChild(placed, false);
    return object;
}

// Pressed but outside looks like over, and a state not yet set looks like up. The hit area is
// never returned, as it is not shown.
SimpleButtonObject::StateField SimpleButtonObject::fieldOf(ButtonState state) {
    if (state == kButtonOver || state == kButtonDownOutside) return &SimpleButtonObject::overState;
    return state == kButtonDown ? &SimpleButtonObject::downState : &SimpleButtonObject::upState;
}

void SimpleButtonObject::showState(ButtonState state) {
    if (!nativeObject) return;
    enterScripts(PlayerVmCore::of(core()), nullptr, nullptr, [&] {
        DisplayObject* shown = nativeObject->firstChild;
        // A child whose removal by a script is under way is neither announced nor removed a second
        // time.
        const bool leaves = shown && !shown->hasFlag(DisplayObject::kRemovalByScript);
        if (leaves) announceRemoval(*shown);
        if (!nativeObject) return;
        // Read only after the announcement, so that a state set by one of its listeners is the one
        // shown.
        DisplayObjectObject* object = this->*fieldOf(state);
        // What comes back at once stays in place, and so is not drawn anew.
        const bool stays = leaves && object && object->nativeObject == shown &&
                           nativeObject->firstChild == shown && !shown->nextSibling;
        if (leaves && !stays) nativeObject->removeChild(shown, false);
        // A listener may have set a state, and so have shown it.
        if (nativeObject->firstChild && nativeObject->firstChild != shown) return;
        if (!object) return;
        // An object that stays gets only the events of being added; any other is really added.
        stays ? announceAdded(*shown) : addChildAt(object);
        // A state starts from its first frames each time it is shown, whether or not it has stayed
        // in place.
        if (auto* container = DisplayObjectContainerObject::of(object->nativeObject))
            container->restartMovieClips();
    });
}

void SimpleButtonObject::rebuild() {
    enterScripts(PlayerVmCore::of(core()), nullptr, nullptr, [&] {
        const auto* definition = nativeObject->character->as<ButtonCharacter>();
        if (definition && definition->data) buildStates(*definition);
    });
    // Shows the state that the button was in, not the up state as the constructor does.
    if (nativeObject)
        nativeObject->player().displayList.showButtonState(nativeObject, shownButtonState(*nativeObject),
                                                           true);
}

void SimpleButtonObject::setState(StateField field, DisplayObjectObject* object) {
    this->*field = object;
    const ButtonState shown = nativeObject ? shownButtonState(*nativeObject) : kButtonUnset;
    // Shown again only if the replaced state is the visible one. A new overState therefore also
    // shows at once while the button is pressed outside.
    if (shown != kButtonUnset && fieldOf(shown) == field) {
        nativeObject->player().displayList.showButtonState(nativeObject, shown, true);
    } else if (nativeObject && nativeObject->firstChild && !nativeObject->ext->scale9Grid.isEmpty()) {
        nativeObject->firstChild->invalidate();  // all states decide how it is stretched
    }
}

void SimpleButtonObject::describeMouse(MouseRules* rules) const {
    // Calls the version of InteractiveObjectObject and not that of the container, since a button
    // takes the mouse as a whole and its children get none of it.
    InteractiveObjectObject::describeMouse(rules);
    rules->isButton = true;
    rules->children = false;
    rules->hitArea = hitTestState ? hitTestState->nativeObject.get() : nullptr;
}

void SimpleButtonNatives::_updateButton(NativeCall&, SimpleButtonObject* self) {
    if (self->nativeObject)
        self->nativeObject->player().displayList.showButtonState(self->nativeObject, kButtonUp);
}

DisplayObjectObject* SimpleButtonNatives::get_upState(NativeCall&, SimpleButtonObject* self) {
    return self->upState;
}

void SimpleButtonNatives::set_upState(NativeCall&, SimpleButtonObject* self, DisplayObjectObject* value) {
    self->setState(&SimpleButtonObject::upState, value);
}

DisplayObjectObject* SimpleButtonNatives::get_overState(NativeCall&, SimpleButtonObject* self) {
    return self->overState;
}

void SimpleButtonNatives::set_overState(NativeCall&, SimpleButtonObject* self, DisplayObjectObject* value) {
    self->setState(&SimpleButtonObject::overState, value);
}

DisplayObjectObject* SimpleButtonNatives::get_downState(NativeCall&, SimpleButtonObject* self) {
    return self->downState;
}

void SimpleButtonNatives::set_downState(NativeCall&, SimpleButtonObject* self, DisplayObjectObject* value) {
    self->setState(&SimpleButtonObject::downState, value);
}

DisplayObjectObject* SimpleButtonNatives::get_hitTestState(NativeCall&, SimpleButtonObject* self) {
    return self->hitTestState;
}

void SimpleButtonNatives::set_hitTestState(NativeCall&, SimpleButtonObject* self,
                                           DisplayObjectObject* value) {
    self->setState(&SimpleButtonObject::hitTestState, value);
}

bool SimpleButtonNatives::get_useHandCursor(NativeCall&, SimpleButtonObject* self) {
    return self->useHandCursor.value_or(true);
}

void SimpleButtonNatives::set_useHandCursor(NativeCall&, SimpleButtonObject* self, bool value) {
    self->useHandCursor = value;
}

bool SimpleButtonNatives::get_enabled(NativeCall&, SimpleButtonObject* self) {
    return self->enabled.value_or(true);
}

void SimpleButtonNatives::set_enabled(NativeCall&, SimpleButtonObject* self, bool value) {
    self->enabled = value;
}

bool SimpleButtonNatives::get_trackAsMenu(NativeCall&, SimpleButtonObject* self) {
    // Asked of the native object rather than given a fixed default, so without one it reads false
    // whatever a script has set.
    return self->nativeObject && self->nativeObject->trackAsMenu();
}

void SimpleButtonNatives::set_trackAsMenu(NativeCall&, SimpleButtonObject* self, bool value) {
    self->trackAsMenu = value;
}

}  // namespace ork2
