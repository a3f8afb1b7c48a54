// Scopes, slots, properties and literals.
#include "vm2/jit/lowering/objects.h"

#include <algorithm>

#include "memory/gc_layout.h"
#include "vm2/core/pool.h"
#include "vm2/exec/late/operations.h"
#include "vm2/exec/layout.h"

namespace ork2::jit {

namespace {

// In a slot of an object.
constexpr Kind storedKindOf(Rep rep) {
    // Only a number is stored as a raw double; atoms, pointers and integers take one word.
    return rep == Rep::kNumber ? Kind::kDouble : Kind::kWord;
}

}  // namespace

// --- Scopes

// As ScopeChain::at finds it.
static KeptScope findScope(const MethodInfo& method, uint32_t index) {
    KeptScope found{};
    const ScopeTypeChain* types = method.declaringTraits->scope;
    // An outer chain's size counts all scopes further out, so an index below it lies outside this
    // chain. With outer sizes 3 and then 1, index 2 goes one chain out (2 < 3, but not 2 < 1) and
    // becomes entry 2 - 1 = 1 there.
    for (; types->outer && index < types->outer->size; types = types->outer) ++found.chainsOut;
    if (types->outer) index -= types->outer->size;
    found.offset = Layout::kScopeValues + index * static_cast<uint32_t>(sizeof(Atom));
    return found;
}

// Follows findScope's answer with loads: the chain of the environment, one load for each chain
// outwards, then the atom itself. The environment and the method are passed in and must belong
// together, as the index is resolved by the method's declared scopes.
Ref ObjectCode::outerScope(Ref env, const MethodInfo& method, uint32_t index) {
    const KeptScope place = findScope(method, index);
    Ref scopes = b_.loadFixed(env, Layout::kEnvScope, true);
    for (uint32_t i = 0; i < place.chainsOut; ++i) scopes = b_.loadFixed(scopes, Layout::kScopeOuter, true);
    return b_.loadFixed(scopes, place.offset, true);
}

// Of the outermost method, an object. It stays the same for the whole call.
Ref ObjectCode::keptScope(uint32_t index) {
    // The count before it is raised is the number that the new variable gets, so the map and the
    // record in keptScopes agree. If the index is there already, nothing is raised and the old
    // number is used.
    const auto [variable, isNew] = keptScopes_.try_emplace(index, b_.mir().variableCount);
    if (isNew) {
        KeptScope kept = findScope(method_, index);
        kept.variable = b_.mir().variableCount++;
        b_.mir().keptScopes.push_back(kept);
    }
    Ref& ref = here_.scopes[index];
    // The use is made once and remembered in here_, so that a further read under the same
    // knowledge shares its Ref.
    if (!ref) ref = b_.use(variable->second, Kind::kWord);
    return ref;
}

// Tries the cheapest way first: a scope known while compiling becomes a constant, a pointer in the
// outermost method comes from a kept variable, and all else is loaded through the environment.
void ObjectCode::emitGetOuterScope(uint32_t index, uint32_t slot, Rep rep) {
    const std::optional<Atom> only = known_.scope(index);
    if (!only && !takenIn_ && isPointerRep(rep)) return write(slot, keptScope(index));
    const Ref atom = only ? b_.word(only->word()) : outerScope(env(), method_, index);
    if (isPointerRep(rep)) return write(slot, toPointer(atom));
    // A scope is held as an atom, so it has to become a Value before it can be converted to what
    // the slot holds.
    const Typed value{valueIn(atom, Rep::kAtom), Rep::kAtom};
    write(slot, rep == Rep::kAtom ? value.ref : rep == Rep::kNumber ? toNumber(value) : toInt(value));
}

// A definition known while compiling is written as a constant. Otherwise the code looks into the
// pool environment's table, which has one word for each name index (index 5 is at byte 20), where
// 0 means that it has not been found yet.
void ObjectCode::emitFindDef(DefinitionSite* site, uint32_t slot) {
    const uint32_t only = known_.definition(site->nameIndex);
    if (only) return write(slot, b_.word(only));
    const Ref definitions =
        b_.loadFixed(b_.loadFixed(ownVTable(), Layout::kVTablePoolEnv), Layout::kPoolEnvDefinitions);
    const Ref known = b_.load(Kind::kWord, definitions, site->nameIndex * sizeof(uint32_t));
    // Bare code does not call the routine: it leaves when the entry is 0, so that what follows can
    // count on a found definition.
    if (isBare()) {
        leaveIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, known, b_.word(0)));
        return write(slot, known);
    }
    // The first two inputs are compared and the third is the result if they differ, so the routine
    // is needed only for an entry of 0.
    write(slot,
          withRoutine(MirOp::kIfUnequal, Routine::kFindDefinition, {known, b_.word(0), known}, toWord(site)));
}

// --- Slots

// What the offsets of the type's slots count from.
Ref ObjectCode::slotBase(Ref object, const Traits* owner) {
    // Slots that move are counted from the end of the instance, because a subclass may put more in
    // front of them. If the owner's instances have 32 bytes and this object's type has 48, the
    // base is object + 16, and offset 24 means byte 40.
    if (!owner->is(Traits::kSlotsMove)) return object;
    const Ref size =
        b_.loadFixed(b_.loadFixed(vtableOf(object), Layout::kVTableTraits), Layout::kTraitsInstanceSize);
    return b_.pure(MirOp::kAdd, Kind::kWord, object,
                   b_.pure(MirOp::kSub, Kind::kWord, size, b_.word(owner->sizeofInstance)));
}

Ref ObjectCode::loadSlot(Ref object, const Traits* owner, uint32_t index) {
    const Traits::SlotInfo& slot = owner->slots()[index];
    const Ref stored = b_.load(storedKindOf(slot.rep), slotBase(object, owner), slot.offset);
    // A box may belong to the slot, and so change: the atom itself serves nobody else.
    const Ref value =
        slot.rep == Rep::kAtom
            ? b_.append({.op = MirOp::kAtomToValue, .kind = Kind::kValue, .variant = true, .in = {stored}})
            : stored;
    // What the pool has recorded for this slot is tied to the Ref of the value that was read, so
    // it follows the value and not the slot.
    const auto likely = method_.pool->likelyFunctions.find({owner, index});
    if (likely != method_.pool->likelyFunctions.end()) here_.likelyFunctions[value] = likely->second;
    return value;
}

void ObjectCode::emitGetSlot(uint32_t object, const Traits* owner, uint32_t index) {
    const Ref holder = read(object);
    // The object is looked into during compilation, so its address must be a constant and not 0. A
    // constant null takes the ordinary path through loadSlot instead of being dereferenced here.
    const std::optional<int64_t> address = b_.constantOf(holder);
    const std::optional<Value> constant =
        address && *address
            ? known_.constantIn(*fromWord<ScriptObject>(static_cast<uint32_t>(*address)), *owner, index)
            : std::nullopt;
    write(object,
          constant ? constantOf(*constant, owner->slots()[index].rep) : loadSlot(holder, owner, index));
}

// A slot with an untyped Value is narrowed to an atom; any other representation is already in the
// form that is stored.
Ref ObjectCode::slotWord(uint32_t slot) {
    return (*state_)[slot].rep() == Rep::kAtom ? toAtom(operand(slot)) : read(slot);
}

void ObjectCode::emitSetSlot(uint32_t object, uint32_t value, const Traits* owner, uint32_t index) {
    noteStore();
    const Traits::SlotInfo& slot = owner->slots()[index];
    const Typed given = operand(value);
    // An untyped slot that is given something other than a pointer gets the whole Value, not a
    // finished atom. Pointers fit into the word as they are.
    const bool storesAny = slot.rep == Rep::kAtom && !isPointerRep(given.rep);
    const Ref stored = storesAny ? box(given) : slotWord(value), base = slotBase(read(object), owner);
    // Slots of integers, booleans and numbers hold nothing that is managed, so they need just a
    // plain store. Atoms and pointers go through the instructions below, which take the address of
    // the slot and have a routine behind them.
    if (slot.rep != Rep::kAtom && !isPointerRep(slot.rep)) return b_.store(base, slot.offset, stored);
    const Ref place = b_.pure(MirOp::kAdd, Kind::kWord, base, b_.word(slot.offset));
    if (storesAny) return void(withRoutine(MirOp::kSetAtom, Routine::kStoreValue, {place, stored}));
    withRoutine(MirOp::kSetPointer, slot.rep == Rep::kAtom ? Routine::kStoreAtom : Routine::kStorePointer,
                {place, stored});
}

// --- Properties

// Where an object keeps its Shape, a Shape has a small number: so it can stand for what is no object.
Ref ObjectCode::shapedObjectIn(Ref value) {
    static_assert(Layout::kObjectShape == Layout::kShapeInside);
    return objectIn(value, toWord(core_.traits.object->shapes.get()));
}

// Where code has the object itself, mostly nobody needs the Value then.
bool ObjectCode::takeAtom(Ref& value) const {
    // The atom may refer to a box whose content changes later, so it can stand for the Value only
    // if nothing has changed since the conversion. On success the caller's Ref is replaced, and
    // the caller must then use the routine that takes an atom.
    if (b_[value].op != MirOp::kAtomToValue || !b_.isUnchangedSince(value)) return false;
    value = b_[value].in[0];
    return true;
}

NamedWay ObjectCode::wayOf(const PropertySite* site) const {
    // The addresses of shapes and prototypes end up in the code, so a single one that may die
    // before the code rules this way out. A place without a shape is no obstacle. If the test
    // fails, the site can still qualify for a way further down.
    if (site->access == Shortcut::Access::kTable && site->places) {
        const auto staysKnown = [&](const Shape* shape) {
            return !shape || known_.outlivesCode(shape->type);
        };
        const auto isFit = [&](const Place& place) {
            return staysKnown(place.shape) && std::ranges::all_of(place.prototypes(), staysKnown);
        };
        if (std::ranges::all_of(*site->places.get(), isFit)) return NamedWay::kPlaces;
    }
    const auto ways = site->known();
    // A site that has met nothing fits no way, though all_of would be true for an empty row: it
    // ends as kAsSiteTells.
    const auto areAll = [&](Shortcut::Access access) {
        return !ways.empty() && std::ranges::all_of(ways, [&](const Shortcut* way) {
            return way->access == access && known_.outlivesCode(way->type);
        });
    };
    if (areAll(Shortcut::Access::kSlot)) return ways.size() == 1 ? NamedWay::kSlot : NamedWay::kSlots;
    if (areAll(Shortcut::Access::kArrayLength)) return NamedWay::kArrayLength;
    if (areAll(Shortcut::Access::kTextLength)) return NamedWay::kTextLength;
    if (ways.size() == 1 && areAll(Shortcut::Access::kClosure)) return NamedWay::kClosure;
    const bool isPair = ways.size() == 1 && site->name.name && areAll(Shortcut::Access::kTable);
    return isPair ? NamedWay::kPair : NamedWay::kAsSiteTells;
}

// Adds to the inputs what the chosen way needs, such as the checked object or the toplevel, and
// appends one instruction that also carries the routine. The order matters: the holder is taken
// from the Value before takeAtom may replace that input by its atom.
Ref ObjectCode::named(MirOp op, Routine routine, Inputs inputs, const PropertySite* site) {
    NamedWay way = wayOf(site);
    if (op == MirOp::kSetNamed && (way == NamedWay::kSlot || way == NamedWay::kSlots)) {
        way = NamedWay::kSlot;  // of the type that came last
        const bool takesNumbers =
            site->rep == Rep::kAtom || site->rep == Rep::kInt || site->rep == Rep::kNumber;
        // A store by slot is made inline only for these three representations. For the others, the
        // routine does all of it.
        if (!takesNumbers) return call(routine, inputs, toWord(site));
    }
    Ref& holder = inputs[MirInstruction::kHolder];
    if (isOfOneType(way)) holder = objectOf(inputs[0], site->type);
    if (way == NamedWay::kClosure) inputs[MirInstruction::kToplevel] = ownToplevel();
    if (way == NamedWay::kPlaces) {
        // Only a place found further up needs the toplevel, so it is not loaded when all places
        // are in the object itself.
        const auto isInherited = [](const Place& place) { return place.above.get(); };
        if (std::ranges::any_of(*site->places.get(), isInherited))
            inputs[MirInstruction::kToplevel] = ownToplevel();
        holder = shapedObjectIn(inputs[0]);
    }
    // Without a holder the instruction still works on the Value, so the atom may be taken only
    // when the object has been found already.
    if (holder && takeAtom(inputs[0])) routine = ofAtom(routine);
    return append({.op = op,
                   .kind = routineInfo(routine).result,
                   .effect = routineInfo(routine).effect,
                   .variant = way,
                   .routine = routine,
                   .likelyDouble = site->rep == Rep::kNumber,
                   .in = inputs,
                   .number = toWord(site)});
}

void ObjectCode::emitSetProperty(PropertySite* site, uint32_t object) {
    const Inputs inputs = {box(operand(object)), box(operand(object + 1))};
    named(MirOp::kSetNamed, Routine::kSetProperty, inputs, site);
}

// --- Literals

// Of names, each with its value behind it.
bool ObjectCode::makeLiteral(const LiteralSite& site, uint32_t first, uint32_t count) {
    // Each pair takes two slots, the name first. All checks come before the first append, so false
    // means that no part of the object has been emitted and the caller can build it another way.
    std::vector<String*> names;
    for (uint32_t slot = first; slot < first + count; slot += 2) {
        String* name = (*state_)[slot].literal;
        if (!name) return false;
        names.push_back(name);
    }
    if (names.size() > Shape::kMaxPlaces) return false;
    const Shape* shape = late::shapeOfLiteral(core_, names, site.room);
    // The object is made as a single block, so the type's size and the room for its places
    // together must not exceed the largest one.
    if (!shape || shape->type->totalSize + shape->extraBytes > GCLayout::kLargestBlock) return false;
    const Ref made = append({.op = MirOp::kNewPlain,
                             .kind = Kind::kWord,
                             .effect = Effect::kWrite,
                             .routine = Routine::kNewPlain,
                             .in = {ownToplevel()},
                             .number = toWord(shape)});
    // The values are the odd slots of the row: with first = 4 and two names, they are read from
    // slots 5 and 7. The shape tells where each place lies.
    for (uint32_t i = 0; i < shape->count; ++i) {
        const Inputs inputs = {made, box(operand(first + 2 * i + 1))};
        withRoutine(MirOp::kStartPlace, Routine::kStartPlace, inputs,
                    shape->firstPlace + i * sizeof(ValueField));
    }
    write(first, box({made, Rep::kObject}));
    return true;
}

void ObjectCode::makeArray(uint32_t first, uint32_t count) {
    // Up to kMostInside elements are started one by one in the new array. A longer row is put into
    // the frame's argument area, and one call makes the array from it.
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
    // This comes last because slot first is also element 0, which has to be read before the array
    // takes its place.
    write(first, box({made, Rep::kObject}));
}

}  // namespace ork2::jit
