#include <algorithm>

#include "player/calls/debug.h"
#include "vm1/interp/action_codes.h"
#include "vm1/interp/action_records.h"
#include "vm1/object/instructions.h"
#include "vm1/ork1_machine.h"

namespace {

using Instruction = Ork1Instruction;
using enum Instruction::Operation;
using enum Instruction::Source;

// By action code. The old forms of arithmetic differ from the new ones only where there is no shortcut.
constexpr auto kOperations = [] {
    namespace code = action_code;
    constexpr std::pair<uint8_t, Instruction::Operation> kRows[] = {
        {code::Pop, kPop},
        {code::PushDuplicate, kDuplicate},
        {code::StackSwap, kSwap},
        {code::Add, kAdd},
        {code::Add2, kAdd},
        {code::Subtract, kSubtract},
        {code::Multiply, kMultiply},
        {code::Divide, kDivide},
        {code::Modulo, kModulo},
        {code::Increment, kIncrement},
        {code::Decrement, kDecrement},
        {code::BitAnd, kBitAnd},
        {code::BitOr, kBitOr},
        {code::BitXor, kBitXor},
        {code::BitLShift, kShiftLeft},
        {code::BitRShift, kShiftRight},
        {code::Less, kLess},
        {code::Less2, kLess},
        {code::Greater, kGreater},
        {code::Equals2, kEquals},
        {code::StrictEquals, kStrictEquals},
        {code::Not, kNot},
        {code::Return, kReturn},
        {code::GetVariable, kGetVariable},
        {code::SetVariable, kSetVariable},
        {code::GetMember, kGetMember},
        {code::SetMember, kSetMember},
    };
    std::array<Instruction::Operation, 256> table{};
    for (const auto& [action, operation] : kRows) table[action] = operation;
    return table;
}();

// Behind these the code does not go on with the next record, or not with the same pool and blocks.
bool endsStretch(uint8_t code) {
    using namespace action_code;
    constexpr uint8_t kCodes[] = {Return,          Throw,        Jump, DefineFunction,
                                  DefineFunction2, ConstantPool, With, Try};
    return std::ranges::count(kCodes, code);
}

class Decoder {
  public:
    Decoder(Ork1Machine& machine, const Ork1StretchStart& place)
        : machine_(machine), place_(place), position_(place.position) {}

    Ork1Stretch* decode() {
        while (decodeAction()) {
            position_ = record_.next;
            if (!place_.staysInBlock(position_)) {
                leave(position_);
                break;
            }
            // A message about a missing member names what was read before it, so the two stay together.
            if (count_ >= (knowsName_ ? kRoom - 2 : kUsualLength)) {
                goTo(position_);
                break;
            }
        }
        auto* stretch = gcNew<Ork1Stretch>(machine_.player.gc, count_ * sizeof(Instruction), place_);
        if (stretch) std::copy_n(instructions_, count_, stretch->instructions());
        return stretch;
    }

  private:
    // What is decoded and never reached is wasted, so stretches are kept short.
    static constexpr uint32_t kUsualLength = 64, kRoom = 112;

    // False: the stretch has got its last instruction.
    bool decodeAction() {
        if (!record_.read(place_.data, position_, place_.end)) return leave(position_);
        // One that is longer than the list is left for the action loop to look at.
        if (record_.next > place_.end && position_ != place_.position) return leave(position_);
        const uint8_t code = record_.code;
        const uint32_t before = count_;
        if (place_.debugForm && debug_calls::beginsLine(machine_.player, place_.data + position_))
            add(kLine, kStack);
        if (code == action_code::Push && decodePush()) return true;
        if (code == action_code::Push && before) {  // it may fit a stretch of its own
            count_ = before;
            return goTo(position_);
        }

        uint32_t destination;
        if (code == action_code::Jump && readBranch(&destination)) return goTo(destination);
        if (code == action_code::If && readBranch(&destination)) {
            decodeIf(destination);
        } else if (code == action_code::StoreRegister) {
            decodeStore();
        } else if (code == action_code::Pop && lastIs(kCopyToRegister)) {
            last().form = Instruction::formOf(kMoveToRegister, last().source());
        } else {
            addWithOperand(hasShortcut(code) ? kOperations[code] : kAction);
        }
        knowsName_ = code == action_code::GetVariable ||
                     (knowsName_ && (code == action_code::GetMember || code == action_code::Push));
        return !endsStretch(code) || leave(record_.next);
    }

    // A debugger that reports variables hears of them from the actions' functions.
    bool hasShortcut(uint8_t code) const {
        const auto& debugging = machine_.debugging;
        if (!place_.debugForm) return true;
        const bool stores = code == action_code::SetVariable || code == action_code::SetMember;
        const bool reads = code == action_code::GetVariable || code == action_code::GetMember;
        return !(stores && debugging.reportsStores) && !(reads && debugging.reportsReads);
    }

    // False: the values are too many or damaged, and nothing was added.
    bool decodePush() {
        const uint32_t before = count_;
        PushedValues values(machine_, record_.operands, record_.operandLength, place_.pool, place_.version);
        for (PushedValues::Kind kind; (kind = values.next()) != PushedValues::kEnd;) {
            if (kind == PushedValues::kEndlessText || count_ >= kRoom - 2) {
                count_ = before;
                return false;
            }
            if (kind == PushedValues::kConstant) {
                add(kPush, kConstant).constant = asName(values.constant);
            } else if (values.registerNumber < place_.registerCount) {
                add(kPush, kRegister).fromRegister = values.registerNumber;
            } else {
                add(kPush, kConstant);
            }
        }
        return true;
    }

    // Most texts in code are names. Scripts cannot tell a text from the name that has the same encoding.
    Ork1Atom asName(Ork1Atom value) {
        if (!value.isText()) return value;
        const Ork1Atom name = machine_.toName(value);
        name.text()->nameInfo(machine_.player);
        return name.text()->isLegacy() == value.text()->isLegacy() ? name : value;
    }

    bool hasOperands(ptrdiff_t size) const { return place_.data + place_.end - record_.operands >= size; }

    // False: the action itself finds the way out of the list, or reports the damage, when the branch is
    // taken.
    bool readBranch(uint32_t* destination) const {
        if (!hasOperands(2)) return false;
        const int64_t to = int64_t{record_.next} + int16_t(record_.operands[0] | record_.operands[1] << 8);
        *destination = uint32_t(to);
        return to >= 0 && to <= place_.end;
    }

    void decodeIf(uint32_t destination) {
        Instruction::Operation operation = kIf;
        while (lastIs(kNot)) {
            operation = operation == kIf ? kIfNot : kIf;
            if (last().source() != kStack) {
                last().form = Instruction::formOf(kPush, last().source());
            } else {
                --count_;
            }
        }
        addWithOperand(operation).position = destination;
    }

    void decodeStore() {
        if (!hasOperands(1) || *record_.operands >= place_.registerCount) return;
        addWithOperand(kCopyToRegister).toRegister = *record_.operands;
    }

    bool goTo(uint32_t position) {
        add(kJump, kStack).position = position;
        return false;
    }

    bool leave(uint32_t position) {
        add(kLeave, kStack).position = position;
        return false;
    }

    Instruction& last() { return instructions_[count_ - 1]; }
    bool lastIs(Instruction::Operation operation) { return count_ && last().operation() == operation; }

    Instruction& add(Instruction::Operation operation, Instruction::Source source) {
        return instructions_[count_++] = {
                   Instruction::formOf(operation, source), 0, 0, knowsName_, {}, position_, {}};
    }

    // It takes the place of a push in front of it.
    Instruction& addWithOperand(Instruction::Operation operation) {
        if (!lastIs(kPush)) return add(operation, kStack);
        last().form = Instruction::formOf(operation, last().source());
        last().position = position_;
        return last();
    }

    Ork1Machine& machine_;
    const Ork1StretchStart& place_;
    uint32_t position_;
    ActionRecord record_;
    bool knowsName_ = false;
    uint32_t count_ = 0;
    Instruction instructions_[kRoom];  // on the stack, where the collector sees the constants
};

}  // namespace

Ork1Stretch* decodeStretch(Ork1Machine& machine, const Ork1StretchStart& place) {
    return Decoder(machine, place).decode();
}
