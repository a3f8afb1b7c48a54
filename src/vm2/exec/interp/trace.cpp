// What the interpreter shows of each instruction while the pool is verbose or opcodes are profiled.
#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/env.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/kob/disassembler.h"

namespace ork2 {

namespace {

// Registers hold three regions: the locals from 0, the scope stack from localCount and the operand
// stack from stackBase. Only as many scope and stack entries are read as the caller gives in the
// depths: with localCount 3 and scopeDepth 2, the scope is registers 3 and 4.
void printState(const InterpretedFrame& frame, uint32_t scopeDepth, uint32_t stackDepth) {
    OrkCore& core = *frame.env->core;
    const QuickCode& code = *frame.code;
    const auto print = [&](const char* pattern, uint32_t first, uint32_t count) {
        for (Value value : std::span(frame.registers + first, count)) {
            core.console.format(pattern, core.formatAtom(value.toAtom(core)));
        }
    };
    core.console.write("                        stack:");
    print(" %S", code.stackBase, stackDepth);
    core.console.write("\n                        scope: ");
    print("%S ", code.localCount, scopeDepth);
    core.console.write("\n                         locals: ");
    print("%S ", 0, code.localCount);
    core.console.write("\n  ");
    if (core.debugger && frame.file) core.console.format("[%S:%d] ", frame.file, frame.line);
}

}  // namespace

void traceInstruction(const InterpretedFrame& frame, uint32_t scopeDepth, uint32_t stackDepth) {
    OrkCore& core = *frame.env->core;
    // The cast isn't checked, so the frame must belong to a method with bytecode.
    const auto& method = static_cast<const BytecodeMethod&>(*frame.env->method);
    // Just this method's part of the pool, since the frame's offset counts from codePos.
    const auto code = std::span(method.pool->bytes).subspan(method.body.codePos, method.body.codeLength);
    const uint32_t offset = frame.codeOffset();
    if (method.pool->verbose) {
        printState(frame, scopeDepth, stackDepth);
        KobDisassembler::printOp(core.console.format("%d:", offset), code, offset, *method.pool);
        core.console.writeChar('\n');
    }
    // Marked even when the pool isn't verbose, so profiling doesn't depend on the printing above.
    if (core.dynamicProfiler) core.dynamicProfiler->mark(static_cast<Op>(code[offset]));
}

}  // namespace ork2
