// The code of calls: of routines, of methods, and out of line for records that mostly need none.
#include <algorithm>

#include "vm2/exec/call_recorder.h"
#include "vm2/exec/layout.h"
#include "vm2/jit/x64/generator.h"

namespace ork2::jit {

using namespace x64;

namespace {

// In the order of the System V calling convention. The environment, where a routine takes it, has
// the first one.
constexpr Reg kArgumentRegisters[] = {kRdi, kRsi, kRdx, kRcx, kR8, kR9};

// While the moves are made, from tells where the value lies at the moment; once it equals to, the
// value has arrived.
struct Argument {
    AnyReg to;
    Ref value;
    AnyReg from;  // a temporary, or none
};

}  // namespace

// The values in temporaries go first and as if all at once, since one may lie where another belongs.
void Generator::passArguments(const MirInstruction& record) {
    const RoutineInfo& info = routineInfo(record.routine);
    const std::span<const Ref> inputs = routineInputs(record);
    // Starts at 1 if rdi is kept for the environment. Words and doubles are counted apart, as the
    // convention has it.
    size_t words = info.takesEnv, doubles = 0, count = 0;
    Argument all[MirInstruction::kMaxInputs];
    for (Ref input : inputs) {
        const AnyReg to = mir_[input].kind == Kind::kDouble ? static_cast<AnyReg>(kFirstXmm + doubles++)
                                                            : AnyReg{kArgumentRegisters[words++]};
        all[count++] = {to, input, registers_.temporaryOf(input)};
    }
    const std::span<Argument> arguments(all, count);
    const auto moveRegister = [&](AnyReg to, AnyReg from) {
        // Moves all 64 bits whatever the kind, so no upper half is lost.
        from < kFirstXmm ? registers_.move(to, asGeneral(from), Kind::kLong)
                         : registers_.move(to, asXmm(from), Kind::kDouble);
    };
    const auto waits = [](const Argument& a) { return a.from != kNoRegister && a.from != a.to; };
    // A move may be made once no argument lies in its target any more.
    const auto canGo = [&](const Argument& a) {
        return waits(a) && !std::ranges::count(arguments, a.to, &Argument::from);
    };

    // Say rdi needs what is in rsi, and rsi what is in rdi. Neither can go, so the value from rsi
    // steps into rax; then rdi goes to rsi, and rax to rdi.
    while (std::ranges::any_of(arguments, waits)) {
        if (const auto next = std::ranges::find_if(arguments, canGo); next != arguments.end()) {
            moveRegister(next->to, next->from);
            next->from = next->to;
        } else {  // a ring: one steps aside
            Argument& aside = *std::ranges::find_if(arguments, waits);
            // No argument is passed in rax. Moves that can go are preferred to stepping aside, so
            // one ring is finished and the scratch register free again before the next ring needs
            // it.
            const AnyReg scratch = aside.from < kFirstXmm ? AnyReg{kRax} : anyReg(kXmm15);
            moveRegister(scratch, aside.from);
            aside.from = scratch;
        }
    }
    // What lies in no temporary follows only now, when its target holds nothing that is still to
    // be moved.
    for (const Argument& argument : arguments) {
        if (argument.from == kNoRegister) registers_.copy(argument.to, argument.value);
    }
    // Comes after the moves because rdi may have held one of the values.
    if (info.takesEnv) as_.mov(Width::k32, kRdi, environment());
    // words has passed the inputs by now and points to the next free register.
    if (inputs.size() < info.parameters.size())
        as_.movImm(kArgumentRegisters[words], static_cast<uint64_t>(record.number));
}

// In the call-stack node of the method that the code belongs to.
Operand Generator::environment() {
    return at(kRbp, frame_.offsetOf(node_));
}

// Makes the given node of this frame the innermost one of the core. Overwrites scratch.
void Generator::setCallStack(FrameArea innermost, Reg scratch) {
    as_.lea(Width::k64, scratch, at(kRbp, frame_.offsetOf(innermost)));
    as_.store(Width::k64, at(kNoReg, addressOf(&core_.callStack)), scratch);
}

// With the node of the method that the code belongs to on the call stack. Its arguments have their registers.
void Generator::callFromNode(Operand target) {
    const bool isInside = node_ != FrameArea::kCallStackNode;
    // Before the call rax is free, since no argument is passed in it; so the target must not be
    // addressed through rax. Behind the call rax may hold the result, hence rcx there.
    if (isInside) setCallStack(node_, kRax);
    as_.call(target);
    if (isInside) setCallStack(FrameArea::kCallStackNode, kRcx);
}

void Generator::callRoutine(Routine routine) {
    if (mir_.recorder) as_.storeImm(Width::k64, inMemory(&mir_.recorder->log.left), 0);
    const RoutineInfo& info = routineInfo(routine);
    const Label address = as_.constant(reinterpret_cast<uint64_t>(info.address));
    // A pure routine has no use for the call stack, so the node is not put there for it.
    info.effect == Effect::kPure ? as_.call(address) : callFromNode(address);
}

void Generator::takeResult(AnyReg to, const MirInstruction& record) {
    if (record.kind == Kind::kDouble) return registers_.move(to, kXmm0, record.kind);
    // The calling convention leaves the bits above a bool undefined, and later code reads the
    // whole word.
    if (routineInfo(record.routine).answersBool) return as_.extend(kMovzx8, Width::k32, asGeneral(to), kRax);
    as_.mov(widthOf(record.kind), asGeneral(to), kRax);
}

void Generator::keepResult(const MirInstruction& record) {
    // The registers are forgotten first, so that the result may take one that the call has spoilt.
    // A result that nobody reads gets none.
    registers_.forgetAfterCall();
    if (liveness_.lastUse(current_) > current_) takeResult(registers_.forResult(), record);
}

void Generator::call(const MirInstruction& record) {
    // Saving comes before passing, which overwrites registers that may still be needed after the
    // call.
    registers_.saveBeforeCall();
    passArguments(record);
    callRoutine(record.routine);
    keepResult(record);
}

// The callee gets its own environment in rdi, the count in rsi and the address of its arguments in
// rdx. Earlier records must have put the arguments into the frame by now. The entry is read
// through rdi, so that has to be loaded before the call.
void Generator::callMethod(const MirInstruction& record) {
    registers_.saveBeforeCall();
    registers_.copy(kRdi, record.in[0]);
    as_.movImm(kRsi, record.count());
    as_.lea(Width::k64, kRdx, at(kRbp, frame_.offsetOf(FrameArea::kArguments)));
    callFromNode(at(kRdi, Layout::kEnvEntry));
    keepResult(record);
}

// --- Out of line

// The inputs and the result have their registers by now, and the inputs keep their values on the way here.
Generator::SlowPath Generator::slowPath(const MirInstruction& record) {
    const SlowPath path{as_.newLabel(), as_.newLabel()};
    // Until this goes out of scope, code goes to the cold section. The caller still has to emit
    // the jump to start and to bind done in the main section.
    const ColdSection cold(as_);
    as_.bind(path.start);
    registers_.saveAroundColdCall();
    passArguments(record);
    callRoutine(record.routine);
    // The result is fetched before the registers are restored, since rax may be among what that
    // overwrites.
    if (record.kind != Kind::kNone) takeResult(registers_.temporaryOf(current_), record);
    registers_.restoreAfterColdCall();
    as_.jump(path.done);
    return path;
}

Label Generator::throwing(Routine routine) {
    // All places with the same routine and node share one thrower. The node is part of the key
    // because it decides which environment is loaded.
    const auto [known, isNew] = throwers_.try_emplace({routine, node_});
    if (!isNew) return known->second;
    const ColdSection cold(as_);
    const Label label = known->second = as_.newLabel();
    as_.bind(label);
    as_.mov(Width::k32, kRdi, environment());
    callRoutine(routine);
    // The routine does not come back; behind it there is no code to go on with.
    as_.trap();
    return label;
}

void Generator::guard(const MirInstruction& record) {
    const Width width = widthOf(mir_[record.in[0]].kind);
    const Ref first = record.in[0];
    const Operand left = isReadInPlace(first) ? readInPlace_ : general(first);
    const std::optional<int32_t> value = immediate(record.in[1]);
    const Operand right = value ? Operand(kNoReg) : registers_.operand(record.in[1]);
    // The result's register is chosen before slowPath, which writes the routine's answer into it.
    const AnyReg result = record.kind == Kind::kNone ? kNoRegister : registers_.forResult();
    const SlowPath slow = slowPath(record);
    value ? as_.aluImm(Alu::kCmp, width, left, *value)
          : as_.alu(Alu::kCmp, width, asGeneral(left.base), right);
    // The code in line serves the case that the op names: kIfEqual with 3 and 3 goes on here, with
    // 3 and 4 it goes to the routine. The copy behind the jump cannot disturb the flags any more.
    as_.jump(record.op == MirOp::kIfEqual ? Cond::kNotEqual : Cond::kEqual, slow.start);
    if (result != kNoRegister) registers_.copy(result, record.in[2]);
    as_.bind(slow.done);
}

}  // namespace ork2::jit
