// Loops over objects: for-in and `for each`.
//
// The elements of an Array or a Vector, the names of plain objects and extra arguments that are no Array
// (extra_arguments.cpp) are at hand. Behind the last of them the prototypes follow, which mostly show
// nothing.
#include <algorithm>

#include "vm2/core/shape.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/objects.h"

namespace ork2::jit {

Ref ObjectCode::prototypeOf(int32_t classInToplevel) {
    return b_.load(Kind::kWord, b_.loadFixed(ownToplevel(), classInToplevel), Layout::kClassPrototype);
}

void ObjectCode::emitHasNext2(uint32_t objectRegister, uint32_t indexRegister, uint32_t result) {
    // Tries the cheap cases one after the other: extra arguments, an element of an Array, its end,
    // a name of a plain object, an element of a Vector, and last the routine. Each case that
    // succeeds jumps to loop.done. Every block starts from the same kept operands and reads both
    // registers again, since no record from an earlier block can be used there.
    const Kept kept = keepOperands(UINT32_MAX, Locals::kChange);
    const Iteration loop{objectRegister, indexRegister, result, b_.newLabel(), kept};
    if (isLoopOverRest(objectRegister)) takeNextOfRest(loop);

    const LabelId noElement = b_.newLabel(), noPlace = b_.newLabel(), atEnd = b_.newLabel(),
                  other = b_.newLabel();
    const Ref array = objectOf(read(objectRegister), core_.traits.array), index = read(indexRegister);
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, array, b_.word(0)), true, noElement);
    const Ref count = b_.load(Kind::kWord, array, Layout::kArrayElements + Layout::kElementsCount);
    // The index is the number of elements shown so far. With 3 elements an index of 2 shows the
    // last one and becomes 3, and the next turn goes to atEnd. As the comparison is unsigned, a
    // negative index goes there too.
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, index, count), false, atEnd);
    goOnWith(loop, index);

    startBlock(atEnd, kept);
    const Ref usedUp = toPointer(read(objectRegister)), prototype = prototypeOf(Layout::kToplevelArrayClass);
    // Else the loop may still have to show elements that have moved.
    jumpUnlessEqual(read(indexRegister),
                    b_.load(Kind::kWord, usedUp, Layout::kArrayElements + Layout::kElementsCount), other);
    // Names in the Array's own table would still have to be shown, so the loop ends here only if
    // there are none.
    jumpUnlessEqual(b_.load(Kind::kWord, usedUp, Layout::kArrayTable + Layout::kTableCount), b_.word(0),
                    other);
    jumpUnlessEqual(b_.load(Kind::kWord, usedUp, Layout::kObjectDelegate), prototype, other);
    endUnlessPrototypesShow(loop, prototype, other);

    startBlock(noElement, kept);
    takeNextPlace(loop, noPlace);

    startBlock(noPlace, kept);
    takeNextOfVector(loop, other);

    startBlock(other, kept, true);
    // The routine gets the addresses of both registers' values and may change them, so they are
    // stored before the call and loaded again behind it.
    const Ref pair = b_.area(FrameArea::kArguments, 2 * sizeof(Value));
    b_.store(pair, 0, read(objectRegister));
    b_.store(pair, sizeof(Value), box(operand(indexRegister)));
    const Ref second = b_.pure(MirOp::kAdd, Kind::kWord, pair, b_.word(sizeof(Value)));
    b_.def(variableOf(result), call(Routine::kHasNext2, {pair, second, b_.word(state_->pc)}));
    write(objectRegister, b_.load(Kind::kValue, pair, 0));
    write(indexRegister, b_.load(Kind::kWord, pair, sizeof(Value)));
    b_.jump(loop.done);
    startBlock(loop.done, kept);
    // The ways have made different records for the result, so none is held for the slot; what
    // counts is its variable.
    here_.held[result] = {};
}

// The place is at hand, and its index one more.
void ObjectCode::goOnWith(const Iteration& loop, Ref place) {
    write(loop.index, b_.pure(MirOp::kAdd, Kind::kWord, place, b_.word(1)));
    b_.def(variableOf(loop.result), b_.word(true));
    b_.jump(loop.done);
}

// Of an object that is used up, by its prototype: that of Arrays or that of plain objects.
void ObjectCode::endUnlessPrototypesShow(const Iteration& loop, Ref arrays, LabelId other) {
    // The shape of the object prototype is looked at now, and the code compares it again when it
    // runs. If it already shows a name, the quick end could not be taken, so the jump is
    // unconditional.
    const Shape* quiet = toplevel_->objectPrototype()->shape();
    if (!quiet || quiet->nextIndex(0)) return b_.jump(other);
    // For a plain object `arrays` is 0, as no prototype of Arrays lies between it and the last
    // one.
    if (arrays) {
        jumpUnlessEqual(b_.load(Kind::kWord, arrays, Layout::kArrayElements + Layout::kElementsCount),
                        b_.word(0), other);
        const Ref flags = b_.load(Kind::kWord, arrays, Layout::kArrayTable + Layout::kTableFlags);
        // Masked and then compared with the whole mask, so every bit of it has to be set.
        const Ref isQuiet = b_.pure(MirOp::kAnd, Kind::kWord, flags, b_.word(Layout::kTableShowsNothing));
        jumpUnlessEqual(isQuiet, b_.word(Layout::kTableShowsNothing), other);
    }
    const Ref last = prototypeOf(Layout::kToplevelObjectClass);
    jumpUnlessEqual(b_.load(Kind::kWord, last, Layout::kObjectShape), b_.word(toWord(quiet)), other);
    // The end of the loop: the object becomes null, the index 0 and the result false.
    write(loop.object, constantOf(Value::null(), Rep::kAtom));
    write(loop.index, b_.word(0));
    b_.def(variableOf(loop.result), b_.word(false));
    b_.jump(loop.done);
}

// Of a plain object, if the next one has a name that for-in shows.
void ObjectCode::takeNextPlace(const Iteration& loop, LabelId other) {
    const auto equals = [&](Ref word, uint32_t value) {
        return b_.compare(MirOp::kEq, MirOp::kCompareUint, word, b_.word(value));
    };
    const Ref object = objectIn(read(loop.object)), index = read(loop.index);
    b_.jumpIf(equals(object, 0), true, other);
    const Ref shape = b_.load(Kind::kWord, object, Layout::kObjectShape);
    b_.jumpIf(equals(shape, 0), true, other);
    // With this mark the word cannot be read as the address of a Shape, so the test has to come
    // before the first load through it.
    b_.jumpIf(equals(b_.pure(MirOp::kAnd, Kind::kWord, shape, b_.word(Layout::kHadShape)), Layout::kHadShape),
              true, other);
    b_.jumpIf(equals(b_.load(Kind::kWord, shape, Layout::kShapeIsBesideTable), 0), false, other);
    const LabelId atEnd = b_.newLabel();
    const auto word = [&](MirOp op, Ref a, Ref b) { return b_.pure(op, Kind::kWord, a, b); };
    const Ref count = b_.load(Kind::kWord, shape, Layout::kShapeCount);
    // An index of 0 becomes the one that starts with all places there are.
    const Ref isStart = word(MirOp::kShiftRight, word(MirOp::kSub, index, b_.word(1)), b_.word(31));
    const Ref all = word(MirOp::kShiftLeft, count, b_.word(Shape::kNextPlaceBits));
    // The upper bits hold how many places there were at the start, the lower ones the next place.
    // With 3 names the index 0 gives place 0 of 3; goOnWith adds 1 to the packed word, so the next
    // turn finds place 1 and still 3 above it.
    const Ref next = word(MirOp::kOr, index, word(MirOp::kAnd, all, isStart));
    const Ref place = word(MirOp::kAnd, next, b_.word(Shape::kNextPlaceMask));
    const Ref known = word(MirOp::kShiftZeros, next, b_.word(Shape::kNextPlaceBits));
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, place, count), false, atEnd);
    // Names added during the loop are not shown: if the count grows from 3 to 4, place 3 passes
    // the test before but not this one.
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, place, known), false, atEnd);
    // The names lie directly behind the Shape, in 4 bytes each.
    const Ref offset = word(MirOp::kShiftLeft, place, b_.word(2));
    const Ref name = b_.load(Kind::kWord, b_.pure(MirOp::kAdd, Kind::kWord, shape, offset), sizeof(Shape));
    const Ref tag = b_.pure(MirOp::kAnd, Kind::kWord, name, b_.word(Atom::kTagMask));
    // A place whose name is no plain string is left to the slower ways, which decide whether it is
    // shown or passed over.
    b_.jumpIf(equals(tag, Atom::kString), false, other);
    goOnWith(loop, next);

    startBlock(atEnd, loop.kept);
    const Ref delegate = b_.load(Kind::kWord, toPointer(read(loop.object)), Layout::kObjectDelegate);
    // Only an object directly below the standard prototype can end here; with any other, more
    // names may follow.
    jumpUnlessEqual(delegate, prototypeOf(Layout::kToplevelObjectClass), other);
    endUnlessPrototypesShow(loop, 0, other);
}

void ObjectCode::takeNextOfVector(const Iteration& loop, LabelId other) {
    const Ref object = objectIn(read(loop.object)), index = read(loop.index);
    b_.jumpIf(b_.compare(MirOp::kEq, MirOp::kCompareUint, object, b_.word(0)), true, other);
    const Ref flags =
        b_.load(Kind::kWord, b_.loadFixed(vtableOf(object), Layout::kVTableTraits), Layout::kTraitsFlags);
    // Only objects whose traits have this flag hold their length where the next load reads it.
    jumpUnlessEqual(b_.pure(MirOp::kAnd, Kind::kWord, flags, b_.word(Traits::kHoldsRow)),
                    b_.word(Traits::kHoldsRow), other);
    const Ref count = b_.load(Kind::kWord, object, Layout::kVectorLength);
    // A Vector that is used up does not end the loop here but goes to the routine.
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, index, count), false, other);
    goOnWith(loop, index);
}

void ObjectCode::nextName(uint32_t object) {
    write(object, call(Routine::kNextNameAt, {box(operand(object)), read(object + 1)}));
}

// The index counts from 1.
void ObjectCode::nextElement(const PropertySite& site, uint32_t object) {
    // Widened before 1 is taken away: index 1 gives place 0, and an index of 0 gives -1 instead of
    // wrapping round.
    const Ref index = b_.pure(MirOp::kIntToLong, Kind::kLong, read(object + 1));
    const Ref place = b_.pure(MirOp::kSub, Kind::kLong, index, b_.constant(Kind::kLong, 1));
    const auto isIterated = [&](uint32_t local) {
        return isLoopOverRest(local) && here_.held[local].ref == here_.held[object].ref;
    };
    // The object on the stack is the same record as the local of a loop over extra arguments, so
    // it may be the mark kRestInLoop and no real object.
    if (std::ranges::any_of(restUses_.loops, isIterated))
        return write(object, nextOfRest(read(object), place));
    Inputs inputs = {box(operand(object)), place};
    const Storage storage = guessStorage(inputs, site, false);
    write(object, element(MirOp::kGetElement, storage, Routine::kNextValueAt, inputs));
}

// --- Over extra arguments. Their register then holds kRestInLoop, and something else behind the last one.

// Behind the last element the general rule goes on, with the prototype of Arrays in place of one.
void ObjectCode::takeNextOfRest(const Iteration& loop) {
    const LabelId atEnd = b_.newLabel(), showsMore = b_.newLabel(), other = b_.newLabel();
    const Ref object = read(loop.object), index = read(loop.index);
    // The register may hold something else by now, such as the prototype put there below. Then the
    // general ways, which follow at `other`, take over.
    jumpUnlessEqual(object, b_.constant(Kind::kLong, kRestInLoop), other);
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, index, b_.use(*restCount_, Kind::kWord)), false,
              atEnd);
    goOnWith(loop, index);

    startBlock(atEnd, loop.kept);
    endUnlessPrototypesShow(loop, prototypeOf(Layout::kToplevelArrayClass), showsMore);
    startBlock(showsMore, loop.kept, true);
    // Puts the prototype in the register as if it had been the object all along, so that the
    // general ways show its names from the start, within the same turn.
    write(loop.object, box({prototypeOf(Layout::kToplevelArrayClass), Rep::kObject}));
    write(loop.index, b_.word(0));
    b_.jump(other);
    startBlock(other, loop.kept);
}

// Of one that such a loop may be for. The index counts from 1.
Ref ObjectCode::nextOfRest(Ref object, Ref place) {
    // If the object is not the mark, kSelect gives a count of 0, so no place lies below it and no
    // extra argument is taken for an element of another object.
    const Ref count = b_.append({.op = MirOp::kSelect,
                                 .kind = Kind::kWord,
                                 .in = {object, b_.constant(Kind::kLong, kRestInLoop), b_.word(0),
                                        b_.use(*restCount_, Kind::kWord)}});
    return element(MirOp::kGetElement, Storage::kRest, Routine::kNextOfRest,
                   {object, place, count, read(method_.paramCount + 1)});
}

}  // namespace ork2::jit
