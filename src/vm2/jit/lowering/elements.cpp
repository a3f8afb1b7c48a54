// Elements of Arrays, Vectors, bytes, plain objects and extra arguments.
#include <algorithm>

#include "vm2/core/pool.h"
#include "vm2/jit/lowering/objects.h"

namespace ork2::jit {

namespace {

constexpr int kRowsForKeys = 3;  // of a routine with a key

int rowForKey(Kind kind) {
    return kind == Kind::kLong ? 0 : kind == Kind::kDouble ? 1 : 2;
}

// Are there such rows behind it for an object that is still an atom?
bool takesAtomToo(Routine routine) {
    const auto isRowOf = [&](Routine first) { return routine >= first && routine < first + kRowsForKeys; };
    return isRowOf(Routine::kGetAnyByLong) || isRowOf(Routine::kPutAnyByLong);
}

Storage storageFor(Rep element) {
    return element == Rep::kInt    ? Storage::kInts
           : element == Rep::kUint ? Storage::kUints
                                   : Storage::kDoubles;
}

}  // namespace

// The static type, or what is known of an element without one.
const Traits* ObjectCode::typeOf(uint32_t slot) {
    const Typed value = operand(slot);
    const auto known = here_.types.find(value.ref);
    return known != here_.types.end() && isPointerRep(value.rep) ? known->second : (*state_)[slot].traits;
}

std::optional<Storage> ObjectCode::storageOf(const Traits* type) const {
    if (repOf(type) == Rep::kAtom) return Storage::kUnknown;
    if (type == core_.traits.intVector) return Storage::kInts;
    if (type == core_.traits.uintVector) return Storage::kUints;
    if (type == core_.traits.doubleVector) return Storage::kDoubles;
    if (type->isSubtypeOf(core_.traits.objectVector)) return Storage::kAtoms;
    if (type->is(Traits::kHoldsBytes)) return Storage::kBytes;
    return type->isSubtypeOf(core_.traits.array) ? std::optional(Storage::kArray) : std::nullopt;
}

std::optional<Storage> ObjectCode::storageOf(uint32_t object) {
    const Typed key = operand(object + 1);
    if (!key.isNumeric() && key.rep != Rep::kAtom) return std::nullopt;
    return storageOf(typeOf(object));
}

// Of a Value, the first input: an Array, unless it came out of a Vector of Vectors or the site has met
// another.
Storage ObjectCode::guessStorage(Inputs& inputs, const PropertySite& site, bool stores) {
    const auto known = here_.types.find(inputs[0]);
    const Traits* type = known != here_.types.end()                  ? known->second
                         : site.access == Shortcut::Access::kElement ? site.type.get()
                                                                     : nullptr;
    if (!type && site.access == Shortcut::Access::kTable && site.type == core_.traits.object)
        return Storage::kTable;
    const std::optional<Storage> storage = type && known_.outlivesCode(type) ? storageOf(type) : std::nullopt;
    if (!storage || *storage >= Storage::kArray || (stores && storage == Storage::kAtoms))
        return Storage::kUnknown;
    inputs[3] = objectOf(inputs[0], type);
    return *storage;
}

// Found by a number it is of the elements' type or null.
Ref ObjectCode::fromElement(Ref atom, const Traits* vector, bool isByNumber) {
    const Traits* type = vector->element;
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
    const bool isInteger = whole && (whole->isExact || (whole->products == 1 && whole->bound < 0x1p63));
    return isInteger ? integers_.unlessNaN(*whole, integers_.from(real, Kind::kLong), kNaNKey) : real;
}

Ref ObjectCode::element(MirOp op, Storage storage, Routine routine, Inputs inputs, PropertySite* site) {
    const bool stores = op == MirOp::kSetElement;
    if (storage == Storage::kUnknown) inputs[3] = objectOf(inputs[0], core_.traits.array);
    if (storage == Storage::kTable || storage == Storage::kNamed)
        inputs[3] = objectOf(inputs[0], core_.traits.object);
    if (storage == Storage::kArray && stores) inputs[3] = b_.word(toWord(core_.traits.array));
    if (takesAtomToo(routine) && takeAtom(inputs[0])) routine = routine + kRowsForKeys;
    const RoutineInfo& info = routineInfo(routine);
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

void ObjectCode::emitGetTypedElement(uint32_t vector, Rep type) {
    const Storage storage = storageFor(type);
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1))};
    write(vector, element(MirOp::kGetElement, storage, Routine::kGetInt + static_cast<int>(storage), inputs));
}

void ObjectCode::emitSetTypedElement(uint32_t vector, Rep type) {
    const Storage storage = storageFor(type);
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1)), read(vector + 2)};
    element(MirOp::kSetElement, storage, Routine::kSetInt + static_cast<int>(storage), inputs);
}

void ObjectCode::emitGetElement(PropertySite* site, uint32_t object) {
    if (isRestInPlace(object)) return readRestElement(site, object);
    const std::optional<Storage> storage = storageOf(object);
    if (!storage || storage == Storage::kUnknown) {
        const Ref target = box(operand(object));
        const bool mayBeText = !operand(object + 1).isNumeric();
        if (site->findsByText && mayBeText) {
            const Inputs inputs = {target, box(operand(object + 1))};
            const Routine routine = Routine::kGetAnyByLong + rowForKey(Kind::kValue);
            return write(object, element(MirOp::kGetElement, Storage::kNamed, routine, inputs, site));
        }
        if (!storage)
            return write(object,
                         call(Routine::kGetElement, {target, box(operand(object + 1))}, toWord(site)));
        const Ref key = keyOf(operand(object + 1));
        const Routine routine = Routine::kGetAnyByLong + rowForKey(b_[key].kind);
        Inputs inputs = {target, key};
        const Storage guessed = guessStorage(inputs, *site, false);
        return write(object, element(MirOp::kGetElement, guessed, routine, inputs, site));
    }
    const Ref key = keyOf(operand(object + 1));
    const int row = rowForKey(b_[key].kind);
    const bool isByNumber = b_[key].kind != Kind::kValue, holdsNumbers = storage < Storage::kAtoms;
    emitNullCheck(object);
    const auto get = [&](Routine routine) {
        return element(MirOp::kGetElement, *storage, routine + row, {operand(object).ref, key}, site);
    };
    if (storage == Storage::kAtoms)
        return write(object, fromElement(get(Routine::kGetAtomByLong), typeOf(object), isByNumber));
    if (!holdsNumbers || !isByNumber) return write(object, get(Routine::kGetValueByLong));
    constexpr std::array kReads = {std::pair(Routine::kReadIntByLong, Rep::kInt),
                                   std::pair(Routine::kReadUintByLong, Rep::kUint),
                                   std::pair(Routine::kReadDoubleByLong, Rep::kNumber)};
    const auto [routine, rep] = kReads[static_cast<size_t>(*storage)];
    write(object, box({get(routine), rep}));
}

// Is the object in the slot of the type that a Vector's elements have?
bool ObjectCode::fitsElements(const Traits* vector, uint32_t slot) {
    const Typed value = operand(slot);
    const Traits *wanted = vector->element, *given = (*state_)[slot].traits;
    if (!wanted || wanted->rep != Rep::kObject || value.rep != Rep::kObject) return false;
    return given == core_.traits.null || (given && given->isSubtypeOf(wanted)) ||
           isKnownInstance(value.ref, wanted);
}

// A Vector's element is stored in place only when converting it runs no script.
void ObjectCode::emitSetElement(PropertySite* site, uint32_t object) {
    const std::optional<Storage> storage = storageOf(object);
    const Typed value = operand(object + 2);
    if (storage == Storage::kAtoms && fitsElements(typeOf(object), object + 2)) {
        const Ref key = keyOf(operand(object + 1)), stored = box(value);
        const Routine routine = Routine::kPutValueByLong + rowForKey(b_[key].kind);
        emitNullCheck(object);
        return void(element(MirOp::kSetElement, *storage, routine, {operand(object).ref, key, stored}, site));
    }
    const bool isNumber = value.isNumeric() || isKnownNumber(value.ref);
    const bool inPlace = storage >= Storage::kArray || (storage && storage != Storage::kAtoms && isNumber);
    if (!inPlace || storage == Storage::kUnknown) {
        const Ref target = box(operand(object));
        if (!inPlace)
            return void(
                call(Routine::kSetElement, {target, box(operand(object + 1)), box(value)}, toWord(site)));
        const Ref key = keyOf(operand(object + 1));
        const Routine routine = Routine::kPutAnyByLong + rowForKey(b_[key].kind);
        Inputs inputs = {target, key, box(value)};
        const Storage guessed = guessStorage(inputs, *site, true);
        return void(element(MirOp::kSetElement, guessed, routine, inputs, site));
    }
    const Ref key = keyOf(operand(object + 1));
    const auto [first, stored] = storage == Storage::kArray ? std::pair(Routine::kPutValueByLong, box(value))
                                 : storage == Storage::kDoubles
                                     ? std::pair(Routine::kPutDoubleByLong, toNumber(value))
                                     : std::pair(Routine::kPutIntByLong, toInt(value));
    emitNullCheck(object);
    element(MirOp::kSetElement, *storage, first + rowForKey(b_[key].kind), {operand(object).ref, key, stored},
            site);
}

void ObjectCode::readRestElement(PropertySite* site, uint32_t slot) {
    const Inputs inputs = {read(method_.paramCount + 1), box(operand(slot + 1)),
                           b_.use(*restCount_, Kind::kWord)};
    write(slot, element(MirOp::kGetElement, Storage::kRest, Routine::kRestElement, inputs, site));
}

}  // namespace ork2::jit
