/*
 * Decides from the bytecode whether a method can do without its row as an Array, and where it
 * cannot. A first walk gathers the branches. A second, in code order, follows the operand stack
 * from the row upward and turns a use it does not know into the escape. Only then are the escape
 * and the loop registers checked, as both checks need the whole list of branches.
 */
#include "vm2/jit/lowering/rest_uses.h"

#include <algorithm>
#include <vector>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/jit/lowering/method_code.h"
#include "vm2/kob/instruction.h"

namespace ork2::jit {

namespace {

// Follows the array from where it is pushed to where it is used. In between stands only what makes a key, and
// no branch arrives.
class Search {
  public:
    // The row's register comes behind the receiver and the parameters: with two parameters these
    // take 0 to 2, and it is 3.
    explicit Search(const BytecodeMethod& method)
        : pool_(*method.pool), rest_(static_cast<uint32_t>(method.paramCount) + 1), code_(codeOf(method)) {}

    std::optional<RestUses> find() {
        bool areReads = true;
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            // The target comes first in the pair, as isReached searches the sorted list by it.
            if (operands.starts_with('j')) jumps_.emplace_back(instruction.target(), instruction.offset);
            // A switch has a list of targets, while jumps_ takes at most one from an instruction,
            // so such a method is refused.
            areReads &= instruction.op != Op::kLookupSwitch;
        });
        std::ranges::sort(jumps_);
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            // A branch that lands while the row is on the stack could bring something else in its
            // place. After a failure follow() is not called again.
            areReads =
                areReads && !(isReached(instruction) && !operands_.empty()) && follow(instruction, operands);
        });
        constexpr size_t kMostLoops = 32;  // each needs a look through the whole code
        // The row may not be left on the stack at the end. A backward jump around the escape could
        // make it run twice, or lead back to earlier reads.
        const bool isFit =
            areReads && operands_.empty() && !(uses_.escape && isInLoop(*uses_.escape)) &&
            uses_.loops.size() <= kMostLoops &&
            std::ranges::all_of(uses_.loops, [this](uint32_t local) { return isOnlyIterated(local); });
        return isFit ? std::optional(uses_) : std::nullopt;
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

    // While the row is not on the stack, other values are not noted: a number pushed then leaves
    // operands_ empty. Any push also ends what an earlier coerce_a has said.
    bool push(bool isRest) {
        isUntyped_ = false;
        if (isRest || !operands_.empty()) operands_.push_back(isRest);
        return true;
    }

    bool isReached(const Instruction& instruction) const {
        const auto jump =
            std::ranges::lower_bound(jumps_, std::pair(int64_t{instruction.offset}, uint32_t{0}));
        return jump != jumps_.end() && jump->first == instruction.offset;
    }

    bool isInLoop(uint32_t offset) const {
        return std::ranges::any_of(
            jumps_, [=](const auto& jump) { return jump.first <= offset && jump.second >= offset; });
    }

    // The register of a getlocal; with kSetLocal0 of a setlocal.
    static std::optional<uint32_t> registerOf(const Instruction& instruction, Op first = Op::kGetLocal0) {
        const bool stores = first == Op::kSetLocal0;
        if (instruction.op == (stores ? Op::kSetLocal : Op::kGetLocal)) return instruction.first;
        // The short forms stand in a row in Op, so the distance is the register: kGetLocal0 plus 2
        // gives 2.
        const int number = static_cast<int>(instruction.op) - static_cast<int>(first);
        return number >= 0 && number < 4 ? std::optional(static_cast<uint32_t>(number)) : std::nullopt;
    }

    bool follow(const Instruction& instruction, std::string_view operands) {
        if (const std::optional<uint32_t> local = registerOf(instruction)) {
            if (*local == rest_) pushedAt_ = instruction.offset;
            // After an escape no further getlocal of the row is accepted, which makes the escape
            // the last one.
            return push(*local == rest_) && !(*local == rest_ && uses_.escape);
        }
        const std::optional<uint32_t> changed = registerOf(instruction, Op::kSetLocal0);
        const bool changesRest = changed == rest_ ||
                                 (operands.starts_with('r') && instruction.first == rest_) ||
                                 (operands == "rr" && instruction.second == rest_);
        if (changesRest || operands_.empty()) return !changesRest;
        if (changed) return startLoop(*changed);
        // Counted before use(), which may have popped operands by the time it fails. Of two copies
        // on the stack pushedAt_ knows only the later, so one escape could not stand for both.
        const bool isOnlyOne = std::ranges::count(operands_, true) == 1;
        if (use(instruction)) return true;
        uses_.escape = pushedAt_;
        operands_.clear();
        return isOnlyOne;
    }

    // The register may have other objects for other loops.
    bool startLoop(uint32_t local) {
        uses_.loops.insert(local);
        const bool isAlone = operands_.size() == 1;
        operands_.clear();
        // Nothing else may be noted above the row, and coerce_a must have come since the last
        // push.
        return isAlone && isUntyped_;
    }

    // Is the register read only by hasnext2 and nextvalue?
    bool isOnlyIterated(uint32_t local) const {
        // Expects getlocal of the object, getlocal of another register and nextvalue, directly one
        // after the other. A branch into the middle would skip the first push.
        enum { kAnywhere, kObject, kIndex } pushed = kAnywhere;
        bool isOnly = true;
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            const bool wasReached = pushed != kAnywhere && isReached(instruction);
            const std::optional<uint32_t> read = registerOf(instruction);
            if (pushed == kObject) {
                isOnly &= read && read != local && !wasReached;
                pushed = kIndex;
            } else if (pushed == kIndex) {
                isOnly &= instruction.op == Op::kNextValue && !wasReached;
                pushed = kAnywhere;
            } else if (read == local) {
                pushed = kObject;
            } else if (operands == "rr" && instruction.second == local) {
                isOnly = false;
            } else if (operands.starts_with('r') && instruction.first == local) {
                isOnly &= instruction.op == Op::kHasNext2 || instruction.op == Op::kSetLocal ||
                          instruction.op == Op::kKill;
            }
        });
        return isOnly;
    }

    bool use(const Instruction& instruction) {
        switch (instruction.op) {
            case Op::kDebug:
            case Op::kDebugLine:
            case Op::kDebugFile:
                return true;
            case Op::kCoerceA:
                return isUntyped_ = true;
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
                // The order matters: takeKey() fails on a single operand, so back() never meets an
                // empty stack.
                return takeKey() && !operands_.back();
            case Op::kGetProperty:
                return instruction.first < pool_.multinames.size() &&
                       read(pool_.multiname(instruction.first));
            case Op::kCallProperty:
            case Op::kCallPropVoid:
                return instruction.first < pool_.multinames.size() && instruction.second == 2 &&
                       apply(pool_.multiname(instruction.first));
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
        // For rest[rest.length - 1], with R for the row and k for a key, operands_ goes R, R R,
        // then R k after length, R k k after the 1, and R k after the subtraction. Here the key is
        // taken, R is read, and nothing stays noted.
        if (name.hasRuntimeName() ? !takeKey() : name.name != core.names.length) return false;
        if (!operands_.back()) return false;
        operands_.pop_back();
        return push(false);
    }

    bool apply(const Multiname& name) {
        // A single operand means that the row is on top, so it is the second of the two arguments.
        // As the first it would have the other above it.
        const bool isLast = operands_.size() == 1 && isApply(name);
        operands_.clear();
        return isLast;
    }

    const ConstantPool& pool_;
    const uint32_t rest_;  // its register
    const std::span<const uint8_t> code_;
    std::vector<std::pair<int64_t, uint32_t>> jumps_;  // by target: where they stand
    std::vector<bool> operands_;                       // from the lowest that is the array on: which are it
    bool isUntyped_ = false;                           // the last of them
    uint32_t pushedAt_ = 0;
    RestUses uses_;
};

}  // namespace

// The method must have such a row: the search takes the register behind the parameters for it
// without asking.
std::optional<RestUses> findRestUses(const BytecodeMethod& method) {
    return Search(method).find();
}

// Neither the namespace nor the object is looked at, so a true answer does not prove that
// Function's own apply is called.
bool isApply(const Multiname& name) {
    return !name.isRuntime() && !name.isAttribute() && name.name && name.name->equalsLatin1("apply");
}

}  // namespace ork2::jit
