// Display objects as scripts see them.
//
// Each is a pair: a DisplayObject, which the stage places and draws, and the script object here. They hold
// each other, and the collector frees both when neither a tree nor a script names them. Either may come
// first: a timeline places a character and the player constructs its class (script_objects.h), or a script
// constructs a class, whose C++ constructor then calls createNativeObject.
//
// A movie may link any character to any of these classes, so the class says nothing certain about the kind of
// the native object. And `nativeObject` is null once the first machine has taken the place away.
//
// Whether a script can still come back to a clip that has left the tree is seen by the count of references to
// its script object (isInUse in lost_clips.cpp). So the player's own records name these objects by native
// object or uncounted: a counted field that a script cannot read keeps lost clips playing.
#pragma once

#include <optional>

#include "api/events/dispatcher.h"
#include "api/integration/abstract_class.h"
#include "display/display_object.h"
#include "display/looks.h"
#include "display/mouse_rules.h"
#include "player/movie/character.h"
#include "security/context.h"

class Cache3DState;

namespace ork2 {

class DisplayObjectObject : public EventDispatcherObject {
  public:
    DisplayObjectObject(VTable* vtable, ScriptObject* prototype);

    static DisplayObjectObject* of(const DisplayObject* object) {  // null for null, or when it has none
        return object ? static_cast<DisplayObjectObject*>(object->ork2Object()) : nullptr;
    }

    // What scripts find around an object: its parent, or the one that its timeline has taken it out of.
    static DisplayObject* parentOf(const DisplayObject& object);
    DisplayObjectObject* root() const;  // of the movie or loaded image around it, or null
    String* name() const;
    Timeline* timeline() const;  // of a clip; else null

    // The property that a timeline's child is known by. A name that the player has made up gets none.
    void nameChild(const DisplayObject& child, Atom value);
    // These raise nothing.
    bool knowsByName(const DisplayObject& child) const;
    void clearParentReference(const DisplayObject& child);

    virtual void describeMouse(MouseRules*) const {}
    virtual bool hasFrameScriptAtCurrentFrame() const { return false; }
    virtual void runFrameScript() {}

    uint64_t size() const override;

    Member<DisplayObject> formerParent;  // until it is added somewhere again; only up to version 9
    AtomField accessibilityProperties = Atom::null();
    bool placedByPlayer = false;
    bool childrenConstructed = false;  // those that the timeline places from now on wait in the queue

  protected:
    // Nothing for an object that the player has placed. `character` null: an empty sprite.
    void createNativeObject(Character* character);
    // What the class, or a base of it, is linked to; null when the player has placed the object.
    Character* linkedCharacter(CharacterKind kind) const;
    void requirePlacedByPlayer() const;  // else ArgumentError 2012
};

Ork1Atom toInstanceName(Player& player, const String* name);  // as the stage keeps and compares them

// It is drawn again, and its timeline moves it no more. With `before`: only if it looks otherwise now.
void changedByScript(DisplayObject& object);
void changedByScript(DisplayObject& object, const Looks& before);
// Puts an object into space, where its timeline moves it no more. Null when no picture can be had.
Cache3DState* putIntoSpace(DisplayObject& object);
// The same for `change` to change its place there.
template <class Change>
void changeInSpace(DisplayObject& object, Change change) {
    Cache3DState* const place = putIntoSpace(object);
    if (!place) return;
    const Looks before(object);
    change(*place);
    before.markChanges(object);
}

// A property that is as the object's nature says until a script sets it.
using Preference = std::optional<bool>;

class InteractiveObjectObject : public DisplayObjectObject {
  public:
    using DisplayObjectObject::DisplayObjectObject;

    static InteractiveObjectObject* of(const DisplayObject* object);  // null for any other

    void describeMouse(MouseRules* rules) const override { rules->enabled = mouseEnabled; }
    Preference preference(std::string_view name) const;  // one of the five below

    Preference tabEnabled, tabChildren, useHandCursor, enabled, trackAsMenu;
    bool mouseEnabled = true, doubleClickEnabled = false;
    Member<ScriptObject> contextMenu, accessibilityImplementation;
};

class DisplayObjectContainerObject : public InteractiveObjectObject {
  public:
    using InteractiveObjectObject::InteractiveObjectObject;

    static DisplayObjectContainerObject* of(const DisplayObject* object);  // null for any other

    uint32_t numChildren() const;
    void addChildAt(DisplayObjectObject* child, std::optional<int32_t> index = {});  // none: in front of all
    void removeChild(DisplayObjectObject* child);
    void restartMovieClips();  // itself and all in it play from their first frames

    void describeMouse(MouseRules* rules) const override;

    bool mouseChildren = true;
};

class SpriteObject : public DisplayObjectContainerObject {
  public:
    SpriteObject(VTable* vtable, ScriptObject* prototype);

    void constructChildren();
    void describeMouse(MouseRules* rules) const override;
    uint64_t size() const override;

    Member<ScriptObject> graphics;  // null until it is asked for
    Member<SpriteObject> hitArea;
    bool buttonMode = false;
};

class MovieClipObject final : public SpriteObject {
  public:
    using SpriteObject::SpriteObject;

    void goTo(int32_t frame, bool play);  // from 0; inside one of its frame scripts only when that has ended
    void setFrameScript(int32_t frame, Atom function);
    uint32_t frameScriptsBoundToIt() const;  // that refer to it, and that only it holds

    bool hasFrameScriptAtCurrentFrame() const override { return frameScript().isObject(); }
    void runFrameScript() override;

  private:
    struct Jump {
        int32_t frame;
        bool play;
    };

    Atom frameScript() const;

    Member<HeapHashtable> frameScripts_;
    std::optional<Jump> pendingJump_;
    bool inFrameScript_ = false;
};

class ShapeObject final : public DisplayObjectObject {
  public:
    ShapeObject(VTable* vtable, ScriptObject* prototype);

    Member<ScriptObject> graphics;  // null until it is asked for
};

// Of the classes whose instances only the player makes.
class PlacedOnlyObject : public DisplayObjectObject {
  public:
    PlacedOnlyObject(VTable* vtable, ScriptObject* prototype) : DisplayObjectObject(vtable, prototype) {
        requirePlacedByPlayer();
    }
};

}  // namespace ork2
