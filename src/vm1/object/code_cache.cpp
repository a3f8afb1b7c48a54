#include "vm1/object/code_cache.h"

// A pool is kept as a stretch without instructions, in a list of no length. It is no part of its own key.
namespace {

bool isKeyOf(const Ork1StretchStart& key, const Ork1Stretch& stretch) {
    return key.end ? stretch.place == key : stretch.place.data == key.data && !stretch.place.end;
}

}  // namespace

Ork1Stretch** Ork1CodeCache::slotFor(const Ork1StretchStart& place) const {
    constexpr uint64_t kSpread = 0x9E3779B97F4A7C15;
    uint64_t hash = reinterpret_cast<uintptr_t>(place.data + place.position) * kSpread;
    if (place.end) hash = (hash ^ toWord(place.pool) ^ uint64_t{place.blockEnd} << 32) * kSpread;
    for (uint32_t i = uint32_t(hash >> 40);; ++i) {
        Ork1Stretch** slot = &slots_[i & (capacity_ - 1)];
        if (!*slot || isKeyOf(place, **slot)) return slot;
    }
}

// Code can be entered in more ways than it has bytes, so a table that has grown large is begun anew. What is
// still in use lives on through its links.
bool Ork1CodeCache::makeRoom() {
    constexpr uint32_t kFirstCapacity = 8, kMostCapacity = 1 << 17;
    if ((count_ + 1) * 2 <= capacity_) return true;
    if (capacity_ == kMostCapacity) capacity_ = count_ = 0;
    const uint32_t oldCapacity = capacity_, newCapacity = capacity_ ? capacity_ * 2 : kFirstCapacity;
    auto* slots = static_cast<Ork1Stretch**>(GC::of(this)->calloc(newCapacity, sizeof *slots_, GC::kRecord));
    if (!slots) return false;
    Ork1Stretch** old = slots_;
    GC::writeBarrier(GC::of(this), this, &slots_, slots);
    capacity_ = newCapacity;
    for (uint32_t i = 0; i < oldCapacity; ++i) {
        if (old[i]) GC::writeBarrier(slotFor(old[i]->place), old[i]);
    }
    GC::free(old);
    return true;
}

void Ork1CodeCache::add(Ork1Stretch* stretch) {
    if (!stretch || !makeRoom()) return;
    GC::writeBarrier(slotFor(stretch->place), stretch);
    ++count_;
}

Ork1Instruction* Ork1CodeCache::instructionsAt(Ork1Machine& machine, const Ork1StretchStart& place) {
    Ork1Stretch* stretch = find(place);
    if (!stretch) add(stretch = decodeStretch(machine, place));
    return stretch ? stretch->instructions() : nullptr;
}

Ork1ConstantPool* Ork1CodeCache::findPool(const uint8_t* operands) const {
    const Ork1Stretch* stretch = find({.data = operands});
    return stretch ? stretch->place.pool : nullptr;
}

void Ork1CodeCache::addPool(const uint8_t* operands, Ork1ConstantPool* pool) {
    add(gcNew<Ork1Stretch>(GC::of(this), 0, Ork1StretchStart{.data = operands, .pool = pool}));
}

Ork1CodeCache::Body& Ork1CodeCache::bodyAt(const uint8_t* start, uint16_t size) {
    return bodies_[reinterpret_cast<uintptr_t>(start) << 16 | size];  // addresses have 47 bits
}
