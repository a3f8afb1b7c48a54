/*
 * Writes the instructions of a method while following what they do to the stacks. emit and branch
 * drop code that cannot be reached; for the rest, account updates the depths, their maxima and
 * whether the next instruction can be reached. A branch leaves a zero offset in the code and notes
 * its state in the label, bind takes that state up again, and finish fills in the offsets. A label
 * that is branched to must be bound before finish.
 */
#include "odc/kob/assembler.h"

#include <algorithm>

namespace odc::kob {
namespace {

// The included table expands to cases that yield the operand letters of an opcode. emit writes 'b'
// as a byte and other letters as u30, and takes 'a' as the count of stacked arguments too.
constexpr std::string_view operandsOf(Op op) {
    switch (op) {
#define OPCODE(code, Name, mnemonic, operands, mayThrow) \
    case Op::k##Name:                                    \
        return operands;
#include "vm2/kob/opcodes.def"
        default:
            return "";
    }
}

// Arguments and the run-time parts of a name are not counted.
struct Effect {
    int taken, given;
};

Effect effectOf(Op op) {
    using enum Op;
    // clang-format off
    switch (op) {
        case kPushNull: case kPushUndefined: case kPushByte: case kPushShort: case kPushTrue: case kPushFalse:
        case kPushNaN: case kPushString: case kPushInt: case kPushUint: case kPushDouble: case kPushNamespace:
        case kHasNext2: case kNewFunction: case kNewObject: case kNewArray: case kNewActivation: case kNewCatch:
        case kFindPropStrict: case kFindProperty: case kFindDef: case kGetLex: case kGetLocal: case kGetLocal0:
        case kGetLocal1: case kGetLocal2: case kGetLocal3: case kGetGlobalScope: case kGetScopeObject:
        case kGetOuterScope: case kGetGlobalSlot:
            return {0, 1};
        case kBkpt: case kNop: case kDxns: case kKill: case kLabel: case kJump: case kPopScope: case kReturnVoid:
        case kIncLocal: case kDecLocal: case kIncLocalI: case kDecLocalI: case kAbsJump: case kDebug:
        case kDebugLine: case kDebugFile: case kBkptLine: case kTimestamp:
            return {0, 0};
        case kThrow: case kDxnsLate: case kIfTrue: case kIfFalse: case kLookupSwitch: case kPushWith: case kPop:
        case kPushScope: case kReturnValue: case kConstructSuper: case kCallSuperVoid: case kCallPropVoid:
        case kSetLocal: case kSetLocal0: case kSetLocal1: case kSetLocal2: case kSetLocal3: case kSetGlobalSlot:
            return {1, 0};
        case kSetSuper: case kIfNlt: case kIfNle: case kIfNgt: case kIfNge: case kIfEq: case kIfNe: case kIfLt:
        case kIfLe: case kIfGt: case kIfGe: case kIfStrictEq: case kIfStrictNe: case kSi8: case kSi16: case kSi32:
        case kSf32: case kSf64: case kSetProperty: case kInitProperty: case kSetSlot:
            return {2, 0};
        case kNextName: case kHasNext: case kNextValue: case kCall: case kAsTypeLate: case kAdd: case kSubtract:
        case kMultiply: case kDivide: case kModulo: case kLShift: case kRShift: case kURShift: case kBitAnd:
        case kBitOr: case kBitXor: case kEquals: case kStrictEquals: case kLessThan: case kLessEquals:
        case kGreaterThan: case kGreaterEquals: case kInstanceOf: case kIsTypeLate: case kIn: case kAddI:
        case kSubtractI: case kMultiplyI:
            return {2, 1};
        case kDup:
            return {1, 2};
        case kSwap:
            return {2, 2};
        // Opcodes not named above fall to {1, 1}; one with another effect needs a case, or the
        // depths are wrong from there on.
        default:
            return {1, 1};
    }
    // clang-format on
}

constexpr uint32_t kShortRegisters = 4;  // those with opcodes of their own
constexpr uint32_t kDebugLocal = 1;

}  // namespace

bool hasResult(Op op) {
    return effectOf(op).given != 0;
}

void Assembler::account(Op op, uint32_t count, int runtimeParts) {
    using enum Op;
    const Effect effect = effectOf(op);
    // kNewObject counts pairs of name and value, so 2 pairs take 4 values. A kCallProperty with a
    // receiver and 2 arguments goes from depth 3 to 0 and then to 1.
    const int arguments = int(op == kNewObject ? 2 * count : count);
    depth_ = std::max(depth_ - effect.taken - arguments - runtimeParts, 0) + effect.given;
    maxDepth_ = std::max(maxDepth_, depth_);
    scopes_ += (op == kPushScope || op == kPushWith) - (op == kPopScope);
    maxScopes_ = std::max(maxScopes_, scopes_);
    // Control does not run on past these five; emit and branch then write nothing until a label or
    // handler makes code reachable again.
    reachable_ =
        op != kJump && op != kLookupSwitch && op != kThrow && op != kReturnVoid && op != kReturnValue;
}

void Assembler::emit(Op op, Multiname name, uint32_t second) {
    if (!reachable_) return;
    out_.u8(uint8_t(op));
    const std::string_view operands = operandsOf(op);
    uint32_t count = 0;
    for (size_t i = 0; i < operands.size(); i++) {
        const uint32_t value = i == 0 ? name.index : second;
        operands[i] == 'b' ? out_.u8(value) : out_.u30(value);
        if (operands[i] == 'a') count = value;
    }
    account(op, count, name.runtimeParts);
}

void Assembler::getLocal(uint32_t r) {
    // Relies on the short opcodes having consecutive codes: r = 2 gives kGetLocal2, r = 4 the
    // general kGetLocal.
    emit(r < kShortRegisters ? Op(uint32_t(Op::kGetLocal0) + r) : Op::kGetLocal, r);
}

void Assembler::setLocal(uint32_t r) {
    emit(r < kShortRegisters ? Op(uint32_t(Op::kSetLocal0) + r) : Op::kSetLocal, r);
}

// The instruction counts registers from the first parameter.
void Assembler::debugRegister(uint32_t name, uint32_t r, uint32_t line) {
    out_.u8(uint8_t(Op::kDebug));
    out_.u8(kDebugLocal);
    out_.u30(name);
    out_.u8(r - 1);
    out_.u30(line);
}

Assembler::Label Assembler::newLabel() {
    labels_.emplace_back();
    return Label(labels_.size() - 1);
}

void Assembler::offsetTo(Label label, uint32_t base) {
    offsets_.push_back({here(), base, label});
    out_.s24(0);
    Target& target = labels_[size_t(label)];
    // The position is kept, as a label bound earlier has one already. Each branch overwrites the
    // depths, so all branches to a label must arrive with the same ones.
    target = {target.at, true, depth_, scopes_};
}

void Assembler::branch(Op op, Label to) {
    if (!reachable_) return;
    out_.u8(uint8_t(op));
    // Counted before offsetTo, so that the label notes the depth after the condition has been
    // taken.
    account(op, 0, 0);
    // Offsets count from behind the three-byte field: a branch at 10 to a label at 20 stores 20 -
    // 14 = 6.
    offsetTo(to, here() + 3);
}

void Assembler::lookupSwitch(Label otherwise, const std::vector<Label>& cases) {
    if (!reachable_) return;
    // Unlike a branch, the switch measures its offsets from its own opcode.
    const uint32_t start = here();
    out_.u8(uint8_t(Op::kLookupSwitch));
    account(Op::kLookupSwitch, 0, 0);
    offsetTo(otherwise, start);
    // Stores the number of cases less one, so `cases` must not be empty.
    out_.u30(uint32_t(cases.size()) - 1);
    for (Label label : cases) offsetTo(label, start);
}

void Assembler::bind(Label label) {
    Target& target = labels_[size_t(label)];
    target.at = int(here());
    // Without an earlier branch the state simply runs on from the code above, reachable or not.
    if (!target.isUsed) return;
    reachable_ = true;
    depth_ = target.depth;
    scopes_ = target.scopes;
}

void Assembler::bindLoopHead(Label label) {
    bind(label);
    // The branches back are not written yet, so isUsed cannot tell of them; without this, a head
    // behind a jump would lose its kLabel and its body.
    reachable_ = true;
    emit(Op::kLabel);
}

void Assembler::beginHandler() {
    reachable_ = true;
    depth_ = 1;
    scopes_ = 0;
    maxDepth_ = std::max(maxDepth_, depth_);
}

Bytes Assembler::finish() {
    for (const Offset& offset : offsets_) {
        Writer field;
        field.s24(labels_[size_t(offset.label)].at - int(offset.base));
        std::ranges::copy(field.bytes, out_.bytes.begin() + offset.at);
    }
    return std::move(out_.bytes);
}

}  // namespace odc::kob
