/*
 * Stores a script array's elements in a gapless run of values from index 0, with the remaining
 * ones in the object's hashtable. Access by index or name tries the run first, then the table and,
 * where allowed, the prototypes. Writes at the end of the run pull the following entries out of
 * the table, and deletions within it push later ones back. `length_` covers both parts and is kept
 * apart from the run's size, so changes to either must leave it right; the array is dense while
 * the two are equal. A running for-in has to survive elements moving between the parts.
 */
#include "vm2/classes/arrays/array.h"

#include <cassert>

#include "memory/gc_layout.h"
#include "memory/references.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {

std::optional<uint32_t> indexOfName(Atom name) {
    if (name.isInt() && name.intValue() >= 0) return name.intValue();
    if (name.isString()) return toArrayIndex(name.string()->view());
    return {};
}

// Scripts make so many that it shall take a few instructions only.
template <uint32_t kRoom>
ArrayObject* ArrayObject::makeWithin(const Toplevel& toplevel) {
    // The hashtable lies right behind the object and the inner elements behind that, so the
    // class's total size must match this sum exactly.
    constexpr uint32_t kBare = sizeof(ArrayObject) + sizeof(Hashtable);
    const ClassClosure* type = toplevel.builtinClass(CoreClass::kArray);
    VTable* table = type->ivtable();
    assert(table->traits->totalSize == kBare);
    GC* gc = toplevel.core().gc;
    GCLayout::reapIfDue(gc);
    void* block = gc->allocFixed<kBare + kRoom * sizeof(Value), GC::kCountedObject>();
    stopCounting(*type->prototype);
    auto* array = ::new (block) ArrayObject(table, type->prototype);
    if (!toplevel.core().hooks) GCLayout::noteHoldingNothing(*array);
    if (kRoom) array->dense_.startInside(reinterpret_cast<Value*>(static_cast<char*>(block) + kBare), kRoom);
    return array;
}

ArrayObject* ArrayObject::makeFor(const Toplevel& toplevel, uint64_t count) {
    static constexpr ArrayObject* (*kMake[])(const Toplevel&) = {makeWithin<0>, makeWithin<1>, makeWithin<2>,
                                                                 makeWithin<3>, makeWithin<4>, makeWithin<5>,
                                                                 makeWithin<6>};
    static_assert(std::size(kMake) == kMostInside + 1);
    // Each position holds the maker for that many inner elements: a count of 0 picks room for 4, a
    // count of 3 room for 3, and 7 or more picks none.
    return kMake[roomInside(count)](toplevel);
}

ArrayObject* ArrayObject::makeOpen(const Toplevel& toplevel, uint32_t count) {
    ArrayObject* array = makeFor(toplevel, count);
    // The array counts as dense from here on, although its elements have yet to be started. Each
    // index below `count` has to be filled before it is read.
    array->dense_.resize(count);
    array->length_ = count;
    return array;
}

ArrayObject* ArrayObject::make(const Toplevel& toplevel, std::span<const Atom> values) {
    ArrayObject* array = makeFor(toplevel, values.size());
    if (!values.empty()) array->spliceDense(0, 0, values);
    return array;
}

ArrayObject* ArrayObject::makeOf(const Toplevel& toplevel, std::span<const Value> values) {
    ArrayObject* array = makeFor(toplevel, values.size());
    // Three values fit the room inside the object and are started in place; nine get no room
    // there, so append has to find storage.
    values.size() <= array->dense_.room() ? array->dense_.start(values) : array->dense_.append(values);
    array->length_ = array->denseSize();
    return array;
}

ArrayObject* ArrayObject::from(OrkCore& core, Atom value) {
    if (!value.isObject()) return nullptr;
    const Traits* type = value.object()->traits();
    const bool isArray = type == core.traits.array || type->isSubtypeOf(core.traits.array);
    return isArray ? static_cast<ArrayObject*>(value.object()) : nullptr;
}

// --- The two parts

Atom ArrayObject::sparseKey(uint32_t index) const {
    // An index needs the same form of key whenever it is stored, sought or removed, so the code
    // for the table goes through here.
    return Atom::fitsInt(index) ? Atom::fromSmallInt(int32_t(index)) : core().internUint(index)->atom();
}

void ArrayObject::addSparse(uint32_t index, Value value) {
    GCLayout::noteHolding(*this);
    getTable().add(sparseKey(index), value.toAtom(core()));
}

// Boards are made by `new Array(n)` and asked for what was never stored. Mostly no object up the chain has
// any index.
Value ArrayObject::getBeyondDense(uint32_t index) {
    if (!Atom::fitsInt(index)) return Value::of(ScriptObject::getUintProperty(index));
    const Atom key = Atom::fromSmallInt(static_cast<int32_t>(index));
    // For an instance of Array itself the loop normally ends after its own table, so a read of a
    // hole costs one lookup. Subclasses, or a core where indexes are inherited, follow the
    // delegates too.
    const bool inherits = core().allInheritIndexes || traits() != core().traits.array;
    for (const ScriptObject* at = this; at; at = inherits ? visibleDelegate(*at) : nullptr) {
        if (!at->mayHoldIndexes()) continue;
        if (const std::optional<Value> found = at->ownProperty(key)) return *found;
    }
    return Value::undefined();
}

// Needs an index at or behind the end of the dense part. With three dense elements, storing at 3
// extends them, while storing at 5 goes to the table and makes the length 6, with holes at 3 and
// 4.
void ArrayObject::setBeyondDense(uint32_t index, Value value) {
    if (index != dense_.size()) {
        addSparse(index, value);
        // The index 4294967295 is kept as a property only; one more would wrap the length to 0.
        if (index >= length_ && index != UINT32_MAX) length_ = index + 1;
        return;
    }
    dense_.push(value);
    if (index == length_) {
        ++length_;
    } else if (getTable().count()) {
        // The index lies below the length, so a hole has just been filled. An entry under the same
        // index must go, or the element would exist twice, and those right behind it can now join.
        getTable().remove(sparseKey(index));
        absorbSparseElements();
    }
}

void ArrayObject::absorbSparseElements() {
    Hashtable& table = getTable();
    uint32_t taken = 0;
    // With five dense elements and the keys 5, 6 and 8, this takes 5 and 6 and stops at the hole
    // at 7.
    for (; const Hashtable::Pair* pair = table.find(sparseKey(dense_.size())); ++taken) {
        dense_.push(Value::of(pair->value.get()));
        // The push has already moved the end, so the key just taken is one below the new size.
        table.remove(sparseKey(dense_.size() - 1));
    }
    if (taken == table.count()) table.destroy();  // it never held anything else
}

// By index or by key, whichever are fewer.
void ArrayObject::dropSparseElements(uint32_t from) {
    Hashtable& table = getTable();
    if (!table.count() || from >= length_) return;
    // Going from length 10 to 8 means two removals by index. Going from a million to 0 with a
    // small table is quicker by its pairs.
    if (length_ - from < table.capacity()) {
        for (uint32_t index = from; index < length_; ++index) table.remove(sparseKey(index));
        return;
    }
    for (uint32_t pair = 1; pair <= table.capacity(); ++pair) {
        const Atom key = table.keyAt(int32_t(pair));
        // A key that is no index yields an empty optional, which compares below every number, so
        // named properties stay.
        if (indexOfName(key) >= from) table.remove(key);
    }
}

void ArrayObject::setLength(uint32_t length) {
    if (!isDynamic()) return;
    // Must run while `length_` still has the old value, which bounds the indexes to remove.
    // Growing removes nothing and stores nothing: the new places are holes.
    dropSparseElements(std::max(length, dense_.size()));
    if (length < dense_.size()) dense_.resize(length);
    length_ = length;
}

// --- At the ends

void ArrayObject::push(std::span<const Atom> values) {
    // Splicing needs a dense array; otherwise each value takes the way of a single push, which can
    // handle holes.
    if (values.size() > 1 && isDense()) return spliceDense(length_, 0, values);
    for (const Atom value : values) push(value);
}

Value ArrayObject::pop() {
    if (!length_) return Value::undefined();
    if (isDense()) {
        --length_;
        return dense_.pop();
    }
    // Read before the length shrinks, since that removes the entry. A hole at the end is looked up
    // like any missing index.
    const Value last = getValue(length_ - 1);
    setLength(length_ - 1);
    return last;
}

Value ArrayObject::shiftDense() {
    if (!length_) return Value::undefined();
    --length_;
    return dense_.shift();
}

void ArrayObject::spliceDense(uint32_t at, uint32_t deleteCount, std::span<const Atom> values) {
    dense_.spliceAtoms(at, deleteCount, values);
    // Right only for a dense array: with elements in the table, this would cut the length down to
    // the dense part.
    length_ = dense_.size();
}

void ArrayObject::appendDense(const ArrayObject& other, uint32_t start, uint32_t count) {
    dense_.append(other.dense().subspan(start, count));
    length_ = dense_.size();
}

// --- By index

void ArrayObject::setUintProperty(uint32_t index, Atom value) {
    // Names the base class on purpose: this class's setAtomProperty sends index names back here,
    // and the two would call each other without end.
    if (!isDynamic()) return ScriptObject::setAtomProperty(core().internUint(index)->atom(), value);
    _setUintProperty(index, value);
}

bool ArrayObject::delUintProperty(uint32_t index) {
    if (index >= dense_.size() || !isDynamic()) return ScriptObject::delUintProperty(index);
    // Deleting index 1 of four elements moves 2 and 3 to the table, then cuts the dense part to
    // one. The length stays 4. The copies must come before the resize, which discards their
    // source.
    for (uint32_t later = index + 1; later < dense_.size(); ++later) addSparse(later, dense_[later]);
    dense_.resize(index);
    return true;
}

bool ArrayObject::hasUintProperty(uint32_t index) {
    return index < dense_.size() || ScriptObject::hasUintProperty(index);
}

// --- By name

bool ArrayObject::namesDenseElement(Atom name) const {
    // The fallback is never below the dense size, so a name that is no index gives false. A true
    // answer also means that callers may dereference indexOfName(name).
    return indexOfName(name).value_or(UINT32_MAX) < dense_.size();
}

// Whether there can be an element or not: an empty stack asks for "-1" or "4294967295" by `this[length - 1]`.
static bool isWholeNumber(Atom name) {
    // "-1" and "007" pass; "", "-" and "1.5" do not.
    if (!name.isString()) return name.isInt();
    Text digits = name.string()->view();
    if (digits.starts_with(u'-')) digits.remove_prefix(1);
    return !digits.empty() && digits.find_first_not_of(u"0123456789") == Text::npos;
}

Atom ArrayObject::getAtomProperty(Atom name) {
    if (namesDenseElement(name)) return dense_[*indexOfName(name)].toAtom(core());
    if (name == core().names.length->atom() && isDynamic()) return core().uintToAtom(length_);
    // Without an element, such a name is sought from the delegate onwards and gives undefined if
    // nothing is found, rather than going to ScriptObject.
    if (!isDynamic() && isWholeNumber(name))
        return findAlongChain(visibleDelegate(*this), keyOf(name))
            .value_or(Value::undefined())
            .toAtom(core());
    return ScriptObject::getAtomProperty(name);
}

void ArrayObject::setAtomProperty(Atom name, Atom value) {
    if (const std::optional<uint32_t> index = indexOfName(name)) return setUintProperty(*index, value);
    if (name == core().names.length->atom() && isDynamic()) return setLength(core().toUint32(value));
    ScriptObject::setAtomProperty(name, value);
}

bool ArrayObject::deleteAtomProperty(Atom name) {
    return namesDenseElement(name) ? delUintProperty(*indexOfName(name))
                                   : ScriptObject::deleteAtomProperty(name);
}

bool ArrayObject::hasAtomProperty(Atom name) {
    return namesDenseElement(name) || ScriptObject::hasAtomProperty(name);
}

bool ArrayObject::getAtomPropertyIsEnumerable(Atom name) {
    return namesDenseElement(name) || ScriptObject::getAtomPropertyIsEnumerable(name);
}

// --- Enumeration: the dense part, then the table
//
// Up to kBehindElements an index counts elements from 1, above it that of the table follows. Scripts often
// delete what a running for-in shows, which takes the elements behind it to the table; it goes on there with
// the next number.

static constexpr int32_t kBehindElements = 1 << 29;

int32_t ArrayObject::nextNameIndex(int32_t index, ForInSite site) {
    const uint32_t count = dense_.size();
    // With three dense elements, 0, 1 and 2 lead to 1, 2 and 3. Index 2 has shown element 1, so
    // its value is also the number of the next element.
    if (uint32_t(index) < count) return index + 1;
    if (!isDynamic()) return 0;
    Hashtable& table = getTable();
    int32_t next = index >= kBehindElements  ? table.nextIndex(index - kBehindElements, site)
                   : uint32_t(index) > count ? table.nextIndexFrom(index, site)
                                             : table.nextIndexFrom(0, site);
    while (next & ForIn::kEnd) {  // no longer in the table
        next &= ~ForIn::kEnd;
        // A key below the dense size belongs to an element that was absorbed, so it is still
        // shown. Others were deleted and are skipped.
        if (uint32_t(table.keyAt(next).intValue()) < count) break;
        next = table.nextIndex(next, site);
    }
    // Zero ends the enumeration, which is why both kinds of index start at 1.
    return next ? next + kBehindElements : 0;
}

Atom ArrayObject::nextName(int32_t index) {
    return index < kBehindElements ? Atom::fromSmallInt(index - 1)
                                   : getTable().keyAt(index - kBehindElements);
}

Atom ArrayObject::nextValue(int32_t index) {
    if (index < kBehindElements) return _getUintProperty(uint32_t(index) - 1);
    const Atom value = getTable().valueAt(index - kBehindElements);
    if (!value.isNull()) return takeAtom(value);
    const Atom name = nextName(index);  // it may lie in the dense part by now
    return name.isNull() ? name : getAtomProperty(name);
}

String* ArrayObject::format(OrkCore& core) const {
    return core.concatStrings({"[]@", core.toHexString(atom().word())});
}

uint64_t ArrayObject::size() const {
    // Counts the elements in use, not the room reserved for more.
    return ScriptObject::size() + dense_.view().size_bytes();
}

// --- The class

ArrayClass::ArrayClass(VTable* vtable) : ClassClosure(vtable) {
    setPrototype(newScriptObject<ArrayObject>(ivtable(), toplevel().objectPrototype()));
    prototype->getTable().belongToAll();
}

uint32_t ArrayClass::getLengthProperty(ScriptObject* object) {
    OrkCore& core = object->core();
    // Only an exact Array may skip the property lookup; an instance of a subclass is asked for its
    // public `length` like any other object.
    if (object->traits() == core.traits.array) return static_cast<ArrayObject*>(object)->length();
    return core.toUint32(object->toplevel().getPublicProperty(object->atom(), core.names.length));
}

void ArrayClass::setLengthProperty(ScriptObject* object, uint32_t length) {
    OrkCore& core = object->core();
    object->toplevel().setPublicProperty(object->atom(), core.names.length, core.uintToAtom(length));
}

}  // namespace ork2
