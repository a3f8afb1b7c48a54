// Entering and leaving an interpreted method, and catching what it throws.
#include "vm2/exec/interp/interpreter.h"

#include <alloca.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "vm2/classes/arrays/array.h"
#include "vm2/core/pool.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/late/calls.h"
#include "vm2/jit/compiler.h"

namespace ork2 {

namespace {

// The receiver has register 0, so parameter i lies in registers[i]: with argc 1 and paramCount 3,
// this fills registers 2 and 3. It runs before interpret links the new frame, so a coercion that
// throws does so while the caller's node is still on top.
void fillOptionalParameters(MethodEnv* env, int32_t argc, Value* registers) {
    const MethodInfo& method = *env->method;
    for (int32_t i = argc + 1; i <= method.paramCount; ++i) {
        registers[i] = late::coerce(env, Value::of(method.defaultValue(i)), method.paramType(i));
    }
}

[[gnu::always_inline]] inline void announceEntry(InterpretedFrame& frame) {
    OrkCore& core = *frame.env->core;
    if (core.hooks) [[unlikely]]
        frame.env->debugEnter(frame);
    if (core.attention.load(std::memory_order_relaxed)) [[unlikely]]
        core.attend(frame.env);
}

// `start` counts instructions, not bytes of the file's code; isWide must pick the type, since the
// two forms differ in size.
Value executeFrom(InterpretedFrame& frame, uint32_t start) {
    const QuickCode& code = *frame.code;
    return code.isWide ? execute(frame, code.at<WideInstruction>(start))
                       : execute(frame, code.at<QuickInstruction>(start));
}

// Until it returns by itself. What the method's handlers do not take is thrown on.
Value executeWithHandlers(InterpretedFrame& frame, uint32_t start) {
    // Holds the frame by reference, so catches sees the instruction that is running at the time of
    // the throw.
    struct Handlers final : ProtectedCode {
        explicit Handlers(const InterpretedFrame& frame) : frame(frame) {}
        bool catches(Exception* exception) const override {
            return frame.env->core->findExceptionHandler(frame.env->method, frame.codeOffset(), exception);
        }
        const InterpretedFrame& frame;
    } handlers(frame);

    OrkCore& core = *frame.env->core;
    MethodInfo* const method = frame.env->method;
    Value result;
    const auto attempt = [&] {
        // Set inside the attempt, so that each new round after a caught exception registers the
        // handlers again.
        core.exceptionFrame->protectedCode = &handlers;
        result = executeFrom(frame, start);
    };
    while (Exception* exception = tryScript(core, Catch::kHandlers, attempt)) {
        // Leaves by throwing when no handler fits, so below this line there is one.
        const ExceptionHandler* handler = core.findHandlerOrRethrow(method, frame.codeOffset(), exception);
        // A handler begins with a stack that holds nothing but the exception, hence the first
        // stack register.
        frame.registers[frame.code->stackBase] = Value::of(exception->atom.get());
        // The handler's place in the method's table is also its place in the code's list: the
        // third one gives index 2 and so offsets()[length + 2].
        start = frame.code->handler(static_cast<size_t>(handler - method->exceptions->handlers().data()));
    }
    return result;
}

Value run(InterpretedFrame& frame, uint32_t start) {
    return frame.env->method->exceptions ? executeWithHandlers(frame, start) : executeFrom(frame, start);
}

[[gnu::noinline]] Value enterFully(InterpretedFrame& frame, int32_t argc, Value* args) {
    MethodEnv& env = *frame.env;
    MethodInfo& method = *env.method;
    OrkCore& core = *env.core;
    if (method.pool->verbose) core.console.format("interp %m\n", &method);

    frame.defaultXmlNamespace = env.scope->defaultXmlNamespace;
    if (method.is(MethodInfo::kNeedRest) || method.is(MethodInfo::kNeedArguments)) {
        // Reads the caller's row and not the registers, which have no more than paramCount
        // arguments. The 1 is for the receiver.
        const Atom* argv = late::toAtoms(core, args, argc + 1);
        // The array goes into the register right behind the last parameter. Rest wins if both
        // flags are set.
        frame.registers[method.paramCount + 1] = Value::of(
            method.is(MethodInfo::kNeedRest) ? env.createRest(argc, argv) : env.createArguments(argc, argv));
    }
    if (method.is(MethodInfo::kSetsSlotDefaults))
        method.declaringTraits->applySlotDefaults(frame.registers[0].object());
    announceEntry(frame);

    const Value result = run(frame, 0);
    if (method.pool->verbose) core.console.format("exit %m\n", &method);
    return result;
}

}  // namespace

uint32_t InterpretedFrame::codeOffset() const {
    return code->offsetOf(running);
}

std::vector<uint32_t> QuickCode::loopsNotRun() const {
    std::vector<uint32_t> heads;
    // Wide code yields an empty list, so compiled code has no loop at which it could come back to
    // it.
    for (uint32_t i = 0; i < length && !isWide; ++i) {
        const QuickInstruction& instruction = *at<QuickInstruction>(i);
        if (instruction.op == QuickOp::kTurn && instruction.sense) heads.push_back(offsets()[i]);
    }
    return heads;
}

// Several instructions can stem from one offset, so the search finds the first of them and walks
// on to the Turn. With offsets 0, 4, 4, 9 and the Turn at index 2, offset 4 finds 1 and then gives
// 2. There must be a Turn at or behind the offset, as the walk has no other end.
uint32_t QuickCode::turnAt(uint32_t offset) const {
    auto i = static_cast<uint32_t>(std::lower_bound(offsets(), offsets() + length, offset) - offsets());
    while (at<QuickInstruction>(i)->op != QuickOp::kTurn) ++i;
    return i;
}

bool compileForLoop(InterpretedFrame& frame, const void* turn) {
    constexpr uint64_t kOften = 8;
    const std::span<const Value> registers(frame.registers, frame.code->localCount);
    frame.running = turn;
    // The next call begins with better code than this one could go on with, unless it is the loop that takes
    // long.
    if (frame.env->method->quickCode && frame.env->invocationCount > kOften) {
        // The frame is not passed, so this call stays interpreted. With fresh patience a loop that
        // keeps turning gets here again, finds quickCode gone, and then compiles for going on
        // below. After a failure patience stays at 0.
        if (jit::compileWarm(*frame.env, registers)) frame.code->patience = jit::patience;
        return false;
    }
    // The mark makes execute return, and interpret then carries on in goOnCompiled.
    return frame.goesOnCompiled = jit::compileWarm(*frame.env, registers, &frame);
}

// The compiled code's own node takes the place of the frame's. None when the code has come back, at a loop
// that has not run yet.
static std::optional<Value> goOnCompiled(InterpretedFrame& frame) {
    MethodEnv* const env = frame.env;
    // The extra register behind the last one. It is cleared first because an integer in it
    // afterwards means that the code came back, and is the offset of the loop to go on at.
    Value& place = frame.registers[frame.code->registerCount];
    place = Value::undefined();
    --env->invocationCount;  // it counts itself again
    const Result result = env->method->impl(env, jit::kGoesOn, frame.registers, 0);
    if (!place.isInteger()) return late::fromResult(env->method->returnRep, result);
    // From here on the frame is made current again: it is top of the call stack, stands at the
    // loop's Turn, and has new patience to spend.
    env->core->forIns.goOnIn(frame);
    env->core->callStack = &frame;
    frame.running = frame.code->at<QuickInstruction>(frame.code->turnAt(place.word()));
    frame.code->patience = jit::patience;
    --frame.code->returnsLeft;
    frame.goesOnCompiled = false;
    return std::nullopt;
}

Value interpret(MethodEnv* env, int32_t argc, Value* args) {
    const MethodInfo& method = *env->method;
    const QuickCode& code = *method.quickCode;
    OrkCore& core = *env->core;
    // With patience 40, two calls leave 24 and then 8. The third finds too little, sets it to 0
    // and tries to compile; if that fails, further calls find 0 and do not try again.
    if (code.patience > QuickCode::kCostOfCall) {
        code.patience -= QuickCode::kCostOfCall;
    } else if (std::exchange(code.patience, 0) &&
               jit::compileWarm(*env, {args, size_t(std::min(argc, method.paramCount)) + 1})) {
        // The arguments have not been touched yet, so the compiled code can take the row as it is.
        return late::callPrepared(env, argc, args);
    }
    // One more than registerCount, for the register through which compiled code comes back. The
    // stack grows down, so the check tests its lowest address before alloca takes the room.
    const size_t frameSize = (code.registerCount + 1) * sizeof(Value);
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - frameSize < core.stackLimit) [[unlikely]]
        core.stackOverflow(env);

    auto* registers = static_cast<Value*>(alloca(frameSize));
    const auto given = static_cast<uint32_t>(std::min(argc, method.paramCount));
    // With paramCount 2 and argc 5, registers 0 to 2 are copied and the other locals become
    // undefined; the surplus stays in args, where enterFully finds it.
    for (uint32_t i = 0; i < code.localCount; ++i) registers[i] = i <= given ? args[i] : Value::undefined();
    if (argc < method.paramCount) fillOptionalParameters(env, argc, registers);

    InterpretedFrame frame;
    frame.env = env;
    frame.next = core.callStack;
    frame.file = nullptr;
    frame.line = 0;
    frame.landing = 0;
    frame.code = &code;
    frame.registers = registers;
    // The first instruction lies right behind the record, so codeOffset has an answer even before
    // anything has run.
    frame.running = &code + 1;
    frame.goesOnCompiled = false;
    core.callStack = &frame;
    ++env->invocationCount;

    Value result;
    // This path goes round run and enterFully, so plain code must have no exception handlers, no
    // rest or arguments array and no slot defaults to apply.
    if (code.isPlain) [[likely]] {
        announceEntry(frame);
        result = execute(frame, code.at<QuickInstruction>(0));
    } else {
        result = enterFully(frame, argc, args);
    }
    // A loop, since code that came back can reach another Turn that marks the frame again. When
    // the compiled code finishes, the early return leaves out the exit steps below, because its
    // own node had replaced this frame's.
    while (frame.goesOnCompiled) [[unlikely]] {
            if (const std::optional<Value> end = goOnCompiled(frame)) return *end;
            result = run(frame, code.turnAt(frame.codeOffset()));
        }
    if (core.hooks) [[unlikely]]
        env->debugExit(frame);
    core.callStack = frame.next;
    return result;
}

Result interpretedEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t) {
    const MethodInfo& method = *env->method;
    // Later calls through this environment go straight to the compiled code once impl is replaced.
    if (!method.quickCode) {  // it has been compiled since
        env->impl = method.impl;
        return env->impl(env, argc, args, 0);
    }
    // Starts at 0 to convert the receiver as well, and stops at the declared parameters; surplus
    // arguments keep their form.
    for (int32_t i = 0, declared = std::min(argc, method.paramCount); i <= declared; ++i)
        args[i] = late::fromArgument(method.paramRep(i), args[i]);
    const Value result = late::toArgument(method.returnRep, interpret(env, argc, args));
    return {result.bits(), result.asDouble()};
}

}  // namespace ork2
