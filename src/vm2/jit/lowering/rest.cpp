// A `...rest` or `arguments` that code only counts, indexes, iterates over and hands on by `apply` never
// becomes an Array: its elements are read where the caller has put them. Nor does a literal that `apply`
// gets. What is handed on otherwise becomes one there, if nobody can tell that it was none before.
#include <algorithm>

#include "vm2/core/instruction.h"
#include "vm2/core/pool.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/lowering/lowering.h"

namespace ork2::jit {

namespace {

bool isApply(const Multiname& name) {
    return !name.isRuntime() && !name.isAttribute() && name.name && name.name->equalsLatin1("apply");
}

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
            if (operands.starts_with('j')) jumps_.emplace_back(instruction.target(), instruction.offset);
            areReads &= instruction.op != Op::kLookupSwitch;
        });
        std::ranges::sort(jumps_);
        forEachInstruction([&](const Instruction& instruction, std::string_view operands) {
            areReads =
                areReads && !(isReached(instruction) && !operands_.empty()) && follow(instruction, operands);
        });
        constexpr size_t kMostLoops = 32;  // each needs a look through the whole code
        return areReads && operands_.empty() && !(escape_ && isInLoop(*escape_)) &&
               iterated_.size() <= kMostLoops &&
               std::ranges::all_of(iterated_, [this](uint32_t local) { return isOnlyIterated(local); });
    }

    // The registers that loops over the array keep it in.
    const std::set<uint32_t>& iterated() const { return iterated_; }

    // The offset of the one getlocal for which it has to be an Array: the last of all.
    std::optional<uint32_t> escape() const { return escape_; }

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
        const int number = static_cast<int>(instruction.op) - static_cast<int>(first);
        return number >= 0 && number < 4 ? std::optional(static_cast<uint32_t>(number)) : std::nullopt;
    }

    bool follow(const Instruction& instruction, std::string_view operands) {
        if (const std::optional<uint32_t> local = registerOf(instruction)) {
            if (*local == rest_) pushedAt_ = instruction.offset;
            return push(*local == rest_) && !(*local == rest_ && escape_);
        }
        const std::optional<uint32_t> changed = registerOf(instruction, Op::kSetLocal0);
        const bool changesRest = changed == rest_ ||
                                 (operands.starts_with('r') && instruction.first == rest_) ||
                                 (operands == "rr" && instruction.second == rest_);
        if (changesRest || operands_.empty()) return !changesRest;
        if (changed) return startLoop(*changed);
        const bool isOnlyOne = std::ranges::count(operands_, true) == 1;
        if (use(instruction)) return true;
        escape_ = pushedAt_;
        operands_.clear();
        return isOnlyOne;
    }

    // The register may have other objects for other loops.
    bool startLoop(uint32_t local) {
        iterated_.insert(local);
        const bool isAlone = operands_.size() == 1;
        operands_.clear();
        return isAlone && isUntyped_;
    }

    // Is the register read only by hasnext2 and nextvalue?
    bool isOnlyIterated(uint32_t local) const {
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
        if (name.hasRuntimeName() ? !takeKey() : name.name != core.names.length) return false;
        if (!operands_.back()) return false;
        operands_.pop_back();
        return push(false);
    }

    bool apply(const Multiname& name) {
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
    std::set<uint32_t> iterated_;
    uint32_t pushedAt_ = 0;
    std::optional<uint32_t> escape_;
};

// All of them arrive as Values.
bool hasPlainArguments(const MethodInfo& method) {
    bool arePlain = method.is(MethodInfo::kNeedArguments);
    for (int32_t i = 1; i <= method.paramCount; ++i) arePlain = arePlain && method.paramRep(i) == Rep::kAtom;
    return arePlain;
}

}  // namespace

// False when there has to be an Array.
bool CodegenMIR::leaveRestInPlace(uint32_t local, Ref argc, Ref args) {
    const auto& method = static_cast<const BytecodeMethod&>(method_);
    const bool isRest = method.is(MethodInfo::kNeedRest);
    if (!(isRest || hasPlainArguments(method)) || method.is(MethodInfo::kHasExceptions) ||
        loopToEnter_ != kFromStart) {  // the interpreter has made one
        return false;
    }
    RestUses uses(method);
    if (!uses.onlyRead()) return false;
    loopsOverRest_ = uses.iterated();
    restEscape_ = uses.escape();
    const uint32_t before = isRest ? static_cast<uint32_t>(method.paramCount) : 0;
    const Ref extra = b_.pure(MirOp::kSub, Kind::kWord, argc, b_.word(before));
    const Ref isNegative = b_.pure(MirOp::kShiftRight, Kind::kWord, extra, b_.word(31));
    restCount_ = b_.mir().variableCount++;
    b_.def(*restCount_, b_.pure(MirOp::kAnd, Kind::kWord, extra,
                                b_.pure(MirOp::kXor, Kind::kWord, isNegative, b_.word(UINT32_MAX))));
    write(local, b_.pure(MirOp::kAdd, Kind::kWord, args, b_.word((before + 1) * sizeof(Value))));
    return true;
}

bool CodegenMIR::isRestInPlace(uint32_t slot) const {
    const Ref ref = here_.held[slot].ref, rest = here_.held[method_.paramCount + 1].ref;
    return restCount_ && rest && (ref == rest || (b_[ref].op == MirOp::kBox && b_[ref].in[0] == rest));
}

void CodegenMIR::readRestLength(uint32_t slot) {
    write(slot, b_.use(*restCount_, Kind::kWord));
}

void CodegenMIR::readRestElement(Site* site, uint32_t slot) {
    const Inputs inputs = {read(method_.paramCount + 1), box(operand(slot + 1)),
                           b_.use(*restCount_, Kind::kWord)};
    write(slot, element(MirOp::kGetElement, Storage::kRest, Routine::kRestElement, inputs, site));
}

// --- Loops over it. Their register then holds kRestInLoop, and something else behind the last element.

// Behind the last element the general rule goes on, with the prototype of Arrays in place of one.
void CodegenMIR::takeNextOfRest(const Iteration& loop) {
    const LabelId atEnd = b_.newLabel(), showsMore = b_.newLabel(), other = b_.newLabel();
    const Ref object = read(loop.object), index = read(loop.index);
    jumpUnlessEqual(object, b_.constant(Kind::kLong, kRestInLoop), other);
    b_.jumpIf(b_.compare(MirOp::kLt, MirOp::kCompareUint, index, b_.use(*restCount_, Kind::kWord)), false,
              atEnd);
    goOnWith(loop, index);

    startBlock(atEnd, loop.kept);
    endUnlessPrototypesShow(loop, prototypeOf(Layout::kToplevelArrayClass), showsMore);
    startBlock(showsMore, loop.kept, true);
    write(loop.object, box({prototypeOf(Layout::kToplevelArrayClass), Rep::kObject}));
    write(loop.index, b_.word(0));
    b_.jump(other);
    startBlock(other, loop.kept);
}

// Of one that such a loop may be for. The index counts from 1.
Ref CodegenMIR::nextOfRest(Ref object, Ref place) {
    const Ref count = b_.append({.op = MirOp::kSelect,
                                 .kind = Kind::kWord,
                                 .in = {object, b_.constant(Kind::kLong, kRestInLoop), b_.word(0),
                                        b_.use(*restCount_, Kind::kWord)}});
    return element(MirOp::kGetElement, Storage::kRest, Routine::kNextOfRest,
                   {object, place, count, read(method_.paramCount + 1)});
}

// After all, for a slot of that rep.
void CodegenMIR::makeRest(uint32_t slot, Rep rep) {
    const Ref rest = read(method_.paramCount + 1);
    const Ref array = call(Routine::kMakeRest, {rest, b_.use(*restCount_, Kind::kWord)});
    write(slot, rep == Rep::kAtom ? box({array, Rep::kObject}) : array);
}

void CodegenMIR::copyRest(uint32_t from, uint32_t to) {
    if (to < state_->localCount) return write(to, constantOf(Value::fromBits(kRestInLoop), Rep::kAtom));
    state_->pc == restEscape_ ? makeRest(to, (*state_)[from].rep()) : write(to, peek(from));
}

// The count of elements of a long Array literal that only this operand names: it is not made then, and they
// lie in the argument area.
std::optional<Ref> CodegenMIR::takeLongLiteral(uint32_t slot) {
    const Ref operand = here_.held[slot].ref,
              array = b_[operand].op == MirOp::kBox ? b_[operand].in[0] : operand;
    if (b_[array].routine != Routine::kNewLongArray || !isNamedOnlyBy(slot, array)) return std::nullopt;
    for (Ref ref = array + 1; ref < b_.size(); ++ref) {
        if (b_[ref].effect > Effect::kCheck) return std::nullopt;
    }
    const auto count = static_cast<uint32_t>(b_[array].number);
    b_.forget(array);
    return b_.word(count);
}

// `function.apply(receiver, row)`
bool CodegenMIR::applyRow(Site* site, uint32_t function) {
    const bool isCandidate =
        site->count == 2 && (isApply(site->name) || site->access == Site::Access::kFunctionApply);
    if (!isCandidate || isBare()) return false;
    const uint32_t row = function + 2;
    const Ref callee = box(operand(function)), receiver = box(operand(function + 1));
    if (isRestInPlace(row)) {
        const Inputs inputs = {callee, receiver, here_.held[method_.paramCount + 1].ref,
                               b_.use(*restCount_, Kind::kWord)};
        return write(function, call(Routine::kApplyRest, inputs, ::toWord(site))), true;
    }
    if (const auto elements = takeElements(row)) return applyElements(site, function, *elements), true;
    const std::optional<Ref> count = takeLongLiteral(row);
    if (!count) return false;
    const Inputs inputs = {callee, receiver, b_.area(FrameArea::kArguments, 0), *count};
    return write(function, call(Routine::kApplyLiteral, inputs, ::toWord(site))), true;
}

// The same of a Function. Any other method gets an Array.
bool CodegenMIR::applyEarly(const EarlyCall& early, uint32_t function) {
    if (early.kind == EarlyCall::kVirtual && early.method->declaringTraits == core_.traits.function &&
        early.argc == 2 && isNamed(early, "apply")) {
        Site* site = Site::make(method_);
        site->access = Site::Access::kFunctionApply;
        site->offset = early.index;
        site->count = early.argc;
        if (applyRow(site, function)) return true;
    }
    const uint32_t last = function + early.argc;
    if (early.argc && isRestInPlace(last)) makeRest(last, (*state_)[last].rep());
    return false;
}

}  // namespace ork2::jit
