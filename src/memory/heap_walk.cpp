/*
 * Finds collected objects by walking the live blocks or by testing one address, in both cases only
 * on pages flagged kFinalized and passing over blocks whose first word is still null.
 */
#include "memory/heap_walk.h"

#include "memory/gc_object.h"
#include "memory/gc_scan.h"

namespace heap_walk {

// A block whose constructor has not begun is no object yet.
static ManagedObject* objectIn(void* block) {
    return *static_cast<void**>(block) ? static_cast<ManagedObject*>(block) : nullptr;
}

void eachObject(GC& gc, void (*visit)(ManagedObject& object, void* context), void* context) {
    gc_scan::eachPage(&gc, [&](GCPage* page) {
        if (!(page->flags & GC::kFinalized)) return;
        for (uint32_t i = 0; i < page->itemCount; ++i) {
            ManagedObject* object = page->states[i] & GCPage::kLive ? objectIn(page->block(i)) : nullptr;
            if (object) visit(*object, context);
        }
    });
}

ManagedObject* objectAt(GC& gc, uint32_t address) {
    void* const block = fromWord(address);
    // The container must be the address itself, as one inside a block is not where an object
    // begins.
    if (!address || GC::findContainer(block) != block) return nullptr;
    const GCPage* page = GCPage::of(block);
    return page->gc == &gc && (page->flags & GC::kFinalized) ? objectIn(block) : nullptr;
}

}  // namespace heap_walk
