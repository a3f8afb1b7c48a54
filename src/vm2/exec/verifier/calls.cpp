// The rules for calls and construction.
#include "vm2/exec/late/calls.h"
#include "vm2/exec/native.h"
#include "vm2/exec/toplevel.h"
#include "vm2/exec/verifier/verifier.h"

namespace ork2 {

namespace {

// A class object with a C++ class of its own may be called and constructed in ways of its own.
bool isPlainClass(const Traits* type, const BuiltinTraits& builtin) {
    constexpr auto kUsual = nativeClass<ClassClosure, ScriptObject>.createClass;
    // The type must have instance traits and derive directly from the class type. A null type,
    // which stands for *, does not pass.
    if (!type || !type->itraits || type->base != builtin.classType) return false;
    // A class without native info passes. One with it must use the usual creation function and
    // have instances represented as ordinary objects.
    return !type->nativeInfo ||
           (type->nativeInfo->createClass == kUsual && type->itraits->rep == Rep::kObject);
}

// These do so only when they are called.
bool isConstructedPlainly(const Traits* type, const BuiltinTraits& builtin) {
    const Traits* made = type ? type->itraits.get() : nullptr;
    // Both alternatives imply that `type` and its itraits are not null. Verifier::construct relies
    // on this when it reads instanceType->init.
    return isPlainClass(type, builtin) ||
           (made && (made == builtin.array || made == builtin.date || made == builtin.regExp));
}

// The library's methods of texts never answer null.
bool alwaysAnswersText(const MethodInfo& method, const BuiltinTraits& builtin) {
    return method.is(MethodInfo::kNative) && method.declaringTraits == builtin.string &&
           method.returnType == builtin.string;
}

}  // namespace

uint32_t Verifier::checkCallOperands(const Multiname& name) {
    // The sum is made in 64 bits, as a count of 0xFFFFFFFF would wrap to 0 operands in 32. The
    // result also counts what the name itself takes from the stack, so callers find the receiver
    // at below(operands) and not at below(argc + 1).
    const uint32_t operands = checkNameOperands(name, uint64_t{instruction_.second} + 1, 1);
    if (name.isAttribute()) fail(ErrorId::kIllegalNameForOpcode, name);
    return operands;
}

// Converts the arguments on the stack, and the receiver below them.
void Verifier::coerceArguments(MethodInfo* callee, uint32_t argc, bool keepReceiver) {
    if (!callee) fail(ErrorId::kCorruptKob);
    // A wrong count fails verification of the whole method here. A caller that wants the error at
    // run time must test acceptsCount first, as callProperty and construct do.
    if (!callee->acceptsCount(static_cast<int32_t>(argc))) {
        fail(ErrorId::kArgumentCount, callee, callee->requiredCount(), argc);
    }
    callee->resolveSignature(toplevel_);
    const uint32_t receiver = below(argc + 1);
    nullCheck(receiver);
    // The flag is the first index: false starts at 0, the receiver, and true at 1, the first
    // argument. With argc 2 the receiver is at below(3) and the arguments are in the two slots
    // above it. Arguments beyond paramCount become *.
    for (int32_t i = keepReceiver; i <= static_cast<int32_t>(argc); ++i) {
        coerce(receiver + i, i <= callee->paramCount ? callee->paramType(i) : nullptr);
    }
}

void Verifier::callEarly(const EarlyCall& call) {
    coerceArguments(call.method, call.argc, call.kind == EarlyCall::kInterface);
    // The sink has to see the state from before the call, so the result's type is set after
    // emitting.
    sink_.emitCall(call, below(call.argc + 1));
    replace(call.argc + 1, call.method->returnType, alwaysAnswersText(*call.method, types_));
}

// A method, getter or setter of the receiver's static type.
void Verifier::callMember(Traits* owner, const Multiname& name, Binding binding, uint32_t dispId,
                          uint32_t argc) {
    MethodInfo* callee = owner->methods()[dispId];
    if (owner->isInterface()) {
        auto* site = newSite<InterfaceSite>();
        // Narrows a name with several namespaces to the one under which the interface has this
        // binding. If several match, the last one stays.
        for (Namespace* ns : name.namespaces()) {
            if (owner->findBinding(name.in(ns)) == binding) site->name = name.in(ns);
        }
        site->name.setFlag(Multiname::kInNewCode);  // as the class that implements it may have been
        // An accessor's two halves are told apart by the argument count: a getter is called with
        // 0, a setter with 1.
        site->wanted = binding.isMethod() ? Binding::kMethod : argc ? Binding::kSetter : Binding::kGetter;
        site->method = callee;
        // Methods whose ids differ by a multiple of the table size share an entry. A null callee
        // gets entry 0 and is then refused in coerceArguments.
        site->entry = callee ? static_cast<uint32_t>(callee->id) % Traits::kInterfaceTableSize : 0;
        return callEarly({.kind = EarlyCall::kInterface, .method = callee, .argc = argc, .site = site});
    }
    // A null callee or a wrong count skips the intrinsics and is reported by callEarly below.
    if (callee && callee->acceptsCount(static_cast<int32_t>(argc))) {
        callee->resolveSignature(toplevel_);
        if (const std::optional<Intrinsic> intrinsic = findIntrinsic(*callee, argc)) {
            coerceArguments(callee, argc, true);
            sink_.emitIntrinsic(*intrinsic, below(argc + 1));
            return replace(argc + 1, callee->returnType, alwaysAnswersText(*callee, types_));
        }
    }
    callEarly({EarlyCall::kVirtual, callee, argc, dispId});
}

// Math and String have twins of some methods, named with an underscore, for arguments that need no
// conversion.
Binding Verifier::findFastVariant(Traits* owner, const Multiname& name, uint32_t argc) {
    if (owner != types_.mathClass && owner != types_.string) return {};
    // For `max` the twin looked for is `_max`. If there is none, or its arguments do not suit, the
    // empty binding tells callProperty to keep the method it has.
    const String* twinName = core_.internString(core_.concatStrings({"_", name.name}));
    const Binding twin = Binding::fromWord(owner->bindings.getName(twinName));
    if (!twin.isMethod()) return {};

    MethodInfo& method = *owner->methods()[twin.index()];
    method.resolveSignature(toplevel_);
    const auto count = static_cast<int32_t>(argc);
    const bool isMath = owner == types_.mathClass;
    // A twin in Math must get exactly its paramCount. One in String may go without its optional
    // arguments: with one required of two parameters, it takes 1 or 2.
    if (count > method.paramCount || count < (isMath ? method.paramCount : method.requiredCount())) return {};
    for (int32_t i = 1; i <= count; ++i) {
        const FrameValue& argument = state_[below(argc + 1) + i];
        // Math accepts any numeric type, as coerceArguments still converts between them. String
        // asks for the very type of the parameter.
        if (isMath ? !argument.isNumeric() : argument.traits != method.paramType(i)) return {};
    }
    return twin;
}

// `int(x)` and its kin. The converted argument replaces the object that holds the class.
bool Verifier::callAsConversion(Traits* callee) {
    const bool converts = callee == types_.intClass || callee == types_.uintClass ||
                          callee == types_.numberClass || callee == types_.booleanClass ||
                          isPlainClass(callee, types_);
    if (!converts && callee != types_.stringClass) return false;
    // The class object is tested before the argument is converted, so a null class throws before
    // the conversion can run script code.
    nullCheck(below(2));
    // A coercion to String would let null stay null, while convertToString always leaves a text.
    callee == types_.stringClass ? convertToString(top()) : coerce(top(), callee->itraits);
    // Saved before replace, which pops both slots and writes a new value over the lower one.
    const FrameValue result = state_[top()];
    sink_.emitCopy(top(), below(2));
    replace(2, result.traits, result.notNull);
    return true;
}

void Verifier::callProperty() {
    const Multiname& name = checkMultiname(instruction_.first);
    const uint32_t argc = instruction_.second, operands = checkCallOperands(name), object = below(operands);
    const bool wasAny = takesActualType(object, name);
    Traits* owner = state_[object].traits;
    if (owner) prepareSearch(*owner, name);
    // This search matches callproperty's at run time, so leaving the call for later does not
    // change what the name means.
    Binding binding = late::findCallee(*toplevel_, owner, name);
    if (binding.isMethod()) {
        if (const Binding twin = findFastVariant(owner, name, argc)) binding = twin;
        const MethodInfo* callee = owner->methods()[binding.index()];
        // A missing method or a wrong count goes on to the late call. Binding it early would make
        // coerceArguments refuse the whole method.
        if (callee && callee->acceptsCount(static_cast<int32_t>(argc))) {
            callMember(owner, name, binding, binding.index(), argc);
            // The result now lies in the receiver's slot and goes back to type *. If its type was
            // an object type, coerce still remembers that in `actual`.
            if (wasAny) coerce(object, nullptr);
            return;
        }
    }
    if (binding.isSlot() && argc == 1 && callAsConversion(owner->slots()[binding.index()].type)) return;
    callLate(instruction_.op == Op::kCallPropLex ? LateOp::kCallPropLex : LateOp::kCallProperty,
             newCallSite(name, argc), operands);
}

void Verifier::callSuper() {
    const Multiname& name = checkMultiname(instruction_.first);
    const uint32_t argc = instruction_.second, operands = checkCallOperands(name);
    Traits* base = checkSuperReceiver(below(operands));
    const Binding binding = bindingOf(base, name);
    // The method comes from the base's own table, so an override in the receiver's class is passed
    // over. Unlike in callProperty, a wrong count fails verification here.
    if (binding.isMethod())
        return callEarly({EarlyCall::kSuper, base->methods()[binding.index()], argc, binding.index()});
    callLate(LateOp::kCallSuper, newCallSite(name, argc), operands);
}

void Verifier::callStatic() {
    // callEarly does not check the depth itself, so this must come before it.
    checkStack(uint64_t{instruction_.second} + 1, 1);
    MethodInfo* callee = checkMethod(instruction_.first);
    if (!callee->is(MethodInfo::kBound)) fail(ErrorId::kUnboundFunction, callee, &method_);
    if (core_.verifyEagerly) pool_.queueMethod(callee);
    callEarly({EarlyCall::kStatic, callee, instruction_.second, instruction_.first});
}

// Dispatch ids are the machine's own matter, so no file can know one.
void Verifier::callMethod() {
    // Every path from here ends in fail, and the tests just choose the error. The depth is checked
    // first because the receiver's slot is read below.
    checkStack(uint64_t{instruction_.second} + 1, 1);
    if (instruction_.first == 0) fail(ErrorId::kDispIdZero);
    const Traits* receiver = state_[below(instruction_.second + 1)].traits;
    if (!receiver) fail(ErrorId::kCorruptKob);
    fail(ErrorId::kIllegalEarlyBinding, receiver);
}

// --- Construction

void Verifier::constructProperty() {
    const Multiname& name = checkMultiname(instruction_.first);
    const uint32_t argc = instruction_.second, operands = checkCallOperands(name), object = below(operands);
    Traits* owner = state_[object].traits;
    const Binding binding = bindingOf(owner, name);
    if (!binding.isSlot()) return callLate(LateOp::kConstructProp, newCallSite(name, argc), operands);
    // The slot's value takes the place of the object, so construct finds the constructor directly
    // below its arguments.
    getSlot(object, owner, binding.index());
    construct(argc);
}

void Verifier::construct(uint32_t argc) {
    const uint32_t constructor = below(argc + 1);
    Traits* classType = state_[constructor].traits;
    Traits* instanceType = classType ? classType->itraits.get() : nullptr;
    MethodInfo* init = isConstructedPlainly(classType, types_) ? instanceType->init.get() : nullptr;
    // A wrong count is left to run time, as is `new` by any instruction other than kConstructProp.
    if (init && init->acceptsCount(static_cast<int32_t>(argc)) && instruction_.op == Op::kConstructProp) {
        // The receiver is still the class object and not an instance, so it must not be converted
        // to the type of the constructor's receiver.
        coerceArguments(init, argc, true);
        sink_.emitCall({EarlyCall::kConstructor, init, argc}, constructor);
        return replace(argc + 1, instanceType, true);
    }
    // If the class is known, callLate tests the result against its instance type. Otherwise the
    // result stays *.
    callLate(LateOp::kConstruct, newCallSite(Multiname(), argc), argc + 1, instanceType);
    if (instanceType) nullCheck(top());  // a function may answer null
}

void Verifier::constructSuper() {
    const uint32_t argc = instruction_.first;
    checkStack(uint64_t{argc} + 1, 0);
    // The receiver is checked even when the call itself is left out below.
    Traits* base = checkSuperReceiver(below(argc + 1));
    const bool doesNothing = base == types_.object && argc == 0;
    if (!doesNothing) callEarly({EarlyCall::kSuperInit, base->init, argc});
    // With two arguments, callEarly turns three operands into one result, which is dropped here.
    // When the call is left out, argc is 0 and the one value to drop is the receiver.
    pop();
}

}  // namespace ork2
