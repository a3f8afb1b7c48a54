// Calls whose arguments are Values. In `args` the receiver comes first, and `argc` does not count it. The row
// is used up by the call.
#pragma once

#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/late/operators.h"
#include "vm2/exec/late/site.h"

namespace ork2::late {

inline Value fromResult(Rep rep, Result result) {
    return fromArgument(rep, rep == Rep::kNumber ? Value::fromBits(std::bit_cast<uint64_t>(result.d))
                                                 : Value::fromBits(result.i));
}

// The count fits, and the arguments have the types of the parameters. The first of these is for a method that
// is not interpreted.
Value callPrepared(MethodEnv* callee, int32_t argc, Value* args);
inline Value enter(MethodEnv* callee, int32_t argc, Value* args) {
    return callee->method->quickCode ? interpret(callee, argc, args) : callPrepared(callee, argc, args);
}

// A compiled or native method that is called with Values often gets code that converts them.
void noteCallWithValues(MethodEnv* callee);

// Counts and converts the arguments.
Value checkAndCall(MethodEnv* callee, int32_t argc, Value* args);

// Null when it has none or wants to know of another number of arguments.
[[gnu::always_inline]] inline ValueEntry valueEntryFor(const MethodInfo& method, int32_t argc) {
    constexpr uint32_t kCanTell = MethodInfo::kNeedArguments | MethodInfo::kNeedRest | MethodInfo::kNative;
    const bool fits = argc == method.paramCount ||
                      (argc > method.paramCount &&
                       (method.flags & (kCanTell | MethodInfo::kIgnoreRest)) == MethodInfo::kIgnoreRest);
    return fits ? method.valueEntry : nullptr;
}

[[gnu::always_inline]] inline Value callChecked(MethodEnv* callee, int32_t argc, Value* args) {
    const ValueEntry entry = valueEntryFor(*callee->method, argc);
    return entry ? entry(callee, argc, args) : checkAndCall(callee, argc, args);
}

// Of natives, without boxes. The function gets the receiver, whoever may use it.
Value callBack(ScriptObject& function, int32_t argc, Value* args);

// --- Finding the callee

// What a call by this name means. A compiler's own namespace beside the public one tells that it is the
// library's method, whatever function a script has put on the prototype.
Binding findCallee(const Toplevel& toplevel, const Traits* type, const Multiname& name);

// Of `object.name()`, where the site has found it among dynamic properties before; else null.
Value findFunction(MethodEnv* env, Value object, PropertySite* site);

// --- Finding the callee of an EarlyCall

// For a receiver that is not null. `rep` is that of its static type.
VTable* vtableOf(MethodEnv* env, Value receiver, Rep rep);
// The dispatch id of the site's interface method in the receiver. It is entered in the type's interface
// table.
uint32_t bindInterfaceMethod(MethodEnv* env, ScriptObject* receiver, const InterfaceSite* site);
MethodEnv* staticCallee(MethodEnv* env, uint32_t methodIndex);

// --- For a callee, from what its Entry was given: its rest array or arguments object

ScriptObject* createExtraArguments(MethodEnv* env, int32_t argc, Value* args);
// By the place of the first of its elements.
ScriptObject* makeExtraArguments(MethodEnv* env, Value* first, uint32_t count);

// `function.apply(receiver, row)` with these extra arguments, or with the elements of a literal. The site
// that names no property is for a receiver of type Function.
Value applyRest(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count, CallSite* site);
Value applyLiteral(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count,
                   CallSite* site);

}  // namespace ork2::late
