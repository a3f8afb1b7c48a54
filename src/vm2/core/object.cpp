/*
 * Makes script objects and serves their properties by name, multiname, index or for-in position.
 * Fixed slots lie at offsets that the traits give. Dynamic properties lie in the places of a
 * Shape, in a table, or with names in a Shape and indexes in a table beside it. A name is turned
 * into a key, looked for in the Shape and then in the table; a change that the Shape cannot take
 * moves the object on to its table. Reads go on along the prototypes, writes stay on the object. A
 * for-in index tells whether it counts places or pairs.
 */
#include "vm2/core/object.h"

#include <emmintrin.h>

#include <cstring>
#include <utility>

#include "memory/gc_layout.h"
#include "memory/references.h"
#include "vm2/core/core.h"
#include "vm2/core/own_box.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// In the index of a for-in that began after the object had left its Shape.
constexpr int32_t kCountsPairs = 1 << 30;

template <class T>
T* slotAt(const ScriptObject* object, uint32_t offset) {
    return fromWord<T>(toWord(object) + offset);
}

}  // namespace

// For sizes that the compiler would clear with `rep stos`, which takes longer to begin than to end.
template <uint32_t size>
static void* allocateLarge(GC& gc) {
    // The block is asked for without kZeroed because the stores below clear it, 16 bytes each: 11
    // of them for 176 bytes. `size` must be a multiple of 16, or its last bytes would stay
    // uncleared.
    constexpr uint32_t kFlags = GC::kCountedObject & ~uint32_t{GC::kZeroed};
    auto* block = static_cast<__m128i*>(gc.allocFixed<size, kFlags>());
    if (!block) return nullptr;
    [&]<size_t... i>(std::index_sequence<i...>) {
        (_mm_storeu_si128(block + i, _mm_setzero_si128()), ...);
    }
    (std::make_index_sequence<size / sizeof *block>());
    return block;
}

// The usual sizes each have a few instructions of their own.
[[gnu::always_inline]] static inline void* allocate(GC& gc, uint32_t size) {
    constexpr uint32_t kUnit = 8;
    // Rounded up to units of 8 bytes: 41 to 48 bytes are 6 units.
    switch ((size + kUnit - 1) / kUnit) {
        case 5:
            return gc.allocFixed<5 * kUnit, GC::kCountedObject>();
        case 6:
            return gc.allocFixed<6 * kUnit, GC::kCountedObject>();
        case 7:
            return gc.allocFixed<7 * kUnit, GC::kCountedObject>();
        case 8:
            return gc.allocFixed<8 * kUnit, GC::kCountedObject>();
        case 9:
            return gc.allocFixed<9 * kUnit, GC::kCountedObject>();
        case 10:
            return gc.allocFixed<10 * kUnit, GC::kCountedObject>();
        case 22:  // functions within up to four scopes of their maker
            return allocateLarge<22 * kUnit>(gc);
        case 23:
        // 184 bytes are no multiple of the 16 that allocateLarge() clears at once, so they take a
        // block of 192.
        case 24:
            return allocateLarge<24 * kUnit>(gc);
        default:
            return gc.alloc(size, GC::kCountedObject);
    }
}

void* allocateScriptObject(const VTable* vtable, uint32_t extraBytes) {
    OrkCore& core = *vtable->traits->core;
    void* block = allocate(*core.gc, vtable->traits->totalSize + extraBytes);
    if (!block) core.throwOutOfMemory();
    return block;
}

ScriptObject::ScriptObject(VTable* vtable, ScriptObject* delegate, uint32_t capacity)
    : ScriptableObject(Atom::kObject, vtable), vtable(vtable), delegate(delegate) {
    // A dynamic object made this way begins with a table; one from newShapedObject() begins with a
    // Shape.
    if (isDynamic()) table().initialize(capacity, Hashtable::Keys::kPropertyNames);
}

ScriptObject* newShapedObject(VTable* vtable, ScriptObject* delegate, const Shape& shape) {
    return ::new (allocateScriptObject(vtable, shape.extraBytes)) ScriptObject(vtable, delegate, shape);
}

// Stands here so that the constructor becomes a part of it: most of what scripts make is made by this.
[[gnu::flatten]] ScriptObject* ClassClosure::newInstance() {
    if (prototypeIsDue_ || !prototype) [[unlikely]] {
        if (!getPrototype()) prototype = toplevel().objectPrototype();
    }
    GCLayout::reapIfDue(gc());
    VTable* table = ivtable();
    // Only where the maker is the Object class does the short way below apply; the others make
    // their instances in createInstance().
    ClassClosure* maker = table->factory ? table->factory.get() : this;
    if (maker != table->toplevel->builtinClass<ClassClosure>(CoreClass::kObject))
        return maker->createInstance(table, prototype);
    // Compiled code makes the next ones of a class, if it need not count that they name the prototype.
    MethodEnv* const function = functionEnv();
    if (!function) stopCounting(*prototype);
    if (!table->traits->isDynamic()) return newScriptObject(table, prototype);
    // The room decides how many places the Shape starts with inside the object. A function brings
    // its own number, kept in its method; without one the usual room is taken.
    const uint32_t room = function ? function->method->instanceRoom : Shape::kUsualRoom;
    return newShapedObject(table, prototype, *Shape::first(*table->traits, room));
}

// --- Slots

Atom ScriptObject::getSlotAtom(uint32_t index) const {
    const Traits::SlotInfo& slot = traits()->slots()[index];
    const Atom value = core().nativeToAtom(slot.rep, slotAt<void>(this, slot.offset));
    return slot.rep == Rep::kAtom ? takeAtom(value) : value;
}

void ScriptObject::setSlotAtom(uint32_t index, Atom value) {
    const Traits::SlotInfo& slot = traits()->slots()[index];
    storeInSlot(slot.rep, value, slotAt<void>(this, slot.offset));
}

// --- The places of a Shape

// Compiled code makes objects that hold nothing, and need no finalizer as long as that is so.
void ScriptObject::setPlace(uint32_t index, Value value) {
    if (ValueField::isCounted(value)) GCLayout::noteHolding(*this);
    place(index) = value;
}

void ScriptObject::enterShape(Shape& later, Value added) {
    // `later` has one more place than the present Shape, the last, which takes `added`: with a
    // count of 5 that is place 4. Values inside the object do not move; only a row that is too
    // short is replaced.
    const auto length = static_cast<uint32_t>(later.rowLength() * sizeof(ValueField));
    if (ValueField::isCounted(added) || length) GCLayout::noteHolding(*this);
    void* const old = fromWord(row());
    if (length && (!old || GC::blockSize(old) < length)) {  // it may be left from before a removal
        void* const longer = core().allocRecord(length);
        if (old) std::memcpy(longer, old, GC::blockSize(old));  // the counts move along
        row() = toWord(longer);
        // The word is written without a barrier, so a marking in progress must be told of the new
        // row. The old row is freed without releasing its values, whose counts now belong to the
        // copy.
        if (GC::marking()) GC::markStoredInto(&row(), longer);
        GC::free(old);
    }
    shapeWord_ = toWord(&later);
    place(later.count - 1).start(added);
}

// Null when the table is in use.
Shape* ScriptObject::startShape() {
    // The table is cleared without carrying anything over, so it has to be fresh.
    if (!isDynamic() || !table().isFresh() || !hasPlainProperties()) return nullptr;
    table() = {};
    Shape* const empty = Shape::first(*traits(), 0);
    shapeWord_ = toWord(empty);
    return empty;
}

// An object that got its indexes first, and its names now.
Shape* ScriptObject::returnToShape() {
    // The object must have had a Shape before. Its number of inside places is taken over, because
    // the object was laid out for it. An object without a delegate stays with its table.
    Shape* const known = delegate ? Shape::first(*traits(), formerShape()->inside)->besideTable() : nullptr;
    if (!known) return nullptr;
    table().keepOrder();
    shapeWord_ = toWord(known);
    return known;
}

// The values stay in their places, but that of the last inside moves into the row.
void ScriptObject::goBesideTable() {
    const Shape& known = *shape();
    // Without names the indexes need no order. All objects inherit those of the last prototype.
    Shape* const later = known.count && delegate ? shape()->besideTable() : nullptr;
    if (!later) return leaveShape();
    GCLayout::noteHolding(*this);
    const auto length = static_cast<uint32_t>(later->rowLength() * sizeof(ValueField));
    void* const longer = length ? core().allocRecord(length) : nullptr;
    // The old row has to be read before shapeWord_ changes, since the later Shape keeps its row in
    // another spot: at its rowAt, where the last inside value still lies.
    void* const old = fromWord(row());
    if (longer) {
        auto* const values = static_cast<char*>(longer);
        std::memcpy(values, fromWord(toWord(this) + later->rowAt), sizeof(ValueField));
        // The larger of both keeps the subtraction from wrapping while places inside are free:
        // with 4 inside, 2 names give 0 values outside and 6 names give 2. Those follow the moved
        // value in the new row.
        const uint32_t outside = std::max(known.count, known.inside) - known.inside;
        if (old) std::memcpy(values + sizeof(ValueField), old, outside * sizeof(ValueField));
    }
    shapeWord_ = toWord(later);
    // The bytes moved together with their count, so the old spot is cleared and not released.
    std::memset(fromWord(toWord(this) + later->rowAt), 0, sizeof(ValueField));
    row() = toWord(longer);
    if (GC::marking() && longer) GC::markStoredInto(&row(), longer);
    GC::free(old);
    table().initialize(kDefaultCapacity, Hashtable::Keys::kPropertyNames);
    table().keepOrder();
}

void ScriptObject::leaveShape() {
    // The Shape is read before kHadShape marks it as a former one. Its address stays in the word,
    // which lets a for-in already under way go on with its names.
    const Shape& known = *shape();
    auto* const inside = fromWord<ValueField>(toWord(this) + known.firstPlace);
    auto* const outside = fromWord<ValueField>(std::exchange(row(), 0));
    GCLayout::noteHolding(*this);
    shapeWord_ |= kHadShape;
    // A table beside the Shape already holds the indexes, and a new start would lose them.
    if (!known.isBesideTable) table().initialize(2 * known.count, Hashtable::Keys::kPropertyNames);
    if (!delegate) table().belongToAll();  // the prototype of Object
    for (uint32_t i = 0; i < known.count; ++i) {
        const ValueField& place = i < known.inside ? inside[i] : outside[i - known.inside];
        const Atom name = known.nameAt(i);
        // A null name marks a place that holds no property.
        if (name.isNull()) continue;
        table().add(name, place.get().toAtom(core()));
        if (known.isHidden(i)) table().setAtomPropertyIsEnumerable(name, false);
        // The place lets go only after the table has been given the value, so that the value is
        // not freed in between.
        place.release();
    }
    std::memset(static_cast<void*>(inside), 0, known.inside * sizeof(ValueField));
    GC::free(outside);
}

uint32_t ScriptObject::dynamicCount() const {
    // Beside a table both hold properties: 3 names in the Shape and 2 indexes in the table make 5.
    return (shape() ? shape()->count : 0) + (isDynamic() && hasTable() ? table().count() : 0);
}

// --- By name

std::optional<Value> ScriptObject::ownProperty(Atom key) const {
    if (const Shape* known = shape()) {
        if (const std::optional<uint32_t> index = known->find(key)) return place(*index).get();
        // Without a table beside it the Shape knows all the keys, so a miss is final. In the other
        // cases the table decides. The caller must have made sure that the object is dynamic.
        if (!known->isBesideTable) return std::nullopt;
    }
    const Hashtable::Pair* pair = table().find(key);
    return pair ? std::optional(Value::of(pair->value.get())) : std::nullopt;
}

std::optional<Value> ScriptObject::findAlongChain(const ScriptObject* start, Atom key) {
    for (const ScriptObject* object = start; object; object = visibleDelegate(*object)) {
        if (!object->isDynamic()) continue;  // any object can be made a prototype
        // The optional keeps a property whose value is undefined apart from a missing one: the
        // first ends the search and hides those of later prototypes, the second does not.
        if (const std::optional<Value> found = object->ownProperty(key)) return found;
    }
    return std::nullopt;
}

// A name that spells an index is stored as that integer, so that o["5"] and o[5] meet.
Atom ScriptObject::keyOf(Atom name) const {
    if (!name.isString()) return name;
    String* text = core().internString(name.string());
    return text->hasCachedIndex() ? Atom::fromSmallInt(int32_t(text->cachedIndex())) : text->atom();
}

Atom ScriptObject::getAtomProperty(Atom name) {
    // What is found nowhere reads as undefined on a dynamic object but is a ReferenceError on any
    // other. The search there starts at the prototype, since the object itself has no dynamic
    // properties.
    if (!isDynamic()) return getAtomPropertyFromProtoChain(name, visibleDelegate(*this), traits());
    return findAlongChain(this, keyOf(name)).value_or(Value::undefined()).toAtom(core());
}

Atom ScriptObject::getAtomPropertyFromProtoChain(Atom name, const ScriptObject* start, Traits* traits) const {
    if (const std::optional<Value> found = findAlongChain(start, keyOf(name))) return found->toAtom(core());
    toplevel().throwReferenceError(ErrorId::kPropertyNotFound, core().string(name), traits);
}

void ScriptObject::setAtomProperty(Atom name, Atom value) {
    if (!isDynamic())
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, core().string(name), traits());
    const Atom key = keyOf(name);
    // Tried in this order: overwrite the place of a known key, move on to a Shape that has the key
    // as well, and at last use a table.
    if (Shape* const own = shape()) {
        if (const std::optional<uint32_t> known = own->find(key)) return setPlace(*known, Value::of(value));
        if (Shape* const later = own->withKey(key)) return enterShape(*later, Value::of(value));
    }
    GCLayout::noteHolding(*this);
    (key.isInt() ? tableForIndexes() : getTable()).add(key, value);
}

bool ScriptObject::deleteAtomProperty(Atom name) {
    if (!isDynamic()) return false;
    const Atom key = keyOf(name);
    if (Shape* known = shape()) {
        const std::optional<uint32_t> index = known->find(key);
        // Deleting what is not there succeeds too; false only means that the object is not
        // dynamic. Beside a table the key may still be in there, as an index would be.
        if (!index) {
            if (known->isBesideTable) table().remove(key);
            return true;
        }
        if (Shape* later = known->without(*index)) {
            // Undefined is written while the present Shape still knows the place, so that the old
            // value is let go. Afterwards the key no longer leads there.
            setPlace(*index, Value::undefined());
            shapeWord_ = toWord(later);
            return true;
        }
    }
    getTable().remove(key);
    return true;
}

bool ScriptObject::hasAtomProperty(Atom name) {
    if (!isDynamic()) return false;
    const Atom key = keyOf(name);
    return (shape() && shape()->find(key)) || (hasTable() && table().contains(key));
}

bool ScriptObject::getAtomPropertyIsEnumerable(Atom name) {
    if (!isDynamic()) return false;
    const Atom key = keyOf(name);
    const std::optional<uint32_t> index = shape() ? shape()->find(key) : std::nullopt;
    return index ? !shape()->isHidden(*index) : hasTable() && table().getAtomPropertyIsEnumerable(key);
}

void ScriptObject::setAtomPropertyIsEnumerable(Atom name, bool enumerable) {
    if (!isDynamic())
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, core().string(name), traits());
    const Atom key = keyOf(name);
    if (Shape* known = shape()) {
        const std::optional<uint32_t> index = known->find(key);
        // With the Shape alone, a key that it lacks does not exist, and nothing is changed.
        if (!index)
            return known->isBesideTable ? table().setAtomPropertyIsEnumerable(key, enumerable) : void();
        // Being hidden is recorded in the Shape, not with the value, so a change swaps the Shape
        // and leaves the values where they are. Where no such Shape is to be had, the table keeps
        // the mark.
        if (Shape* later = known->showing(*index, enumerable)) return void(shapeWord_ = toWord(later));
    }
    getTable().setAtomPropertyIsEnumerable(key, enumerable);
}

void ScriptObject::defineHiddenProperty(Atom name, Atom value) {
    const Atom key = keyOf(name);
    // A new name can be added and hidden in one step. An index, a known name or a Shape that
    // cannot take it goes the long way below, which has to add first so that there is a property
    // to mark. Those calls name ScriptObject:: and so pass by any override.
    if (Shape* known = key.isString() ? shape() : nullptr; known && !known->find(key)) {
        if (Shape* later = known->with(key, true)) return enterShape(*later, Value::of(value));
    }
    ScriptObject::setAtomProperty(name, value);
    ScriptObject::setAtomPropertyIsEnumerable(name, false);
}

// --- By multiname

bool ScriptObject::isPlainName(const Multiname& name) const {
    return name.name && !name.isAttribute() && name.containsNamespace(core().publicNamespace);
}

Atom ScriptObject::getMultinameProperty(const Multiname& name) {
    if (isPlainName(name)) return getAtomProperty(name.name->atom());
    // With a set the search ends here; only a single namespace can be that of a library method.
    if (name.hasNamespaceSet())
        toplevel().throwReferenceError(ErrorId::kPropertyNotFoundInSet, name, traits());
    return getLibraryMethod(name, visibleDelegate(*this), traits());
}

// Strict compilers qualify the methods of the core classes with a namespace of their own. The library's
// functions are told from those of scripts by being hidden.
Atom ScriptObject::getLibraryMethod(const Multiname& name, const ScriptObject* start, Traits* traits) const {
    if (name.isBinding() && !name.hasNamespaceSet() &&
        name.getNamespace()->kind() == Namespace::Kind::kPublic) {
        const Atom key = name.name->atom();
        for (const ScriptObject* object = start; object; object = visibleDelegate(*object)) {
            const std::optional<Value> found = object->isDynamic() ? object->ownProperty(key) : std::nullopt;
            // An enumerable match is passed over and the search goes on with the next prototype,
            // so a script's visible function does not hide a library's function further along.
            if (found && !const_cast<ScriptObject*>(object)->ScriptObject::getAtomPropertyIsEnumerable(key))
                return found->toAtom(core());
        }
    }
    toplevel().throwReferenceError(ErrorId::kPropertyNotFound, name, traits);
}

void ScriptObject::setMultinameProperty(const Multiname& name, Atom value) {
    if (!isDynamic() || !isPlainName(name)) {
        toplevel().throwReferenceError(ErrorId::kCannotCreateProperty, name, traits());
    }
    setAtomProperty(name.name->atom(), value);
}

bool ScriptObject::deleteMultinameProperty(const Multiname& name) {
    // A write throws for a name that is not plain or an object that is not dynamic; deleting and
    // asking just give false.
    return isDynamic() && isPlainName(name) && deleteAtomProperty(name.name->atom());
}

bool ScriptObject::hasMultinameProperty(const Multiname& name) {
    return isDynamic() && isPlainName(name) && hasAtomProperty(name.name->atom());
}

Atom ScriptObject::getDescendants(const Multiname&) {
    toplevel().throwTypeError(ErrorId::kDescendantsUnsupported, traits());
}

Atom ScriptObject::callProperty(const Multiname& name, int32_t argc, Atom* argv) {
    const Atom function = getMultinameProperty(name);
    if (!function.isObject()) toplevel().throwTypeError(ErrorId::kNotAFunction, name);
    // Whatever stands in argv[0] is overwritten with this object as the receiver, so the caller
    // has to keep that entry free.
    argv[0] = atom();
    return function.object()->call(argc, argv);
}

Atom ScriptObject::constructProperty(const Multiname& name, int32_t argc, Atom* argv) {
    const Atom constructor = getMultinameProperty(name);
    argv[0] = atom();
    return toplevel().op_construct(constructor, argc, argv);
}

// --- By index. What fits no integer atom goes by its text.

Atom ScriptObject::getUintProperty(uint32_t index) {
    // The way by text may reach an override of getAtomProperty(). The way by integer names
    // ScriptObject:: and stays in this class, even for a subclass. The three methods below do the
    // same.
    if (!Atom::fitsInt(index)) return getAtomProperty(core().internUint(index)->atom());
    return ScriptObject::getAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

void ScriptObject::setUintProperty(uint32_t index, Atom value) {
    if (!Atom::fitsInt(index)) return setAtomProperty(core().internUint(index)->atom(), value);
    ScriptObject::setAtomProperty(Atom::fromSmallInt(int32_t(index)), value);
}

bool ScriptObject::delUintProperty(uint32_t index) {
    if (!Atom::fitsInt(index)) return deleteAtomProperty(core().internUint(index)->atom());
    return ScriptObject::deleteAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

bool ScriptObject::hasUintProperty(uint32_t index) {
    if (!Atom::fitsInt(index)) return hasAtomProperty(core().internUint(index)->atom());
    return ScriptObject::hasAtomProperty(Atom::fromSmallInt(int32_t(index)));
}

// --- Enumeration

// Indexes are a Shape's or a table's, which then holds all names too. A for-in that has begun with places
// goes on with these names when the object gets a table meanwhile.
int32_t ScriptObject::nextNameIndex(int32_t index, ForInSite site) {
    // Index 0 both starts a for-in and ends it.
    if (!isDynamic()) return 0;
    if (Shape* const known = shape()) {
        if (!known->isBesideTable) return known->nextIndex(index);
        // One index cannot count places and pairs alike, so the names join the indexes in the
        // table first.
        leaveShape();
    }
    const Shape* former = formerShape();
    if (!former) return table().nextIndex(index, site);
    // A for-in that starts now counts pairs of the table and marks its index with the high bit:
    // pair index 3 comes out as 2^30 + 3. An index without the mark began with places and goes on
    // with those of the former Shape.
    if (!index || index & kCountsPairs) {
        index = table().nextIndex(index & ~kCountsPairs, site);
        return index ? index | kCountsPairs : 0;
    }
    // The names come from the former Shape, but the table decides: one that is no longer
    // enumerable there is skipped.
    do {
        index = former->nextIndex(index);
    } while (index && !table().getAtomPropertyIsEnumerable(former->nameAt(Shape::placeOf(index))));
    return index;
}

Atom ScriptObject::nextName(int32_t index) {
    if (!isDynamic()) return Atom::nullString();
    if (shape() && shape()->isBesideTable) leaveShape();
    const Shape* known = shape() ? shape() : index & kCountsPairs ? nullptr : formerShape();
    if (!known) return table().keyAt(index & ~kCountsPairs);
    const uint32_t place = Shape::placeOf(index);
    // The object may have changed since the index was given. A place beyond the count, one without
    // a name, or a name no longer in the table gives the null string.
    const Atom name = place < known->count ? known->nameAt(place) : Atom{};
    return name.isNull() || (!shape() && !table().contains(name)) ? Atom::nullString() : name;
}

Atom ScriptObject::nextValue(int32_t index) {
    if (!isDynamic()) return Atom::undefined();
    if (shape() && shape()->isBesideTable) leaveShape();
    if (!shape() && (index & kCountsPairs || !formerShape()))
        return takeAtom(table().valueAt(index & ~kCountsPairs));
    const Atom name = nextName(index);
    // nextName() gives a name only if the property still exists, so ownProperty() does not come
    // back empty here.
    return name.isNull() ? name : ownProperty(name)->toAtom(core());
}

// --- As a value

Atom ScriptObject::toPrimitive(String* firstMethod, String* secondMethod) {
    for (String* method : {firstMethod, secondMethod}) {
        Atom receiver = atom();
        // The first result that is not an object wins. defaultValue() asks valueOf first and
        // toString() asks toString first; when both give objects, it ends in a TypeError.
        const Atom result = toplevel().callPublicProperty(method, 0, &receiver);
        if (result.tag() != Atom::kObject) return result;  // the null object is refused too
    }
    toplevel().throwTypeError(ErrorId::kNoPrimitive, traits());
}

Atom ScriptObject::defaultValue() {
    return toPrimitive(core().names.valueOf, core().names.toString);
}

String* ScriptObject::toString() {
    return core().string(toPrimitive(core().names.toString, core().names.valueOf));
}

Atom ScriptObject::call(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kNotAFunction, "value");
}

Atom ScriptObject::construct(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kNotConstructible);
}

Atom ScriptObject::applyTypeArgs(int32_t, const Atom*) {
    toplevel().throwTypeError(ErrorId::kNotParameterized);
}

String* ScriptObject::format(OrkCore& core) const {
    // A type without a name shows as {}, followed by @ and the atom's word in hexadecimal.
    const ErrorArg type = traits()->name ? ErrorArg(traits()->format()) : ErrorArg("{}");
    return core.concatStrings({type, "@", core.toHexString(atom().word())});
}

uint64_t ScriptObject::size() const {
    constexpr uint32_t kHeader = 16;
    // Each dynamic property is charged as one table pair, even when it lies in a Shape. A
    // totalSize of 40 and 3 properties give 24 bytes plus 3 pairs.
    return traits()->totalSize - kHeader + sizeof(Hashtable::Pair) * dynamicCount();
}

}  // namespace ork2
