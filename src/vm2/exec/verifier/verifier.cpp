/*
 * Checks a method's bytecode and drives a CodeSink with the result, in one walk through the
 * instructions in address order. verify sets up the frame, then decodes each instruction and
 * passes it to step, which merges in the state of branches that arrive there and calls applyRule.
 * The rules read and update state_, the types known for registers, scopes and stack, and emit code
 * as they go. After a jump or throw unreachable_ holds the rules back until code can be reached
 * again. Every failure goes through fail, which does not return, so the code after a check may
 * rely on it.
 */
#include "vm2/exec/verifier/verifier.h"

#include "vm2/exec/dynamic_profiler.h"
#include "vm2/exec/exception.h"
#include "vm2/exec/interp/quick_code_writer.h"
#include "vm2/exec/toplevel.h"
#include "vm2/kob/static_profiler.h"

namespace ork2 {

// pool_, core_ and types_ are each read from the one before, so the class must declare them in
// that order. An inlining pass starts with part of the budget already used: beginning at kMaxWork
// - kMaxWorkOfInlining leaves it kMaxWorkOfInlining, and spend needs to know just one limit.
Verifier::Verifier(BytecodeMethod& method, Toplevel* toplevel, CodeSink& sink, Pass pass)
    : method_(method),
      pool_(*method.pool),
      core_(*pool_.core),
      types_(core_.traits),
      toplevel_(toplevel),
      sink_(sink),
      code_(std::span(pool_.bytes).subspan(method.body.codePos, method.body.codeLength)),
      pass_(pass),
      verbose_(pass == Pass::kAfterFailure || isVerbose(method)),
      workDone_(pass == Pass::kInlining ? kMaxWork - kMaxWorkOfInlining : 0) {}

bool Verifier::isVerbose(const MethodInfo& method) {
    return method.pool->verbose || method.is(MethodInfo::kVerboseVerify);
}

void Verifier::verify() {
    const PseudoFrame frame(core_, "[verify]");
    if (verbose_) core_.console.format("verify %m\n", &method_);
    // The frame must have its size and its parameter types before anything else looks at state_;
    // the sink's prologue below is given this starting state.
    startFrame();
    findOlderSites();
    parseExceptionHandlers();
    if (core_.dynamicProfiler) core_.dynamicProfiler->mark(Op::kVerifyPass);

    sink_.prologue(state_);
    // Bytes that no branch leads to are decoded too, since the walk follows instruction lengths
    // and not jumps.
    for (uint64_t pc = 0; pc < code_.size(); pc = instruction_.next()) {
        // A sink that has given up ends the walk at once, without the checks at the end and
        // without an epilogue.
        if (sink_.hasGivenUp()) return;
        instruction_ = Instruction::decode(code_, static_cast<uint32_t>(pc));
        step();
    }
    // The last instruction must leave control elsewhere, as a return, a throw or a jump does;
    // otherwise execution would run past the code.
    if (!unreachable_) fail(ErrorId::kFallsOffEnd);
    // A branch into the middle of an instruction, or outside the code, names a target that the
    // walk never starts an instruction at. The count of targets passed then falls short of the
    // count named.
    if (targetsPassed_ != targetCount_) fail(ErrorId::kBadBranchTarget);
    sink_.epilogue(handlerTargets_);
}

void Verifier::startFrame() {
    const MethodBody& body = method_.body;
    // The arithmetic is signed and 64 bits wide, so a maximum below the initial depth shows up as
    // a negative size and large counts cannot wrap. With 3 registers, scope depths 4 to 6 and a
    // stack of 5, scopeSize is 2, size is 10 and stackBase is 5.
    const int64_t scopeSize = int64_t{body.maxScopeDepth} - body.initScopeDepth;
    const int64_t size = body.localCount + scopeSize + body.maxStack;
    if (scopeSize < 0 || size == 0 || size + FrameState::kSpareSlots > FrameState::kMaxSlots)
        fail(ErrorId::kCorruptKob);
    if (!method_.declaringTraits) fail(ErrorId::kVerifyUnreferenced);
    state_.localCount = body.localCount;
    state_.stackBase = body.localCount + static_cast<uint32_t>(scopeSize);
    // Registers come first, then scopes, then the stack. The spare slots lie above the declared
    // stack.
    state_.values.resize(size + FrameState::kSpareSlots);

    const bool hasRest = method_.is(MethodInfo::kNeedRest),
               hasArguments = method_.is(MethodInfo::kNeedArguments);
    // Both flags use the same register, the one after the parameters. With 2 parameters the
    // receiver is in register 0, the parameters are in 1 and 2, and the array is in 3.
    if (hasRest || hasArguments) {
        state_[checkRegister(method_.paramCount + 1)] = {types_.array, true};
        if (hasRest && hasArguments && verbose_) {
            core_.console.write("WARNING, NEED_REST overrides NEED_ARGUMENTS when both are set\n");
        }
    }
    // Checking the highest parameter register covers the lower ones that the loop writes. Only
    // register 0, the receiver, starts as known not to be null.
    checkRegister(method_.paramCount);
    for (int32_t i = 0; i <= method_.paramCount; ++i) state_[i] = {method_.paramType(i), i == 0};

    const Traits& declaring = *method_.declaringTraits;
    // The chain is bound when the code that makes the type is verified. Until then the outer
    // scopes are unknown, and only the traits' own init method may do without them.
    if (!declaring.scope && declaring.init != &method_) fail(ErrorId::kUnknownScope, &method_);
}

void Verifier::step() {
    const Op op = instruction_.op;
    if (core_.dynamicProfiler) core_.dynamicProfiler->mark(Op::kVerifyOp);
    // This also refuses unknown opcodes in unreachable code, where applyRule and its default case
    // do not run.
    if (!opcodeInfo(op).operands) fail(ErrorId::kIllegalOpcode, &method_, int32_t(op), instruction_.offset);

    // A label is a target even before any branch names it, so it is entered first and the lookup
    // below finds it.
    if (op == Op::kLabel) makeLabel(getTarget(instruction_.offset));
    if (const auto found = targets_.find(instruction_.offset); found != targets_.end()) {
        arriveAtTarget(found->second);
        // Only a label keeps its saved state, for branches that come back to it later. Other
        // targets are dropped once passed; the number of their values must be subtracted before
        // erase destroys them.
        if (!found->second.isLabel) {
            valuesStored_ -= found->second.values.size();
            targets_.erase(found);
        }
    }
    state_.pc = instruction_.offset;
    if (method_.exceptions) protectInstruction();
    if (!unreachable_) sink_.beginInstruction(op);
    if (method_.exceptions) receiveException();

    // Unreachable instructions must be whole as well, because the walk depends on their lengths to
    // find the next one.
    checkOperands();
    // Counting in the first pass alone keeps an instruction from being counted again when the
    // method is verified for inlining or after a failure.
    if (core_.staticProfiler && pass_ == Pass::kFirst) {
        core_.staticProfiler->countInstruction(op, instruction_.end - instruction_.offset);
    }
    if (verbose_) printState();
    if (!unreachable_) applyRule();
}

void Verifier::checkOperands() {
    // Decoding only marks what is wrong. An instruction with both marks is reported as corrupt,
    // since that test comes first.
    if (instruction_.tooLarge) fail(ErrorId::kCorruptKob);
    if (instruction_.cutOff) fail(ErrorId::kLastInstructionTooLong);
}

// The budget is for the whole pass, so many cheap steps can use it up as well as one costly step.
// Callers charge before they do the work, which stops it from being started.
void Verifier::spend(uint64_t work) {
    workDone_ += work;
    if (workDone_ > kMaxWork) fail(ErrorId::kCorruptKob);
}

void Verifier::fail(ErrorId id, ErrorArg a, ErrorArg b, ErrorArg c) {
    // A failure in a quiet first pass verifies the method again with printing on, to show the
    // states that led to it. The inner verifier is in another pass, so its own fail goes straight
    // to the throw and the nesting ends at one level. A method that ran out of budget is not
    // repeated, as that would cost the same work again.
    if (pass_ == Pass::kFirst && !verbose_ && workDone_ <= kMaxWork) {
        Unwound<QuickCodeWriter> writer(method_);
        Unwound<Verifier>(method_, toplevel_, *writer, Pass::kAfterFailure)->verify();
    }
    toplevel_->throwVerifyError(id, a, b, c);
}

void Verifier::applyRule() {
    const Op op = instruction_.op;
    const uint32_t operand = instruction_.first;
    // Turns an opcode with a built-in register number into that number: kGetLocal2 minus
    // kGetLocal0 is 2. The four opcodes of such a group must therefore have consecutive values.
    const auto distanceFrom = [op](Op first) {
        return static_cast<uint32_t>(op) - static_cast<uint32_t>(first);
    };
    Traits* const intType = types_.intType;

    switch (op) {
        // --- Control and debugging
        case Op::kNop:
        case Op::kLabel:
        case Op::kTimestamp:
        case Op::kDebug:
            return;
        case Op::kDebugFile:
            return sink_.emitDebugFile(pool_.strings[checkIndex(operand, pool_.strings.size())]);
        case Op::kDebugLine:
            return sink_.emitDebugLine(operand);
        // A breakpoint with a line is a line mark followed by a plain breakpoint, hence the fall
        // through.
        case Op::kBkptLine:
            sink_.emitDebugLine(operand);
            [[fallthrough]];
        case Op::kBkpt:
            // No operands are taken and no result is pushed, so the frame stays as it was.
            return sink_.emitLate(LateOp::kBreakpoint, nullptr, state_.stackEnd(), 0);

        case Op::kJump:
            return jump();
        case Op::kIfTrue:
            return branchIf(true);
        case Op::kIfFalse:
            return branchIf(false);
        case Op::kIfEq:
            return compareAndBranch(Op::kEquals, true);
        case Op::kIfNe:
            return compareAndBranch(Op::kEquals, false);
        case Op::kIfStrictEq:
            return compareAndBranch(Op::kStrictEquals, true);
        case Op::kIfStrictNe:
            return compareAndBranch(Op::kStrictEquals, false);
        case Op::kIfLt:
            return compareAndBranch(Op::kLessThan, true);
        // The negated forms are not the opposite comparisons. If an operand is NaN, less-than is
        // false, so kIfNlt branches while kIfGe does not; that is why they test the same
        // comparison for false.
        case Op::kIfNlt:
            return compareAndBranch(Op::kLessThan, false);
        case Op::kIfLe:
            return compareAndBranch(Op::kLessEquals, true);
        case Op::kIfNle:
            return compareAndBranch(Op::kLessEquals, false);
        case Op::kIfGt:
            return compareAndBranch(Op::kGreaterThan, true);
        case Op::kIfNgt:
            return compareAndBranch(Op::kGreaterThan, false);
        case Op::kIfGe:
            return compareAndBranch(Op::kGreaterEquals, true);
        case Op::kIfNge:
            return compareAndBranch(Op::kGreaterEquals, false);
        case Op::kLookupSwitch:
            return lookupSwitch();

        // Supplies a value for the declared return type and then goes the way of kReturnValue, so
        // both end in the same rule.
        case Op::kReturnVoid:
            pushConstant(method_.returnType, startValueOf(method_.returnType, types_));
            return returnValue();
        case Op::kReturnValue:
            checkStack(1, 0);
            return returnValue();
        case Op::kThrow:
            checkStack(1, 0);
            sink_.emitThrow(top());
            unreachable_ = true;
            return pop();

        // --- The stack and the registers
        case Op::kPushNull:
        case Op::kPushUndefined:
        case Op::kPushByte:
        case Op::kPushShort:
        case Op::kPushTrue:
        case Op::kPushFalse:
        case Op::kPushNaN:
        case Op::kPushString:
        case Op::kPushInt:
        case Op::kPushUint:
        case Op::kPushDouble:
        case Op::kPushNamespace:
            return pushPoolConstant();
        case Op::kPop:
            checkStack(1, 0);
            return pop();
        case Op::kDup:
            // One value must be present and two must fit, which makes sure of a free slot for the
            // copy.
            checkStack(1, 2);
            return pushCopy(top());
        case Op::kSwap:
            return swap();

        case Op::kGetLocal:
            checkStack(0, 1);
            return pushCopy(readRegister(operand));
        case Op::kGetLocal0:
        case Op::kGetLocal1:
        case Op::kGetLocal2:
        case Op::kGetLocal3:
            checkStack(0, 1);
            return pushCopy(readRegister(distanceFrom(Op::kGetLocal0)));
        case Op::kSetLocal:
            return storeRegister(operand);
        case Op::kSetLocal0:
        case Op::kSetLocal1:
        case Op::kSetLocal2:
        case Op::kSetLocal3:
            return storeRegister(distanceFrom(Op::kSetLocal0));
        case Op::kKill:
            return resetRegister(checkRegister(operand), nullptr, false);
        case Op::kIncLocal:
            return stepRegister(Op::kIncrement, types_.number);
        case Op::kDecLocal:
            return stepRegister(Op::kDecrement, types_.number);
        case Op::kIncLocalI:
            return stepRegister(Op::kIncrementI, intType);
        case Op::kDecLocalI:
            return stepRegister(Op::kDecrementI, intType);

        // --- Scopes
        case Op::kPushScope:
            return pushScope(false);
        case Op::kPushWith:
            return pushScope(true);
        case Op::kPopScope:
            return popScope();
        case Op::kGetScopeObject:
            checkStack(0, 1);
            // The index is the single byte after the opcode, read from the code itself.
            // checkOperands has already made sure that the instruction is not cut off.
            return getScopeObject(code_[instruction_.offset + 1]);
        case Op::kGetOuterScope:
            checkStack(0, 1);
            return getOuterScope(operand);
        case Op::kGetGlobalScope:
            checkStack(0, 1);
            return getGlobalScope();
        // The global object is pushed first and getSlot then replaces it with the slot's value, so
        // one stack place is enough. As in setGlobalSlot, the operand counts from 1.
        case Op::kGetGlobalSlot:
            checkStack(0, 1);
            getGlobalScope();
            checkSlot(state_[top()].traits, operand - 1);
            return getSlot(top(), state_[top()].traits, operand - 1);
        case Op::kSetGlobalSlot:
            return setGlobalSlot();
        case Op::kFindPropStrict:
            return findProperty(checkNameToFind(), LateOp::kFindPropStrict);
        case Op::kFindProperty:
            return findProperty(checkNameToFind(), LateOp::kFindProperty);
        case Op::kFindDef:
            return findDef();
        case Op::kGetLex:
            return getLex();
        case Op::kDxns:
        case Op::kDxnsLate:
            return setDefaultNamespace();

        // --- Iteration
        case Op::kHasNext:
            return iterate(LateOp::kHasNext, intType);
        case Op::kNextName:
            return iterate(LateOp::kNextName, nullptr);
        case Op::kNextValue:
            return iterate(LateOp::kNextValue, nullptr);
        case Op::kHasNext2:
            return hasNext2();

        // --- Conversions and type tests
        case Op::kConvertI:
        case Op::kCoerceI:
            return convert(intType);
        case Op::kConvertU:
        case Op::kCoerceU:
            return convert(types_.uintType);
        case Op::kConvertD:
        case Op::kCoerceD:
            return convert(types_.number);
        case Op::kConvertB:
        case Op::kCoerceB:
            return convert(types_.boolean);
        case Op::kCoerceS:
            return convert(types_.string);
        case Op::kCoerceO:
            return convert(types_.object);
        case Op::kCoerceA:
            return convert(nullptr);
        case Op::kCoerce:
            // Checking the stack first means that a missing operand is reported ahead of a bad
            // type name.
            checkStack(1, 1);
            return convert(checkClassType(operand));
        case Op::kConvertS:
            checkStack(1, 1);
            return convertToString(top());
        case Op::kConvertO:
            checkStack(1, 1);
            return nullCheck(top());
        case Op::kEscXElem:
            return callLate(LateOp::kEscapeElement, nullptr, 1, types_.string, true);
        case Op::kEscXAttr:
            return callLate(LateOp::kEscapeAttribute, nullptr, 1, types_.string, true);
        case Op::kCheckFilter:
            // The result keeps the operand's type, which is read from the frame, so there must be
            // an operand before state_[top()] is looked at.
            checkStack(1, 1);
            return callLate(LateOp::kCheckFilter, nullptr, 1, state_[top()].traits, true);
        case Op::kAsType:
            return asType();
        case Op::kAsTypeLate:
            return asTypeLate();
        case Op::kIsType: {
            checkStack(1, 1);
            auto* site = newSite<TypeSite>();
            site->type = checkClassType(operand);
            return callLate(LateOp::kIsType, site, 1, types_.boolean);
        }
        case Op::kIsTypeLate:
            return callLate(LateOp::kIsTypeLate, nullptr, 2, types_.boolean);
        case Op::kInstanceOf:
            return callLate(LateOp::kInstanceOf, nullptr, 2, types_.boolean);
        case Op::kIn:
            return callLate(LateOp::kIn, nullptr, 2, types_.boolean);
        case Op::kTypeOf:
            return callLate(LateOp::kTypeOf, nullptr, 1, types_.string, true);

        // --- Arithmetic, comparisons and domain memory
        case Op::kNot:
            return unary(types_.boolean, types_.boolean);
        case Op::kNegate:
        case Op::kIncrement:
        case Op::kDecrement:
            return unary(nullptr, types_.number);
        case Op::kNegateI:
        case Op::kIncrementI:
        case Op::kDecrementI:
        case Op::kBitNot:
        case Op::kSxi1:
        case Op::kSxi8:
        case Op::kSxi16:
        case Op::kLi8:
        case Op::kLi16:
        case Op::kLi32:
            return unary(intType, intType);
        // The first type is that of the operand and the second that of the result: the address is
        // an int, the value loaded a Number.
        case Op::kLf32:
        case Op::kLf64:
            return unary(intType, types_.number);
        case Op::kSi8:
        case Op::kSi16:
        case Op::kSi32:
            return storeToMemory(intType);
        case Op::kSf32:
        case Op::kSf64:
            return storeToMemory(types_.number);
        // Addition has a rule of its own because it may also join strings, so its result is not
        // bound to be a Number as with the operators below.
        case Op::kAdd:
            return add();
        case Op::kSubtract:
        case Op::kMultiply:
        case Op::kDivide:
        case Op::kModulo:
            return anyBinary(op, types_.number);
        case Op::kLShift:
        case Op::kRShift:
        case Op::kBitAnd:
        case Op::kBitOr:
        case Op::kBitXor:
        case Op::kAddI:
        case Op::kSubtractI:
        case Op::kMultiplyI:
            return binary(intType, intType, intType);
        // The result is a uint because it may not fit an int: -1 >>> 0 is 4294967295.
        case Op::kURShift:
            return binary(intType, intType, types_.uintType);
        case Op::kEquals:
        case Op::kStrictEquals:
        case Op::kLessThan:
        case Op::kLessEquals:
        case Op::kGreaterThan:
        case Op::kGreaterEquals:
            return anyBinary(op, types_.boolean);

        // --- Making things
        case Op::kNewObject:
            return newObject();
        case Op::kNewArray:
            return callLate(LateOp::kNewArray, newRowSite(operand), operand, types_.array, true);
        case Op::kApplyType:
            // The generic type lies below its parameters and is counted too, so one parameter
            // makes two operands.
            return callLate(LateOp::kApplyType, newRowSite(operand), operand + 1, nullptr, true);
        case Op::kNewFunction:
            return newFunction();
        case Op::kNewClass:
            return newClass();
        case Op::kNewActivation:
            return newActivation();
        case Op::kNewCatch:
            return newCatch();

        // --- Properties
        case Op::kGetProperty: {
            // The operand count covers the object and the parts of the name found on the stack:
            // object[key] gives 2, a fixed name 1.
            const Multiname& name = checkMultiname(operand);
            return getProperty(name, checkNameOperands(name, 1, 1));
        }
        case Op::kSetProperty:
            return setProperty(false);
        // Initializing may also write a slot that is not a variable, provided that the running
        // method is the init method of the slot's owner.
        case Op::kInitProperty:
            return setProperty(true);
        case Op::kGetSuper:
            return getSuper();
        case Op::kSetSuper:
            return setSuper();
        case Op::kGetDescendants:
            return accessLate(LateOp::kGetDescendants, nullptr);
        case Op::kDeleteProperty:
            return accessLate(LateOp::kDeleteProperty, types_.boolean);
        case Op::kGetSlot:
            // checkSlot must come before getSlot, which uses the owner without a test; an object
            // of unknown type has no slots and fails here.
            checkStack(1, 1);
            checkSlot(state_[top()].traits, operand - 1);
            return getSlot(top(), state_[top()].traits, operand - 1);
        case Op::kSetSlot:
            checkStack(2, 0);
            checkSlot(state_[below(2)].traits, operand - 1);
            setSlot(below(2), top(), state_[below(2)].traits, operand - 1);
            return pop(2);

        // --- Calls
        case Op::kCall:
            // The function and the receiver lie below the arguments, so a call with 3 arguments
            // takes 5 values.
            return callLate(LateOp::kCall, newCallSite(Multiname(), operand), operand + 2);
        case Op::kCallProperty:
        case Op::kCallPropLex:
            return callProperty();
        // The void forms make the same call and then drop its result.
        case Op::kCallPropVoid:
            callProperty();
            return pop();
        case Op::kCallSuper:
            return callSuper();
        case Op::kCallSuperVoid:
            callSuper();
            return pop();
        case Op::kCallStatic:
            return callStatic();
        case Op::kCallMethod:
            return callMethod();
        case Op::kConstruct:
            checkStack(operand + 1, 1);
            return construct(operand);
        case Op::kConstructProp:
            return constructProperty();
        case Op::kConstructSuper:
            return constructSuper();

        // Reached by an opcode that step accepts from the table but that has no rule here.
        default:
            fail(ErrorId::kIllegalOpcode, &method_, int32_t(op), instruction_.offset);
    }
}

}  // namespace ork2
