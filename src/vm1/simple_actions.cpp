/*
 * Runs a stretch of bytecode in one loop: pushes, arithmetic, comparisons, branches, and reads and
 * stores of members that already have a plain record. runSimpleActions copies the position, the
 * stack top and the tick count into locals, works on those, and writes them back at its single
 * exit. NumberMaker turns double results into atoms, and plainMember finds records from hints
 * instead of a search. The caller has to go on from frame.position, which may be where it was, may
 * be the end, or may stand on an action that needs its own function.
 */
#include <cmath>
#include <cstring>

#include "display/display_list.h"
#include "foundation/numbers.h"
#include "player/core/player.h"
#include "player/movie/timeline_thread.h"
#include "vm1/action_codes.h"
#include "vm1/action_frame.h"

// The second way through the code, beside the functions of each action: most of what loops do, without a call
// for each action and with the top of the stack at hand. Whatever is not simple ends the run in front of the
// action, with nothing changed, and the action's own function does it.
namespace {

// The type bytes inside the operand of a Push. A type that is not listed here ends the run at that
// Push.
enum PushType : uint8_t {
    kNull = 2,
    kUndefined = 3,
    kRegister = 4,
    kBoolean = 5,
    kInteger = 7,
    kConstant8 = 8,
    kConstant16 = 9,
};

// The low three bits of a word are its tag. The OR of two tags is at least the larger one, so a
// single comparison covers both operands. This needs the number tags to be the lowest ones.
bool areNumbers(Ork1Atom a, Ork1Atom b) {
    return ((a.word() | b.word()) & 7) <= Ork1Atom::kDouble;
}

bool areIntegers(Ork1Atom a, Ork1Atom b) {
    return ((a.word() | b.word()) & 7) == Ork1Atom::kInteger;
}

double numberOf(Ork1Atom atom) {
    // The shift is arithmetic: the tag falls away and the sign stays. -3 is held as -24 plus the
    // tag and comes back as -3.
    if (atom.tag() == Ork1Atom::kInteger) return int32_t(atom.word()) >> 3;
    double value;
    std::memcpy(&value, payload(atom.word()), sizeof value);
    return value;
}

// Makes the results of calculations. The cell of an intermediate result that nobody else has seen serves
// again.
class NumberMaker {
  public:
    explicit NumberMaker(GC* gc) : gc_(gc) {}

    // The value has to be worked out before the call, as the callers do in the arguments, because
    // the cell of a or b may be overwritten here. In x * y + z with fractions, the product gets a
    // cell and the sum is written into that same cell.
    Ork1Atom make(double value, Ork1Atom a, Ork1Atom b) {
        if (a.word() == fresh_ || b.word() == fresh_) {
            // Without a last result fresh_ is 0, which an operand whose word is 0 would match. The
            // check keeps spare_ from being wiped out then.
            if (fresh_) spare_ = fresh_;
        }
        // A last result that was not an operand may still be on the stack, so it is forgotten here
        // and its cell is not used again.
        fresh_ = 0;
        // Whole results become small integers where they fit: 1.5 + 1.5 gives the integer 3, and a
        // spare cell waits for the next fraction. NaN is equal to nothing and so gets a cell.
        const int32_t whole = truncToInt(value);
        if (whole == value && Ork1Atom::isSmall(whole)) return Ork1Atom::smallInteger(whole);
        if (!spare_) {
            const Ork1Atom made = Ork1Atom::makeNumber(gc_, value);
            fresh_ = made.word();
            return made;
        }
        fresh_ = spare_;
        spare_ = 0;
        std::memcpy(payload(fresh_), &value, sizeof value);
        return Ork1Atom::fromWord(fresh_);
    }
    void share() { fresh_ = 0; }  // the last result may have been copied

  private:
    GC* gc_;
    // Between calls at most one of the two words is set: whenever make() leaves a fresh_, spare_
    // is 0.
    uint32_t fresh_ = 0;  // word of the last result, on the stack only; 0: none
    uint32_t spare_ = 0;  // of one that is gone
};

// The record of a member that can be read and stored without further questions, or null.
Ork1Property* plainMember(Ork1Machine& machine, Ork1Object* object, Ork1Atom name) {
    if (name.tag() == Ork1Atom::kName) {
        const Ork1String* text = name.text();
        // The hint is kept with the name, not with the object, so it may stem from a different
        // object. It counts only once the bounds check and isPlain() have confirmed the record.
        const uint32_t hint = text->recordHint;
        return hint < object->count && object->records[hint].isPlain(text) ? &object->records[hint] : nullptr;
    }
    if (name.tag() != Ork1Atom::kInteger) return nullptr;
    const uint32_t element = uint32_t(int32_t(name.word()) >> 3);
    const Ork1String* text = machine.keptIndexName(element);
    if (!text) return nullptr;
    // Guesses that elements lie in a row, with firstElement as the place of element 0. If the hint
    // finds the element elsewhere, the distance is kept: element 5 in record 2 gives 2 - 5, which
    // wraps around, and adding 6 for the next element gives record 3.
    uint32_t record = object->firstElement + element;
    if (record < object->count && object->records[record].isPlain(text)) return &object->records[record];
    record = text->recordHint;
    if (record >= object->count || !object->records[record].isPlain(text)) return nullptr;
    object->firstElement = record - element;
    return &object->records[record];
}

bool isFunctionValue(Ork1Atom value) {
    return value.tag() == Ork1Atom::kObject && value.object()->isFunction();
}

}  // namespace

// Each case makes its checks first and changes the position, the top and the slots below it only
// after its last "goto leave". A new case has to keep to that order, or the action's own function
// would start from a half-done state.
void runSimpleActions(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    Ork1ActionContext& context = *frame.context;
    const uint8_t* const data = frame.data;
    const uint32_t end = frame.end;
    uint32_t at = frame.position;
    Ork1Atom* const bottom = frame.stack.begin();
    Ork1Atom* const limit = frame.stack.limit();
    Ork1Atom* top = frame.stack.end();  // the first free slot
    Ork1Atom* const registers = frame.registers;
    const uint32_t registerCount = frame.registerCount;
    Ork1ConstantPool* const pool = context.constantPool;
    const uint32_t constants = pool ? pool->count : 0;
    // Worked out once for the whole run. While either of the two is set, the member and variable
    // cases all end the run.
    const bool membersAreOpen = !machine.mayAccess && !machine.onMemberOfBoundVariable;
    Ork1Object* const locals = membersAreOpen && context.scopeChain && !context.legacyRules
                                   ? context.scopeChain->plainObject()
                                   : nullptr;
    NumberMaker numbers(frame.player.gc);
    uint16_t ticks = machine.actionTicks;
    bool passedOn = true;  // nothing but pushes so far

    // Behind a comparison: follows the If that mostly comes next.
    auto decide = [&](bool result) {
        // The operands are off the stack already, so there is room if the boolean has to be pushed
        // after all. In Less2, Not, If the result goes straight into the branch.
        ++at;
        if (at < end && data[at] == action_code::Not) {
            result = !result;
            ++at;
        }
        if (end - at >= 5 && data[at] == action_code::If) {
            // The offset is a signed little-endian number, counted from behind the five bytes of
            // the If. With the If at 20 and an offset of -10 the target is 15.
            const int64_t target = int64_t{at} + 5 + int16_t(data[at + 3] | data[at + 4] << 8);
            if (!result) {
                at += 5;
                return;
            }
            // A target outside the code is not followed. The boolean is pushed instead, and the
            // loop then meets the If itself, whose case ends the run.
            if (target >= 0 && target <= end) {
                at = uint32_t(target);
                ++ticks;
                return;
            }
        }
        *top++ = Ork1Atom::boolean(result);
    };

    // Branches count ticks, at most one for each turn of the loop, so the 16-bit count stops at
    // 0xFFFF and cannot wrap around. This also brings an endless loop in the code back to the
    // caller.
    while (at < end && ticks != 0xFFFF) {
        const uint8_t code = data[at];
        switch (code) {
            case action_code::Push: {
                if (end - at < 3) goto leave;
                const uint8_t* operand = data + at + 3;
                const uint32_t length = data[at + 1] | data[at + 2] << 8;
                // Every value takes at least one byte of the operand, so "length" bytes cannot
                // push more than "length" values. This one check serves the whole Push.
                if (length > end - at - 3 || uint32_t(limit - top) < length + 1) goto leave;
                const uint8_t* const last = operand + length;
                // Values are written above top, which moves only when the whole operand has been
                // read. If a later value is an unlisted type, cut short or too large for a small
                // integer, the ones before it do not count as pushed.
                Ork1Atom* push = top;
                while (operand < last) {
                    const uint8_t type = *operand++;
                    const ptrdiff_t left = last - operand;
                    if (type == kRegister && left >= 1) {
                        const uint32_t number = *operand++;
                        *push++ = number < registerCount ? registers[number] : Ork1Atom::undefined();
                    } else if (type == kConstant8 && left >= 1) {
                        const uint32_t number = *operand++;
                        *push++ = number < constants ? pool->atoms()[number] : Ork1Atom::undefined();
                    } else if (type == kInteger && left >= 4) {
                        int32_t value;
                        std::memcpy(&value, operand, sizeof value);
                        if (!Ork1Atom::isSmall(value)) goto leave;
                        operand += 4;
                        *push++ = Ork1Atom::smallInteger(value);
                    } else if (type == kConstant16 && left >= 2) {
                        const uint32_t number = operand[0] | operand[1] << 8;
                        operand += 2;
                        *push++ = number < constants ? pool->atoms()[number] : Ork1Atom::undefined();
                    } else if (type == kBoolean && left >= 1) {
                        *push++ = Ork1Atom::boolean(*operand++);
                    } else if (type == kNull) {
                        *push++ = Ork1Atom::null();
                    } else if (type == kUndefined) {
                        *push++ = Ork1Atom::undefined();
                    } else {
                        goto leave;
                    }
                }
                top = push;
                at += 3 + length;
                continue;
            }

            case action_code::StoreRegister: {
                // The operand must be exactly one byte long. Asking for five bytes, though the
                // action has four, lets the code of the next action be read below, where a Pop is
                // done in the same turn.
                if (end - at < 5 || data[at + 1] != 1 || data[at + 2] || data[at + 3] >= registerCount ||
                    top == bottom) {
                    goto leave;
                }
                Ork1Atom* const slot = &registers[data[at + 3]];
                const Ork1Atom value = top[-1];
                *slot = value;
                // The register is written directly, so a collector in the middle of marking has to
                // be told what the slot now holds.
                if (GC::marking()) GC::markStoredInto(slot, payload(value.word()));
                // The register now holds the same cell. Without this the next calculation could
                // write its result into it and change the register.
                numbers.share();
                at += 4;
                if (data[at] == action_code::Pop) {
                    *--top = Ork1Atom::undefined();
                    ++at;
                }
                break;
            }

            case action_code::Pop:
                if (top == bottom) goto leave;
                *--top = Ork1Atom::undefined();
                ++at;
                break;

            case action_code::PushDuplicate:
                if (top == bottom || top == limit) goto leave;
                *top = top[-1];
                ++top;
                numbers.share();
                ++at;
                break;

            case action_code::Add2:
                // Operands that are not both numbers are left to the action's own function. The
                // result takes the slot of the left operand, which is the lower one.
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                top[-2] = numbers.make(numberOf(top[-2]) + numberOf(top[-1]), top[-2], top[-1]);
                --top;
                ++at;
                break;

            case action_code::Subtract:
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                top[-2] = numbers.make(numberOf(top[-2]) - numberOf(top[-1]), top[-2], top[-1]);
                --top;
                ++at;
                break;

            case action_code::Multiply:
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                top[-2] = numbers.make(numberOf(top[-2]) * numberOf(top[-1]), top[-2], top[-1]);
                --top;
                ++at;
                break;

            case action_code::Divide: {
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                const double divisor = numberOf(top[-1]);
                // Division by zero, negative zero included, is left to the action's own function.
                if (divisor == 0) goto leave;
                top[-2] = numbers.make(numberOf(top[-2]) / divisor, top[-2], top[-1]);
                --top;
                ++at;
                break;
            }

            case action_code::Modulo: {
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                const double dividend = numberOf(top[-2]), divisor = numberOf(top[-1]);
                // Whole numbers, the usual case, need no library call.
                constexpr double kExact = 9007199254740992.0;
                // Below this limit a double converts to int64_t without overflow, and comparing it
                // with the converted value shows whether it was whole. 7 and 3 give 1 by integer
                // remainder; 7.5 becomes 7, differs, and goes to safeFmod, as do NaN, a zero
                // divisor and very large numbers.
                const int64_t left = std::fabs(dividend) < kExact ? int64_t(dividend) : 0;
                const int64_t right = std::fabs(divisor) < kExact ? int64_t(divisor) : 0;
                const bool whole = right && double(left) == dividend && double(right) == divisor;
                top[-2] = numbers.make(whole ? double(left % right) : safeFmod(dividend, divisor), top[-2],
                                       top[-1]);
                --top;
                ++at;
                break;
            }

            case action_code::Increment:
            case action_code::Decrement: {
                if (top == bottom || top[-1].tag() != Ork1Atom::kInteger) goto leave;
                const int32_t value = top[-1].integer() + (code == action_code::Increment ? 1 : -1);
                // One step past the range of small integers would need a cell, so the run ends in
                // front of the action.
                if (!Ork1Atom::isSmall(value)) goto leave;
                top[-1] = Ork1Atom::smallInteger(value);
                ++at;
                break;
            }

            case action_code::Less2:
            case action_code::Greater: {
                if (top - bottom < 2 || !areNumbers(top[-1], top[-2])) goto leave;
                const bool less = code == action_code::Less2;
                // a > b is worked out as b < a, so one comparison serves both actions.
                const Ork1Atom left = less ? top[-2] : top[-1], right = less ? top[-1] : top[-2];
                if (areIntegers(left, right)) {
                    top -= 2;
                    // With equal tags in the low bits, the words are in the same order as the
                    // integers in them, and no shift is needed.
                    decide(int32_t(left.word()) < int32_t(right.word()));
                } else {
                    const double first = numberOf(left), second = numberOf(right);
                    // NaN is neither less nor greater, so there is no boolean to decide on. This
                    // has to be found out before the operands are dropped.
                    if (std::isunordered(first, second)) goto leave;
                    top -= 2;
                    decide(first < second);
                }
                break;
            }

            case action_code::Equals2:
            case action_code::StrictEquals: {
                if (top - bottom < 2) goto leave;
                const Ork1Atom left = top[-2], right = top[-1];
                if (areNumbers(left, right)) {
                    top -= 2;
                    decide(numberOf(left) == numberOf(right));
                } else if (left == right && (left.isNull() || left.isUndefined())) {
                    top -= 2;
                    decide(true);
                } else {
                    goto leave;
                }
                break;
            }

            case action_code::Not:
                if (top == bottom || top[-1].type() != Ork1Atom::kBoolean) goto leave;
                --top;
                decide(!top->isTrue());
                break;

            case action_code::If: {
                if (end - at < 5 || top == bottom || top[-1].type() != Ork1Atom::kBoolean) goto leave;
                const int64_t target = int64_t{at} + 5 + int16_t(data[at + 3] | data[at + 4] << 8);
                // A target equal to end is allowed and simply finishes the loop.
                if (target < 0 || target > end) goto leave;
                at = (--top)->isTrue() ? uint32_t(target) : at + 5;
                ++ticks;
                break;
            }

            case action_code::Jump: {
                if (end - at < 5) goto leave;
                const int64_t target = int64_t{at} + 5 + int16_t(data[at + 3] | data[at + 4] << 8);
                if (target < 0 || target > end) goto leave;
                at = uint32_t(target);
                ++ticks;
                break;
            }

            case action_code::GetVariable: {
                if (!locals || top == bottom || top[-1].tag() != Ork1Atom::kName) goto leave;
                const Ork1Property* record = plainMember(machine, locals, top[-1]);
                // A record whose value is undefined does not count as an answer here; the action's
                // own function looks further.
                if (!record || !top[-1].text()->isKnownAsPlain() || record->value.get().isUndefined())
                    goto leave;
                top[-1] = record->value;
                ++at;
                break;
            }

            case action_code::SetVariable: {
                if (!locals || top - bottom < 2 || top[-2].tag() != Ork1Atom::kName) goto leave;
                Ork1Property* record = plainMember(machine, locals, top[-2]);
                if (!record || !top[-2].text()->isKnownAsPlain()) goto leave;
                record->setValue(top[-1]);
                // The variable now shares the cell of the value, so later calculations must not
                // write into it.
                numbers.share();
                *--top = Ork1Atom::undefined();
                --top;
                ++at;
                break;
            }

            case action_code::GetMember: {
                if (!membersAreOpen || top - bottom < 2 || top[-2].tag() != Ork1Atom::kObject) goto leave;
                Ork1Object* object = top[-2].object();
                const Ork1Property* record = plainMember(machine, object, top[-1]);
                if (!record || !object->ownValue.get().isUndefined() || record->value.get().isUndefined()) {
                    goto leave;
                }
                // The member's value takes the slot of the object, and the name's slot becomes the
                // first free one.
                --top;
                top[-1] = record->value;
                ++at;
                break;
            }

            case action_code::SetMember: {
                if (!membersAreOpen || top - bottom < 3 || top[-3].tag() != Ork1Atom::kObject) goto leave;
                Ork1Object* object = top[-3].object();
                const Ork1Atom name = top[-2], value = top[-1];
                Ork1Property* record = plainMember(machine, object, name);
                // No record means that the store would add a member, so this case only changes
                // existing ones. Functions, shared data objects, objects with a change list and
                // objects with a value of their own need more than a plain store.
                if (!record || isFunctionValue(value) || object->kind == kSharedDataObject ||
                    object->ext->changeList || !object->ownValue.get().isUndefined()) {
                    goto leave;
                }
                // Setting the length of an array by name can remove elements, so one record is not
                // enough for it. Integer names need neither of these checks.
                if (name.tag() == Ork1Atom::kName &&
                    (!name.text()->isKnownAsPlain() ||
                     (object->kind == kArrayObject && name == machine.names.length))) {
                    goto leave;
                }
                record->setValue(value);
                numbers.share();
                top[-1] = top[-3] = Ork1Atom::undefined();
                top -= 3;
                ++at;
                break;
            }

            default:
                goto leave;
        }
        // Push skips this line by "continue", so a run of nothing but pushes leaves the target's
        // lastLookupName as it was.
        passedOn = false;
    }
// Reached by falling out of the loop as well as by the jumps. In both cases the position is that
// of the first action not done, or the end.
leave:
    frame.position = at;
    frame.stack.setEnd(top);
    machine.actionTicks = ticks;
    if (!passedOn && frame.target) frame.target->lastLookupName = Ork1Atom::undefined();
}
