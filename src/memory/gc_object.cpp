#include "memory/gc_object.h"

#include "memory/pointer_map.h"

// --- Weak references

GCWeakRef* GC::getWeakRef(GCFinalizable* object) {
    GC* gc = of(object);
    uint8_t& state = GCPage::of(object)->stateOf(object);
    if (state & GCPage::weak) return static_cast<GCWeakRef*>(gc->weakRefs->get(object));

    void* block = gc->allocFixed<sizeof(GCWeakRef), zeroed | finalized>();
    // Of an object that is being finalized there is nothing left to refer to.
    bool dying = gc->inSweep && !(state & GCPage::marked);
    auto* ref = ::new (block) GCWeakRef(dying ? nullptr : object);
    if (!dying) {
        gc->weakRefs->put(object, ref);
        state |= GCPage::weak;
    }
    return ref;
}

void GC::dropWeakRef(const void* target) {
    if (auto* ref = static_cast<GCWeakRef*>(weakRefs->get(target))) ref->target.set(nullptr);
    weakRefs->remove(target);
    GCPage::of(target)->stateOf(target) &= ~GCPage::weak;
}

GCWeakRef::~GCWeakRef() {
    if (GCFinalizable* object = target.get()) GC::of(object)->dropWeakRef(object);
}

// --- Objects

void ManagedObject::operator delete(ManagedObject* p, std::destroying_delete_t) {
    GC* gc = GC::of(p);
    // The sweep finalizes what is dead itself, and the next collection finds the rest.
    if (gc->inSweep) return;
    if (GCPage::of(p)->stateOf(p) & GCPage::weak) gc->dropWeakRef(p);
    p->~ManagedObject();
    GC::free(p);
}

void GCRefCounted::incrementSpecial() {
    if (refs == 0 || (refs & kPermanent)) return;
    if ((++refs & 0xFF) == 0xFF) {
        refs |= kPermanent;
    } else if (refs & kInTable) {
        GC::of(this)->zeroCounts.remove(this);
    }
}

void GCRefCounted::becomeUnreferenced() {
    GC::of(this)->zeroCounts.add(this);
}

// --- Observers

GCObserver::GCObserver(GC* gc) : gc(gc), next(gc->observers) {
    gc->observers = this;
}

GCObserver::~GCObserver() {
    if (!gc) return;
    for (GCObserver** p = &gc->observers; *p; p = &(*p)->next) {
        if (*p == this) {
            *p = next;
            return;
        }
    }
}
