// The script object's life, and its place in the tree.

#include "api/display/display_object.natives.h"

#include "api/display/loading/loader_info.h"
#include "api/display/movie_clip.natives.h"
#include "api/display/objects.h"
#include "api/display/script_objects.h"
#include "api/display/stage.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/placement_record.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_string.h"
#include "vm1/ork1_machine.h"
#include "vm2/core/pool.h"

namespace ork2 {
namespace {

// The tree holds names as atoms of the first machine. The characters are interned as a string of
// the second; an atom that is not a name gives null.
String* nameOf(OrkCore& core, const DisplayObject& object) {
    const Ork1Atom name = object.name.get().plain();
    if (name.tag() != Ork1Atom::kName) return nullptr;
    Ork1String* text = name.text();
    return core.internChars({text->chars(), text->length()});
}

// For the property by which a parent knows the child. What its accessors throw is nobody's.
template <class Body>
void withNameOf(const DisplayObject& child, OrkCore& core, Body body) {
    // Generated names were not given by anyone, so they do not become properties of the parent.
    if (child.hasFlag(DisplayObject::kGeneratedName)) return;
    enterScripts(PlayerVmCore::of(core), nullptr, nullptr, [&] {
        tryScript(core, Catch::kSwallow, [&] {
            if (String* name = nameOf(core, child)) body(name);
        });
    });
}

// The Stage is one for itself, and for what scripts have put beside the movie.
bool isRoot(const DisplayObject& object) {
    const Character* character = object.character;
    if (!character) return false;
    if (character->kind == kStageKind) return true;
    if (!character->movie) return false;
    // A bitmap placed inside an ordinary movie is no root. It is one only where the movie's
    // content is itself of a kind beyond kMovie.
    if (character->kind == kPlacedBitmapKind) return character->movie->contentKind > Movie::kMovie;
    return character->kind == kLoadedMovieKind;
}

}  // namespace

DisplayObjectObject::DisplayObjectObject(VTable* vtable, ScriptObject* prototype)
    : EventDispatcherObject(vtable, prototype) {
    // When the player constructs an object for something it has placed, that waits here to be
    // taken. Otherwise this is null, and createNativeObject can supply a native object later.
    nativeObject = takePendingDisplayObject(PlayerVmCore::of(core()));
    // Noted now, because later a native object alone no longer tells who made it.
    placedByPlayer = nativeObject;
    // The context of the code that runs now is kept for good as the creator; access to this object
    // is judged by it.
    creatorContext = &PlayerToplevel::of(this).currentSecurityContext();
    if (nativeObject) nativeObject->setOrk2Object(this);
}

void DisplayObjectObject::requirePlacedByPlayer() const {
    // Both must hold: a class that is not built in throws even for an object that the player has
    // placed.
    if (placedByPlayer && traits()->pool->isBuiltin) return;
    toplevel().throwArgumentError(ErrorId::kCannotInstantiate, traits()->name);
}

// Null once there is a native object, since that has its character already. Otherwise the class is
// looked up in the context of the running code.
Character* DisplayObjectObject::linkedCharacter(CharacterKind kind) const {
    return nativeObject ? nullptr
                        : PlayerToplevel::of(this).codeContext().findCharacterForClass(traits(), kind);
}

void DisplayObjectObject::createNativeObject(Character* character) {
    // What the player has placed came with its native object, so calling this again, or for such
    // an object, does nothing.
    if (nativeObject) return;
    PlayerToplevel& top = PlayerToplevel::of(this);
    // With no character given, the object gets the empty sprite of the current movie.
    if (!character) character = top.currentMovie().emptySpriteCharacter();

    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter | PlacementRecord::kByScript;
    record.character = character;
    record.depth = DisplayObject::kScriptListDepth;
    record.ork2Object = this;
    if (character->kind ==
        kLoadedMovieKind) {  // a second instance of a movie; the character is the first one's
        record.flags |= PlacementRecord::kOwnMovie;
        // The instance gets a character of its own for the same movie and id, marked as owned by
        // it, so the first one's is not shared.
        record.character = new Character(character->movie, character->id, kLoadedMovieKind);
        record.character->ownedByObject = true;
    }
    // Placed with no parent: the object exists but is in no tree until a container adds it.
    nativeObject = top.player().displayList.placeCharacter(nullptr, record);
    if (!nativeObject) top.throwMemoryError();
    if (!nativeObject->timeline) nativeObject->timeline = character->movie;  // keeps the character alive
    // Only a MovieClip plays from the start. An object of another class whose character has
    // several frames stays where it is.
    if (timeline() && !top.vm().isA(atom(), MovieClipNatives::kClass)) timeline()->stop();
}

// An object taken out of its parent's list can still name it through formerParent, until
// Container::removeChild clears that. The parent, root and stage of scripts all climb by this.
DisplayObject* DisplayObjectObject::parentOf(const DisplayObject& object) {
    if (object.parent) return object.parent;
    const DisplayObjectObject* script = of(&object);
    return script ? script->formerParent.get() : nullptr;
}

DisplayObjectObject* DisplayObjectObject::root() const {
    const DisplayObject* object = nativeObject;
    while (object && !isRoot(*object)) object = parentOf(*object);
    return of(object);
}

String* DisplayObjectObject::name() const {
    return nativeObject ? nameOf(core(), *nativeObject) : nullptr;
}

Timeline* DisplayObjectObject::timeline() const {
    const DisplayObject* object = nativeObject;
    // Other objects have a timeline pointer too, set in createNativeObject to their character's
    // movie, so the pointer alone does not show that the object has frames.
    if (!object || !object->hasOwnTimeline()) return nullptr;
    return object->isClip() || object->character->kind == kStageKind ? object->timeline.get() : nullptr;
}

void DisplayObjectObject::nameChild(const DisplayObject& child, Atom value) {
    if (child.hasFlag(DisplayObject::kGeneratedName)) return;
    if (String* name = nameOf(core(), child)) toplevel().setPublicProperty(atom(), name, value);
}

bool DisplayObjectObject::knowsByName(const DisplayObject& child) const {
    // Stays false if the child has no usable name or if the parent's accessor throws.
    bool isKnown = false;
    withNameOf(child, core(), [&](String* name) {
        isKnown = toplevel().getPublicProperty(atom(), name) == of(&child)->atom();
    });
    return isKnown;
}

void DisplayObjectObject::clearParentReference(const DisplayObject& child) {
    // If a child "a" has been replaced by another "a", the property holds the second, and removing
    // the first must leave it alone.
    if (knowsByName(child)) nameChild(child, Atom::null());  // a newer one may have taken the name over
}

uint64_t DisplayObjectObject::size() const {
    // Counts the native object itself, but neither its children nor its character.
    return EventDispatcherObject::size() + (nativeObject ? sizeof(DisplayObject) : 0);
}

// The way back from nameOf: the text is made a string of the first machine, for the version of the
// player's movie, and then a name.
Ork1Atom toInstanceName(Player& player, const String* name) {
    Ork1String* text =
        Ork1String::fromUtf16Length(player, name->getData(), name->length(), player.movieVersion());
    return player.ork1->toName(Ork1Atom::string(text));
}

// --- Natives

String* DisplayObjectNatives::get_name(NativeCall&, DisplayObjectObject* self) {
    return self->name();
}

void DisplayObjectNatives::set_name(NativeCall& call, DisplayObjectObject* self, String* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(value, "name");
    // The null check comes first, so null throws its own error even for an object that the player
    // has placed.
    if (self->placedByPlayer) top.throwIllegalOperationError(ErrorId::kTimelineObjectName);
    if (self->nativeObject) setClipName(*self->nativeObject, toInstanceName(top.player(), value));
}

DisplayObjectContainerObject* DisplayObjectNatives::get_parent(NativeCall& call, DisplayObjectObject* self) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    auto* parent = DisplayObjectContainerObject::of(
        self->nativeObject ? DisplayObjectObject::parentOf(*self->nativeObject) : nullptr);
    // The Stage is handed out without a check; for any other parent the caller needs access to its
    // creator's context.
    if (!parent || parent == top.vm().stage) return parent;
    SecurityContext& caller = top.currentSecurityContext();
    if (caller.canAccess(parent->creatorContext)) return parent;
    top.throwSecurityError(ErrorId::kSandboxAccess, "parent", urlOf(caller), urlOf(*parent->creatorContext));
}

// An object that has been handed to another site must not lead it to the movie around.
DisplayObjectObject* DisplayObjectNatives::get_root(NativeCall& call, DisplayObjectObject* self) {
    DisplayObjectObject* root = self->root();
    PlayerToplevel& top = PlayerToplevel::of(call);
    // An object that is its own root learns nothing new from it, so only a different root, other
    // than the Stage, is checked.
    if (!root || root == self || root == top.vm().stage) return root;
    SecurityContext& caller = top.currentSecurityContext();
    if (caller.canAccess(root->creatorContext)) return root;
    top.throwSecurityError(ErrorId::kSandboxAccess, "root", urlOf(caller), urlOf(*root->creatorContext));
}

StageObject* DisplayObjectNatives::get_stage(NativeCall& call, DisplayObjectObject* self) {
    const DisplayObject* top = self->nativeObject;
    while (const DisplayObject* above = top ? DisplayObjectObject::parentOf(*top) : nullptr) top = above;
    PlayerVmCore& core = PlayerVmCore::of(call.core);
    // Climbing ends at the top of whatever tree the object is in. Only the display list's own
    // stage root counts, so a tree that has been detached or never added gives null.
    return top && top == core.player.displayList.stageRoot ? static_cast<StageObject*>(core.stage) : nullptr;
}

LoaderInfoObject* DisplayObjectNatives::get_loaderInfo(NativeCall& call, DisplayObjectObject* self) {
    const DisplayObjectObject* root = self->root();
    if (!root) return nullptr;
    // Needs no checks on the way: root() got here through a native object whose character isRoot
    // has already looked at.
    Movie* const movie = root->nativeObject->character->movie;
    // Only the Stage can be a root without a movie, and it answers with the info of the player's
    // root movie.
    return LoaderInfoObject::of(movie ? *movie : *PlayerToplevel::of(call).player().rootMovie);
}

Atom DisplayObjectNatives::get_accessibilityProperties(NativeCall&, DisplayObjectObject* self) {
    return self->accessibilityProperties;
}

void DisplayObjectNatives::set_accessibilityProperties(NativeCall&, DisplayObjectObject* self, Atom value) {
    self->accessibilityProperties = value;
}

}  // namespace ork2
