/*
 * Makes the script object for the drawing of a Shape or a Sprite, and clears or copies such
 * drawings. The native drawing is looked up through its owner in each call, and a target without
 * one is left alone.
 */
#include "api/display/graphics/graphics.h"

#include "api/display/graphics/graphics.natives.h"
#include "api/display/shape.natives.h"
#include "api/display/sprite.natives.h"
#include "api/integration/toplevel.h"

namespace ork2 {

namespace {

template <class Owner>
GraphicsObject* graphicsOf(Owner* owner) {
    // Made at the first request and then kept by the owner, so scripts get the same object each
    // time.
    if (!owner->graphics) {
        const ClassClosure* type = owner->toplevel().playerClass(GraphicsNatives::kClass);
        owner->graphics = newScriptObject<GraphicsObject>(type->ivtable(), type->prototype.get(), owner);
    }
    return static_cast<GraphicsObject*>(owner->graphics.get());
}

}  // namespace

GraphicsObject* ShapeNatives::get_graphics(NativeCall&, ShapeObject* self) {
    return graphicsOf(self);
}

GraphicsObject* SpriteNatives::get_graphics(NativeCall&, SpriteObject* self) {
    return graphicsOf(self);
}

void GraphicsNatives::clear(NativeCall&, GraphicsObject* self) {
    if (Graphics* drawing = self->drawing()) drawing->clear();
}

void GraphicsNatives::copyFrom(NativeCall& call, GraphicsObject* self, GraphicsObject* source) {
    const Graphics* model = source ? source->drawing() : nullptr;
    // A null source, or one without a native half, leaves the target empty.
    if (!model) return clear(call, self);
    if (Graphics* drawing = self->drawing()) drawing->copyFrom(*model);
}

}  // namespace ork2
