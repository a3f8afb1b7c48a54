#pragma once

#include <cstdint>

#include "display/display_object.h"
#include "player/core/player.h"

// The stage, or what the object lies in without being on it.
template <class Object>  // a DisplayObject, perhaps const
Object& topOf(Object& object) {
    Object* top = &object;
    while (top->parent) top = top->parent;
    return *top;
}

// For work that may run scripts, which may change the tree: it is done on the objects from `root` down that
// are `wanted` at the start, if they are still there and still wanted when their turn comes.
template <class Wanted, class Work>
void forEachThatStays(DisplayObject& root, Wanted wanted, Work work) {
    uint32_t count = 0;
    for (DisplayObject* o = &root; o; o = o->nextInTree(&root)) count += bool(wanted(*o));
    if (!count) return;
    Player& player = root.player();
    auto** waiting = static_cast<DisplayObject**>(player.gc->calloc(count, sizeof &root, GC::kRecord));
    if (!waiting) return player.markBadContent();
    DisplayObject** end = waiting;
    for (DisplayObject* o = &root; o; o = o->nextInTree(&root)) {
        if (wanted(*o)) GC::writeBarrier(end++, o);
    }
    for (uint32_t i = 0; i < count; ++i) {
        DisplayObject& object = *waiting[i];
        if (object.character && object.isSelfOrDescendantOf(&root) && wanted(object)) work(object);
    }
}
