// The machine's hash tables: from atom to atom, and from a qualified name to a word.
//
// Keys compare by their word, so strings must be interned. A table lies inside a collected block, is valid
// when zeroed, and takes memory at its first entry. Where it cannot grow it throws error 1000.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/atom.h"
#include "vm2/core/for_in.h"
#include "vm2/core/since.h"

namespace ork2 {

class Multiname;

// Open addressing. Scripts see the order of integer keys in for-in, so their start, the steps and the growth
// are fixed. Undefined is never a key: it marks removed pairs, which stay until the next rebuild.
//
// All other keys start where their address says, which differs from run to run. So with the first of them the
// table gets an Order, behind its pairs, and for-in shows the integers by size, then the others as they came.
class Hashtable {
  public:
    struct Pair {
        AtomField key, value;
    };
    // The keys of an object's own properties are strings and integers, whose lowest bit is free for a mark.
    enum class Keys : uint8_t { kAnyAtom, kPropertyNames };
    static constexpr uint32_t kDefaultCapacity = 8;
    // The offset of a word that is not read as long as the table is zeroed.
    static constexpr uint32_t kFreeWhileEmpty = 2 * sizeof(uint32_t);

    void initialize(uint32_t capacity = kDefaultCapacity, Keys keys = Keys::kAnyAtom);
    void destroy();  // releases everything; the table is empty and usable afterwards

    Pair* find(Atom key) const {  // null when absent
        if (!count_) return nullptr;
        Pair* pair = probe(key);
        return pair->key.get().w ? pair : nullptr;
    }
    // For caches that remember indexOf(pair): the pair at that index if it still holds the key.
    Pair* findAt(uint32_t index, Atom key) const {
        return count_ && index <= mask_ && keyOf(pairs()[index]) == key ? pairs() + index : nullptr;
    }
    uint32_t indexOf(const Pair* pair) const { return uint32_t(pair - pairs()); }

    bool contains(Atom key) const { return find(key); }
    Atom get(Atom key) const {
        const Pair* pair = find(key);
        return pair ? pair->value.get() : Atom::undefined();
    }
    void add(Atom key, Atom value);  // a key that is present keeps its place and its mark
    Atom remove(Atom key);           // the value it had, or undefined

    bool getAtomPropertyIsEnumerable(Atom key) const;
    void setAtomPropertyIsEnumerable(Atom key, bool enumerable);  // Keys::kPropertyNames only

    // for-in. An index stands for a running loop, which nextIndex takes on by one; 0 starts, and is the end.
    // Each key that stays is shown once, one that comes meanwhile at most once, and never if the table has an
    // Order. Small indexes count pairs, from 1, for those who look at all. Where no key is: the null string.
    int32_t nextIndex(int32_t index, ForInSite site) const;
    // Of what an Array holds now; it looks itself what has gone.
    int32_t nextIndexFrom(int32_t integer, ForInSite site);
    Atom keyAt(int32_t index) const;
    Atom valueAt(int32_t index) const;

    uint32_t count() const { return count_; }  // removed pairs included
    bool mayHoldIntegers() const { return heldKinds_ & kIntegers; }
    // Of a prototype from which all objects or Arrays inherit: its first index is noted in the OrkCore.
    void belongToAll() { heldKinds_ |= kOfAll; }
    uint32_t capacity() const { return mask_ + 1; }
    bool isFresh() const { return !pairs_ && !heldKinds_; }
    // For integers of an object that has names elsewhere: they stay in order from now on, too.
    bool holdsOnlyIntegers() const { return heldKinds_ == kIntegers; }
    void keepOrder();
    bool isFull() const { return (count_ + 1) * 5 >= capacity() * 4; }

  protected:
    std::span<Pair> allPairs() const { return {pairs(), pairs_ ? capacity() : 0}; }
    void removePair(Pair& pair);

  private:
    friend struct Layout;
    friend struct ForIn;

    struct Order;
    enum KeyKind : uint8_t { kIntegers = 1, kOthers = 2, kOfAll = 4 };

    static constexpr uint32_t kDontEnumerate = 1, kFirstStep = 8;

    static uint32_t hash(Atom key) {
        const uint32_t bits = (key.w & 0x7FFFFFFF) >> Atom::kTagBits;
        // Blocks lie at regular distances, so the low bits of addresses repeat.
        return key.isInt() ? bits : uint32_t(bits * 0x9E3779B97F4A7C15 >> 32);
    }
    Pair* pairs() const { return fromWord<Pair>(pairs_); }
    Atom keyOf(const Pair& pair) const { return {pair.key.get().w & ~uint32_t{markBit_}}; }
    Pair* probe(Atom key) const {  // the key's pair, or the empty one where it belongs
        for (uint32_t i = hash(key) & mask_, step = kFirstStep;; i = (i + step++) & mask_) {
            const Atom found = keyOf(pairs()[i]);
            if (found == key || !found.w) return pairs() + i;
        }
    }
    static bool isLive(const Pair& pair) { return pair.key.get().w && !pair.key.get().isUndefined(); }
    static bool isShown(const Pair& pair, uint32_t markBit) {
        return isLive(pair) && !(pair.key.get().w & markBit);
    }
    const Pair* pairAt(int32_t index) const;
    // The next pair that is shown, from a place on, which is then the one behind. Null: none before the end.
    const Pair* nextShown(uint32_t& place, uint32_t end) const;
    RunningForIns& forIns() const;
    ForIn* forInAt(int32_t index) const {
        ForIn* const latest = RunningForIns::latest(*this, index);
        return latest ? latest : forIns().find(*this, index);
    }
    void letForInsTakeKeys() const;
    bool hasOrder() const { return pairs_ && heldKinds_ & kOthers; }
    Order& order() const { return *reinterpret_cast<Order*>(pairs() + capacity()); }
    int32_t nextOf(ForIn& loop) const;
    void sortIntegers() const;
    uint32_t grownCapacity() const;
    void rebuild(uint32_t capacity, uint8_t kinds);

    // Words, because the table lies between an object's slots, at any multiple of 4.
    uint32_t pairs_;
    uint32_t count_;
    uint32_t mask_;
    uint8_t markBit_;  // kDontEnumerate or 0
    bool hasRemoved_ : 1;
    // A for-in has begun that goes by the places of pairs, or by all that an Array holds here.
    mutable bool hasForIn_ : 1, hasForInOfArray_ : 1;
    mutable bool showsNothing_;  // a for-in has found no pair, and none has come since
    uint8_t heldKinds_;          // of keys, removed ones included; and kOfAll
};

class HeapHashtable : public GCFinalizable, public Hashtable {
  public:
    explicit HeapHashtable(uint32_t capacity = kDefaultCapacity) : Hashtable() { initialize(capacity); }
    ~HeapHashtable() override { destroy(); }
};

// Does not keep alive the objects, strings and namespaces among its keys. No key may be a boxed number.
class WeakKeyHashtable : public HeapHashtable {
  public:
    using HeapHashtable::HeapHashtable;

    bool contains(Atom key) const { return Hashtable::contains(getKey(key)); }
    Atom get(Atom key) const { return Hashtable::get(getKey(key)); }
    void add(Atom key, Atom value);
    Atom remove(Atom key) { return Hashtable::remove(getKey(key)); }
    int32_t nextIndex(int32_t index, ForInSite site) const;  // passes over dead keys
    Atom keyAt(int32_t index) const;                         // undefined when the key has died since
    void prune();

    static Atom getKey(Atom key);  // the form in which it is stored
};

// Holds its values weakly.
class WeakValueHashtable : public HeapHashtable {
  public:
    using HeapHashtable::HeapHashtable;

    Atom get(Atom key);  // undefined when the value has died
    void add(Atom key, Atom value);
    void prune();
};

// Entries only accumulate. What a value means is the owner's matter: a binding, or the address of a collected
// block, which the table keeps alive. 0 is "none".
class MultinameHashtable {
  public:
    static constexpr uint32_t kAmbiguous = ~0u;

    struct Entry {
        String* name() const { return fromWord<String>(nameWord); }
        Namespace* ns() const { return payload<Namespace>(nsWord); }
        Since since() const { return Since(nsWord & 1); }
        uint32_t nameWord, nsWord, value;
    };

    void reserve(uint32_t count);
    void add(String* name, Namespace* ns, uint32_t value, Since since = Since::kAlways);  // replaces

    uint32_t get(const String* name, const Namespace* ns) const;  // whoever asks
    // What the name's code finds. kAmbiguous when two of its namespaces give different values.
    uint32_t getMulti(const Multiname& name) const;
    uint32_t getName(const String* name) const;  // in whatever namespace

    // `visit(const Entry&)` may add to other tables, not to this one.
    template <class Visit>
    void forEach(Visit visit) const {
        for (uint32_t i = 0; i < capacity_; ++i) {
            if (entries_[i].nameWord) visit(entries_[i]);
        }
    }
    uint32_t size() const { return size_; }
    uint32_t capacity() const { return capacity_; }

  private:
    template <class Stop>
    Entry* probe(const String* name, Stop stop) const;

    Entry* entries_ = nullptr;
    uint32_t size_ = 0, capacity_ = 0;
};

// The answer to a name that may lie in several namespaces.
template <class T>
struct Found {
    explicit operator bool() const { return value || ambiguous; }
    T* value = nullptr;  // null when absent or ambiguous
    bool ambiguous = false;
};

// A MultinameHashtable of collected records that are not counted.
template <class T>
class DefinitionTable {
  public:
    void add(String* name, Namespace* ns, T* value, Since since = Since::kAlways) {
        table_.add(name, ns, toWord(value), since);
    }
    void addIfAbsent(String* name, Namespace* ns, T* value, Since since = Since::kAlways) {
        if (!get(name, ns)) add(name, ns, value, since);
    }
    T* get(const String* name, const Namespace* ns) const { return fromWord<T>(table_.get(name, ns)); }
    T* getName(const String* name) const { return fromWord<T>(table_.getName(name)); }
    Found<T> getMulti(const Multiname& name) const {
        const uint32_t word = table_.getMulti(name);
        if (word == MultinameHashtable::kAmbiguous) return {nullptr, true};
        return {fromWord<T>(word)};
    }

  private:
    MultinameHashtable table_;
};

}  // namespace ork2
