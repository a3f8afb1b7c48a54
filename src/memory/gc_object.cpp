/*
 * Keeps weak references, deletion and observers in step with the collector. An object has at most
 * one weak reference, found through weakRefs_, and its kWeak state bit says whether there is an
 * entry. Whichever of the two dies first cuts the link through dropWeakRef.
 */
#include "memory/gc_object.h"

#include <cassert>

#include "memory/gc_observer.h"
#include "memory/pointer_map.h"
#include "memory/script_thread.h"

// --- Weak references

GCWeakRef* GC::getWeakRef(GCFinalizable* object) {
    assert(script_thread::isCurrent());
    GC* gc = of(object);
    uint8_t& state = GCPage::of(object)->stateOf(object);
    if (state & GCPage::kWeak) return static_cast<GCWeakRef*>(gc->weakRefs_->get(object));

    void* block = gc->allocFixed<sizeof(GCWeakRef), kZeroed | kFinalized>();
    // Of an object that is being finalized there is nothing left to refer to.
    bool dying = gc->inSweep_ && !(state & GCPage::kMarked);
    auto* ref = ::new (block) GCWeakRef(dying ? nullptr : object);
    if (!dying) {
        gc->weakRefs_->put(object, ref);
        state |= GCPage::kWeak;
    }
    return ref;
}

void GC::dropWeakRef(const void* target) {
    if (auto* ref = static_cast<GCWeakRef*>(weakRefs_->get(target))) ref->target_.set(nullptr);
    // Entry and bit go together: a bit left set would make getWeakRef return what the table no
    // longer has.
    weakRefs_->remove(target);
    GCPage::of(target)->stateOf(target) &= ~GCPage::kWeak;
}

GCWeakRef::~GCWeakRef() {
    if (GCFinalizable* object = target_.get()) GC::of(object)->dropWeakRef(object);
}

// --- Objects

void ManagedObject::operator delete(ManagedObject* p, std::destroying_delete_t) {
    GC* gc = GC::of(p);
    // The sweep finalizes what is dead itself, and the next collection finds the rest.
    if (gc->inSweep_) return;
    // Cut before the destructor runs, so that nobody reaches a half-destroyed object through the
    // weak reference.
    if (GCPage::of(p)->stateOf(p) & GCPage::kWeak) gc->dropWeakRef(p);
    p->~ManagedObject();
    GC::free(p);
}

// --- Observers

GCObserver::GCObserver(GC* gc) : gc_(gc), next_(gc->observers_) {
    assert(script_thread::isCurrent());
    gc->observers_ = this;
}

GCObserver::~GCObserver() {
    assert(script_thread::isCurrent());
    // The collector went first and has already let go of its observers.
    if (!gc_) return;
    for (GCObserver** p = &gc_->observers_; *p; p = &(*p)->next_) {
        if (*p == this) {
            *p = next_;
            return;
        }
    }
}
