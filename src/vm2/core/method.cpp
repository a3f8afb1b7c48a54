/*
 * Turns what the parser recorded about a method into what a call needs. A method is bound to its
 * type by makeMethodOf, or a function value gets a type of its own from initFunctionTraits; the
 * signature is resolved once, on demand, and reads that binding for the receiver. Names are built
 * when first asked for and then kept. For native methods, verify replaces the first entry by the
 * function itself or by one that fills slot defaults before it.
 */
#include "vm2/core/method.h"

#include <algorithm>
#include <cstring>

#include "vm2/core/core.h"
#include "vm2/core/object.h"
#include "vm2/core/pool.h"
#include "vm2/core/value.h"
#include "vm2/exec/function_object.h"

namespace ork2 {

ExceptionHandlerTable* ExceptionHandlerTable::make(OrkCore& core, uint32_t count) {
    auto* table =
        new (core.allocRecord(sizeof(ExceptionHandlerTable) + uint64_t{count} * sizeof(ExceptionHandler)))
            ExceptionHandlerTable;
    table->count_ = count;
    return table;
}

MethodInfo::MethodInfo(ConstantPool* pool) : pool(pool) {}

MethodInfo::~MethodInfo() = default;

uint64_t MethodInfo::size() const {
    return sizeof(MethodInfo) + uint64_t{8} * paramCount;
}

bool MethodInfo::makeMethodOf(Traits* traits) {
    // A resolved signature has already fixed the type of parameter 0, so binding after that would
    // leave the two at odds.
    if (declaringTraits || is(kResolved)) {
        if (pool->core->verbose) {
            pool->core->console.format("WARNING: method %m was already bound to ", this)
                .writeTraits(declaringTraits)
                .write("\n");
        }
        return false;
    }
    declaringTraits = traits;
    flags |= kBound;
    if (traits->is(Traits::kFinal)) flags |= kFinal;
    return true;
}

// The parser has walked the signature, so only the types and the defaults can fail.
void MethodInfo::resolve(Toplevel* toplevel) {
    OrkCore& core = *pool->core;
    KobReader in(*pool, signaturePos, toplevel);
    returnType = pool->getTraitsOrThrow(in.u30(), toplevel, ConstantPool::Void::kAllowed);
    returnRep = repOf(returnType);

    auto* params = static_cast<Param*>(core.allocRecord((uint64_t{1} + paramCount) * sizeof(Param)));
    // A function value has no declaring type at this point, so its receiver is typed as Object.
    params[0].type = declaringTraits ? declaringTraits.get() : core.traits.object;
    for (int32_t i = 1; i <= paramCount; ++i) params[i].type = pool->getTraitsOrThrow(in.u30(), toplevel);
    for (Param& param : std::span(params, paramCount + 1)) param.rep = repOf(param.type);

    if (is(kHasOptional)) {
        // These three are read only to bring the reader to the defaults; optionalCount is already
        // set.
        in.u30();  // name
        in.u8();   // flags
        in.u30();  // optionalCount
        // Defaults belong to the last parameters: with 3 of which 1 is optional, only params[3]
        // gets one.
        for (int32_t i = requiredCount() + 1; i <= paramCount; ++i) {
            const ConstantRef constant{in.u30(), ConstantKind(in.u8())};
            params[i].defaultValue = pool->getDefaultValue(constant, params[i].type, toplevel);
        }
    }
    GC::writeBarrier(&params_, params);
    if (params[0].type->isInterface()) flags |= kAbstract;
    // Set last. If a type or default throws, params_ is untouched and the next resolveSignature
    // starts over.
    flags |= kResolved;
}

void MethodInfo::initFunctionTraits(Toplevel* toplevel) {
    if (declaringTraits) return;
    // Must come before declaringTraits is set, or the receiver would get the function's own type
    // instead of Object.
    resolveSignature(toplevel);

    OrkCore& core = *pool->core;
    Traits* function = core.traits.function;
    Traits* type = Traits::newTraits(core, function, 0, 0, sizeof(FunctionObject));
    type->flags |= Traits::kDynamic | Traits::kFinal;
    type->pool = pool;
    type->itraits = core.traits.object;
    type->ns = core.publicNamespace;
    type->name = core.internString(core.concatStrings({"Function-", id}));
    type->resolveSignatures(toplevel);
    // Assigned only once the type is complete, since a set declaringTraits makes later calls
    // return at once.
    declaringTraits = type;

    // A function that declares no types takes any number of arguments, as in ECMA-262.
    const std::span<Param> params(params_ + 1, paramCount);
    const bool untyped =
        !returnType && std::ranges::none_of(params, [](const Param& p) { return p.type.get(); });
    if (params.empty()) {
        flags |= kIgnoreRest;
    } else if (untyped && !is(kHasOptional)) {
        // With 2 untyped parameters requiredCount() becomes 0, so calls with 0 or 5 arguments are
        // both accepted. kHasOptional may be set only after the signature is resolved, as resolve
        // would otherwise read defaults that the file does not have.
        flags |= kIgnoreRest | kHasOptional;
        optionalCount = paramCount;
        for (Param& param : params) param.defaultValue = Atom::undefined();
    }
}

void MethodInfo::setNaming(Naming naming, uint32_t poolIndex) {
    naming_ = naming;
    nameIndex_ = poolIndex;
    // Drops a name that was made from the old naming.
    name_ = nullptr;
}

String* MethodInfo::name() {
    if (!name_) name_ = makeName();
    return name_;
}

String* MethodInfo::makeName() const {
    OrkCore& core = *pool->core;
    // The index means a multiname here, but a string for kFunction. Every naming but kFunction
    // reads declaringTraits, so the method must be bound before its name is asked for.
    auto member = [&](const char* separator) {
        const Multiname& trait = pool->multiname(nameIndex_);
        return core.concatStrings({declaringTraits->format(), separator,
                                   Multiname::formatQName(core, trait.getNamespace(), trait.name)});
    };
    switch (naming_) {
        case Naming::kInstanceInit:
            return declaringTraits->format();
        case Naming::kClassInit:
            return core.concatStrings({declaringTraits->format(), "cinit"});
        case Naming::kScriptInit:
            return core.concatStrings({declaringTraits->format(), "$init"});
        case Naming::kMethod:
            return member("/");
        case Naming::kGetter:
            return member("/get ");
        case Naming::kSetter:
            return member("/set ");
        case Naming::kFunction:
            break;
    }
    // Index 0 stands for no name: a method with id 7 becomes "MethodInfo-7", a native one "?".
    if (!nameIndex_) return is(kNative) ? core.newString("?") : core.concatStrings({"MethodInfo-", id});
    String* declared = pool->strings[nameIndex_];
    return declared->empty() ? core.newString("<anonymous>") : declared;
}

String* MethodInfo::format() {
    return pool->core->concatStrings({name(), "()"});
}

void NativeMethod::verify(Toplevel* toplevel) {
    resolveSignature(toplevel);
    // The flag is read here once, so it has to be set before verify. If the signature throws, impl
    // stays as it was.
    impl = is(kSetsSlotDefaults) ? constructorEntry : function_;
}

Result NativeMethod::constructorEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId) {
    // The cast holds because only NativeMethod::verify installs this entry.
    const auto* method = static_cast<const NativeMethod*>(env->method.get());
    // args[0] is the receiver, and its slots must have their defaults before the native code can
    // read or overwrite them.
    method->declaringTraits->applySlotDefaults(payload<ScriptObject>(args[0].word()));
    return method->function_(env, argc, args, interfaceId);
}

}  // namespace ork2
