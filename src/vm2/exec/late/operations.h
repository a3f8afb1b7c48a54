// The routines of operations.def.
//
// `operands` are the instruction's values from the operand stack, the lowest first; a routine may overwrite
// them. `scopes` is the method's scope stack where the list asks for it. One without a result answers
// undefined.
#pragma once

#include <cstdint>
#include <span>

#include "vm2/core/value.h"

namespace ork2 {

class FunctionObject;
class MethodEnv;
class MethodInfo;
class Shape;
struct Site;

enum class LateOp : uint8_t {
#define LATE(Name, function, listingName, usesScopes) k##Name,
#include "vm2/exec/late/operations.def"
};

using LateRoutine = Value(MethodEnv* env, Value* operands, const Value* scopes, Site* site);

namespace late {
#define LATE(Name, function, listingName, usesScopes) LateRoutine function;
#include "vm2/exec/late/operations.def"

// What the names of a literal make of an object, with at least that much room for properties. Null when one
// comes twice, spells an index or is one too many.
Shape* shapeOfLiteral(OrkCore& core, std::span<String* const> names, uint32_t room);

// In the innermost `count` scopes of the method that makes it.
FunctionObject* makeFunction(MethodInfo* function, MethodEnv* maker, const Value* scopes, uint32_t count);

// What nextName does.
Value nameAt(MethodEnv* env, Value object, int32_t index);

// What instanceOf does.
bool inherits(MethodEnv* env, Value object, Value constructor);

// Not in the list, because it works on two registers. The offset is the instruction's in its method's code.
bool hasNext2(MethodEnv* env, Value* object, Value* index, uint32_t offset);
}  // namespace late

struct LateOperation {
    LateRoutine* routine;
    bool usesScopes;
};

inline constexpr LateOperation kLateOperations[] = {
#define LATE(Name, function, listingName, usesScopes) {late::function, usesScopes},
#include "vm2/exec/late/operations.def"
};

constexpr const LateOperation& lateOperation(LateOp op) {
    return kLateOperations[static_cast<uint8_t>(op)];
}

}  // namespace ork2
