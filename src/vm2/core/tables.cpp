#include "vm2/core/tables.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cstring>
#include <utility>

#include "memory/counting_record.h"
#include "vm2/core/core.h"
#include "vm2/core/object.h"

namespace ork2 {
namespace {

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

// Which pairs came one after the other, removed ones included.
struct Hashtable::Order {
    HiddenNumber count;
    HiddenNumber begin;                // a for-in shows none before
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
    if (hasForInOfArray_) letForInsTakeKeys();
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
    if (hasForIn_) letForInsTakeKeys();
    const std::span<Pair> old = allPairs();
    Order* const known = hasOrder() ? &order() : nullptr;
    constexpr uint32_t kOrderPairs = sizeof(Order) / sizeof(Pair) + 1;  // in the room of so many pairs
    const uint32_t orderPairs = kinds & kOthers ? kOrderPairs + capacity / 2 : 0;
    void* block = counting_record::note(allocateFor(this, capacity + orderPairs, sizeof(Pair)));
    if (firstVisited.pairs == block) firstVisited.pairs = nullptr;  // a table that is gone
    pairs_ = toWord(block);
    mask_ = capacity - 1;
    count_ = 0;
    hasRemoved_ = false;
    heldKinds_ = kinds;
    if (hasOrder()) {
        order().count = 0;
        order().begin = 0;
        order().hasUnsortedIntegers = known ? uint32_t(known->hasUnsortedIntegers) : !old.empty();
    }
    const auto take = [&](const Pair& pair) {
        if (!isLive(pair)) return;
        Pair* place = probe(keyOf(pair));
        std::memcpy(static_cast<void*>(place), &pair, sizeof pair);  // the counts move along
        ++count_;
        if (hasOrder()) order().append(indexOf(place));
    };
    if (known) {
        for (const uint32_t pair : known->entries()) take(old[pair]);
    } else {
        std::ranges::for_each(old, take);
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
    if (hasForInOfArray_) letForInsTakeKeys();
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

// --- for-in

RunningForIns& Hashtable::forIns() const {
    return collectorOf(this)->core->forIns;
}

void Hashtable::letForInsTakeKeys() const {
    forIns().takeKeysOf(*this);
    hasForIn_ = hasForInOfArray_ = false;
}

const Hashtable::Pair* Hashtable::nextShown(uint32_t& place, uint32_t end) const {
    const std::span<const Pair> all = allPairs();
    const uint32_t markBit = markBit_;
    if (!hasOrder()) {
        end = std::min(end, uint32_t(all.size()));
        while (place < end) {
            if (const Pair& pair = all[place++]; isShown(pair, markBit)) return &pair;
        }
        return nullptr;
    }
    const std::span<const HiddenNumber> entries = order().entries();
    end = std::min(end, uint32_t(entries.size()));
    while (place < end) {
        if (const Pair& pair = all[entries[place++]]; isShown(pair, markBit)) return &pair;
    }
    return nullptr;
}

int32_t Hashtable::nextIndex(int32_t index, ForInSite site) const {
    constexpr uint32_t kLongSearch = 64;
    if (index) {
        ForIn* const loop = forInAt(index);
        return loop ? nextOf(*loop) : 0;
    }
    if (showsNothing_) return 0;
    if (hasOrder() && order().hasUnsortedIntegers) sortIntegers();
    uint32_t next = hasOrder() ? uint32_t(order().begin) : 0;
    if (pairs_ && !hasOrder() && firstVisited.pairs == pairs()) next = firstVisited.index;
    const Pair* const first = nextShown(next, UINT32_MAX);
    showsNothing_ = !first;
    if (!first) return 0;
    if (hasOrder()) {
        order().begin = next - 1;
    } else if (next > kLongSearch) {
        firstVisited = {pairs(), next - 1};
    }
    hasForIn_ = true;
    ForIn& loop = forIns().begin(*this, site);
    loop.shown = indexOf(first);
    loop.next = next;
    loop.end = hasOrder() ? uint32_t(order().count) : capacity();
    return loop.index;
}

int32_t Hashtable::nextOf(ForIn& loop) const {
    if (!loop.keys.empty()) {
        if (const int32_t next = loop.goOnByKeys()) return next;
    } else if (const Pair* const pair = nextShown(loop.next, loop.end)) {
        loop.shown = indexOf(pair);
        return loop.index;
    }
    forIns().end(loop);
    return 0;
}

// Behind elements that have been shown, the others come by size. From 0 on all come as usual.
int32_t Hashtable::nextIndexFrom(int32_t integer, ForInSite site) {
    const int32_t index = nextIndex(0, site);
    if (!index) return 0;
    ForIn& loop = *forInAt(index);
    loop.ofArray = true;
    if (!integer) {
        hasForInOfArray_ = true;
        return index;
    }
    loop.takeKeys();
    std::erase_if(loop.keys, [&](Atom key) { return key.isInt() && key.intValue() < integer; });
    const auto names =
        std::stable_partition(loop.keys.begin(), loop.keys.end(), [](Atom key) { return key.isInt(); });
    std::ranges::sort(loop.keys.begin(), names, {}, [](Atom key) { return key.intValue(); });
    if (!loop.keys.empty()) return index;
    forIns().end(loop);
    return 0;
}

void Hashtable::sortIntegers() const {
    if (hasForIn_) letForInsTakeKeys();
    Order& known = order();
    const std::span<HiddenNumber> entries = known.entries();
    const auto isRemoved = [&](uint32_t pair) { return !isLive(pairs()[pair]); };
    const auto keyAtPair = [&](uint32_t pair) { return keyOf(pairs()[pair]); };
    const std::span<HiddenNumber> live(entries.begin(),
                                       std::remove_if(entries.begin(), entries.end(), isRemoved));
    const auto names = std::stable_partition(live.begin(), live.end(),
                                             [&](uint32_t pair) { return keyAtPair(pair).isInt(); });
    std::ranges::sort(live.begin(), names, {}, [&](uint32_t pair) { return keyAtPair(pair).intValue(); });
    known.count = uint32_t(live.size());
    known.begin = 0;
    known.hasUnsortedIntegers = false;
}

// Null where there is none any more.
const Hashtable::Pair* Hashtable::pairAt(int32_t index) const {
    uint32_t shown = uint32_t(index) - 1;
    const Pair* pair = nullptr;
    if (index >= ForIn::kFirstIndex) {
        const ForIn* const loop = forInAt(index);
        if (!loop) return nullptr;
        if (!loop->keys.empty()) pair = find(loop->keys[loop->next - 1]);
        shown = loop->keys.empty() ? loop->shown : UINT32_MAX;
    }
    if (shown < allPairs().size()) pair = pairs() + shown;
    return pair && isLive(*pair) ? pair : nullptr;
}

Atom Hashtable::keyAt(int32_t index) const {
    if (const Pair* const pair = pairAt(index)) return keyOf(*pair);
    const ForIn* const loop = forInAt(index);
    return loop && loop->ofArray && loop->keys[loop->next - 1].isInt() ? loop->keys[loop->next - 1]
                                                                       : Atom::nullString();
}

Atom Hashtable::valueAt(int32_t index) const {
    const Pair* const pair = pairAt(index);
    return pair ? pair->value.get() : Atom::nullString();
}

Atom WeakKeyHashtable::getKey(Atom key) {
    return weakForm(key);
}

void WeakKeyHashtable::add(Atom key, Atom value) {
    key = getKey(key);
    if (isFull() && !find(key)) prune();
    Hashtable::add(key, value);
}

int32_t WeakKeyHashtable::nextIndex(int32_t index, ForInSite site) const {
    do {
        index = Hashtable::nextIndex(index, site);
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

void MultinameHashtable::add(String* name, Namespace* ns, uint32_t value, Since since) {
    reserve(size_ + 1);
    Entry* entry = probe(name, [&](const Entry& e) { return e.ns() == ns; });
    if (!entry->nameWord) {
        // Never given back: that leaves the two to a full collection, as all interned names are.
        name->incrementRef();
        ns->incrementRef();
        ++size_;
    }
    *entry = {toWord(name), toWord(ns) | uint32_t(since), value};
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
        if (!name.containsNamespace(entry.ns()) || !name.canMean(entry.since())) return false;
        found = found && found != entry.value ? kAmbiguous : entry.value;
        return found == kAmbiguous;
    });
    return found;
}

uint32_t MultinameHashtable::getName(const String* name) const {
    return size_ ? probe(name, [](const Entry&) { return true; })->value : 0;
}

}  // namespace ork2
