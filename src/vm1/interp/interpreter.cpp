// Runs decoded instructions.
//
// What an action does is said by its function in actions_*.cpp. The most frequent ones also have a shortcut
// here for their usual case, with the top of the stack at hand. A shortcut either does the whole action and
// moves on, or answers false with nothing changed, and the action's function is called.
#include <cmath>
#include <functional>

#include "foundation/numbers.h"
#include "player/calls/debug.h"
#include "player/core/script_run.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/action_records.h"
#include "vm1/interp/plain_members.h"
#include "vm1/object/code_cache.h"

namespace {

using Instruction = Ork1Instruction;
using enum Instruction::Operation;
using enum Instruction::Source;

// By action code; null: the code is passed over.
constexpr auto kActions = [] {
    std::array<void (*)(ActionFrame&), 256> table{};
#define ACTION(code, name, operands) table[code] = actions::name;
#include "vm1/interp/actions.def"
    return table;
}();

constexpr uint32_t kTicksPerPause = 1024;
// An action without a shortcut may take any time: a filter over a large bitmap, the search in a huge text.
constexpr uint32_t kActionsPerClockReading = 64;

// Every so many actions and branches. Marking goes on when new pages are asked for, and code that lives on
// freed blocks asks for none; until it ends every store pays for it.
[[gnu::cold, gnu::noinline]] void takePause(Ork1Machine& machine) {
    if (machine.actionTicks == 0) machine.player.checkScriptTimeout();
    if (GC::marking()) machine.player.gc->step();
    if (machine.debugging.attention) debug_calls::poll(machine.player);
}

// Calls the action's function. False: the code does not simply go on with the next instruction.
bool perform(ActionFrame& frame, Instruction* instruction) {
    Ork1Machine& machine = frame.machine;
    ActionRecord record;
    record.read(frame.data, instruction->position, frame.end);
    frame.position = instruction->position;
    frame.operands = record.operands;
    frame.operandLength = record.operandLength;
    frame.next = record.next;
    if (!instruction->knowsName) frame.lookupName = Ork1Atom::undefined();
    if (auto* action = kActions[record.code]) action(frame);
    if (++machine.actionTicks % kTicksPerPause == 0) takePause(machine);
    if (++machine.performedActions % kActionsPerClockReading == 0 &&
        !frame.player.scriptRun.installingClassLibrary)
        frame.player.checkScriptTimeout();

    frame.position = frame.next;
    if (frame.contextPushed) {
        frame.entry->suspend(frame.next, instruction + 1);
        return false;
    }
    if (frame.returned || frame.listAborted || frame.player.scriptRun.abortScripts || machine.unwindState)
        return false;
    frame.followTarget();
    return frame.next == record.next;
}

// Where a branch that is taken for the first time leads. Null: out of the block, so through the action loop.
[[gnu::cold, gnu::noinline]] Instruction* link(ActionFrame& frame, Instruction* branch) {
    Ork1StretchStart place = static_cast<Ork1Stretch*>(GC::findContainer(branch))->place;
    if (!place.staysInBlock(branch->position)) return nullptr;
    place.position = branch->position;
    Instruction* destination = frame.entry->decoded->instructionsAt(frame.machine, place);
    branch->link = toWord(destination);
    if (GC::marking()) GC::markStoredInto(&branch->link, destination);
    return destination;
}

// The debugger looks at the line, and may let the script wait there. Null: the code ends here.
[[gnu::cold, gnu::noinline]] Instruction* enterLine(ActionFrame& frame, Instruction* line) {
    Ork1StretchStart place = static_cast<Ork1Stretch*>(GC::findContainer(line))->place;
    frame.position = place.position = line->position;
    if (!debug_calls::reachLine(frame.player)) frame.player.scriptRun.abortScripts = true;
    frame.listAborted |= !frame.entry->code;  // the debugger may have taken the clip away
    if (frame.player.scriptRun.abortScripts || frame.listAborted) return nullptr;
    if (place.debugForm == frame.machine.debugging.form) return line + 1;
    place.debugForm = frame.machine.debugging.form;  // it wants to hear of other things, or has gone
    Instruction* const first = frame.entry->decoded->instructionsAt(frame.machine, place);
    return first && first->form == Instruction::formOf(kLine, kStack) ? first + 1 : first;
}

// What is not where the instruction's hint says is looked for outside the loop.
[[gnu::noinline]] PlainMember findVariableToStore(const ActionFrame& frame, Ork1String* name,
                                                  uint32_t& hint) {
    return findPlainVariable(frame.machine, *frame.context, frame.target, name, kObstaclesToStoring, hint);
}

[[gnu::noinline]] Ork1Property* findVariableToRead(const ActionFrame& frame, Ork1String* name,
                                                   uint32_t& hint) {
    const uint16_t obstacles = frame.obstaclesToReading;
    const PlainMember found =
        findPlainVariable(frame.machine, *frame.context, frame.target, name, obstacles, hint);
    return found ? found.record : findPlainGlobal(frame.machine, found, name, obstacles, hint).record;
}

[[gnu::noinline]] Ork1Property* findMember(const ActionFrame& frame, Ork1Object* object, Ork1String* name,
                                           uint32_t& hint) {
    return findPlainMember(frame.machine, object, name, frame.obstaclesToReading, hint).record;
}

bool areIntegers(Ork1Atom a, Ork1Atom b) {
    return ((a.word() | b.word()) & 7) == Ork1Atom::kInteger;
}

bool areNumbers(Ork1Atom a, Ork1Atom b) {
    return ((a.word() | b.word()) & 7) <= Ork1Atom::kDouble;
}

int32_t integerOf(Ork1Atom atom) {
    return int32_t(atom.word()) >> 3;
}

double numberOf(Ork1Atom atom) {
    return atom.tag() == Ork1Atom::kInteger ? integerOf(atom) : *payload<double>(atom.word());
}

bool isNothing(Ork1Atom value) {
    return value == Ork1Atom::null() || value == Ork1Atom::undefined();
}

// Whole numbers, the usual case, need no library call.
[[gnu::noinline]] double remainderOf(double dividend, double divisor) {
    constexpr double kExact = 9007199254740992.0;
    const int64_t left = std::fabs(dividend) < kExact ? int64_t(dividend) : 0;
    const int64_t right = std::fabs(divisor) < kExact ? int64_t(divisor) : 0;
    const bool whole = right && double(left) == dividend && double(right) == divisor;
    return whole ? double(left % right) : safeFmod(dividend, divisor);
}

// Makes the results of calculations. The cell of an intermediate result that nobody else has seen serves
// again.
class NumberMaker {
  public:
    Ork1Atom make(GC* gc, double value, Ork1Atom a, Ork1Atom b) {
        if (fresh_ && (a.word() == fresh_ || b.word() == fresh_)) spare_ = fresh_;
        fresh_ = 0;
        const int32_t whole = truncToInt(value);
        if (whole == value && Ork1Atom::isSmall(whole)) return Ork1Atom::smallInteger(whole);
        if (spare_) {
            fresh_ = std::exchange(spare_, 0);
            *payload<double>(fresh_) = value;
        } else {
            fresh_ = Ork1Atom::makeNumber(gc, value).word();
        }
        return Ork1Atom::fromWord(fresh_);
    }
    void share() { fresh_ = 0; }  // the last result may have been copied

  private:
    uint32_t fresh_ = 0;  // word of the last result, on the stack only; 0: none
    uint32_t spare_ = 0;  // of one that is gone
};

class Interpreter {
  public:
    Interpreter(ActionFrame& frame, Instruction* first) : frame_(frame), stack_(frame.stack), at_(first) {
        takeStack();
    }

    void run() {
#define SHORTCUT(operation, shortcut)                  \
    case Instruction::formOf(operation, kStack):       \
        if (isEmpty()) break;                          \
        operand = *--top_;                             \
        if (shortcut) continue;                        \
        ++top_;                                        \
        break;                                         \
    case Instruction::formOf(operation, kConstant):    \
        operand = at_->constant;                       \
        if (shortcut) continue;                        \
        push(operand);                                 \
        break;                                         \
    case Instruction::formOf(operation, kRegister):    \
        operand = frame_.registers[at_->fromRegister]; \
        if (shortcut) continue;                        \
        push(operand);                                 \
        break;

        for (Ork1Atom operand; at_;) {
            switch (at_->form) {
                SHORTCUT(kAction, false)
                SHORTCUT(kPush, answer(operand))
                SHORTCUT(kPop, advance())
                SHORTCUT(kDuplicate, duplicate(operand))
                SHORTCUT(kSwap, swap(operand))
                SHORTCUT(kCopyToRegister, copyToRegister(operand))
                SHORTCUT(kMoveToRegister, moveToRegister(operand))
                SHORTCUT(kAdd, calculate(operand, std::plus()))
                SHORTCUT(kSubtract, calculate(operand, std::minus()))
                SHORTCUT(kMultiply, calculate(operand, std::multiplies()))
                SHORTCUT(kDivide, divide(operand))
                SHORTCUT(kModulo, modulo(operand))
                SHORTCUT(kIncrement, step(operand, 1))
                SHORTCUT(kDecrement, step(operand, -1))
                SHORTCUT(kBitAnd, calculateBits(operand, std::bit_and()))
                SHORTCUT(kBitOr, calculateBits(operand, std::bit_or()))
                SHORTCUT(kBitXor, calculateBits(operand, std::bit_xor()))
                SHORTCUT(kShiftLeft,
                         calculateBits(operand, [](int32_t a, int32_t b) { return a << (b & 31); }))
                SHORTCUT(kShiftRight,
                         calculateBits(operand, [](int32_t a, int32_t b) { return a >> (b & 31); }))
                SHORTCUT(kLess, compare(operand, std::less()))
                SHORTCUT(kGreater, compare(operand, std::greater()))
                SHORTCUT(kEquals, compare(operand, std::equal_to()) || equalsNothing(operand))
                SHORTCUT(kStrictEquals, compare(operand, std::equal_to()))
                SHORTCUT(kNot, answer(Ork1Atom::boolean(!isTrue(operand))))
                SHORTCUT(kIf, branchIf(isTrue(operand)))
                SHORTCUT(kIfNot, branchIf(!isTrue(operand)))
                SHORTCUT(kReturn, finish(operand))
                SHORTCUT(kGetVariable, getVariable(operand))
                SHORTCUT(kSetVariable, setVariable(operand))
                SHORTCUT(kGetMember, getMember(operand))
                SHORTCUT(kSetMember, setMember(operand))
                case Instruction::formOf(kJump, kStack):
                    branchIf(true);
                    continue;
                case Instruction::formOf(kLeave, kStack):
                    countTick();
                    leave(at_->position);
                    continue;
                case Instruction::formOf(kLine, kStack):
                    reachLine();
                    continue;
                default:
                    __builtin_unreachable();
            }
            if (!takeLongWay()) return;
        }
#undef SHORTCUT
        returnStack();
    }

  private:
    // --- The stack

    Ork1Machine& machine() const {
        return frame_.machine;
    }
    void takeStack() {
        top_ = stack_.end();
    }
    void returnStack() {
        stack_.setEnd(top_);
    }
    bool holds(ptrdiff_t count) const {
        return top_ - stack_.begin() >= count;
    }
    bool isEmpty() const {
        return top_ == stack_.begin();
    }

    void push(Ork1Atom value) {
        if (top_ == stack_.limit()) [[unlikely]] {
            returnStack();
            if (!stack_.grow()) return;
            takeStack();
        }
        *top_++ = value;
    }

    // --- Going on. All but takeLongWay() answer true, for the shortcut that ends with them

    bool advance() {
        ++at_;
        return true;
    }

    void reachLine() {
        if (!machine().debugging.attention) {
            ++at_;
            return;
        }
        numbers_.share();
        returnStack();
        at_ = enterLine(frame_, at_);
        takeStack();
    }

    bool answer(Ork1Atom result) {
        push(result);
        return advance();
    }

    bool replaceTop(Ork1Atom result) {
        top_[-1] = result;
        return advance();
    }

    bool leave(uint32_t position) {
        frame_.position = position;
        at_ = nullptr;
        return true;
    }

    // It counts as a tick: native code may call a function without branches again and again.
    bool finish(Ork1Atom result) {
        if (frame_.context->tryBlocks || (machine().actionTicks + 1) % kTicksPerPause == 0) return false;
        ++machine().actionTicks;
        push(result);
        frame_.returned = true;
        return leave(at_->position);
    }

    // True after a pause: the action loop has to look at what happened meanwhile.
    bool countTick() {
        if (++machine().actionTicks % kTicksPerPause) [[likely]]
            return false;
        returnStack();
        takePause(machine());
        takeStack();
        return true;
    }

    bool branchIf(bool taken) {
        if (!taken) return advance();
        if (countTick()) return leave(at_->position);
        Instruction* destination = at_->link ? fromWord<Instruction>(at_->link) : link(frame_, at_);
        if (!destination) return leave(at_->position);
        at_ = destination;
        return true;
    }

    // The result of a comparison of the topmost value and the operand mostly goes to a branch.
    bool decide(bool result) {
        ++at_;
        --top_;
        if (at_->form == Instruction::formOf(kIfNot, kStack)) return branchIf(!result);
        if (at_->form == Instruction::formOf(kIf, kStack)) return branchIf(result);
        *top_++ = Ork1Atom::boolean(result);
        return true;
    }

    // False: back to the action loop.
    bool takeLongWay() {
        // Branches have no way but the short one, and an empty stack gives undefined.
        if (at_->form == Instruction::formOf(kIf, kStack)) return branchIf(false);
        if (at_->form == Instruction::formOf(kIfNot, kStack)) return branchIf(true);
        numbers_.share();
        returnStack();
        if (!perform(frame_, at_)) return false;
        takeStack();
        return advance();
    }

    // --- Values and registers

    bool isTrue(Ork1Atom value) const {
        return value == Ork1Atom::boolean(true) ||
               (value != Ork1Atom::boolean(false) && machine().toBoolean(value));
    }

    bool duplicate(Ork1Atom value) {
        numbers_.share();
        push(value);
        return answer(value);
    }

    bool swap(Ork1Atom value) {
        return !isEmpty() && answer(std::exchange(top_[-1], value));
    }

    bool moveToRegister(Ork1Atom value) {
        numbers_.share();
        frame_.registers[at_->toRegister] = value;
        return advance();
    }

    bool copyToRegister(Ork1Atom value) {
        push(value);
        return moveToRegister(value);
    }

    // --- Numbers. The left operand is on top of the stack

    template <class Operation>
    bool calculateDoubles(Ork1Atom right, Operation operation) {
        const Ork1Atom left = top_[-1];
        if (!areNumbers(left, right)) return false;
        return replaceTop(
            numbers_.make(frame_.player.gc, operation(numberOf(left), numberOf(right)), left, right));
    }

    template <class Operation>
    bool calculate(Ork1Atom right, Operation operation) {
        if (isEmpty()) return false;
        if (areIntegers(top_[-1], right)) {
            const int64_t result = operation(int64_t{integerOf(top_[-1])}, int64_t{integerOf(right)});
            if (Ork1Atom::isSmall(result)) return replaceTop(Ork1Atom::smallInteger(int32_t(result)));
        }
        return calculateDoubles(right, operation);
    }

    bool divide(Ork1Atom right) {
        return !isEmpty() && right != Ork1Atom::smallInteger(0) && calculateDoubles(right, std::divides());
    }

    bool modulo(Ork1Atom right) {
        if (isEmpty()) return false;
        if (areIntegers(top_[-1], right) && integerOf(right) > 0) {
            return replaceTop(Ork1Atom::smallInteger(integerOf(top_[-1]) % integerOf(right)));
        }
        return calculateDoubles(right, [](double a, double b) { return remainderOf(a, b); });
    }

    bool step(Ork1Atom value, int32_t by) {
        const int32_t result = integerOf(value) + by;
        return value.tag() == Ork1Atom::kInteger && Ork1Atom::isSmall(result) &&
               answer(Ork1Atom::smallInteger(result));
    }

    template <class Operation>
    bool calculateBits(Ork1Atom right, Operation operation) {
        if (isEmpty() || !areIntegers(top_[-1], right)) return false;
        const int32_t result = operation(integerOf(top_[-1]), integerOf(right));
        return Ork1Atom::isSmall(result) && replaceTop(Ork1Atom::smallInteger(result));
    }

    template <class Relation>
    bool compare(Ork1Atom right, Relation relation) {
        if (isEmpty()) return false;
        const Ork1Atom left = top_[-1];
        if (areIntegers(left, right)) return decide(relation(int32_t(left.word()), int32_t(right.word())));
        if (!areNumbers(left, right)) return false;
        const double first = numberOf(left), second = numberOf(right);
        return !std::isunordered(first, second) && decide(relation(first, second));
    }

    // An object equals null only when its valueOf says so.
    bool equalsNothing(Ork1Atom right) {
        if (isEmpty() || !isNothing(right)) return false;
        const Ork1Atom left = top_[-1];
        if (left.tag() == Ork1Atom::kNamedValue) return false;
        if (left.tag() == Ork1Atom::kObject && !machine().answersItself(left.object())) return false;
        return decide(isNothing(left));
    }

    // --- Variables and members

    // Where this instruction found it last time; else null.
    Ork1Property* hinted(Ork1Object* object, const Ork1String* name, uint16_t obstacles) const {
        return object ? unlessHindered(object->hintedRecord(name, at_->recordHint), obstacles) : nullptr;
    }

    bool getVariable(Ork1Atom name) {
        Ork1String* text = plainNameOf(name);
        if (!text) return false;
        const Ork1Property* record = hinted(frame_.locals, text, frame_.obstaclesToReading);
        if (!record) [[unlikely]]
            record = findVariableToRead(frame_, text, at_->recordHint);
        if (!record) return false;
        frame_.lookupName = name;
        return answer(record->value.get().plain());
    }

    // The properties of a clip come before its members, and text fields may show those.
    bool takesPlainStores(const Ork1Object* object, Ork1String* name) const {
        if (object->kind != kPlainObject || object->ext->attachedName.get() != Ork1Atom::undefined()) {
            return false;
        }
        if (machine().onClipVariable && machine().hasVariables(*object)) return false;
        return !object->getDisplayObject() || name->nameInfo(frame_.player).clipProperty < 0;
    }

    bool store(Ork1Property* record, Ork1Atom value, ptrdiff_t used) {
        numbers_.share();
        record->setValue(value);
        top_ -= used;
        return advance();
    }

    bool setVariable(Ork1Atom value) {
        Ork1String* name = isEmpty() ? nullptr : plainNameOf(top_[-1]);
        if (!name) return false;
        Ork1Property* record = hinted(frame_.locals, name, kObstaclesToStoring);
        if (!record) [[unlikely]] {
            const PlainMember found = findVariableToStore(frame_, name, at_->recordHint);
            if (!found || !takesPlainStores(found.object, name)) return false;
            record = found.record;
        }
        return store(record, value, 1);
    }

    bool getMember(Ork1Atom name) {
        Ork1Object* object = isEmpty() ? nullptr : plainObjectOf(machine(), top_[-1]);
        if (!object) return false;
        const uint16_t obstacles = frame_.obstaclesToReading;
        const Ork1Property* record = nullptr;
        if (Ork1String* text = plainNameOf(name)) {
            record = hinted(object, text, obstacles);
            if (!record) record = findMember(frame_, object, text, at_->recordHint);
        } else if (name.tag() == Ork1Atom::kInteger && integerOf(name) >= 0) {
            record = unlessHindered(object->findElement(integerOf(name)), obstacles);
        }
        return record && replaceTop(record->value.get().plain());
    }

    // A function is named after the member that it is stored in, which is left to the long way.
    bool setMember(Ork1Atom value) {
        Ork1Object* object = holds(2) ? plainObjectOf(machine(), top_[-2]) : nullptr;
        if (!object || (value.isObject() && value.object()->isFunction())) return false;
        const Ork1Atom name = top_[-1];
        Ork1Property* record = nullptr;
        if (Ork1String* text = plainNameOf(name)) {
            if (!takesPlainStores(object, text)) return false;
            record = object->findRecord(text, at_->recordHint);
            if (!record && object->protoObject) record = object->addPlainMember(text, Ork1Atom::undefined());
            record = unlessHindered(record, kObstaclesToStoring);
        } else if (name.tag() == Ork1Atom::kInteger) {
            record = object->plainElementToStore(integerOf(name));
        }
        return record && store(record, value, 2);
    }

    ActionFrame& frame_;
    Ork1ActionStack& stack_;
    Instruction* at_;  // null: the code has left, for frame_.position
    Ork1Atom* top_;    // the first free slot
    NumberMaker numbers_;
};

}  // namespace

// The interpreter's fields stay in the processor's registers only while no call is given its address.
[[gnu::flatten]] void interpret(ActionFrame& frame, Ork1Instruction* first) {
    Interpreter(frame, first).run();
}
