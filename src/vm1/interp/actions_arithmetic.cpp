/*
 * Runs the actions that calculate, compare and convert. Operands come from frame.stack and are
 * converted by frame.machine; the result is pushed, or a truth value is handed to frame.answer.
 * The helpers for two operands pop both before they convert either. Which side is converted first
 * differs between actions and is fixed by named locals, since C++ leaves the order of evaluation
 * of function arguments open.
 */
#include <cmath>

#include "foundation/clock.h"
#include "foundation/noise.h"
#include "foundation/numbers.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/interp/action_frame.h"

// The top of the stack is the right operand.
namespace {

struct Numbers {
    double left, right;
};

Numbers popNumbers(ActionFrame& frame) {
    // Declarators are evaluated from left to right, so the first pop yields the right operand. The
    // right one is also converted first.
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    const double second = frame.machine.toNumber(right);
    return {frame.machine.toNumber(left), second};
}

template <class Operation>
void calculate(ActionFrame& frame, Operation&& operation) {
    const Numbers numbers = popNumbers(frame);
    frame.stack.push(Ork1Atom::makeNumber(frame.player.gc, operation(numbers.left, numbers.right)));
}

// Both operands are cut to 32 bits, the right one first, and the result is signed.
template <class Operation>
void calculateBits(ActionFrame& frame, Operation&& operation) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    const int32_t second = frame.machine.toInt32(right);
    const int32_t result = operation(frame.machine.toInt32(left), second);
    frame.stack.push(Ork1Atom::makeInteger(frame.player.gc, result));
}

void step(ActionFrame& frame, int by) {
    frame.stack.push(frame.machine.number(frame.machine.toNumber(frame.stack.pop()) + by));
}

// Asks the version of the context, whereas other actions here use frame.version.
bool isBelow6(const ActionFrame& frame) {
    return frame.context->version < 6;
}

}  // namespace

namespace actions {

// --- Numbers

void Add(ActionFrame& frame) {
    calculate(frame, [](double a, double b) { return a + b; });
}

void Subtract(ActionFrame& frame) {
    calculate(frame, [](double a, double b) { return a - b; });
}

void Multiply(ActionFrame& frame) {
    calculate(frame, [](double a, double b) { return a * b; });
}

void Divide(ActionFrame& frame) {
    const double divisor = frame.machine.toNumber(frame.stack.pop());
    const Ork1Atom dividend = frame.stack.pop();
    // Negative zero compares equal to 0 and takes this path too. The dividend has been popped but
    // is not converted, and the text takes the place of the quotient.
    if (divisor == 0 && frame.context->legacyRules) {
        return frame.stack.push(frame.machine.text("#ERROR#", frame.version));
    }
    frame.stack.push(frame.machine.number(frame.machine.toNumber(dividend) / divisor));
}

void Modulo(ActionFrame& frame) {
    calculate(frame, safeFmod);
}

void Increment(ActionFrame& frame) {
    step(frame, 1);
}

void Decrement(ActionFrame& frame) {
    step(frame, -1);
}

void RandomNumber(ActionFrame& frame) {
    const double limit = frame.machine.toNumber(frame.stack.pop());
    // Clamped before the conversion, as a larger double does not fit an int32_t: 5e9 becomes
    // 2147483647. NaN fails the comparison and goes to truncToInt.
    const int32_t n = limit > 0x7FFFFFFF ? 0x7FFFFFFF : truncToInt(limit);
    frame.stack.push(frame.machine.integer(randomInt(n, &frame.player.globals->random)));
}

void GetTime(ActionFrame& frame) {
    // The mask keeps the result from being negative. The time starts again at 0 after 2^31
    // milliseconds, which is nearly 25 days.
    frame.stack.push(
        frame.machine.integer(int32_t(millisecondsSince(frame.player.scriptRun.timerBase) & INT32_MAX)));
}

// Numbers are added. With a text on either side, or an object that stands for one, the texts are joined.
void Add2(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    // If neither tag lies above kDouble, there is nothing to turn into a primitive and no text to
    // join, and the sum follows directly.
    if (right.tag() > Ork1Atom::kDouble || left.tag() > Ork1Atom::kDouble) {
        const auto hint = isBelow6(frame) ? Ork1Machine::kNumberHint : Ork1Machine::kNoHint;
        Ork1Atom primitive;
        // When toPrimitive fails, the operand stays as it was and is converted by toString or
        // toNumber below. The right side goes first.
        if (machine.toPrimitive(right, &primitive, hint)) right = primitive;
        if (machine.toPrimitive(left, &primitive, hint)) left = primitive;
        if (right.isText() || left.isText()) {
            Ork1String* second = machine.toString(right);
            Ork1String* joined = Ork1String::concat(machine.toString(left), second);
            // Without a joined text nothing is pushed: the scripts are aborted instead.
            if (!joined) {
                frame.player.scriptRun.abortScripts = true;
                return;
            }
            return frame.stack.push(Ork1Atom::string(joined));
        }
    }
    const double second = machine.toNumber(right);
    frame.stack.push(Ork1Atom::makeNumber(frame.player.gc, machine.toNumber(left) + second));
}

// --- Bits

void BitAnd(ActionFrame& frame) {
    calculateBits(frame, [](int32_t a, int32_t b) { return a & b; });
}

void BitOr(ActionFrame& frame) {
    calculateBits(frame, [](int32_t a, int32_t b) { return a | b; });
}

void BitXor(ActionFrame& frame) {
    calculateBits(frame, [](int32_t a, int32_t b) { return a ^ b; });
}

void BitLShift(ActionFrame& frame) {
    // Only the low five bits of the count matter, so 33 shifts by 1 and -1 by 31. The shift is
    // done unsigned, so that bits move into the sign without signed overflow.
    calculateBits(frame, [](int32_t a, int32_t b) { return int32_t(uint32_t(a) << (b & 31)); });
}

void BitRShift(ActionFrame& frame) {
    // Copies of the sign move in from the left: -8 shifted by 1 gives -4.
    calculateBits(frame, [](int32_t a, int32_t b) { return a >> (b & 31); });
}

// Does not use calculateBits, whose int32_t result could not hold the upper half of the unsigned
// range.
void BitURShift(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    const int32_t places = frame.machine.toInt32(right) & 31;
    const uint32_t result = uint32_t(frame.machine.toInt32(left)) >> places;
    // For -1 shifted by 0, versions 8 and 9 give -1 and the others 4294967295. The 64 bits carry
    // the larger value to machine.integer unharmed.
    const bool readsSigned = frame.version == 8 || frame.version == 9;
    frame.stack.push(frame.machine.integer(readsSigned ? int64_t{int32_t(result)} : int64_t{result}));
}

// --- Comparisons and logic

void Equals(ActionFrame& frame) {
    // NaN on either side makes the answer false, even against another NaN.
    const Numbers numbers = popNumbers(frame);
    frame.answer(numbers.left == numbers.right);
}

void Less(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    // Here the left operand is converted first, unlike in popNumbers.
    const double first = frame.machine.toNumber(left);
    frame.answer(first < frame.machine.toNumber(right));
}

void Less2(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    frame.answer(frame.machine.lessThan(left, right));
}

void Greater(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    // Greater is lessThan with the sides exchanged: 5 > 3 is asked as 3 < 5.
    frame.answer(frame.machine.lessThan(right, left));
}

void Equals2(ActionFrame& frame) {
    Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    // Below version 6 both sides are first reduced to primitives with the number hint, in place.
    // From 6 on, equals gets them as they were popped.
    if (isBelow6(frame)) {
        frame.machine.toPrimitive(right, &right, Ork1Machine::kNumberHint);
        frame.machine.toPrimitive(left, &left, Ork1Machine::kNumberHint);
    }
    frame.answer(frame.machine.equals(right, left));
}

void StrictEquals(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    frame.answer(frame.machine.strictEquals(left, right));
}

void InstanceOf(ActionFrame& frame) {
    const Ork1Atom constructor = frame.stack.pop(), value = frame.stack.pop();
    frame.answer(frame.machine.instanceOf(value, constructor));
}

void And(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    // Both operands have left the stack by now, so the short circuit skips just the conversion:
    // the left one is not converted when the right one is false. In Or it is skipped when the
    // right one is true.
    frame.answer(frame.machine.toBoolean(right) && frame.machine.toBoolean(left));
}

void Or(ActionFrame& frame) {
    const Ork1Atom right = frame.stack.pop(), left = frame.stack.pop();
    frame.answer(frame.machine.toBoolean(right) || frame.machine.toBoolean(left));
}

void Not(ActionFrame& frame) {
    frame.stack.push(Ork1Atom::boolean(!frame.machine.toBoolean(frame.stack.pop())));
}

// --- Conversions

void ToInteger(ActionFrame& frame) {
    frame.stack.push(frame.machine.integer(frame.machine.toInt32(frame.stack.pop())));
}

void ToNumber(ActionFrame& frame) {
    frame.stack.push(frame.machine.number(frame.machine.toNumber(frame.stack.pop())));
}

void ToString(ActionFrame& frame) {
    frame.stack.push(Ork1Atom::string(frame.machine.toString(frame.stack.pop())));
}

void TypeOf(ActionFrame& frame) {
    frame.stack.push(frame.machine.typeOf(frame.stack.pop()));
}

}  // namespace actions
