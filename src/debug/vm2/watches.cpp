// Values that stop the scripts when they change.
#include "debug/vm2/player_debugger.h"

namespace ork2 {

uint32_t PlayerDebugger::holderEndingWith(uint16_t half, const char* name) {
    // Only the low 16 bits of the id are given: 0x5678 fits 0x12345678. Watches are asked first,
    // as `known_` covers this stop alone.
    for (const Watch* watch : watches_) {  // it may be from an earlier stop
        const uint32_t id = watch->object.get().word();
        if (uint16_t(id) == half && watch->name == core_.internStringUTF8(name)) return id;
    }
    std::vector<Atom> found;
    for (int32_t i = 1; i <= int32_t(known_->capacity()); ++i) {
        const Atom object = known_->keyAt(i);
        if (object.isObject() && uint16_t(object.word()) == half) found.push_back(object);
    }
    // Of the objects that fit, those without such a member drop out. If two remain, the answer is
    // 0 rather than a guess.
    std::erase_if(found, [&](Atom object) { return !findMember(object, name).isFound; });
    return found.size() == 1 ? found[0].word() : 0;
}

// Only slots are watched, and only for changes.
PlayerDebugger::WatchChange PlayerDebugger::setWatch(uint32_t id, const char* name, uint16_t kind,
                                                     uint16_t tag) {
    // Interned strings are equal only if they are the same object, so names compare by pointer.
    String* const interned = core_.internStringUTF8(name);
    uint32_t at = 0;
    while (at < watches_.size() &&
           (watches_[at]->object.get().word() != id || watches_[at]->name != interned))
        ++at;
    Watch* known = at < watches_.size() ? watches_[at].get() : nullptr;
    // Kind 0 removes the watch.
    if (!kind) {
        if (!known) return {};
        const WatchChange change{true, debugger::kWrites, known->tag};
        watches_.removeAt(at);
        return change;
    }
    const Atom object = knownObject(id);
    if ((kind & debugger::kReads) || !object.isObject()) return {};
    const Owner found = findMember(object, name);
    if (!found.isFound || !found.object.isObject()) return {};
    // The holder of the slot may differ from the object asked about; `object` identifies the
    // watch, `owner` is what gets read.
    ScriptObject* const owner = found.object.object();
    const Binding binding = owner->traits()->findBinding(found.name);
    if (!binding.isSlot()) return {};

    // Taken before the tag is overwritten: replacing tag 3 by 7 reports 3.
    const WatchChange change{true, uint16_t(known ? kind : 0), uint16_t(known ? known->tag : 0)};
    if (!known) watches_.add(known = gcNew<Watch>(core_.gc, 0));
    known->tag = tag;
    known->slot = binding.index();
    known->object = object;
    known->value = owner->getSlotAtom(binding.index());
    known->name = interned;
    known->owner = owner;
    return change;
}

bool PlayerDebugger::watchHit() const {
    for (uint32_t i = 0; i < watches_.size(); ++i) {
        if (watches_[i]->hasChanged()) return true;
    }
    return false;
}

void PlayerDebugger::refreshWatches() {
    // Makes the present values the new basis; otherwise one change would count as a hit at each
    // later check.
    for (Watch* watch : watches_) watch->value = watch->owner->getSlotAtom(watch->slot);
}

}  // namespace ork2
