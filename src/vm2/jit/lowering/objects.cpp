// Scopes, slots, properties and elements.
#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/core/pool.h"
#include "vm2/exec/late/operations.h"
#include "vm2/exec/late/site.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/lowering.h"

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

Ref CodegenMIR::ownVTable() {
    return b_.loadFixed(env(), Layout::kEnvVTable);
}

Ref CodegenMIR::ownToplevel() {
    return known_.hasOneEnvironment() ? b_.word(::toWord(toplevel_))
                                      : b_.loadFixed(ownVTable(), Layout::kVTableToplevel);
}

Ref CodegenMIR::vtableOf(Ref object) {
    return b_.loadFixed(object, Layout::kObjectVTable);
}

// --- Scopes

// As ScopeChain::at finds it.
static KeptScope findScope(const MethodInfo& method, uint32_t index) {
    KeptScope found{};
    const ScopeTypeChain* types = method.declaringTraits->scope;
    for (; types->outer && index < types->outer->size; types = types->outer) ++found.chainsOut;
    if (types->outer) index -= types->outer->size;
    found.offset = Layout::kScopeValues + index * static_cast<uint32_t>(sizeof(Atom));
    return found;
}

Ref CodegenMIR::outerScope(Ref env, const MethodInfo& method, uint32_t index) {
    const KeptScope place = findScope(method, index);
    Ref scopes = b_.loadFixed(env, Layout::kEnvScope, true);
    for (uint32_t i = 0; i < place.chainsOut; ++i) scopes = b_.loadFixed(scopes, Layout::kScopeOuter, true);
    return b_.loadFixed(scopes, place.offset, true);
}

// Of the outermost method, an object. It stays the same for the whole call.
Ref CodegenMIR::keptScope(uint32_t index) {
    const auto [variable, isNew] = keptScopes_.try_emplace(index, b_.mir().variableCount);
    if (isNew) {
        KeptScope kept = findScope(method_, index);
        kept.variable = b_.mir().variableCount++;
        b_.mir().keptScopes.push_back(kept);
    }
    Ref& ref = here_.scopes[index];
    if (!ref) ref = b_.use(variable->second, Kind::kWord);
    return ref;
}

void CodegenMIR::emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) {
    const std::optional<Atom> only = known_.scope(index);
    if (!only && !inlining_ && isPointerRep(rep)) return write(slot, keptScope(index));
    const Ref atom = only ? b_.word(only->word()) : outerScope(env(), method_, index);
    if (isPointerRep(rep)) return write(slot, toPointer(atom));
    const Typed value{fromWord(atom, Rep::kAtom), Rep::kAtom};
    write(slot, rep == Rep::kAtom ? value.ref : rep == Rep::kNumber ? toNumber(value) : toInt(value));
}

void CodegenMIR::emitFindDef(DefinitionSite* site, uint32_t slot) {
    const uint32_t only = known_.definition(site->nameIndex);
    if (only) return write(slot, b_.word(only));
    const Ref definitions =
        b_.loadFixed(b_.loadFixed(ownVTable(), Layout::kVTablePoolEnv), Layout::kPoolEnvDefinitions);
    const Ref known = b_.load(Kind::kWord, definitions, site->nameIndex * sizeof(uint32_t));
    if (isBare()) {
        leaveIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, known, b_.word(0)));
        return write(slot, known);
    }
    write(slot, withRoutine(MirOp::kIfUnequal, Routine::kFindDefinition, {known, b_.word(0), known},
                            ::toWord(site)));
}

// --- Slots

// What the offsets of the type's slots count from.
Ref CodegenMIR::slotBase(Ref object, const Traits* owner) {
    if (!owner->is(Traits::kSlotsMove)) return object;
    const Ref size =
        b_.loadFixed(b_.loadFixed(vtableOf(object), Layout::kVTableTraits), Layout::kTraitsInstanceSize);
    return b_.pure(MirOp::kAdd, Kind::kWord, object,
                   b_.pure(MirOp::kSub, Kind::kWord, size, b_.word(owner->sizeofInstance)));
}

Ref CodegenMIR::loadSlot(Ref object, const Traits* owner, uint32_t index) {
    const Traits::SlotInfo& slot = owner->slots()[index];
    const Ref stored = b_.load(storedKindOf(slot.rep), slotBase(object, owner), slot.offset);
    // A box may belong to the slot, and so change: the atom itself serves nobody else.
    const Ref value =
        slot.rep == Rep::kAtom
            ? b_.append({.op = MirOp::kAtomToValue, .kind = Kind::kValue, .variant = true, .in = {stored}})
            : stored;
    const auto likely = method_.pool->likelyFunctions.find({owner, index});
    if (likely != method_.pool->likelyFunctions.end()) here_.likelyFunctions[value] = likely->second;
    return value;
}

void CodegenMIR::emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) {
    const Ref holder = read(object);
    const std::optional<int64_t> address = b_.constantOf(holder);
    const std::optional<Value> constant =
        address && *address
            ? known_.constantIn(*::fromWord<ScriptObject>(static_cast<uint32_t>(*address)), *owner, index)
            : std::nullopt;
    write(object,
          constant ? constantOf(*constant, owner->slots()[index].rep) : loadSlot(holder, owner, index));
}

void CodegenMIR::emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) {
    noteStore();
    const Traits::SlotInfo& slot = owner->slots()[index];
    const Typed given = operand(value);
    const bool storesAny = slot.rep == Rep::kAtom && !isPointerRep(given.rep);
    const Ref stored = storesAny ? box(given) : toWord(value), base = slotBase(read(object), owner);
    if (slot.rep != Rep::kAtom && !isPointerRep(slot.rep)) return b_.store(base, slot.offset, stored);
    const Ref place = b_.pure(MirOp::kAdd, Kind::kWord, base, b_.word(slot.offset));
    if (storesAny) return void(withRoutine(MirOp::kSetAtom, Routine::kStoreValue, {place, stored}));
    withRoutine(MirOp::kSetPointer, slot.rep == Rep::kAtom ? Routine::kStoreAtom : Routine::kStorePointer,
                {place, stored});
}

// --- Properties

// Code may hold the addresses of what its own file or a library keeps. The player's library may end with the
// movie, and before the core's.
bool CodegenMIR::outlivesCode(const ConstantPool* pool) const {
    return pool == method_.pool || pool == core_.builtinPool ||
           (pool && pool->isBuiltin && !method_.pool->isBuiltin);
}

// That of a Vector goes with its elements' type.
bool CodegenMIR::outlivesCode(const Traits* type) const {
    while (type->element) type = type->element;
    return outlivesCode(type->pool);
}

Ref CodegenMIR::objectIn(Ref value, uint32_t none) {
    const MirInstruction record = b_[value];
    return b_.append({.op = MirOp::kObjectIn,
                      .kind = Kind::kWord,
                      .in = {record.op == MirOp::kAtomToValue ? record.in[0] : value},
                      .number = none});
}

// Where an object keeps its Shape, a Shape has a small number: so it can stand for what is no object.
Ref CodegenMIR::shapedObjectIn(Ref value) {
    static_assert(Layout::kObjectShape == Layout::kShapeInside);
    return objectIn(value, ::toWord(core_.traits.object->shapes.get()));
}

Ref CodegenMIR::objectOf(Ref value, const Traits* type) {
    const MirInstruction record = b_[value];
    const bool isAtom = record.op == MirOp::kAtomToValue;
    return b_.append({.op = MirOp::kObjectOf,
                      .kind = Kind::kWord,
                      .variant = isAtom,
                      .in = {isAtom ? record.in[0] : value},
                      .number = ::toWord(type)});
}

// Where code has the object itself, mostly nobody needs the Value then.
bool CodegenMIR::takeAtom(Ref& value) const {
    if (b_[value].op != MirOp::kAtomToValue || !b_.isUnchangedSince(value)) return false;
    value = b_[value].in[0];
    return true;
}

NamedWay CodegenMIR::wayOf(const PropertySite* site) const {
    if (site->access == Shortcut::Access::kTable && site->places) {
        const auto staysKnown = [&](const Shape* shape) { return !shape || outlivesCode(shape->type); };
        const auto isFit = [&](const Place& place) {
            return staysKnown(place.shape) && std::ranges::all_of(place.prototypes(), staysKnown);
        };
        if (std::ranges::all_of(*site->places.get(), isFit)) return NamedWay::kPlaces;
    }
    const auto ways = site->known();
    const auto areAll = [&](Shortcut::Access access) {
        return !ways.empty() && std::ranges::all_of(ways, [&](const Shortcut* way) {
            return way->access == access && outlivesCode(way->type);
        });
    };
    if (areAll(Shortcut::Access::kSlot)) return ways.size() == 1 ? NamedWay::kSlot : NamedWay::kSlots;
    if (areAll(Shortcut::Access::kArrayLength)) return NamedWay::kArrayLength;
    if (areAll(Shortcut::Access::kTextLength)) return NamedWay::kTextLength;
    if (ways.size() == 1 && areAll(Shortcut::Access::kClosure)) return NamedWay::kClosure;
    const bool isPair = ways.size() == 1 && site->name.name && areAll(Shortcut::Access::kTable);
    return isPair ? NamedWay::kPair : NamedWay::kAsSiteTells;
}

Ref CodegenMIR::named(MirOp op, Routine routine, Inputs inputs, const PropertySite* site) {
    NamedWay way = wayOf(site);
    if (op == MirOp::kSetNamed && (way == NamedWay::kSlot || way == NamedWay::kSlots)) {
        way = NamedWay::kSlot;  // of the type that came last
        const bool takesNumbers =
            site->rep == Rep::kAtom || site->rep == Rep::kInt || site->rep == Rep::kNumber;
        if (!takesNumbers) return call(routine, inputs, ::toWord(site));
    }
    if (way >= NamedWay::kSlot) inputs[3] = objectOf(inputs[0], site->type);
    if (way == NamedWay::kPlaces) {
        const auto isInherited = [](const Place& place) { return place.above.get(); };
        if (std::ranges::any_of(*site->places.get(), isInherited)) inputs[2] = ownToplevel();
        inputs[3] = shapedObjectIn(inputs[0]);
    }
    if (inputs[3] && takeAtom(inputs[0])) routine = routine + 1;  // OfAtom
    return append({.op = op,
                   .kind = routineInfo(routine).result,
                   .effect = routineInfo(routine).effect,
                   .variant = way,
                   .routine = routine,
                   .likelyDouble = site->rep == Rep::kNumber,
                   .in = inputs,
                   .number = ::toWord(site)});
}

void CodegenMIR::emitGetProperty(PropertySite* site, uint32_t object) {
    if (callMethodsMet(LateOp::kGetProperty, site, object, 1)) return;
    write(object, named(MirOp::kGetNamed, Routine::kGetProperty, {box(operand(object))}, site));
}

void CodegenMIR::emitSetProperty(PropertySite* site, uint32_t object) {
    const Inputs inputs = {box(operand(object)), box(operand(object + 1))};
    named(MirOp::kSetNamed, Routine::kSetProperty, inputs, site);
}

// --- Literals

// Of names, each with its value behind it.
bool CodegenMIR::makeLiteral(const LiteralSite& site, uint32_t first, uint32_t count) {
    std::vector<String*> names;
    for (uint32_t slot = first; slot < first + count; slot += 2) {
        String* name = (*state_)[slot].literal;
        if (!name) return false;
        names.push_back(name);
    }
    if (names.size() > Shape::kMaxPlaces) return false;
    const Shape* shape = late::shapeOfLiteral(core_, names, site.room);
    if (!shape || shape->type->totalSize + shape->extraBytes > GCLayout::kLargestBlock) return false;
    const Ref made = append({.op = MirOp::kNewPlain,
                             .kind = Kind::kWord,
                             .effect = Effect::kWrite,
                             .routine = Routine::kNewPlain,
                             .in = {ownToplevel()},
                             .number = ::toWord(shape)});
    for (uint32_t i = 0; i < shape->count; ++i) {
        const Inputs inputs = {made, box(operand(first + 2 * i + 1))};
        withRoutine(MirOp::kStartPlace, Routine::kStartPlace, inputs,
                    shape->firstPlace + i * sizeof(ValueField));
    }
    write(first, box({made, Rep::kObject}));
    return true;
}

bool CodegenMIR::isNewArray(Ref ref) const {
    return b_[ref].op == MirOp::kNewArray || b_[ref].routine == Routine::kNewLongArray;
}

void CodegenMIR::makeArray(uint32_t first, uint32_t count) {
    if (count > ArrayObject::kMostInside) {
        const Ref row = storeValues(FrameArea::kArguments, first, count);
        return write(first, box({call(Routine::kNewLongArray, {row}, count), Rep::kObject}));
    }
    const Ref made = append({.op = MirOp::kNewArray,
                             .kind = Kind::kWord,
                             .effect = Effect::kWrite,
                             .routine = Routine::kNewArray,
                             .in = {b_.loadFixed(ownToplevel(), Layout::kToplevelArrayClass)},
                             .number = count});
    for (uint32_t i = 0; i < count; ++i)
        withRoutine(MirOp::kStartElement, Routine::kStartElement, {made, box(operand(first + i))}, i);
    write(first, box({made, Rep::kObject}));
}

// --- Elements

// The static type, or what is known of an element without one.
const Traits* CodegenMIR::typeOf(uint32_t slot) {
    const Typed value = operand(slot);
    const auto known = here_.types.find(value.ref);
    return known != here_.types.end() && isPointerRep(value.rep) ? known->second : (*state_)[slot].traits;
}

std::optional<Storage> CodegenMIR::storageOf(const Traits* type) const {
    if (repOf(type) == Rep::kAtom) return Storage::kUnknown;
    if (type == core_.traits.intVector) return Storage::kInts;
    if (type == core_.traits.uintVector) return Storage::kUints;
    if (type == core_.traits.doubleVector) return Storage::kDoubles;
    if (type->isSubtypeOf(core_.traits.objectVector)) return Storage::kAtoms;
    if (type->is(Traits::kHoldsBytes)) return Storage::kBytes;
    return type->isSubtypeOf(core_.traits.array) ? std::optional(Storage::kArray) : std::nullopt;
}

std::optional<Storage> CodegenMIR::storageOf(uint32_t object) {
    const Typed key = operand(object + 1);
    if (!key.isNumeric() && key.rep != Rep::kAtom) return std::nullopt;
    return storageOf(typeOf(object));
}

// Of a Value, the first input: an Array, unless it came out of a Vector of Vectors or the site has met
// another.
Storage CodegenMIR::guessStorage(Inputs& inputs, const PropertySite& site, bool stores) {
    const auto known = here_.types.find(inputs[0]);
    const Traits* type = known != here_.types.end()                  ? known->second
                         : site.access == Shortcut::Access::kElement ? site.type.get()
                                                                     : nullptr;
    if (!type && site.access == Shortcut::Access::kTable && site.type == core_.traits.object)
        return Storage::kTable;
    const std::optional<Storage> storage = type && outlivesCode(type) ? storageOf(type) : std::nullopt;
    if (!storage || *storage >= Storage::kArray || (stores && storage == Storage::kAtoms))
        return Storage::kUnknown;
    inputs[3] = objectOf(inputs[0], type);
    return *storage;
}

// Found by a number it is of the elements' type or null.
Ref CodegenMIR::fromElement(Ref atom, const Traits* vector, bool isByNumber) {
    const Traits* type = vector->element;
    if (isByNumber && type && type->rep == Rep::kObject) {
        const Ref pointer = toPointer(atom);
        here_.types[pointer] = type;
        return box({pointer, Rep::kObject});
    }
    const Ref value = fromWord(atom, Rep::kAtom);
    if (type) here_.types[value] = type;
    return value;
}

// A Long, a double or a Value. A sum with one product is exact wherever it can be an index.
Ref CodegenMIR::keyOf(Typed key) {
    if (key.rep == Rep::kAtom) return key.ref;
    const Ref real = toNumber(key);
    const std::optional<Integers::Whole> whole = integers_.wholeOrNaN(real);
    const bool isInteger = whole && (whole->isExact || (whole->products == 1 && whole->bound < 0x1p63));
    return isInteger ? integers_.unlessNaN(*whole, integers_.from(real, Kind::kLong), kNaNKey) : real;
}

Ref CodegenMIR::element(MirOp op, Storage storage, Routine routine, Inputs inputs, PropertySite* site) {
    const bool stores = op == MirOp::kSetElement;
    if (storage == Storage::kUnknown) inputs[3] = objectOf(inputs[0], core_.traits.array);
    if (storage == Storage::kTable) inputs[3] = objectOf(inputs[0], core_.traits.object);
    if (storage == Storage::kArray && stores) inputs[3] = b_.word(::toWord(core_.traits.array));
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
         .number = ::toWord(site)});
}

void CodegenMIR::emitGetTypedElement(uint32_t vector, Rep type) {
    const Storage storage = storageFor(type);
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1))};
    write(vector, element(MirOp::kGetElement, storage, Routine::kGetInt + static_cast<int>(storage), inputs));
}

void CodegenMIR::emitSetTypedElement(uint32_t vector, Rep type) {
    const Storage storage = storageFor(type);
    const Inputs inputs = {read(vector), keyOf(operand(vector + 1)), read(vector + 2)};
    element(MirOp::kSetElement, storage, Routine::kSetInt + static_cast<int>(storage), inputs);
}

void CodegenMIR::emitGetElement(PropertySite* site, uint32_t object) {
    if (isRestInPlace(object)) return readRestElement(site, object);
    const std::optional<Storage> storage = storageOf(object);
    if (!storage || storage == Storage::kUnknown) {
        const Ref target = box(operand(object));
        if (!storage)
            return write(object,
                         call(Routine::kGetElement, {target, box(operand(object + 1))}, ::toWord(site)));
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
bool CodegenMIR::fitsElements(const Traits* vector, uint32_t slot) {
    const Typed value = operand(slot);
    const Traits *wanted = vector->element, *given = (*state_)[slot].traits;
    if (!wanted || wanted->rep != Rep::kObject || value.rep != Rep::kObject) return false;
    return given == core_.traits.null || (given && given->isSubtypeOf(wanted)) ||
           isKnownInstance(value.ref, wanted);
}

// A Vector's element is stored in place only when converting it runs no script.
void CodegenMIR::emitSetElement(PropertySite* site, uint32_t object) {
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
                call(Routine::kSetElement, {target, box(operand(object + 1)), box(value)}, ::toWord(site)));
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

}  // namespace ork2::jit
