// The code that reads slots, and reads and writes the dynamic properties of plain objects, where the site
// found them last.
#include <bit>
#include <utility>

#include "vm2/core/own_box.h"
#include "vm2/core/value.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

bool Generator::hasFixedName(const MirInstruction& record) {
    return record.site()->name.name;
}

// The site holds for the object's type. Leaves the object in rcx and the site's access in rax.
void Generator::matchSite(const MirInstruction& record, Reg object, Label other) {
    objectIn(object, kRcx, other);
    as_.alu(Alu::kCmp, Width::k32, kRax, inMemory(record.site(), Layout::kSiteType));
    as_.jump(Cond::kNotEqual, other);
    as_.extend(kMovzx8, Width::k32, kRax, inMemory(record.site(), Layout::kSiteAccess));
}

// In the table of the properties of the object in rcx, whose access is in rax. Uses rdx too.
Operand Generator::findPair(const MirInstruction& record, Label noTable, Label other) {
    const String* name = record.site()->name.name;
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Shortcut::Access::kTable));
    as_.jump(Cond::kNotEqual, noTable);
    as_.alu(Alu::kAdd, Width::k32, kRcx, inMemory(record.site(), Layout::kSiteOffset));
    as_.mov(Width::k32, kRdx, inMemory(record.site(), Layout::kSitePairIndex));
    as_.alu(Alu::kCmp, Width::k32, kRdx, at(kRcx, Layout::kTableMask));
    as_.jump(Cond::kAbove, other);
    as_.mov(Width::k32, kRax, at(kRcx, Layout::kTablePairs));
    as_.test(Width::k32, kRax, kRax);
    as_.jump(Cond::kEqual, other);
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, kRdx, 3), static_cast<int32_t>(Atom::fromString(name).word()));
    as_.jump(Cond::kNotEqual, other);
    return at(kRax, kRdx, 3, Layout::kPairValue);
}

// Leaves the object in place of the Value or atom that names it. Without a way for null that is 0.
void Generator::takeTag(Reg value, bool isAtom, std::optional<Label> null, Label noObject) {
    if (isAtom) {
        as_.aluImm(Alu::kSub, Width::k32, value, Atom::kObject);
    } else {
        as_.alu(Alu::kSub, Width::k64, value, as_.constant(Value::null().bits()));
    }
    if (null) as_.jump(Cond::kEqual, *null);
    isAtom ? as_.testImm(value, Atom::kTagMask)
           : as_.test(Width::k64, value, as_.constant(~uint64_t{UINT32_MAX} | Atom::kTagMask));
    as_.jump(Cond::kNotEqual, noObject);
}

// By a jump, which is foreseen: so nobody waits for the answer.
void Generator::objectIn(const MirInstruction& record) {
    const bool isAtom = mir_[record.in[0]].kind == Kind::kWord;
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    const Label none = as_.newLabel(), done = as_.newLabel();
    takeTag(result, isAtom, record.otherwise() ? std::optional(none) : std::nullopt, none);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(none);
    as_.movImm(result, record.otherwise());
    as_.jump(done);
}

// The object if it is of the record's type, else 0: by a jump, too.
void Generator::objectOf(const MirInstruction& record) {
    const bool isPointer = mir_[record.in[0]].kind == Kind::kWord && !record.takesAtom();
    const Reg result = asGeneral(registers_.forResultFrom(record.in[0]));
    const Label none = as_.newLabel(), done = as_.newLabel();
    if (!isPointer) takeTag(result, record.takesAtom(), done, none);
    as_.mov(Width::k32, kRax, at(result, Layout::kObjectVTable));
    as_.aluImm(Alu::kCmp, Width::k32, at(kRax, Layout::kVTableTraits), addressOf(record.type()));
    as_.jump(Cond::kNotEqual, none);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(none);
    as_.movImm(result, 0);
    as_.jump(done);
}

// --- Where the site has found the property before the method was compiled

// Of the rep's form. It uses rax and rcx.
void Generator::readMet(Reg to, Operand place, Rep rep, bool likelyDouble) {
    if (rep == Rep::kInt) {
        as_.extend(kMovsx32, Width::k64, to, place);
    } else {
        as_.mov(rep == Rep::kNumber ? Width::k64 : Width::k32, to, place);
    }
    rep == Rep::kAtom ? atomToValueInPlace(to, likelyDouble) : boxInPlace(to, rep);
}

void Generator::getFromSlots(const MirInstruction& record) {
    const Reg object = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    objectIn(object, kRcx, slow.start);
    const auto ways = record.site()->known();
    for (const Shortcut* way : ways) {
        const Label next = way == ways.back() ? slow.start : as_.newLabel();
        as_.aluImm(Alu::kCmp, Width::k32, kRax, addressOf(way->type.get()));
        as_.jump(Cond::kNotEqual, next);
        readMet(result, at(kRcx, static_cast<int32_t>(way->slotOffset())), way->rep, false);
        if (way == ways.back()) break;
        as_.jump(slow.done);
        as_.bind(next);
    }
    as_.bind(slow.done);
}

// --- In the places of Shapes that the site has met

// Uses rax for what does not lie in the object itself.
Operand Generator::placeIn(Operand object, const Shape& shape, uint32_t index) {
    constexpr uint32_t kSize = sizeof(ValueField);
    const bool isInside = index < shape.inside;
    object.disp += static_cast<int32_t>(isInside ? shape.firstPlace + index * kSize : shape.rowAt);
    if (isInside) return object;
    as_.mov(Width::k32, kRax, object);
    return at(kRax, static_cast<int32_t>((index - shape.inside) * kSize));
}

// The newest place that the site has met, in an object that has it in itself. Leaves its offset in rdx.
void Generator::findNewestOffset(const MirInstruction& record, Reg object, Label other) {
    as_.mov(Width::k32, kRdx, inMemory(record.site(), Layout::kSitePlaces));
    as_.mov(Width::k32, kRax, at(object, Layout::kObjectShape));
    as_.alu(Alu::kCmp, Width::k32, kRax, at(kRdx, Layout::kPlaceShape));
    as_.jump(Cond::kNotEqual, other);
    as_.mov(Width::k32, kRdx, at(kRdx, Layout::kPlaceOffset));
    as_.test(Width::k32, kRdx, kRdx);
    as_.jump(Cond::kEqual, other);
}

// Tests one Shape after the other, and writes with `access` what is to be done for each place, or where to go
// if it is none after all. All but the first, which came last, go aside.
template <class IsFit, class Access>
void Generator::forEachPlace(const MirInstruction& record, const SlowPath& slow, Label other, IsFit isFit,
                             Access access) {
    const Reg object = general(record.holder());
    std::vector<const Place*> places;
    for (const Place& place : *record.site()->places.get()) {
        if (place.shape && isFit(place)) places.push_back(&place);
    }
    if (places.empty()) as_.jump(other);
    const Assembler::Section section = as_.section();
    const bool canStepAside = section == Assembler::kMain;
    for (const Place* place : places) {
        const bool isFirst = place == places.front(), isLast = place == places.back();
        const Label next = isLast ? other : as_.newLabel();
        jumpUnlessShaped(at(object), *place->shape, next);
        access(*place, next);
        if (isFirst && canStepAside) {
            as_.bind(slow.done);
            as_.setSection(Assembler::kAside);
        } else if (!isLast || canStepAside) {
            as_.jump(slow.done);
        }
        if (!isLast) as_.bind(next);
    }
    as_.setSection(section);
    if (places.empty() || !canStepAside) as_.bind(slow.done);
}

void Generator::jumpUnlessShaped(Operand object, const Shape& shape, Label target) {
    object.disp += Layout::kObjectShape;
    as_.aluImm(Alu::kCmp, Width::k32, object, addressOf(&shape));
    as_.jump(Cond::kNotEqual, target);
}

void Generator::getFromPlaces(const MirInstruction& record) {
    const Reg object = general(record.holder());
    if (record.toplevel() && !immediate(record.toplevel())) general(record.toplevel());
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    const auto isFit = [](const Place& place) { return !place.later; };
    const Label other = as_.newLabel();
    std::vector<const Place*> inherited;
    forEachPlace(record, slow, other, isFit, [&](const Place& place, Label next) {
        if (place.above) {
            inherited.push_back(&place);
            return getFromLikelyPrototype(record, place, result, next);
        }
        as_.mov(Width::k64, result, placeIn(at(object), *place.shape, place.index));
    });

    // Later objects may have other prototypes of these Shapes, or a Shape that was not there yet.
    const ColdSection cold(as_);
    as_.bind(other);
    for (const Place* place : inherited) {
        const Label next = as_.newLabel();
        searchPrototypes(record, *place, result, next);
        as_.jump(slow.done);
        as_.bind(next);
    }
    findNewestOffset(record, object, slow.start);
    as_.mov(Width::k64, result, at(object, kRdx, 0));
    as_.jump(slow.done);
}

// A prototype counts only for code of the object's toplevel. All plain objects of one toplevel have the same
// VTable, which lives as long as that.
void Generator::jumpUnlessOwn(const MirInstruction& record, Operand object, const Shape& shape,
                              Label target) {
    object.disp += Layout::kObjectVTable;
    const std::optional<int32_t> known = immediate(record.toplevel());
    if (known && shape.type == core_.traits.object) {
        const auto& toplevel = *fromWord<Toplevel>(static_cast<uint32_t>(*known));
        as_.aluImm(Alu::kCmp, Width::k32, object, addressOf(toplevel.objectTable.get()));
    } else {
        as_.mov(Width::k32, kRax, object);
        const Operand toplevel = at(kRax, Layout::kVTableToplevel);
        known ? as_.aluImm(Alu::kCmp, Width::k32, toplevel, *known)
              : as_.alu(Alu::kCmp, Width::k32, general(record.toplevel()), toplevel);
    }
    as_.jump(Cond::kNotEqual, target);
}

// Mostly the prototypes are the very objects that the site has met. Once the object names them they live, and
// what they hold can be read without waiting for the object.
void Generator::getFromLikelyPrototype(const MirInstruction& record, const Place& place, Reg result,
                                       Label other) {
    const auto shapes = place.prototypes();
    Operand holder = at(general(record.holder()));
    for (size_t i = 0; i < shapes.size(); ++i) {
        const auto next = static_cast<int32_t>(place.likelyPrototype(i));
        jumpUnlessOwn(record, holder, i ? *shapes[i - 1] : *place.shape, other);
        holder.disp += Layout::kObjectDelegate;
        as_.aluImm(Alu::kCmp, Width::k32, holder, next);
        as_.jump(Cond::kNotEqual, other);
        holder = at(kNoReg, next);
        jumpUnlessShaped(holder, *shapes[i], other);
    }
    readInherited(place, holder, result, other);
}

void Generator::readInherited(const Place& place, Operand holder, Reg result, Label other) {
    if (!place.isMissing())
        return as_.mov(Width::k64, result, placeIn(holder, *place.prototypes().back(), place.index));
    holder.disp += Layout::kObjectDelegate;
    as_.aluImm(Alu::kCmp, Width::k32, holder, 0);
    as_.jump(Cond::kNotEqual, other);
    as_.movImm(result, Value::undefined().bits());
}

// Other prototypes do as well if they have the same Shapes.
void Generator::searchPrototypes(const MirInstruction& record, const Place& place, Reg result, Label other) {
    Reg holder = general(record.holder());
    const Shape* below = place.shape;
    jumpUnlessShaped(at(holder), *below, other);
    for (const Shape* shape : place.prototypes()) {
        jumpUnlessOwn(record, at(holder), *std::exchange(below, shape), other);
        as_.mov(Width::k32, kRcx, at(holder, Layout::kObjectDelegate));
        as_.test(Width::k32, kRcx, kRcx);
        as_.jump(Cond::kEqual, other);
        jumpUnlessShaped(at(holder = kRcx), *shape, other);
    }
    readInherited(place, at(holder), result, other);
}

// In line unless a new property finds no room.
void Generator::setInPlaces(const MirInstruction& record) {
    const Reg object = general(record.holder()), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    const auto isFit = [](const Place& place) {
        return !place.later || place.later->rowLength() == place.shape->rowLength();
    };
    const Label other = as_.newLabel();
    forEachPlace(record, slow, other, isFit, [&](const Place& place, Label) {
        const Shape& shape = place.later ? *place.later : *place.shape;
        const auto to = [&] {
            return placeIn(at(object), shape, place.later ? place.shape->count : place.index);
        };
        const Label counted = as_.newLabel(), store = as_.newLabel();
        const Operand field = to();
        if (!isUncounted(record.in[1])) jumpIfCounted(value, counted);
        if (!place.later) jumpIfCounted(field, counted, isUncounted(record.in[1]) && !isNumber(record.in[1]));
        as_.bind(store);
        as_.store(Width::k64, field, value);
        if (place.later) {
            as_.storeImm(Width::k32, at(object, Layout::kObjectShape), addressOf(place.later.get()));
        }

        const ColdSection cold(as_);
        as_.bind(counted);
        if (!place.later) as_.mov(Width::k64, kRcx, field);
        recountValue(object, value, place.later, slow.start);
        to();  // once more in rax
        as_.jump(store);
    });

    // Of another Shape only a number over a number.
    const ColdSection cold(as_);
    constexpr auto kAtoms = static_cast<int32_t>(Value::kAtomBase >> kWordBits);
    as_.bind(other);
    findNewestOffset(record, object, slow.start);
    as_.mov(Width::k64, kRax, value);
    as_.shift(Shift::kRight, Width::k64, kRax, kWordBits);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, kAtoms);
    as_.jump(Cond::kEqual, slow.start);
    as_.aluImm(Alu::kCmp, Width::k32, at(object, kRdx, 0, sizeof(uint32_t)), kAtoms);
    as_.jump(Cond::kEqual, slow.start);
    as_.store(Width::k64, at(object, kRdx, 0), value);
    as_.jump(slow.done);
}

// --- In the table of the one object that the record is for

// The pair's value then lies at rcx.
void Generator::findMetPair(const MirInstruction& record, Label other) {
    const PropertySite& site = *record.site();
    const Reg object = general(record.holder());
    const auto table = static_cast<int32_t>(site.tableOffset());
    as_.mov(Width::k32, kRdx, inMemory(record.site(), Layout::kSitePairIndex));
    as_.alu(Alu::kCmp, Width::k32, kRdx, at(object, table + Layout::kTableMask));
    as_.jump(Cond::kAbove, other);
    as_.mov(Width::k32, kRcx, at(object, table + Layout::kTablePairs));
    as_.test(Width::k32, kRcx, kRcx);
    as_.jump(Cond::kEqual, other);
    as_.lea(Width::k64, kRcx, at(kRcx, kRdx, 3, Layout::kPairValue));
    as_.aluImm(Alu::kCmp, Width::k32, at(kRcx, -Layout::kPairValue),
               static_cast<int32_t>(Atom::fromString(site.name.name).word()));
    as_.jump(Cond::kNotEqual, other);
}

// The method remembers the closure that was made last, weakly. Mostly it is this object's. Code of another
// toplevel may have one of its own.
void Generator::getClosure(const MirInstruction& record) {
    const PropertySite& site = *record.site();
    const size_t method = site.dispatchId() * sizeof(Member<MethodEnv>);
    const Reg object = general(record.holder());
    const std::optional<int32_t> toplevel = immediate(record.toplevel());
    const Reg reader = toplevel ? kNoReg : general(record.toplevel());
    const Reg result = generalResult();
    const SlowPath slow = slowPath(record);
    const auto follow = [&](int32_t field) {
        as_.mov(Width::k32, kRax, at(kRax, field));
        as_.test(Width::k32, kRax, kRax);
        as_.jump(Cond::kEqual, slow.start);
    };
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    as_.mov(Width::k32, kRax, at(object, Layout::kObjectVTable));
    const Operand owner = at(kRax, Layout::kVTableToplevel);
    toplevel ? as_.aluImm(Alu::kCmp, Width::k32, owner, *toplevel)
             : as_.alu(Alu::kCmp, Width::k32, reader, owner);
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, kRax, at(kRax, Layout::kVTableMethods + static_cast<int32_t>(method)));
    follow(Layout::kEnvClosures);
    follow(Layout::kClosuresNewest);
    as_.mov(Width::k32, kRax, at(kRax, Layout::kWeakTarget));
    as_.aluImm(Alu::kXor, Width::k32, kRax, Layout::kNoWeakTarget);
    as_.jump(Cond::kEqual, slow.start);
    as_.lea(Width::k32, kRcx, at(object, Atom::kObject));
    as_.alu(Alu::kCmp, Width::k32, kRcx, at(kRax, Layout::kClosureReceiver));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, kRax);
    boxInPlace(result, Rep::kObject);
    as_.bind(slow.done);
}

void Generator::getWhereMet(const MirInstruction& record) {
    const PropertySite& site = *record.site();
    const Reg object = general(record.holder()), result = generalResult();
    const SlowPath slow = slowPath(record);
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    if (record.namedWay() == NamedWay::kSlot) {
        readMet(result, at(object, static_cast<int32_t>(site.slotOffset())), site.rep, false);
    } else {
        findMetPair(record, slow.start);
        readMet(result, at(kRcx), Rep::kAtom, record.likelyDouble);
    }
    as_.bind(slow.done);
}

// In line: a number over a number.
void Generator::setWhereMet(const MirInstruction& record) {
    const PropertySite& site = *record.site();
    const bool isPair = record.namedWay() == NamedWay::kPair, likelyDouble = mir_[record.in[1]].likelyDouble;
    const Reg object = general(record.holder()), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    as_.test(Width::k32, object, object);
    as_.jump(Cond::kEqual, slow.start);
    const auto place = [&] { return at(object, static_cast<int32_t>(site.slotOffset())); };
    if (isPair || site.rep == Rep::kAtom) {
        if (!isPair && site.slotType) {  // an Object: undefined becomes null
            compareWith(value, Value::undefined().bits());
            as_.jump(Cond::kEqual, slow.start);
        }
        isPair ? findMetPair(record, slow.start) : as_.lea(Width::k64, kRcx, place());
        putInPlace(value, likelyDouble, slow.start);
    } else if (site.rep == Rep::kNumber) {
        unboxNumber(kXmm14, value, slow.start, likelyDouble);
        as_.sse(kMovsdStore, kXmm14, place());
    } else {  // int
        compareWith(value, Value::kLeastInteger);
        as_.jump(Cond::kBelow, slow.start);
        as_.store(Width::k32, place(), value);
    }
    as_.bind(slow.done);
}

// Into the atom at rcx: a small integer over what is no box, a fraction into the atom's own box
// (vm2/core/own_box.h).
void Generator::putInPlace(Reg value, bool likelyDouble, Label other) {
    const Label unlikely = as_.newLabel(), noBox = as_.newLabel(), done = as_.newLabel();
    const auto putDouble = [&](Label noDouble) {
        constexpr int32_t kBoxSize = sizeof(double), kPage = region::kPageSize;
        constexpr int32_t kFirstBox = size_classes::firstBlock(size_classes::blocksPerPage(kBoxSize));
        compareWith(value, Value::kAtomBase);
        as_.jump(Cond::kAboveEqual, noDouble);
        as_.mov(Width::k32, kRdx, at(kRcx));
        as_.aluImm(Alu::kSub, Width::k32, kRdx, Atom::kDouble);
        as_.testImm(kRdx, Atom::kTagMask);
        as_.jump(Cond::kNotEqual, noBox);
        as_.mov(Width::k32, kRax, kRdx);
        as_.aluImm(Alu::kAnd, Width::k32, kRax, kPage - 1);
        as_.shift(Shift::kRight, Width::k32, kRax, std::countr_zero(unsigned{kBoxSize}));
        as_.mov(Width::k32, kRcx, kRdx);
        as_.aluImm(Alu::kAnd, Width::k32, kRcx, -kPage);
        as_.testImm(at(kRcx, kRax, 0, int32_t{offsetof(GCPage, states)} - kFirstBox / kBoxSize), kOwnBox);
        as_.jump(Cond::kEqual, other);
        as_.store(Width::k64, at(kRdx), value);
    };
    const auto putInteger = [&](Label noInteger) {
        as_.mov(Width::k64, kRax, value);
        as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kZero - Value::kSmallLimit));
        as_.aluImm(Alu::kCmp, Width::k64, kRax, 2 * Value::kSmallLimit);
        as_.jump(Cond::kAboveEqual, noInteger);
        jumpUnlessPlain(at(kRcx), kRax, other);
        as_.lea(Width::k32, kRax, at(kNoReg, value, Atom::kTagBits, Atom::kInt));
        as_.store(Width::k32, at(kRcx), kRax);
    };
    likelyDouble ? putDouble(unlikely) : putInteger(unlikely);
    as_.bind(done);

    const ColdSection cold(as_);
    as_.bind(unlikely);
    const Label noNumber = as_.newLabel();
    likelyDouble ? putInteger(noNumber) : putDouble(noNumber);
    as_.jump(done);
    as_.bind(noNumber);
    putUncounted(value, other);
    as_.jump(done);
    as_.bind(noBox);
    putWholeDouble(value, other);
    as_.jump(done);
}

// Is the atom itself all there is to it: a small integer, a boolean or undefined?
void Generator::jumpUnlessPlain(Operand atom, Reg scratch, Label other) {
    as_.mov(Width::k32, scratch, atom);
    as_.aluImm(Alu::kAnd, Width::k32, scratch, Atom::kTagMask);
    as_.aluImm(Alu::kSub, Width::k32, scratch, Atom::kUndefined);
    as_.aluImm(Alu::kCmp, Width::k32, scratch, Atom::kInt - Atom::kUndefined);
    as_.jump(Cond::kAbove, other);
}

// Which a counter in an untyped slot mostly is: over a small integer.
void Generator::putWholeDouble(Reg value, Label other) {
    jumpUnlessPlain(at(kRcx), kRax, other);
    smallIntegerIn(value, other);
    as_.lea(Width::k32, kRax, at(kNoReg, kRax, Atom::kTagBits, Atom::kInt));
    as_.store(Width::k32, at(kRcx), kRax);
}

// Undefined and booleans, over what is not counted either.
void Generator::putUncounted(Reg value, Label other) {
    constexpr int32_t kUncounted = Atom::kUndefined;  // a bit of this and all later tags
    static_assert(kCountedTags < 1 << kUncounted);
    as_.mov(Width::k64, kRax, value);
    as_.alu(Alu::kSub, Width::k64, kRax, as_.constant(Value::kAtomBase));
    compareWith(kRax, UINT32_MAX);
    as_.jump(Cond::kAbove, other);
    as_.mov(Width::k32, kRdx, at(kRcx));
    as_.alu(Alu::kAnd, Width::k32, kRdx, kRax);
    as_.testImm(kRdx, kUncounted);
    as_.jump(Cond::kEqual, other);
    as_.store(Width::k32, at(kRcx), kRax);
}

void Generator::setAtom(const MirInstruction& record) {
    const Reg place = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    as_.mov(Width::k32, kRcx, place);
    putInPlace(value, mir_[record.in[1]].likelyDouble, slow.start);
    as_.bind(slow.done);
}

// --- What the site finds out while the code runs

// The property in the object itself, where the site's newest Shape has it. Leaves its address in rcx.
void Generator::findNewestAddress(const MirInstruction& record, Reg object, Label noPlaces, Label other) {
    objectIn(object, kRcx, other);
    as_.mov(Width::k32, kRdx, inMemory(record.site(), Layout::kSitePlaces));
    as_.test(Width::k32, kRdx, kRdx);
    as_.jump(Cond::kEqual, noPlaces);
    findNewestOffset(record, kRcx, other);
    as_.alu(Alu::kAdd, Width::k32, kRcx, kRdx);
}

void Generator::getNamed(const MirInstruction& record) {
    const NamedWay way = record.namedWay();
    if (way == NamedWay::kSlots) return getFromSlots(record);
    if (way == NamedWay::kArrayLength || way == NamedWay::kTextLength) return readLength(record);
    if (way == NamedWay::kPlaces) return getFromPlaces(record);
    if (way == NamedWay::kClosure) return getClosure(record);
    if (isOfOneType(way)) return getWhereMet(record);
    if (!hasFixedName(record)) return call(record);
    const Reg object = general(record.in[0]), result = generalResult();
    const SlowPath slow = slowPath(record);
    const Label noPlaces = as_.newLabel(), noTable = as_.newLabel(), isAtom = as_.newLabel();
    findNewestAddress(record, object, noPlaces, slow.start);
    as_.mov(Width::k64, result, at(kRcx));
    as_.jump(slow.done);
    as_.bind(noPlaces);
    matchSite(record, object, slow.start);
    as_.mov(Width::k32, result, findPair(record, noTable, slow.start));
    as_.bind(isAtom);
    atomToValueInPlace(result);
    as_.bind(slow.done);

    const ColdSection cold(as_);
    as_.bind(noTable);
    const Label noSlot = as_.newLabel();
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Shortcut::Access::kSlot));
    as_.jump(Cond::kNotEqual, noSlot);
    readSlot(record, result, isAtom, slow);
    as_.bind(noSlot);
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Shortcut::Access::kArrayLength));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, at(kRcx, Layout::kArrayLength));
    boxInPlace(result, Rep::kUint);
    as_.jump(slow.done);
}

// Of the object in rcx. Other types take the slow path.
void Generator::readSlot(const MirInstruction& record, Reg result, Label isAtom, const SlowPath& slow) {
    as_.extend(kMovzx8, Width::k32, kRax, inMemory(record.site(), Layout::kSiteRep));
    as_.alu(Alu::kAdd, Width::k32, kRcx, inMemory(record.site(), Layout::kSiteOffset));
    for (const Rep rep : {Rep::kInt, Rep::kNumber, Rep::kObject, Rep::kString}) {
        const Label isOther = as_.newLabel();
        as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(rep));
        as_.jump(Cond::kNotEqual, isOther);
        if (rep == Rep::kInt) {
            as_.extend(kMovsx32, Width::k64, result, at(kRcx));
        } else {
            as_.mov(rep == Rep::kNumber ? Width::k64 : Width::k32, result, at(kRcx));
        }
        boxInPlace(result, rep);
        as_.jump(slow.done);
        as_.bind(isOther);
    }
    as_.aluImm(Alu::kCmp, Width::k32, kRax, static_cast<int32_t>(Rep::kAtom));
    as_.jump(Cond::kNotEqual, slow.start);
    as_.mov(Width::k32, result, at(kRcx));
    as_.jump(isAtom);
}

// In line: a number in place of a number.
void Generator::setNamed(const MirInstruction& record) {
    const NamedWay way = record.namedWay();
    if (way == NamedWay::kPlaces) return setInPlaces(record);
    if (isOfOneType(way)) return setWhereMet(record);
    if (!hasFixedName(record)) return call(record);
    const Reg object = general(record.in[0]), value = general(record.in[1]);
    const SlowPath slow = slowPath(record);
    const Label noPlaces = as_.newLabel();
    findNewestAddress(record, object, noPlaces, slow.start);
    if (!isUncounted(record.in[1])) jumpIfCounted(value, slow.start);
    jumpIfCounted(at(kRcx), slow.start);
    as_.store(Width::k64, at(kRcx), value);
    as_.jump(slow.done);
    as_.bind(noPlaces);
    matchSite(record, object, slow.start);
    as_.lea(Width::k64, kRcx, findPair(record, slow.start, slow.start));
    putInPlace(value, mir_[record.in[1]].likelyDouble, slow.start);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
