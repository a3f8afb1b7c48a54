// The dispatch loop. Each instruction does its usual case in place and ends with a jump of its own to the
// next.
#include <utility>

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/interp/interpreter.h"
#include "vm2/exec/interp/quick_code.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/late/operations.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/line_observer.h"
#include "vm2/kob/opcodes.h"

namespace ork2 {

namespace {

Value intValue(uint32_t bits) {
    return Value::integer(static_cast<int32_t>(bits));
}

// The result refers into the object itself, so handlers can both read and assign through it.
template <class T>
T& slotAt(const ScriptObject* object, uint32_t offset) {
    return *static_cast<T*>(late::placeIn(object, offset));
}

template <class T>
TypedVectorObject<T>& vectorOf(ScriptObject* object) {
    return *static_cast<TypedVectorObject<T>*>(object);
}

// The dense part of an Array, when the key is an index inside it.
ArrayObject* arrayHolding(const OrkCore& core, Value object, Value key) {
    // Only objects with exactly the Array traits pass; one of a subclass takes the general path.
    if (!object.isObject() || object.object()->traits() != core.traits.array) return nullptr;
    auto* array = static_cast<ArrayObject*>(object.object());
    // The subtraction is unsigned, so one comparison rejects both ends: for key -1 it wraps to a
    // huge number, which is not below any dense size.
    return key.bits() - Value::kZero < array->denseSize() ? array : nullptr;
}

// --- Domain memory

template <class T>
uint8_t* memoryAt(MethodEnv* env, uint32_t address) {
    const Domain& domain = *env->method->pool->domain;
    // The sum is made in 64 bits so that an address near the top of the range cannot wrap round to
    // a small one. With 1024 bytes of memory, a four-byte access at 1020 passes and one at 1021
    // throws.
    if (uint64_t{address} + sizeof(T) > domain.memorySize) late::throwMemoryRangeError(env);
    return domain.memoryBase + address;
}

template <class T>
T loadAs(MethodEnv* env, uint32_t address) {
    T value;
    // memcpy, because the address need not be a multiple of the type's size.
    std::memcpy(&value, memoryAt<T>(env, address), sizeof value);
    return value;
}

template <class T>
void storeAs(MethodEnv* env, uint32_t address, T value) {
    std::memcpy(memoryAt<T>(env, address), &value, sizeof value);
}

// The narrow loads extend with zeros: a byte of 0xFF gives 255, not -1.
Value loadMemory(MethodEnv* env, Op op, uint32_t address) {
    switch (op) {
        case Op::kLi8:
            return Value::integer(loadAs<uint8_t>(env, address));
        case Op::kLi16:
            return Value::integer(loadAs<uint16_t>(env, address));
        case Op::kLi32:
            return Value::integer(loadAs<int32_t>(env, address));
        case Op::kLf32:
            return Value::loaded(loadAs<float>(env, address));
        default:
            return Value::loaded(loadAs<double>(env, address));
    }
}

// The narrow stores keep the low bits: 0x1FF stored as a byte leaves 0xFF. The float store rounds
// to single precision.
void storeMemory(MethodEnv* env, Op op, uint32_t address, Value value) {
    switch (op) {
        case Op::kSi8:
            return storeAs(env, address, static_cast<uint8_t>(value.word()));
        case Op::kSi16:
            return storeAs(env, address, static_cast<uint16_t>(value.word()));
        case Op::kSi32:
            return storeAs(env, address, value.word());
        case Op::kSf32:
            return storeAs(env, address, static_cast<float>(value.asDouble()));
        default:
            return storeAs(env, address, value.asDouble());
    }
}

}  // namespace

// clang-format off
#define A registers[ip->a]
#define B registers[ip->b]
#define C registers[ip->c]
#define DISPATCH() goto* kHandlers[static_cast<uint8_t>(ip->op)]
#define NEXT() do { ++ip; DISPATCH(); } while (false)
// The value is finished before A is written, since A may be the same register as B or C.
#define GIVE(value) do { const Value given = (value); A = given; NEXT(); } while (false)
// Around whatever can throw or call: handlers and stack traces ask where the method is.
#define RISKING(expression) (frame.running = ip, (expression))
#define SITE(Type) ip->site->template as<Type>()
// For a register whose static type is an object. Null and undefined have words no greater than
// that of undefined, so one comparison finds both. It names B several times, which is harmless as
// B is a plain register.
#define OBJECT_B (B.word() > Atom::undefined().word() ? B.object() : (RISKING(env->throwNullError(B.atom())), nullptr))

// Only jumps that do not go forward look at `attention`. Every loop has one, so a waiting request
// is met within a turn, and forward jumps pay little.
#define TAKE_JUMP() do {                                                             \
        if (core.attention.load(std::memory_order_relaxed) && ip->jump <= 0) [[unlikely]] \
            RISKING(core.attend(env));                                               \
        ip += ip->jump;                                                              \
        DISPATCH();                                                                  \
    } while (false)

// Makes two handlers, the second with its right operand in the instruction. Both operands are
// copied first, so the result may overwrite either register.
#define PAIR(Name, result)                                          \
    do##Name:    { const Value left = B, right = C;     GIVE(result); } \
    do##Name##K: { const Value left = B, right = ip->k; GIVE(result); }

// Tries two integers first, then any two numbers as doubles, and leaves the rest to the general
// routine, the one step that can run other code and so needs RISKING.
#define ARITHMETIC(Name, onIntegers, sign, onAny)                                             \
    PAIR(Name, Value::areIntegers(left, right) ? late::onIntegers(left, right)                \
               : left.isNumber() && right.isNumber() ? Value::number(left.asNumber() sign right.asNumber()) \
               : RISKING(late::onAny(env, left, right)))

// Integers can be compared by their bits, as their encoding keeps the order. Comparing with
// `sense` makes the negated forms, which is not the same as the opposite operator: for NaN < 1 the
// outcome is false, so with sense false the test holds, while NaN >= 1 would not.
#define OUTCOME(sign, onAny)                                                \
    ((Value::areIntegers(left, right) ? left.bits() sign right.bits()       \
      : left.isNumber() && right.isNumber() ? left.asNumber() sign right.asNumber() \
      : RISKING(late::onAny(env, left, right))) == ip->sense)

// In the branches `jump` takes the room of b and c, so the left operand comes from A and the right
// one from the register numbered x. With a constant, k takes the room of x.
#define COMPARISON(Name, sign, onAny)                                                                          \
    PAIR(Name, Value::boolean(OUTCOME(sign, onAny)))                                                           \
    doJump##Name:    { const Value left = A, right = registers[ip->x]; if (OUTCOME(sign, onAny)) TAKE_JUMP(); NEXT(); } \
    doJump##Name##K: { const Value left = A, right = ip->k;            if (OUTCOME(sign, onAny)) TAKE_JUMP(); NEXT(); }

// B is the start of the row: the receiver, then c arguments. The callee uses the row up, and A
// gets the result.
#define CALL(callee) GIVE(RISKING(late::enter(callee, ip->c, &B)))

template <class Instruction>
Value execute(InterpretedFrame& frame, const Instruction* ip) {
    // Built from the same list as QuickOp, so an op's number is the index of its label.
    static const void* const kHandlers[] = {
#define QUICK(Name) &&do##Name,
#include "vm2/exec/interp/quick_ops.def"
    };
    Value* const registers = frame.registers;
    MethodEnv* const env = frame.env;
    OrkCore& core = *env->core;
    DISPATCH();

    // --- Moving values

    doNop:        NEXT();
    doMove:       GIVE(B);
    doConst:      GIVE(ip->k);
    doSwap:       std::swap(A, B); NEXT();
    doOuterScope: GIVE(Value::of(env->scope->at(ip->x)));
    doFindDef: {
        auto* site = SITE(DefinitionSite);
        // The pool's table is asked first; the search runs only while the name has no entry there.
        const auto* known = fromWord<ScriptObject>(env->vtable->poolEnv->definitions[site->nameIndex]);
        GIVE(Value::of(known ? known : RISKING(late::findBoundDefinition(env, site))));
    }

    // --- Conversions

    doToInt:     GIVE(Value::integer(RISKING(late::toInt(env, B))));
    // The same bits read as unsigned: -1 becomes 4294967295.
    doToUint:    GIVE(Value::integer(static_cast<uint32_t>(RISKING(late::toInt(env, B)))));
    doToNumber:  GIVE(Value::number(RISKING(late::toNumber(env, B))));
    doToString:  GIVE(Value::of(RISKING(late::toString(env, B))));
    doSettle:    GIVE(late::settled(B));
    doCoerce:    GIVE(RISKING(late::coerce(env, B, ip->type)));
    doNullCheck: RISKING(late::nullCheck(env, B)); NEXT();

    // --- Operators

    ARITHMETIC(Add, addIntegers, +, add)
    ARITHMETIC(Sub, subtractIntegers, -, subtract)
    ARITHMETIC(Mul, multiplyIntegers, *, multiply)
    PAIR(Div, left.isNumber() && right.isNumber() ? Value::number(left.asNumber() / right.asNumber())
                                                  : RISKING(late::divide(env, left, right)))
    PAIR(Mod, Value::areIntegers(left, right) ? late::moduloOfIntegers(left, right)
                                              : RISKING(late::modulo(env, left, right)))
    PAIR(AddD, Value::number(left.asDouble() + right.asDouble()))
    PAIR(SubD, Value::number(left.asDouble() - right.asDouble()))
    PAIR(MulD, Value::number(left.asDouble() * right.asDouble()))
    PAIR(DivD, Value::number(left.asDouble() / right.asDouble()))
    PAIR(ModD, Value::number(late::moduloOfDoubles(left.asDouble(), right.asDouble())))
    PAIR(AddI, intValue(left.word() + right.word()))
    PAIR(SubI, intValue(left.word() - right.word()))
    PAIR(MulI, intValue(left.word() * right.word()))
    PAIR(And,  intValue(left.word() & right.word()))
    PAIR(Or,   intValue(left.word() | right.word()))
    PAIR(Xor,  intValue(left.word() ^ right.word()))
    PAIR(Shl,  intValue(left.word() << (right.word() & 31)))
    PAIR(Sar,  Value::integer(left.asInt() >> (right.word() & 31)))
    PAIR(Shr,  Value::integer(left.word() >> (right.word() & 31)))
    doConcat: GIVE(Value::of(RISKING(late::concat(B.string(), C))));

    // --- Comparisons and control

    COMPARISON(Eq, ==, equals)
    COMPARISON(StrictEq, ==, strictEquals)
    COMPARISON(Lt, <, lessThan)
    COMPARISON(Le, <=, lessEquals)
    COMPARISON(Gt, >, greaterThan)
    COMPARISON(Ge, >=, greaterEquals)
    doTest:     GIVE(Value::boolean(late::toBoolean(B) == ip->sense));
    // With a false test the macro is skipped and NEXT goes on to the following instruction.
    doJumpTest: if (late::toBoolean(A) == ip->sense) TAKE_JUMP(); NEXT();
    doJump:     TAKE_JUMP();
    doTurn:
        // Tells loopsNotRun that this loop has been reached.
        ip->sense = false;
        // The undefined given back is no result of the method: interpret sees the mark on the
        // frame and replaces it.
        if (--frame.code->patience == 0 && compileForLoop(frame, ip)) [[unlikely]]
            return Value::undefined();
        NEXT();
    // Behind the Switch lies a row of x + 1 instructions whose jumps count from themselves, the
    // last being the default. With x = 3, index 1 takes the second and 7 the fourth; -1 is huge as
    // an unsigned word and also takes the fourth.
    doSwitch:   ip += 1 + std::min(A.word(), ip->x); TAKE_JUMP();
    doReturn:   return B;
    // Nothing follows, because control leaves by the exception.
    doThrow:    RISKING(core.throwAtom(B.toAtom(core)));

    // --- Slots

    doGetSlotInt:     GIVE(intValue(slotAt<Slot>(OBJECT_B, ip->x)));
    doGetSlotNumber:  GIVE(late::load(Rep::kNumber, late::placeIn(OBJECT_B, ip->x)));
    // The slot holds a bare pointer, and y supplies the bits that turn it into an Atom.
    doGetSlotPointer: GIVE(Value::plain(Atom::fromWord(slotAt<Slot>(OBJECT_B, ip->x) | ip->y)));
    doGetSlot:        GIVE(late::valueIn(static_cast<Rep>(ip->y), slotAt<Slot>(OBJECT_B, ip->x)));
    // Here x is the slot's number and not its offset, so place and representation come from the
    // traits of the object at hand.
    doGetSlotByIndex: {
        const ScriptObject* object = OBJECT_B;
        const Traits::SlotInfo& slot = object->traits()->slots()[ip->x];
        GIVE(late::load(slot.rep, late::placeIn(object, slot.offset)));
    }
    // Writes the word directly, without the work that storeSlot does for the other
    // representations.
    doSetSlotWord:    slotAt<Slot>(OBJECT_B, ip->x) = C.word(); NEXT();
    doSetSlotNumber:  late::storeSlot(core, Rep::kNumber, late::placeIn(OBJECT_B, ip->x), C); NEXT();
    doSetSlot:        late::storeSlot(core, static_cast<Rep>(ip->y), late::placeIn(OBJECT_B, ip->x), C); NEXT();
    doSetSlotByIndex: {
        const ScriptObject* object = OBJECT_B;
        const Traits::SlotInfo& slot = object->traits()->slots()[ip->x];
        late::storeSlot(core, slot.rep, late::placeIn(object, slot.offset), C);
        NEXT();
    }

    // --- Vectors and strings

    doGetInt:       GIVE(Value::integer(RISKING(vectorOf<int32_t>(OBJECT_B).get(C.asInteger()))));
    doGetUint:      GIVE(Value::integer(RISKING(vectorOf<uint32_t>(OBJECT_B).get(C.asInteger()))));
    doGetDouble:    GIVE(Value::loaded(RISKING(vectorOf<double>(OBJECT_B).get(C.asInteger()))));
    // In the setters A is the value to store, not the destination.
    doSetInt:       RISKING(vectorOf<int32_t>(OBJECT_B).set(C.asInteger(), A.asInt())); NEXT();
    doSetUint:      RISKING(vectorOf<uint32_t>(OBJECT_B).set(C.asInteger(), A.word())); NEXT();
    doSetDouble:    RISKING(vectorOf<double>(OBJECT_B).set(C.asInteger(), A.asDouble())); NEXT();
    // The check must come first, as the string is used without another test.
    doStringLength: RISKING(late::nullCheck(env, B)); GIVE(Value::integer(B.string()->length()));
    doCharCodeAt: RISKING(late::nullCheck(env, B)); GIVE(Value::number(late::charCodeAt(B.string(), C)));
    doCharAt: RISKING(late::nullCheck(env, B)); GIVE(Value::of(RISKING(late::charAt(env, B.string(), C))));

    // --- Calls

    doCallMethod:    CALL(OBJECT_B->vtable->method(ip->x));
    // A primitive has no vtable of its own to read, so its representation in y leads to one.
    doCallPrimitive: CALL(late::vtableOf(env, B, static_cast<Rep>(ip->y))->method(ip->x));
    doCallInterface: {
        const auto* site = SITE(InterfaceSite);
        ScriptObject* receiver = OBJECT_B;
        // An entry of the table can belong to another method than the site's, so it counts only if
        // the methods match. Otherwise the method is bound by the slower routine, which gives the
        // dispId.
        const Traits::InterfaceEntry known = receiver->traits()->interfaceTable[site->entry];
        const bool isKnown = known.method == toWord(site->method.get());
        CALL(receiver->vtable->method(isKnown ? known.dispId : late::bindInterfaceMethod(env, receiver, site)));
    }
    // Starts from the class of the running method, not from that of the receiver; else an override
    // in a subclass would be called again.
    doCallSuper:     RISKING(late::nullCheck(env, B)); CALL(env->vtable->base->method(ip->x));
    doCallSuperInit: RISKING(late::nullCheck(env, B)); CALL(env->vtable->base->init);
    doCallStatic:    RISKING(late::nullCheck(env, B)); CALL(late::staticCallee(env, ip->x));
    doConstruct: {
        auto* classObject = static_cast<ClassClosure*>(OBJECT_B);
        // The new object becomes the receiver in the row, and a copy is kept because the call uses
        // the row up. What the initializer returns is dropped, and A gets the instance. `running`
        // is already set for the call on the next line.
        const Value instance = B = Value::of(RISKING(classObject->newInstance()));
        late::enter(classObject->ivtable()->init, ip->c, &B);
        GIVE(instance);
    }

    // --- What is bound at run time

    doGetProperty: GIVE(RISKING(late::getProperty(env, B, SITE(PropertySite))));
    doSetProperty: RISKING(late::setProperty(env, B, C, SITE(PropertySite))); NEXT();
    doGetElement:
        if (const ArrayObject* array = arrayHolding(core, B, C)) {
            const Value element = array->dense()[C.word()];
            // The site remembers whether the last element read here was a double.
            SITE(PropertySite)->rep = element.isDouble() ? Rep::kNumber : Rep::kAtom;
            GIVE(element);
        }
        GIVE(RISKING(late::getElement(env, B, C, SITE(PropertySite))));
    doSetElement:
        // A is the value, B the object and C the key.
        if (ArrayObject* array = arrayHolding(core, B, C)) {
            RISKING(array->setValue(C.word(), A));
        } else {
            RISKING(late::setElement(env, B, C, A, SITE(PropertySite)));
        }
        NEXT();
    doLate: {
        // The scope registers begin right behind the locals.
        const Value* scopes = registers + frame.code->localCount;
        GIVE(RISKING(kLateOperations[ip->c].routine(env, &B, scopes, ip->site)));
    }
    // Passes the addresses of both registers, so that the routine can change the object and the
    // position in them.
    doHasNext2:    GIVE(Value::boolean(RISKING(late::hasNext2(env, &B, &C, ip->x))));
    doMath:        GIVE(Value::loaded(ip->function(B.asDouble(), C.asDouble())));
    // x holds the file's own opcode, which picks width and type.
    doLoadMemory:  GIVE(RISKING(loadMemory(env, static_cast<Op>(ip->x), B.word())));
    doStoreMemory: RISKING(storeMemory(env, static_cast<Op>(ip->x), B.word(), C)); NEXT();

    // --- Debugging

    doDebugFile:
        frame.file = ip->text;
        NEXT();
    doDebugLine:
        // Stored before the announcement, so that whoever is told finds the new line in the frame.
        frame.line = static_cast<int32_t>(ip->x);
        if (core.debugger || core.hooks) RISKING(announceLine(frame));
        NEXT();
    doTrace: RISKING(traceInstruction(frame, ip->x, ip->y)); NEXT();
}
// clang-format on

template Value execute(InterpretedFrame& frame, const QuickInstruction* start);
// The template's body is in this file alone, so both forms must be instantiated here for
// interpreter.cpp to link.
template Value execute(InterpretedFrame& frame, const WideInstruction* start);

}  // namespace ork2
