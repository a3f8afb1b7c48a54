/*
 * Moves, grows and shrinks the storage behind Elements and keeps reference counts right while
 * doing so. Changes in the middle go through replace, which opens a gap, empties the old elements,
 * fills in the new ones and closes what is left over. Elements change places as raw memory and
 * carry their counts with them; a count changes only when an element is stored or dropped. A new
 * block comes from tryNewBlock and is put in place by useBlock, which gives up the old one.
 */
#include "vm2/classes/arrays/elements.h"

#include <algorithm>
#include <cstring>

#include "memory/gc_layout.h"
#include "memory/supply.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/string.h"

namespace ork2 {

namespace {

// The ranges may overlap, hence memmove. The check for 0 matters because `first_` may be null,
// which memmove does not accept even for no bytes.
template <class T>
void move(T* to, const T* from, size_t count) {
    if (count) std::memmove(to, from, count * sizeof(T));
}

template <class T>
void zero(T* first, size_t count) {
    if (count) std::memset(first, 0, count * sizeof(T));
}

bool isCounted(Value value) {
    return ValueField::isCounted(value);
}

template <class Visit>
void forEachCounted(std::span<const Value> values, Visit visit) {
    for (size_t i = 0; i < values.size(); ++i) {
        if (isCounted(values[i])) visit(i);
    }
}

// Calls visit(index) for the atoms that keep a count. Runs of numbers are passed over sixteen at a time.
template <class Visit>
void forEachCounted(std::span<const Atom> atoms, Visit visit) {
    constexpr uint32_t kUncountedBit = Atom::kUndefined;
    constexpr size_t kRun = 16;
    static_assert(kCountedTags < 1 << kUncountedBit);
    for (size_t start = 0; start < atoms.size(); start += kRun) {
        const size_t end = std::min(start + kRun, atoms.size());
        if (end - start == kRun) {
            // Stays set only if all sixteen words have the bit. One atom without it sends the
            // whole run through the single checks below, as does a last run that is shorter.
            uint32_t common = kUncountedBit;
            for (size_t i = 0; i < kRun; ++i) common &= atoms[start + i].word();
            if (common) continue;
        }
        for (size_t i = start; i < end; ++i) {
            if (!(atoms[i].word() & kUncountedBit) && !atoms[i].isNull()) visit(i);
        }
    }
}

// Arrays begin without anything to give back.
void noteHolding(ValueArray& elements) {
    GCLayout::noteHolding(ArrayObject::owning(elements));
}
// Overload resolution prefers the plain function above for a ValueArray, so this empty one takes
// the other types.
template <class T>
void noteHolding(Elements<T>&) {}

// 0 elements get 3 spare places, 100 get 100, and 1048576 get 524288.
uint64_t spareFor(uint64_t count) {
    constexpr uint64_t kLeast = 3, kDoubleUpTo = 1 << 20;
    return std::max(kLeast, count < kDoubleUpTo ? count : count / 2);
}

}  // namespace

template <class T>
template <class Fill>
void Elements<T>::replace(uint32_t at, uint32_t deleteCount, size_t count, Fill fill) {
    // Opening the gap comes first because it may throw, and nothing has changed by then. Replacing
    // one element at 2 by three opens two places at 3; replacing three by one closes two places at
    // 3.
    if (count > deleteCount) openGap(at + deleteCount, count - deleteCount);
    erase(at, deleteCount);
    fill();
    if (count < deleteCount) closeGap(at + uint32_t(count), deleteCount - uint32_t(count));
}

template <class T>
void Elements<T>::splice(uint32_t at, uint32_t deleteCount, std::span<const T> values) {
    if constexpr (std::is_same_v<T, Value>) {
        // Has to precede replace: fill copies without admit, and counts only once scanning is on.
        if (!areScanned_ && std::ranges::any_of(values, isCounted)) startScanning();
    }
    replace(at, deleteCount, values.size(), [&] { fill(at, values); });
}

template <class T>
void Elements<T>::spliceAtoms(uint32_t at, uint32_t deleteCount,
                              std::span<const Atom> values) requires std::is_same_v<T, Value> {
    if (!areScanned_ && std::ranges::any_of(values, [](Atom value) { return isCounted(Value::of(value)); }))
        startScanning();
    replace(at, deleteCount, values.size(), [&] {
        if constexpr (std::is_same_v<T, Value>) {  // some compilers look into it for every T
            // Each atom has to be converted, so they are stored singly, and set does the counting.
            for (const Atom value : values) set(at++, Value::of(value));
        }
    });
}

template <class T>
void Elements<T>::resize(uint32_t count) {
    if (!tryResize(count)) throwOutOfMemory(GC::of(this));
}

// A length that creeps up is given room like appends; a leap gets what it asks for.
template <class T>
bool Elements<T>::tryResize(uint64_t count) {
    if (count < count_) splice(uint32_t(count), count_ - uint32_t(count), {});
    // From 100 elements to 150 there will be room for 250; from 100 to 1000, for 1000. Places
    // behind the elements are zero already, so raising the count is enough.
    if (count > room_ && !tryMove(0, count - count_ <= count_ ? roomFor(count - count_) : count))
        return false;
    count_ = uint32_t(count);
    return true;
}

template <class T>
void Elements<T>::reserve(uint64_t count) {
    if (count <= room_) return;
    moveToNewBlock(0, count);
}

template <class T>
void Elements<T>::reverse() {
    std::reverse(first_, first_ + count_);
}

template <class T>
void Elements<T>::release() {
    // Storing an empty element gives the count back, which freeing the block would not do.
    if constexpr (kCounts) forEachCounted(view(), [this](size_t i) { set(uint32_t(i), {}); });
}

template <class T>
void Elements<T>::clear() {
    // Counts are released while the block is still there. `areScanned_` keeps its value, so later
    // blocks are scanned as well.
    if (!namesNothing()) release();
    leaveBlock();
    first_ = nullptr;
    count_ = room_ = lead_ = 0;
}

// The elements have gone, and took their counts along.
template <class T>
void Elements<T>::leaveBlock() {
    if (!first_) return;
    // Room inside the object cannot be freed, so it is wiped instead.
    areInside_ ? zero(first_, count_) : GC::free(first_ - lead_);
    areInside_ = false;
}

template <class T>
uint64_t Elements<T>::roomFor(uint64_t more) const {
    const uint64_t needed = count_ + more;
    // With 100 elements, one more gives room for 201. The spare part is cut at kMaxCount but the
    // need is not, so tryNewBlock can refuse it.
    return std::max(needed, std::min<uint64_t>(needed + spareFor(count_), kMaxCount));
}

template <class T>
void Elements<T>::growFor(uint64_t more) {
    moveToNewBlock(0, roomFor(more));
}

template <class T>
void Elements<T>::moveToNewBlock(uint64_t lead, uint64_t room) {
    if (!tryMove(lead, room)) throwOutOfMemory(GC::of(this));
}

// Atoms take their counts along.
template <class T>
bool Elements<T>::tryMove(uint64_t lead, uint64_t room) {
    T* block = tryNewBlock(lead + room);
    if (!block) return false;
    supplyPages(block + lead, count_ * sizeof(T));
    move(block + lead, first_, count_);
    useBlock(block, lead);
    return true;
}

template <class T>
T* Elements<T>::tryNewBlock(uint64_t room) const {
    // Checked before the size is narrowed to 32 bits, which it then fits.
    if (room > kMaxCount) return nullptr;
    const uint32_t flags = kCounts && !namesNothing() ? GC::kRecord : GC::kZeroed;
    return static_cast<T*>(GC::of(this)->alloc(uint32_t(room * sizeof(T)), flags));
}

template <class T>
void Elements<T>::startScanning() {
    // Set before allocating, since tryNewBlock chooses the kind of block by it; a failed
    // allocation sets it back.
    areScanned_ = true;
    noteHolding(*this);
    if (!first_ || areInside_) return;
    T* block = tryNewBlock(uint64_t{lead_} + room_);
    areScanned_ = block;
    if (!block) throwOutOfMemory(GC::of(this));
    move(block + lead_, first_, count_);
    useBlock(block, lead_);
}

template <class T>
void Elements<T>::useBlock(T* block, uint64_t lead) {
    // The elements must have been copied by now, as this frees the old block. It needs the old
    // `first_` and `lead_`, so it precedes their change.
    leaveBlock();
    GC::writeBarrier(&first_, block + lead);
    lead_ = uint32_t(lead);
    // Taken from the real size of the block, which may exceed the request.
    room_ = GC::blockSize(block) / sizeof(T) - lead_;
    noteHolding(*this);
}

// The gap holds zeros. Whichever side is shorter moves.
template <class T>
void Elements<T>::closeGap(uint32_t at, uint32_t count) {
    const uint32_t behind = count_ - at - count;
    if (at < behind) {
        move(first_ + count, first_, at);
        // With four elements before a gap of two, they move to 2 to 5, and only places 0 and 1 are
        // left to wipe. The other branch mirrors this.
        zero(first_, std::min(at, count));
        first_ += count, lead_ += count, room_ -= count;
    } else {
        move(first_ + at, first_ + at + count, behind);
        zero(first_ + count_ - std::min(behind, count), std::min(behind, count));
    }
    if (!(count_ -= count)) rewind();
}

template <class T>
void Elements<T>::openGap(uint32_t at, uint64_t count) {
    const uint32_t behind = count_ - at;
    if (at == 0 && behind > 0 && count > lead_) {
        // Inserting one in front of ten, without room there, makes a lead of 6 and uses one place;
        // the next five such insertions move nothing.
        moveToNewBlock(count + spareFor(count_) / 2, uint64_t{count_} + std::min(room_ - count_, count_));
    }
    if (at < behind && count <= lead_) {
        first_ -= count, lead_ -= uint32_t(count), room_ += uint32_t(count);
        move(first_, first_ + count, at);
    } else {
        if (count > room_ - count_) growFor(count);
        move(first_ + at + count, first_ + at, behind);
    }
    // The moved elements left their bits here along with counts that are no longer theirs. Wiping
    // them raw keeps a later store from giving those counts back. At the end the places are zero
    // already.
    if (behind) zero(first_ + at, count);
    count_ += uint32_t(count);
}

template <class T>
void Elements<T>::erase(uint32_t at, uint32_t count) {
    if constexpr (kCounts) {
        // Counts go back through the fields first; the raw wipe then also clears the plain
        // numbers.
        if (!namesNothing())
            forEachCounted(view().subspan(at, count), [&](size_t i) { set(at + uint32_t(i), {}); });
    }
    zero(first_ + at, count);
}

// Over zeros.
template <class T>
void Elements<T>::fill(uint32_t at, std::span<const T> values) {
    if (values.empty()) return;
    if constexpr (kCounts) {
        // The collector has already marked this block, so the values are stored through their
        // fields instead of copied raw.
        if (GC::marking() && GC::isMarked(first_ - lead_)) {
            for (const T value : values) set(at++, value);
            return;
        }
        if (!namesNothing())
            forEachCounted(values,
                           [&](size_t i) { payload<GCRefCounted>(values[i].word())->incrementRef(); });
    }
    move(first_ + at, values.data(), values.size());
}

// The templates are defined in a source file, so another element type needs its own line here to
// link.
template class Elements<Value>;
template class Elements<Atom>;
template class Elements<int32_t>;
template class Elements<uint32_t>;
template class Elements<double>;
template class Elements<uint8_t>;

}  // namespace ork2
