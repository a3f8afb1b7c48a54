// The native code compiler. A method is interpreted until its calls and the turns of its loops have made it
// warm; then the verifier walks it once more. lowering/ makes MIR of the walk, with small methods in place of
// their calls, mir/ finds what is dead and where the loops are, x64/ writes the machine code. Compiled and
// interpreted code give the same results and call each other freely.
//
// To see what it makes of a method, mark that in an OD3 text, and call it where it is not taken in:
//
//   class Scale {
//     [VerboseVerify] public static function by(x:int, factor:Number):Number { return x * factor; }
//   }
//   for (var i:int = 0; i < 30; i++) Scale.by(i, 0.5);
//
// od3_test of tests/vm2/support lists it with `od3_test -p --warming scale.od3`: first each instruction with
// the records that it adds, then, behind "generate", the records that are left, each with the registers that
// are taken behind it. mir/mir.def explains them. Those of this method's own two instructions are
//
//   @17 ldop  8(@3)         x, in the row @3 of the arguments
//   @19 fldop 16(@3)        factor
//   @26 i2d   @17
//   @27 fmul  @26 @19
//   @31 ret   @27
//
// and the others around them enter the call in the call stack, tell those who hear of calls, and leave again.
// The setting OD3Verbose lists all methods of a movie.
//
// ZINDO_JIT_CODE=1 lists the bytes of each method, which objdump reads:
//
//   ZINDO_JIT_CODE=1 od3_test -p --warming scale.od3 |
//       sed -n '/^code of Scale/,/^[a-z]/s/^    [0-9A-F]* //p' | xxd -r -p > code
//   objdump -D -b binary -m i386:x86-64 code
//
// ZINDO_JIT=A-B compiles only the methods that come A-th to B-th, which finds the one that a fault hides in.
#pragma once

#include <span>

#include "vm2/core/value.h"
#include "vm2/exec/late/site.h"

namespace ork2 {

class BytecodeMethod;
class MethodEnv;
class OrkCore;
class Toplevel;
struct InterpretedFrame;

namespace jit {

// How much is interpreted first (QuickCode::patience); tests take less.
inline uint32_t patience = 2000;
uint32_t patienceWith(const MethodInfo& method);  // 0 when it is never to be compiled

// For one that has been interpreted up to now; also once more. The first `registers` tell what kinds of
// numbers to expect.
//
// With the frame of a running call it can also be entered where that is, at a loop's Turn: with kGoesOn as
// the count of arguments, the registers as a row of Values in their place, and that frame as the innermost
// node. It then may return from the head of a loop that has not run yet, since of such loops it knows
// nothing: the registers are filled again, and behind them lies the loop's offset as a whole number.
constexpr int32_t kGoesOn = INT32_MIN;
bool compileWarm(MethodEnv& env, std::span<const Value> registers, const InterpretedFrame* running = nullptr);

// Throws what the verifier throws. False when the method is to be interpreted: the switches say so, it is too
// large, or there is no memory for its code.
bool verifyAndCompile(BytecodeMethod& method, Toplevel* toplevel, MethodEnv* env = nullptr,
                      std::span<const Value> registers = {}, const InterpretedFrame* running = nullptr);

// For a compiled or native method, and calls with as many arguments as it has parameters. Null without memory
// for it.
ValueEntry makeValueEntry(MethodInfo& method, Toplevel* toplevel);

// The next call of each compiled method prepares it as if it were the first, and perhaps for the interpreter.
// Those that are running stay as they are.
void forgetCode(OrkCore& core);

}  // namespace jit
}  // namespace ork2
