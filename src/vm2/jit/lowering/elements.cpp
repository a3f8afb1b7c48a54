// Elements of Arrays, Vectors, bytes, plain objects and extra arguments.
#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/jit/lowering/objects.h"

namespace ork2::jit {

namespace {

// The one for that kind of key, of those that BY_KEY and BY_NUMBER put one behind the other (routines.def).
constexpr Routine forKey(Routine byLong, Kind key) {
    // The sum relies on the routines standing in the order Long, double, Value. For kGetAtomByLong
    // and a Value key the row is 2, which the assertion below checks for that one family.
    const int row = key == Kind::kLong ? 0 : key == Kind::kDouble ? 1 : 2;
    return static_cast<Routine>(static_cast<int>(byLong) + row);
}
static_assert(forKey(Routine::kGetAtomByLong, Kind::kValue) == Routine::kGetAtomByValue);

// A Vector of numbers, and its routines for where code does not find them in place.
struct NumberVector {
    Rep element;
    Storage storage;
    Routine get, set;    // by a Long
    Routine readByLong;  // or by a double
};
// Searched by element for the typed instructions and by storage for getNumber(). The result of the
// search is used without a test, so a caller may pass just one of the three entries.
constexpr NumberVector kNumberVectors[] = {
    {Rep::kInt, Storage::kInts, Routine::kGetInt, Routine::kSetInt, Routine::kReadIntByLong},
    {Rep::kUint, Storage::kUints, Routine::kGetUint, Routine::kSetUint, Routine::kReadUintByLong},
    {Rep::kNumber, Storage::kDoubles, Routine::kGetDouble, Routine::kSetDouble, Routine::kReadDoubleByLong}};

}  // namespace

// The static type, or what is known of an element without one.
const Traits* ObjectCode::typeOf(uint32_t slot) {
    const Typed value = operand(slot);
    const auto known = here_.types.find(value.ref);
    // A type noted for a Value is passed over in favour of the slot's static type. Such a note is
    // a hint, which guessStorage() uses together with objectOf().
    return known != here_.types.end() && isPointerRep(value.rep) ? known->second : (*state_)[slot].traits;
}

std::optional<Storage> ObjectCode::storageOf(const Traits* type) const {
    // This has to come first: a slot without a static type may have a null pointer here, and the
    // tests below read through it.
    if (repOf(type) == Rep::kAtom) return Storage::kLikelyArray;
    if (type == core_.traits.intVector) return Storage::kInts;
    if (type == core_.traits.uintVector) return Storage::kUints;
    if (type == core_.traits.doubleVector) return Storage::kDoubles;
    if (type->isSubtypeOf(core_.traits.objectVector)) return Storage::kAtoms;
    if (type->is(Traits::kHoldsBytes)) return Storage::kBytes;
    return type->isSubtypeOf(core_.traits.array) ? std::optional(Storage::kArray) : std::nullopt;
}

std::optional<Storage> ObjectCode::storageOf(uint32_t object) {
    const Typed key = operand(object + 1);
    // The key lies in the slot after the object. A key such as a text or a boolean gives no
    // storage, and the access is then made by name or by the general routine.
    if (!key.isNumeric() && key.rep != Rep::kAtom) return std::nullopt;
    return storageOf(typeOf(object));
}

// Of a Value, the first input: an Array, unless it came out of a Vector of Vectors or the site has met
// another.
Storage ObjectCode::guessStorage(Inputs& inputs, const PropertySite& site, bool stores) {
    // What is known of the value comes before what the site has met, and without either the guess
    // is an Array.
    const auto known = here_.types.find(inputs[0]);
    const Traits* type = known != here_.types.end()                  ? known->second
                         : site.access == Shortcut::Access::kElement ? site.type.get()
                                                                     : nullptr;
    if (!type && site.access == Shortcut::Access::kTable && site.type == core_.traits.object)
        return Storage::kTable;
    // The type has to outlive the code because objectOf() puts its address into the instruction;
    // otherwise the guess falls back to a likely Array.
    const std::optional<Storage> storage = type && known_.outlivesCode(type) ? storageOf(type) : std::nullopt;
    // A write into a Vector of atoms is not guessed, since nobody has checked that the value fits
    // its elements. emitSetElement() does that with fitsElements() when the type is static.
    if (!storage || storage == Storage::kArray || storage == Storage::kLikelyArray ||
        (stores && storage == Storage::kAtoms)) {
        return Storage::kLikelyArray;
    }
    // The holder goes into the caller's inputs, which is why they come by reference. For
    // kLikelyArray and kTable, element() fills it in later.
    inputs[MirInstruction::kHolder] = objectOf(inputs[0], type);
    return *storage;
}

// Found by a number it is of the elements' type or null.
Ref ObjectCode::fromElement(Ref atom, const Traits* vector, bool isByNumber) {
    const Traits* type = vector->element;
    // With a Value as key the result may have been found by a name and be of another type, so it
    // must not be opened as a pointer to the element's type.
    if (isByNumber && type && type->rep == Rep::kObject) {
        const Ref pointer = toPointer(atom);
        here_.types[pointer] = type;
        return box({pointer, Rep::kObject});
    }
    const Ref value = valueIn(atom, Rep::kAtom);
    if (type) here_.types[value] = type;
    return value;
}

// A Long, a double or a Value. A sum with one product is exact wherever it can be an index.
Ref ObjectCode::keyOf(Typed key) {
    if (key.rep == Rep::kAtom) return key.ref;
    const Ref real = toNumber(key);
    const std::optional<Integers::Whole> whole = integers_.wholeOrNaN(real);
    // A bound below 2^63 keeps the number within a Long. An int key 3 becomes the Long 3 and
    // selects the ByLong routine; a key that may have a fraction stays a double. As a Long cannot
    // express NaN, kNaNKey stands for it.
    const bool isInteger = whole && (whole->isExact || (whole->products == 1 && whole->bound < 0x1p63));
    return isInteger ? integers_.unlessNaN(*whole, integers_.from(real, Kind::kLong), kNaNKey) : real;
}

Ref ObjectCode::element(MirOp op, Storage storage, Routine routine, Inputs inputs, PropertySite* site) {
    const bool stores = op == MirOp::kSetElement;
    // Readers and writers of every storage meet here. For a likely Array, a table or a named
    // access the holder is made here; otherwise it stays as the caller left it.
    Ref& holder = inputs[MirInstruction::kHolder];
    if (storage == Storage::kLikelyArray) holder = objectOf(inputs[0], core_.traits.array);
    if (storage == Storage::kTable || storage == Storage::kNamed)
        holder = objectOf(inputs[0], core_.traits.object);
    // takeAtom() is asked just when the routine has a form for atoms, and the routine changes only
    // if it agrees. The info is looked up afterwards, so that result and effect belong to the
    // routine finally chosen.
    if (ofAtom(routine) != Routine::kNone && takeAtom(inputs[0])) routine = ofAtom(routine);
    const RoutineInfo& info = routineInfo(routine);
    // The typed instructions pass no site. For a read the hint comes from what the site has met,
    // for a write from the value that is stored.
    const bool holdsNumbers = site && site->rep == Rep::kNumber;
    return append(
        {.op = op,
         .kind = info.result,
         .effect = info.effect,
         .variant = storage,
         .routine = routine,
         .likelyDouble = storage == Storage::kDoubles || (stores ? b_[inputs[2]].likelyDouble : holdsNumbers),
         .in = inputs,
         .number = toWord(site)});
}

void ObjectCode::emitGetTypedElement(uint32_t vector, Rep rep) {
    const NumberVector& type = *std::ranges::find(kNumberVectors, rep, &NumberVector::element);
    // The vector lies in its slot and the key in the next one. The result replaces the vector as
    // the routine gives it, without the box that getNumber() adds.
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1))};
    write(vector, element(MirOp::kGetElement, type.storage, type.get, inputs));
}

void ObjectCode::emitSetTypedElement(uint32_t vector, Rep rep) {
    const NumberVector& type = *std::ranges::find(kNumberVectors, rep, &NumberVector::element);
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1)), read(vector + 2)};
    element(MirOp::kSetElement, type.storage, type.set, inputs);
}

// --- Reading

void ObjectCode::emitGetElement(PropertySite* site, uint32_t object) {
    isRestInPlace(object) ? readRestElement(site, object) : write(object, getElement(site, object));
}

Ref ObjectCode::getElement(PropertySite* site, uint32_t object) {
    const std::optional<Storage> storage = storageOf(object);
    // No storage and a likely Array both end in getOfAny(), but the flag differs: without a
    // storage the key cannot be used as an index.
    if (!storage || storage == Storage::kLikelyArray) return getOfAny(site, object, storage.has_value());
    const Ref key = keyOf(operand(object + 1));
    switch (*storage) {
        case Storage::kInts:
        case Storage::kUints:
        case Storage::kDoubles:
            return getNumber(*storage, site, object, key);
        case Storage::kAtoms:
            // The last argument tells fromElement() whether the key was certainly a number. A
            // Value may turn out to be a name, and then the result need not be an element.
            return fromElement(getOfType(*storage, Routine::kGetAtomByLong, site, object, key),
                               typeOf(object), b_[key].kind != Kind::kValue);
        default:
            return getOfType(*storage, Routine::kGetValueByLong, site, object, key);
    }
}

Ref ObjectCode::getOfType(Storage storage, Routine byLong, PropertySite* site, uint32_t object, Ref key) {
    // Emitted ahead of the element instruction, so that the access happens only once the object
    // has passed the check.
    emitNullCheck(object);
    const Inputs inputs = {operand(object).ref, key};
    return element(MirOp::kGetElement, storage, forKey(byLong, b_[key].kind), inputs, site);
}

Ref ObjectCode::getNumber(Storage storage, PropertySite* site, uint32_t object, Ref key) {
    // The readByLong routines come for a Long or a double only, so forKey() would step past their
    // row for a Value. kGetValueByLong has that third routine, and its result needs no box.
    if (b_[key].kind == Kind::kValue)  // perhaps a name
        return getOfType(storage, Routine::kGetValueByLong, site, object, key);
    const NumberVector& type = *std::ranges::find(kNumberVectors, storage, &NumberVector::storage);
    return box({getOfType(storage, type.readByLong, site, object, key), type.element});
}

// Only a key that can be an index is looked for among elements.
Ref ObjectCode::getOfAny(PropertySite* site, uint32_t object, bool mayBeIndex) {
    const Ref target = box(operand(object));
    const bool mayBeText = !operand(object + 1).isNumeric();
    // This comes before the test of mayBeIndex, so that a key of static text type gets the named
    // access too. The key is a Value here, hence the ByValue routine without forKey().
    if (site->findsByText && mayBeText) {
        const Inputs inputs = {target, box(operand(object + 1))};
        return element(MirOp::kGetElement, Storage::kNamed, Routine::kGetAnyByValue, inputs, site);
    }
    if (!mayBeIndex) return call(Routine::kGetElement, {target, box(operand(object + 1))}, toWord(site));
    const Ref key = keyOf(operand(object + 1));
    Inputs inputs = {target, key};
    const Storage guessed = guessStorage(inputs, *site, false);
    return element(MirOp::kGetElement, guessed, forKey(Routine::kGetAnyByLong, b_[key].kind), inputs, site);
}

void ObjectCode::readRestElement(PropertySite* site, uint32_t slot) {
    // The local after the parameters holds the rest argument, and the count is the third input.
    // restCount_ is read without a test, so it must be set before this is called.
    const Inputs inputs = {read(method_.paramCount + 1), box(operand(slot + 1)),
                           b_.use(*restCount_, Kind::kWord)};
    write(slot, element(MirOp::kGetElement, Storage::kRest, Routine::kRestElement, inputs, site));
}

// --- Writing

// Is the object in the slot of the type that a Vector's elements have?
bool ObjectCode::fitsElements(const Traits* vector, uint32_t slot) {
    const Typed value = operand(slot);
    const Traits *wanted = vector->element, *given = (*state_)[slot].traits;
    if (!wanted || wanted->rep != Rep::kObject || value.rep != Rep::kObject) return false;
    // Null fits every object type. Otherwise the static type or a type noted for this very pointer
    // must prove the fit; given may be null itself and is tested before use.
    return given == core_.traits.null || (given && given->isSubtypeOf(wanted)) ||
           isKnownInstance(value.ref, wanted);
}

// A Vector's element is stored in place only when converting it runs no script.
void ObjectCode::emitSetElement(PropertySite* site, uint32_t object) {
    const std::optional<Storage> storage = storageOf(object);
    const Typed value = operand(object + 2);
    if (!storage) return setByRoutine(site, object, value);
    switch (*storage) {
        case Storage::kInts:
        case Storage::kUints:
        case Storage::kDoubles:
        case Storage::kBytes:
            // Conversion of another value, such as an object, could run a script, so the whole
            // write then goes to the general routine.
            return isNumber(value) ? setOfType(*storage, site, object, value)
                                   : setByRoutine(site, object, value);
        case Storage::kAtoms:
            return fitsElements(typeOf(object), object + 2) ? setOfType(*storage, site, object, value)
                                                            : setByRoutine(site, object, value);
        case Storage::kArray:
            // An Array type that is not dynamic takes the general routine, even when its key is a
            // number.
            return typeOf(object)->isDynamic() ? setOfType(*storage, site, object, value)
                                               : setByRoutine(site, object, value);
        default:
            return setOfAny(site, object, value);
    }
}

void ObjectCode::setByRoutine(PropertySite* site, uint32_t object, Typed value) {
    // The general way: object, key and value are all boxed, and Routine::kSetElement converts and
    // stores them in one call that works for any of the types above.
    const Ref target = box(operand(object));
    call(Routine::kSetElement, {target, box(operand(object + 1)), box(value)}, toWord(site));
}

void ObjectCode::setOfAny(PropertySite* site, uint32_t object, Typed value) {
    const Ref target = box(operand(object)), key = keyOf(operand(object + 1));
    // The value must be the third input, as element() reads its likelyDouble hint from there. The
    // key keeps its cheapest form, and forKey() picks the routine that takes it.
    Inputs inputs = {target, key, box(value)};
    const Storage guessed = guessStorage(inputs, *site, true);
    element(MirOp::kSetElement, guessed, forKey(Routine::kPutAnyByLong, b_[key].kind), inputs, site);
}

void ObjectCode::setOfType(Storage storage, PropertySite* site, uint32_t object, Typed value) {
    const Ref key = keyOf(operand(object + 1));
    const bool holdsValues = storage == Storage::kArray || storage == Storage::kAtoms;
    // Ints, uints and bytes share one family of routines, since toInt() gives the same 32 bits for
    // an int or a uint; the storage, passed as the variant, still tells them apart. Value and
    // double storages have families of their own.
    const auto [byLong, stored] = holdsValues ? std::pair(Routine::kPutValueByLong, box(value))
                                  : storage == Storage::kDoubles
                                      ? std::pair(Routine::kPutDoubleByLong, toNumber(value))
                                      : std::pair(Routine::kPutIntByLong, toInt(value));
    emitNullCheck(object);
    const Inputs inputs = {operand(object).ref, key, stored};
    element(MirOp::kSetElement, storage, forKey(byLong, b_[key].kind), inputs, site);
}

}  // namespace ork2::jit
