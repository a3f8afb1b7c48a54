// A `...rest` that code only counts and indexes never becomes an Array: its elements are read where the
// caller has put them.
#include <algorithm>

#include "vm2/core/instruction.h"
#include "vm2/core/pool.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

namespace {

// Follows the array from where it is pushed to where it is used. In between stands only what makes a key, and
// no branch arrives.
class RestUses {
  public:
    explicit RestUses(const BytecodeMethod& method)
        : pool_(*method.pool),
          rest_(static_cast<uint32_t>(method.paramCount) + 1),
          code_(std::span(pool_.bytes).subspan(method.body.codePos, method.body.codeLength)) {}

    bool onlyRead() {
        bool areReads = true;
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            if (operands.starts_with('j')) targets_.push_back(instruction.target());
            areReads &= instruction.op != Op::kLookupSwitch;
        });
        std::ranges::sort(targets_);
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            const bool isReached = std::ranges::binary_search(targets_, int64_t{instruction.offset});
            areReads = areReads && !(isReached && !operands_.empty()) && follow(instruction, operands);
        });
        return areReads && operands_.empty();
    }

  private:
    template <class Visit>
    void forEachInstruction(Visit visit) const {
        for (uint64_t pc = 0; pc < code_.size();) {
            const Instruction instruction = Instruction::decode(code_, static_cast<uint32_t>(pc));
            const char* const operands = opcodeInfo(instruction.op).operands;
            visit(instruction, operands ? operands : "");
            pc = instruction.next();
        }
    }

    bool push(bool isRest) {
        if (isRest || !operands_.empty()) operands_.push_back(isRest);
        return true;
    }

    bool follow(const Instruction& instruction, std::string_view operands) {
        const int shortForm = static_cast<int>(instruction.op) - static_cast<int>(Op::kGetLocal0);
        const bool isShort = shortForm >= 0 && shortForm < 8;  // getlocal0 to 3, then setlocal0 to 3
        if (instruction.op == Op::kGetLocal) return push(instruction.first == rest_);
        if (isShort && shortForm < 4) return push(static_cast<uint32_t>(shortForm) == rest_);
        const bool changesRest = (operands.starts_with('r') && instruction.first == rest_) ||
                                 (operands == "rr" && instruction.second == rest_) ||
                                 (isShort && static_cast<uint32_t>(shortForm - 4) == rest_);
        return !changesRest && (operands_.empty() || use(instruction));
    }

    bool use(const Instruction& instruction) {
        switch (instruction.op) {
            case Op::kDebug:
            case Op::kDebugLine:
            case Op::kDebugFile:
                return true;
            case Op::kPushByte:
            case Op::kPushShort:
            case Op::kPushInt:
                return push(false);
            case Op::kIncrement:
            case Op::kDecrement:
            case Op::kIncrementI:
            case Op::kDecrementI:
                return !operands_.back();
            case Op::kAdd:
            case Op::kSubtract:
            case Op::kAddI:
            case Op::kSubtractI:
                return takeKey() && !operands_.back();
            case Op::kGetProperty:
                return instruction.first < pool_.multinames.size() &&
                       read(pool_.multiname(instruction.first));
            default:
                return false;
        }
    }

    bool takeKey() {
        const bool isKey = operands_.size() > 1 && !operands_.back();
        operands_.pop_back();
        return isKey;
    }

    bool read(const Multiname& name) {
        const OrkCore& core = *pool_.core;
        if (name.isAttribute() || name.hasRuntimeNamespace() || !name.containsNamespace(core.publicNamespace))
            return false;
        if (name.hasRuntimeName() ? !takeKey() : name.name != core.names.length) return false;
        if (!operands_.back()) return false;
        operands_.pop_back();
        return push(false);
    }

    const ConstantPool& pool_;
    const uint32_t rest_;  // its register
    const std::span<const uint8_t> code_;
    std::vector<int64_t> targets_;
    std::vector<bool> operands_;  // from the lowest that is the array on: which are it
};

}  // namespace

// False when there has to be an Array.
bool CodegenMIR::leaveRestInPlace(uint32_t local, Ref argc, Ref args) {
    const auto& method = static_cast<const BytecodeMethod&>(method_);
    if (!method.is(MethodInfo::kNeedRest) || method.is(MethodInfo::kHasExceptions) ||
        loopToEnter_ != kFromStart ||  // the interpreter has made one
        !RestUses(method).onlyRead()) {
        return false;
    }
    const Ref extra =
        b_.pure(MirOp::kSub, Kind::kWord, argc, b_.word(static_cast<uint32_t>(method.paramCount)));
    const Ref isNegative = b_.pure(MirOp::kShiftRight, Kind::kWord, extra, b_.word(31));
    restCount_ = b_.mir().variableCount++;
    b_.def(*restCount_, b_.pure(MirOp::kAnd, Kind::kWord, extra,
                                b_.pure(MirOp::kXor, Kind::kWord, isNegative, b_.word(UINT32_MAX))));
    write(local, b_.pure(MirOp::kAdd, Kind::kWord, args, b_.word((method.paramCount + 1) * sizeof(Value))));
    return true;
}

bool CodegenMIR::isRestInPlace(uint32_t slot) const {
    const Ref ref = held_[slot].ref;
    return restCount_ && ref && ref == held_[method_.paramCount + 1].ref;
}

void CodegenMIR::readRestLength(uint32_t slot) {
    write(slot, b_.use(*restCount_, Kind::kWord));
}

void CodegenMIR::readRestElement(Site* site, uint32_t slot) {
    const Inputs inputs = {read(slot), box(operand(slot + 1)), b_.use(*restCount_, Kind::kWord)};
    write(slot, element(MirOp::kGetElement, Storage::kRest, Routine::kRestElement, inputs, site));
}

}  // namespace ork2::jit
