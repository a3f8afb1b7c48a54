/*
 * Gives sprites their native display object and the script objects of the children found in it,
 * and hands their mouse settings and drags to the player. The constructor makes the native object;
 * constructChildren is a separate, later step that walks its child list. The setters of buttonMode
 * and hitArea merely store the value, which takes effect when describeMouse copies it into the
 * rules.
 */
#include "api/display/sprite.natives.h"

#include "api/display/objects.h"
#include "api/display/script_objects.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/timeline.h"

namespace ork2 {

SpriteObject::SpriteObject(VTable* vtable, ScriptObject* prototype)
    : DisplayObjectContainerObject(vtable, prototype) {
    createNativeObject(linkedCharacter(kSpriteKind));
}

// Their constructors may change the list: the children are taken as they stand now, and later ones are
// queued.
void SpriteObject::constructChildren() {
    // Set before the early return, so that a sprite without children is marked too, and before the
    // loop, so that the children's constructors already find it set.
    childrenConstructed = true;
    if (!nativeObject || !nativeObject->firstChild) return;
    CollectedList<Member<DisplayObject>> children(gc());
    for (DisplayObject* child = nativeObject->firstChild; child; child = child->nextSibling)
        children.add(child);
    for (DisplayObject* child : children) {
        // An earlier child's constructor may have given this one its script object or moved it
        // elsewhere. With children A, B and C, if A's constructor removes B, B is skipped here and
        // C still gets its object.
        if (child->ork2Object() || child->parent != nativeObject) continue;
        DisplayObjectObject* made = createScriptObjectFor(*child, AddedEvents::kSend);
        // The child's own constructor may have taken it off again, in which case it gets no name.
        if (made && !hasLeftAgain(*child)) nameChild(*child, made->atom());
    }
}

void SpriteObject::describeMouse(MouseRules* rules) const {
    DisplayObjectContainerObject::describeMouse(rules);
    rules->buttonMode = buttonMode;
    rules->hitArea = hitArea ? hitArea->nativeObject.get() : nullptr;
}

uint64_t SpriteObject::size() const {
    return DisplayObjectContainerObject::size() + sizeof(Timeline);
}

void SpriteNatives::constructChildren(NativeCall&, SpriteObject* self) {
    self->constructChildren();
}

bool SpriteNatives::get_buttonMode(NativeCall&, SpriteObject* self) {
    return self->buttonMode;
}

void SpriteNatives::set_buttonMode(NativeCall&, SpriteObject* self, bool value) {
    self->buttonMode = value;
}

// The optional stays empty until a script sets it, and empty reads as true.
bool SpriteNatives::get_useHandCursor(NativeCall&, SpriteObject* self) {
    return self->useHandCursor.value_or(true);
}

void SpriteNatives::set_useHandCursor(NativeCall&, SpriteObject* self, bool value) {
    self->useHandCursor = value;
}

SpriteObject* SpriteNatives::get_hitArea(NativeCall&, SpriteObject* self) {
    return self->hitArea;
}

void SpriteNatives::set_hitArea(NativeCall&, SpriteObject* self, SpriteObject* value) {
    self->hitArea = value;
}

void SpriteNatives::startDrag(NativeCall& call, SpriteObject* self, bool lockCenter, ScriptObject* bounds) {
    const RectangleValue limits = bounds ? readRectangle(bounds) : RectangleValue{};
    // bounds also tells the player whether there are limits, since the zeros used without them
    // would be a valid rectangle. The far edges are added before truncation: x = 0.6 and width =
    // 10.6 give 11, where truncating each first would give 10.
    PlayerVmCore::of(call.core).player.startDrag(self->timeline(), lockCenter, bounds, truncToInt(limits.x),
                                                 truncToInt(limits.y), truncToInt(limits.x + limits.width),
                                                 truncToInt(limits.y + limits.height));
}

// The sprite is not looked at: the call ends the player's drag, whichever sprite began it.
void SpriteNatives::stopDrag(NativeCall& call, SpriteObject*) {
    PlayerVmCore::of(call.core).player.stopDrag();
}

// What lies below may be another site's.
DisplayObjectObject* SpriteNatives::get_dropTarget(NativeCall& call, SpriteObject* self) {
    if (!self->nativeObject) return nullptr;
    // An object the caller may not access reads as null, just like no object at all; no error is
    // thrown.
    auto* below = static_cast<DisplayObjectObject*>(self->nativeObject->ext->dropTargetObject.get());
    return below && PlayerToplevel::of(call).currentSecurityContext().canAccess(below->creatorContext)
               ? below
               : nullptr;
}

}  // namespace ork2
