// The native code compiler. A method is compiled at its first call, in the walk that verifies it; there is no
// second tier. lowering/ makes MIR of the walk, with small methods in place of their calls, mir/ finds what
// is dead and where the loops are, x64/ writes the machine code. Compiled and interpreted code give the same
// results and call each other freely.
//
// ZINDO_JIT=A-B compiles only the methods that come A-th to B-th, which finds the one that a fault hides in;
// ZINDO_JIT_CODE=1 lists the bytes of each.
#pragma once

#include "vm2/exec/late/site.h"

namespace ork2 {

class BytecodeMethod;
class OrkCore;
class Toplevel;

namespace jit {

// Throws what the verifier throws. False when the method is to be interpreted: the switches say so, it is too
// large, or there is no memory for its code.
bool verifyAndCompile(BytecodeMethod& method, Toplevel* toplevel);

// For a compiled or native method, and calls with as many arguments as it has parameters. Null without memory
// for it.
ValueEntry makeValueEntry(MethodInfo& method, Toplevel* toplevel);

// The next call of each compiled method prepares it as if it were the first, and perhaps for the interpreter.
// Those that are running stay as they are.
void forgetCode(OrkCore& core);

}  // namespace jit
}  // namespace ork2
