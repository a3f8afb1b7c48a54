// Runs QuickCode. A call of a method is a call of a C++ function, whose frame holds the method's registers.
#pragma once

#include <cstdint>

#include "vm2/core/entry.h"
#include "vm2/core/value.h"
#include "vm2/exec/call_stack.h"

namespace ork2 {

struct QuickCode;

// The node of a method that has QuickCode.
struct InterpretedFrame : CallStackNode {
    uint32_t codeOffset() const;  // of the running instruction, in the file's code

    const QuickCode* code;  // the method's, unless that has been compiled since
    Value* registers;       // and behind the last one where compiled code has come back, see compiler.h
    const void* running;    // the instruction; set before whatever can throw or call
    bool goesOnCompiled;    // from the head of the loop that it has reached
};

// The count fits, and the arguments behind the receiver have the types of the parameters. The row is used up.
Value interpret(MethodEnv* env, int32_t argc, Value* args);

// The Entry of an interpreted method.
Result interpretedEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId);

// --- Between the interpreter's own files

// Runs from the instruction on until the method returns (loop.cpp).
template <class Instruction>
Value execute(InterpretedFrame& frame, const Instruction* start);

// Compiles the method so that it can go on at this Turn; the frame is then marked (interpreter.cpp).
bool compileForLoop(InterpretedFrame& frame, const void* turn);

// Lists and counts the instruction that a Trace stands before (trace.cpp).
void traceInstruction(const InterpretedFrame& frame, uint32_t scopeDepth, uint32_t stackDepth);

}  // namespace ork2
