/*
 * Gives a shape that a script constructs its native object, from the current movie's empty shape
 * character.
 */
#include "api/display/objects.h"
#include "api/integration/toplevel.h"
#include "player/movie/movie.h"

namespace ork2 {

ShapeObject::ShapeObject(VTable* vtable, ScriptObject* prototype) : DisplayObjectObject(vtable, prototype) {
    if (!nativeObject) createNativeObject(PlayerToplevel::of(this).currentMovie().emptyShapeCharacter());
}

}  // namespace ork2
