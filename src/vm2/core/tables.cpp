#include "vm2/core/tables.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>

#include "memory/counting_record.h"
#include "vm2/core/core.h"
#include "vm2/core/object.h"

namespace ork2 {
namespace {

// Tells an index that counts entries of an Order from one that counts pairs.
constexpr int32_t kCountsEntries = Hashtable::kIndexEnd / 2;

// Kept so that it looks like no address of a collected block.
class HiddenNumber {
  public:
    operator uint32_t() const { return ~word_; }
    void operator=(uint32_t value) { word_ = ~value; }

  private:
    uint32_t word_;
};

GC* collectorOf(const void* table) {
    const uint32_t page = gcPageMap[toWord(table) / region::kPageSize] & ~(region::kPageSize - 1);
    return fromWord<GCPage>(page)->gc;
}

// Zeroed memory from the collector that owns the table.
void* allocateFor(const void* table, uint32_t count, uint32_t size) {
    GC* gc = collectorOf(table);
    void* block = gc->calloc(count, size, GC::kRecord);
    if (!block) throwOutOfMemory(gc);
    return block;
}

// A weakly held atom is its target's GCWeakRef under the tag of a box: the collector traces it, and nothing
// is counted.
Atom weakForm(Atom a) {
    assert(!a.isDouble());
    if (a.isNull() || a.tag() > Atom::kNamespace) return a;
    return {toWord(GC::getWeakRef(payload<ScriptableObject>(a.w))) | Atom::kDouble};
}

bool isDead(Atom stored) {
    return stored.isDouble() && !payload<GCWeakRef>(stored.w)->get();
}

Atom strongForm(Atom stored) {
    if (!stored.isDouble()) return stored;
    const auto* target = static_cast<ScriptableObject*>(payload<GCWeakRef>(stored.w)->get());
    return target ? target->atom() : Atom::undefined();
}

// Scripts that take one key after another out of a large table start a for-in for each. So the end of the
// last long search for a table's first pair is kept: a for-in visits none before that index.
struct {
    const void* pairs;
    uint32_t index;
} firstVisited;

}  // namespace

// Which pairs came one after the other. An entry keeps its number for as long as it can, so that a running
// for-in goes on where it was while the table grows and loses pairs.
struct Hashtable::Order {
    static constexpr uint32_t kNoPair = INT32_MAX;

    HiddenNumber first;  // the number of the first entry
    HiddenNumber count;
    HiddenNumber begin, end;           // the newest for-in showed none before and will show none from here on
    HiddenNumber outerEnd;             // the same for the one that it runs in, if any
    HiddenNumber hasUnsortedIntegers;  // else they are at the start, by size

    std::span<HiddenNumber> entries() { return {reinterpret_cast<HiddenNumber*>(this + 1), count}; }
    void append(uint32_t pair) {
        count = count + 1;
        entries().back() = pair;
    }
};

void Hashtable::initialize(uint32_t capacity, Keys keys) {
    mask_ = std::bit_ceil(std::max(capacity, 2u)) - 1;
    markBit_ = keys == Keys::kPropertyNames ? kDontEnumerate : 0;
}

void Hashtable::keepOrder() {
    const uint8_t kinds = heldKinds_ | kOthers;
    pairs_ ? rebuild(capacity(), kinds) : void(heldKinds_ = kinds);
}

void Hashtable::destroy() {
    if (!pairs_) return;
    for (Pair* pair = pairs(); count_; ++pair) {
        if (!pair->key.get().w) continue;
        pair->~Pair();
        --count_;
    }
    GC::free(pairs());
    pairs_ = 0;
    hasRemoved_ = false;
    heldKinds_ &= kOfAll;
    mask_ = std::min(mask_, kDefaultCapacity - 1);
}

void Hashtable::add(Atom key, Atom value) {
    const uint8_t kinds = heldKinds_ | (key.isInt() ? kIntegers : kOthers);
    if (!pairs_) rebuild(std::max(capacity(), 2u), kinds);
    Pair* pair = probe(key);
    if (pair->key.get().w) {  // never a reason to grow, which would disturb a running for-in
        pair->value = value;
        return;
    }
    if (isFull() || (kinds & kOthers && !hasOrder())) {
        rebuild(isFull() ? grownCapacity() : capacity(), kinds);
        pair = probe(key);
    }
    heldKinds_ = kinds;
    if (kinds & kOfAll && key.isInt()) collectorOf(this)->core->allInheritIndexes = true;
    if (hasOrder()) {
        order().append(indexOf(pair));
        if (key.isInt()) order().hasUnsortedIntegers = true;
    }
    if (firstVisited.pairs == pairs()) firstVisited.index = std::min(firstVisited.index, indexOf(pair));
    pair->key.start(key);
    pair->value.start(value);
    showsNothing_ = false;
    ++count_;
}

// Removed pairs are cleared out before the table doubles. One that would be full again at once doubles all
// the same, or each removal would cost a rebuild; but a small one only if that does not show in its order.
uint32_t Hashtable::grownCapacity() const {
    constexpr uint32_t kLarge = 1024;
    if (!hasRemoved_) return capacity() * 2;
    if (capacity() < kLarge && !hasOrder()) return capacity();
    const auto live = uint32_t(std::ranges::count_if(allPairs(), isLive));
    return live > capacity() / 4 * 3 ? capacity() * 2 : capacity();
}

void Hashtable::rebuild(uint32_t capacity, uint8_t kinds) {
    constexpr uint32_t kFewHoles = 8, kLastNumber = kCountsEntries / 2;
    const std::span<Pair> old = allPairs();
    Order* const known = hasOrder() ? &order() : nullptr;
    const auto live = uint32_t(std::ranges::count_if(old, isLive));
    const auto isHole = [&](uint32_t pair) { return pair == Order::kNoPair || !isLive(old[pair]); };

    // Without the removed ones at the start, and with those in between unless they are many.
    std::span<HiddenNumber> entries = known ? known->entries() : std::span<HiddenNumber>();
    uint32_t first = known ? uint32_t(known->first) : 0;
    for (; !entries.empty() && isHole(entries.front()); ++first) entries = entries.subspan(1);
    const uint32_t holes = known ? uint32_t(entries.size()) - live : 0;
    const bool keepsHoles = holes <= live + kFewHoles && first < kLastNumber;

    constexpr uint32_t kOrderPairs = sizeof(Order) / sizeof(Pair) + 1;  // in the room of so many pairs
    const uint32_t entryPairs = (capacity + (keepsHoles ? holes : 0)) / 2;
    void* block = counting_record::note(
        allocateFor(this, capacity + (kinds & kOthers ? kOrderPairs + entryPairs : 0), sizeof(Pair)));
    if (firstVisited.pairs == block) firstVisited.pairs = nullptr;  // a table that is gone
    pairs_ = toWord(block);
    mask_ = capacity - 1;
    count_ = 0;
    hasRemoved_ = false;
    heldKinds_ = kinds;
    if (hasOrder()) {
        order().first = first < kLastNumber ? first : 0;
        order().count = 0;
        order().begin = 0;
        order().end = known ? uint32_t(known->end) : 0;
        order().outerEnd = known ? uint32_t(known->outerEnd) : 0;
        order().hasUnsortedIntegers = known ? uint32_t(known->hasUnsortedIntegers) : live > 0;
    }
    const auto take = [&](const Pair& pair) {
        Pair* place = probe(keyOf(pair));
        std::memcpy(static_cast<void*>(place), &pair, sizeof pair);  // the counts move along
        ++count_;
        if (hasOrder()) order().append(indexOf(place));
    };
    for (const uint32_t pair : entries) {
        if (!isHole(pair)) {
            take(old[pair]);
        } else if (keepsHoles) {
            order().append(Order::kNoPair);
        }
    }
    for (const Pair& pair : known ? std::span<Pair>() : old) {
        if (isLive(pair)) take(pair);
    }
    if (GC::marking()) GC::markStoredInto(&pairs_, block);
    GC::free(old.data());
}

Atom Hashtable::remove(Atom key) {
    Pair* pair = find(key);
    if (!pair) return Atom::undefined();
    const Atom value = pair->value;
    removePair(*pair);
    return value;
}

void Hashtable::removePair(Pair& pair) {
    pair.key = pair.value = Atom::undefined();
    hasRemoved_ = true;
}

bool Hashtable::getAtomPropertyIsEnumerable(Atom key) const {
    const Pair* pair = find(key);
    return pair && pair->key.get() == key;
}

void Hashtable::setAtomPropertyIsEnumerable(Atom key, bool enumerable) {
    Pair* pair = markBit_ ? find(key) : nullptr;
    if (!pair) return;
    if (firstVisited.pairs == pairs()) firstVisited.pairs = nullptr;
    if (hasOrder()) order().begin = 0;
    showsNothing_ = false;
    // Past the barrier, which would take a marked integer for a box. A marked string is still counted as one.
    const uint32_t word = enumerable ? key.w : key.w | kDontEnumerate;
    std::memcpy(static_cast<void*>(&pair->key), &word, sizeof word);
}

int32_t Hashtable::nextIndex(int32_t index) const {
    constexpr size_t kLongSearch = 64;
    if (!index && showsNothing_) return 0;
    if (hasOrder() && (!index || index & kCountsEntries)) return nextInOrder(index);
    const std::span<const Pair> all = allPairs();
    size_t i = uint32_t(index);
    if (!i && pairs_ && firstVisited.pairs == pairs()) i = firstVisited.index;
    // A for-in that began before the table had an Order leaves out what has given it one.
    const auto isNext = [&](const Pair& pair) {
        return isShown(pair, markBit_) && (!hasOrder() || pair.key.get().isInt());
    };
    while (i < all.size() && !isNext(all[i])) ++i;
    if (!index && i >= kLongSearch) firstVisited = {pairs(), uint32_t(i)};
    if (!index) showsNothing_ = i >= all.size();
    return i < all.size() ? int32_t(i + 1) : 0;
}

int32_t Hashtable::nextIndexFrom(int32_t integer) {
    if (pairs_ && !hasOrder()) rebuild(capacity(), heldKinds_ | kOthers);
    const auto isShownBefore = [&](Atom key) { return key.isInt() && key.intValue() < integer; };
    int32_t index = nextIndex(0);
    while (index && isShownBefore(keyAt(index))) index = nextIndex(index);
    return index;
}

int32_t Hashtable::nextInOrder(int32_t index) const {
    Order& known = order();
    if (!index) {
        // One that may be running would lose its place.
        if (known.hasUnsortedIntegers && !known.end) sortIntegers();
        known.outerEnd = uint32_t(known.end);
        known.end = known.first + known.count;
    }
    const uint32_t first = known.first, end = std::min<uint32_t>(known.end, first + known.count);
    const std::span<const HiddenNumber> entries = known.entries();
    const auto isNext = [&](uint32_t pair) {
        return pair != Order::kNoPair && isShown(pairs()[pair], markBit_);
    };
    uint32_t number = std::max(index ? uint32_t(index & ~kCountsEntries) : uint32_t(known.begin), first);
    while (number < end && !isNext(entries[number - first])) ++number;
    if (!index) {
        known.begin = number;
        showsNothing_ = number >= end;
    }
    if (number < end) return int32_t(number + 1) | kCountsEntries;
    known.end = uint32_t(known.outerEnd);
    return 0;
}

void Hashtable::sortIntegers() const {
    Order& known = order();
    const std::span<HiddenNumber> entries = known.entries();
    const auto isHole = [&](uint32_t pair) { return pair == Order::kNoPair || !isLive(pairs()[pair]); };
    const auto keyAtPair = [&](uint32_t pair) { return keyOf(pairs()[pair]); };
    const std::span<HiddenNumber> live(entries.begin(),
                                       std::remove_if(entries.begin(), entries.end(), isHole));
    const auto names = std::stable_partition(live.begin(), live.end(),
                                             [&](uint32_t pair) { return keyAtPair(pair).isInt(); });
    std::ranges::sort(live.begin(), names, {}, [&](uint32_t pair) { return keyAtPair(pair).intValue(); });
    known.count = uint32_t(live.size());
    known.begin = 0;
    known.hasUnsortedIntegers = false;
}

const Hashtable::Pair* Hashtable::pairAt(int32_t index) const {
    uint32_t pair = uint32_t(index) - 1;
    if (hasOrder() && index & kCountsEntries) {
        const uint32_t entry = pair - kCountsEntries - order().first;
        pair = entry < order().count ? uint32_t(order().entries()[entry]) : Order::kNoPair;
    }
    return pair < allPairs().size() ? pairs() + pair : nullptr;
}

Atom Hashtable::keyAt(int32_t index) const {
    const Pair* pair = pairAt(index);
    return pair && isLive(*pair) ? keyOf(*pair) : Atom::nullString();
}

Atom Hashtable::valueAt(int32_t index) const {
    const Pair* pair = pairAt(index);
    return !pair ? Atom::undefined() : isLive(*pair) ? pair->value.get() : Atom::nullString();
}

Atom WeakKeyHashtable::getKey(Atom key) {
    return weakForm(key);
}

void WeakKeyHashtable::add(Atom key, Atom value) {
    key = getKey(key);
    if (isFull() && !find(key)) prune();
    Hashtable::add(key, value);
}

int32_t WeakKeyHashtable::nextIndex(int32_t index) const {
    do {
        index = Hashtable::nextIndex(index);
    } while (index && isDead(Hashtable::keyAt(index)));
    return index;
}

Atom WeakKeyHashtable::keyAt(int32_t index) const {
    return strongForm(Hashtable::keyAt(index));
}

void WeakKeyHashtable::prune() {
    for (Pair& pair : allPairs()) {
        if (isDead(pair.key)) removePair(pair);
    }
}

Atom WeakValueHashtable::get(Atom key) {
    const Atom stored = Hashtable::get(key);
    if (isDead(stored)) remove(key);
    return strongForm(stored);
}

void WeakValueHashtable::add(Atom key, Atom value) {
    value = weakForm(value);
    if (isFull() && !find(key)) prune();
    Hashtable::add(key, value);
}

void WeakValueHashtable::prune() {
    for (Pair& pair : allPairs()) {
        if (isDead(pair.value)) removePair(pair);
    }
}

// Visits the entries of a name until `stop` says so, and answers that entry or the empty one behind them.
// Only the name is hashed, so one walk serves a whole namespace set.
template <class Stop>
MultinameHashtable::Entry* MultinameHashtable::probe(const String* name, Stop stop) const {
    const uint32_t word = toWord(name);
    for (uint32_t i = uint32_t(word * 0x9E3779B97F4A7C15 >> 32), step = 1;; i += step++) {
        Entry* entry = entries_ + (i & (capacity_ - 1));
        if (!entry->nameWord || (entry->nameWord == word && stop(*entry))) return entry;
    }
}

void MultinameHashtable::reserve(uint32_t count) {
    if (count * uint64_t{3} <= capacity_ * uint64_t{2}) return;  // at most two thirds full
    const uint32_t capacity = std::bit_ceil(count + count / 2 + 1);
    auto* block = static_cast<Entry*>(allocateFor(this, capacity, sizeof(Entry)));
    const std::span<Entry> old(entries_, capacity_);
    entries_ = block;
    capacity_ = capacity;
    for (const Entry& entry : old) {
        if (entry.nameWord) *probe(entry.name(), [](const Entry&) { return false; }) = entry;
    }
    GC::writeBarrier(&entries_, block);
    GC::free(old.data());
}

void MultinameHashtable::add(String* name, Namespace* ns, uint32_t value) {
    reserve(size_ + 1);
    Entry* entry = probe(name, [&](const Entry& e) { return e.ns() == ns; });
    if (!entry->nameWord) {
        // Never given back: that leaves the two to a full collection, as all interned names are.
        name->incrementRef();
        ns->incrementRef();
        ++size_;
    }
    *entry = {toWord(name), toWord(ns), value};
    if (GC::marking()) {
        GC::markStoredInto(entry, name);
        GC::markStoredInto(entry, ns);
        if (GC::isGCPointer(fromWord(value))) GC::markStoredInto(entry, fromWord(value));
    }
}

uint32_t MultinameHashtable::get(const String* name, const Namespace* ns) const {
    return size_ ? probe(name, [&](const Entry& e) { return e.ns() == ns; })->value : 0;
}

uint32_t MultinameHashtable::getMulti(const Multiname& name) const {
    if (!size_) return 0;
    uint32_t found = 0;
    probe(name.name, [&](const Entry& entry) {
        if (!name.containsNamespace(entry.ns())) return false;
        found = found && found != entry.value ? kAmbiguous : entry.value;
        return found == kAmbiguous;
    });
    return found;
}

uint32_t MultinameHashtable::getName(const String* name) const {
    return size_ ? probe(name, [](const Entry&) { return true; })->value : 0;
}

}  // namespace ork2
