/*
 * Manages what stands behind a script object: its member records, an extension block for rarer
 * data, and the handles through which scripts refer to clips. All objects begin with one shared
 * extension, and ensureExtension() gives an object its own when something is to be written there.
 * A clip's handle remembers the object and also the clip's path, so resolve() can turn to a
 * successor at the same place. When an object dies, it makes its handles forget it.
 */
#include "vm1/object/ork1_object.h"

#include <algorithm>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/strings/byte_text.h"
#include "player/calls/debug.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/guest_listeners.h"
#include "vm1/guest_movies.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/ork1_machine.h"

Ork1Extension::~Ork1Extension() {
    for (uint32_t i = 0; i < interfaceCount; ++i) {
        // The array holds plain atoms, so the counts that setInterfaces() took must be given back
        // by hand.
        if (interfaces[i].isObject()) interfaces[i].object()->decrementRef();
    }
}

// --- Life

Ork1Object::Ork1Object(Player& player, uint32_t wanted) : ext(player.ork1->defaultExtension) {
    constexpr uint32_t kSmall = 4;
    // A request for 0 to 4 records gets four, which come from the quicker allocator of fixed
    // sizes.
    capacity = std::max(wanted, kSmall);
    void* memory = capacity == kSmall ? player.gc->allocFixed<kSmall * sizeof(Ork1Property), GC::kRecord>()
                                      : player.gc->calloc(capacity, sizeof(Ork1Property), GC::kRecord);
    if (memory) {
        GC::writeBarrier(player.gc, this, &records, static_cast<Ork1Property*>(memory));
    } else {
        // Without memory the object still exists, but has room for nothing; capacity must not
        // promise records that are not there.
        capacity = 0;
    }
    if (capacity > kIndexedFrom) index = gcNew<Ork1PropertyTable>(player.gc, 0, capacity);
    securityContext = player.rights.asker;
    if (player.scriptRun.installingClassLibrary) flags |= kBuiltIn;
}

Ork1Object::~Ork1Object() {
    if (flags & kReported) [[unlikely]]
        debug_calls::objectDestroyed(*this);
    if (ext->nativeHook) {
        // The hook gets the native data while the members are still in place, and is cleared so
        // that it cannot run twice.
        ext->nativeHook(this, ext->nativeData);
        ext->nativeHook = nullptr;
    }
    if (ext->holdingHandle) ext->holdingHandle->forget();
    if (ext->weakHandle) ext->weakHandle->forget();
    // Storing undefined gives back the references that the values count; freeing the block would
    // not do that.
    for (uint32_t i = 0; i < count; ++i) records[i].value = Ork1Atom::undefined();
    GC::free(records);
    records = nullptr;
    count = capacity = 0;
}

void Ork1Object::clearProperties() {
    for (uint32_t i = 0; i < count; ++i) records[i].clear();
    if (index) index->clear();
    ownValue = Ork1Atom::undefined();
    protoObject = nullptr;
    // The default block is shared with other objects and must not be written to.
    if (ext != player().ork1->defaultExtension) {
        setInterfaces(nullptr, 0);
        ext->hooks = nullptr;
    }
    // These two tell what the object is, not what it contains, so they outlast its members. The
    // destructor still asks for kReported.
    flags &= kOfClip | kReported;
    takesFromOthers = false;
    eventFlags = 0;
}

Ork1ClipObject::Ork1ClipObject(Player& player, Timeline* timeline) : Ork1Object(player), timeline(timeline) {
    flags |= kOfClip;
}

Ork1ClipObject::~Ork1ClipObject() {
    // The timeline may have been given another object meanwhile, whose link must stay.
    if (timeline && timeline->scriptObject == this) timeline->scriptObject = nullptr;
    flags &= ~kOfClip;
}

// --- The extension block

Ork1Extension& Ork1Object::ensureExtension() {
    // The new block starts from its own defaults; nothing is copied from the shared one.
    if (ext == player().ork1->defaultExtension) {
        if (auto* own = gcNew<Ork1Extension>(GC::of(this), 0))
            GC::writeBarrier(GC::of(this), this, &ext, own);
    }
    return *ext;
}

void Ork1Object::setAttachedName(Ork1Atom name) {
    // Comparing first avoids a block of its own for an object whose name does not change.
    if (ext->attachedName.get() != name) ensureExtension().attachedName = name;
}

void Ork1Object::setRegisteredName(const char* linkageName) {
    ensureExtension().registeredName = copyString(linkageName);
}

void Ork1Object::setInterfaces(const Ork1Atom* atoms, uint32_t newCount) {
    if (!newCount && !ext->interfaceCount) return;
    Ork1Extension& own = ensureExtension();
    auto* copy = static_cast<Ork1Atom*>(
        newCount ? GC::of(this)->calloc(newCount, sizeof(Ork1Atom), GC::kRecord) : nullptr);
    // The new references are taken before the old ones are given back, so an interface in both
    // lists never drops to zero in between.
    for (uint32_t i = 0; copy && i < newCount; ++i) {
        if (atoms[i].isObject()) atoms[i].object()->incrementRef();
        copy[i] = atoms[i];
    }
    for (uint32_t i = 0; i < own.interfaceCount; ++i) {
        if (own.interfaces[i].isObject()) own.interfaces[i].object()->decrementRef();
    }
    GC::free(own.interfaces);
    GC::writeBarrier(GC::of(this), &own, &own.interfaces, copy);
    // If the copy could not be made, the list is empty rather than stale.
    own.interfaceCount = copy ? newCount : 0;
}

void Ork1Object::setNativeData(void* data, Ork1Extension::NativeHook hook) {
    Ork1Extension& own = ensureExtension();
    // The old hook must see the old data, so it runs before both are replaced.
    if (own.nativeHook) own.nativeHook(this, own.nativeData);  // a constructor that runs again
    own.nativeData = data;
    own.nativeHook = hook;
}

Ork1String* Ork1Object::nativeString() {
    // The cast checks nothing: callers must know that the native object is a string.
    return static_cast<Ork1String*>(behind().nativeObject.get());
}

Ork1Object* Ork1Object::resolveWrapped() const {
    Ork1Atom wrapped = ownValue;
    if (wrapped.isClip()) return wrapped.clipHandle()->resolve();
    return wrapped.isObject() ? wrapped.object() : nullptr;
}

// --- Clip handles

ClipHandle* Ork1Object::clipHandle() {
    // Made once and then shared. This one keeps the object alive, the weak one below does not, and
    // each has its own field.
    if (!ext->holdingHandle) ensureExtension().holdingHandle = gcNew<ClipHandle>(GC::of(this), 0, this, true);
    return ext->holdingHandle;
}

ClipHandle* Ork1Object::weakClipHandle() {
    if (!ext->weakHandle) ensureExtension().weakHandle = gcNew<ClipHandle>(GC::of(this), 0, this, false);
    return ext->weakHandle;
}

ClipHandle* ClipHandle::handleOfMovieAround(const Timeline& clip) {
    const DisplayObject* object = clip.displayObject;
    if (!object || isOldGuest(*object)) return nullptr;
    // Starts at the parent, so a movie's own clip gets the movie outside it. Clips without a
    // script object are passed over.
    while ((object = object->parent)) {
        const Timeline* const around = object->timeline;
        Ork1Object* const script = around ? around->scriptObject.get() : nullptr;
        if (!script) continue;
        // The outermost clip of a movie stands for the movie. Its weak handle is enough, since
        // knowing what is around must not keep it alive.
        if (around == around->movie) return script->weakClipHandle();
        // A clip around this one may know it already: nests can be deep.
        for (const ClipHandle* known : {script->ext->holdingHandle.get(), script->ext->weakHandle.get()})
            if (known && known->around_) return known->around_;
    }
    return nullptr;
}

ClipHandle::ClipHandle(Ork1Object* object, bool holds) : target_(GC::getWeakRef(object)) {
    if (holds) GC::writeBarrier(GC::of(this), this, &held_, object);
    // Only clips get a path. For other objects path_ stays empty, and resolve() never looks for a
    // successor.
    if (Timeline* clip = object->getDisplayObject()) {
        CharBuffer path;
        object->player().ork1->getTargetPath(clip, '.', &path);
        path_ = copyString(path.text());
        around_ = handleOfMovieAround(*clip);
    }
}

Movie* ClipHandle::movieAround() const {
    for (const ClipHandle* movie = around_; movie; movie = movie->around_) {
        auto* const object = movie->target_ ? static_cast<Ork1Object*>(movie->target_->get()) : nullptr;
        const Timeline* const clip = object ? object->getDisplayObject() : nullptr;
        // A movie that has left the display is skipped in favour of the next one outside it.
        if (clip && clip->displayObject) return clip->movie;
    }
    return nullptr;
}

void ClipHandle::forget() {
    // The path stays, so scripts that still have this handle can reach a later clip of that place.
    held_ = nullptr;
    target_ = nullptr;
}

Ork1Object* ClipHandle::resolve(bool skipCheck) {
    Player& player = *GC::of(this)->player;
    // The short way, for an object that is held, still has its clip and needs no check.
    if (held_ && held_->getDisplayObject() && player.ork1->needsNoAccessCheck(held_)) return held_;
    auto* target = target_ ? static_cast<Ork1Object*>(target_->get()) : nullptr;
    // Another clip at the same place takes over, even while scripts still hold the old one's object.
    if (path_ && !(target && target->getDisplayObject())) {
        Movie* root = player.rootMovie ? &mainMovieOfCode(player) : nullptr;
        Ork1Object* successor =
            root && root->displayObject && root->scriptObject
                ? player.ork1->resolveTargetPath(root->scriptObject, path_.get(), Ork1Machine::kNoMembers)
                : nullptr;
        // With no successor, an object that has lost its clip is still handed out, after the check
        // below. With neither, the answer is null.
        if (successor || !target) return successor;
    }
    if (target && !skipCheck && !player.ork1->canAccessObject(target, Access::kName)) return nullptr;
    return target;
}
