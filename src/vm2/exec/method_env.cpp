// Calling a method.

#include <alloca.h>

#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/env.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
namespace {

// Larger argument areas come from the collector.
constexpr uint64_t kMaxStackArgumentBytes = 512;
// A row of no more arguments is passed on as Values, where the method takes these.
constexpr int32_t kMaxValues = 7;

// Null also where boxes are at hand or wanted: numbers would only leave one to get another.
ValueEntry valueEntryForAtoms(const MethodInfo& method, int32_t argc, const Atom* argv) {
    const ValueEntry entry = late::valueEntryFor(method, argc);
    if (!entry || argc > kMaxValues || !method.returnType) return nullptr;
    for (int32_t i = 0; i <= argc; ++i) {
        if (argv[i].isDouble()) return nullptr;
    }
    return entry;
}

Atom enterWithValues(ValueEntry entry, MethodEnv& callee, int32_t argc, const Atom* argv) {
    Value args[kMaxValues + 1];
    for (int32_t i = 0; i <= argc; ++i) args[i] = Value::of(argv[i]);
    return entry(&callee, argc, args).toAtom(*callee.core);
}

}  // namespace

MethodEnv::MethodEnv(MethodInfo* method, VTable* vtable)
    : core(vtable->traits->core), method(method), vtable(vtable) {
    if (method->declaringTraits == vtable->traits) return;
    core->console.format("ERROR %S %t %t\n", method->name(), method->declaringTraits.get(),
                         vtable->traits.get());
    core->throwVerifyError(vtable->toplevel, ErrorId::kCorruptKob);
}

void MethodEnv::prepare() {
    if (!method->is(MethodInfo::kEntered)) {
        method->verify(&toplevel());
        method->flags |= MethodInfo::kEntered;
        if (core->verifyEagerly) method->pool->runPendingVerification(&toplevel());
    }
    impl = method->impl;
}

Result MethodEnv::lazyEntry(MethodEnv* env, int32_t argc, Slot* args, uint32_t interfaceId) {
    env->prepare();
    return env->impl(env, argc, args, interfaceId);
}

Result MethodInfo::firstCallEntry(MethodEnv* env, int32_t argc, Slot* args, uint32_t interfaceId) {
    return MethodEnv::lazyEntry(env, argc, args, interfaceId);
}

void MethodEnv::checkArgumentCount(int32_t argc) const {
    if (method->acceptsCount(argc)) return;
    toplevel().throwArgumentError(ErrorId::kArgumentCount, method, method->requiredCount(), argc);
}

void MethodEnv::coerceArgsToNative(int32_t argc, const Atom* argv, Slot* args) const {
    const int32_t declared = std::min(argc, method->paramCount);
    for (int32_t i = 0; i <= declared; ++i) {
        const MethodInfo::Param& param = method->param(i);
        const Atom value = argv[i];
        switch (param.rep) {
            case Rep::kAtom:
                *args++ = (param.type && value.isUndefined() ? Atom::null() : value).word();
                break;
            case Rep::kInt:
            case Rep::kUint:
                *args++ = core->toUint32(value);
                break;
            case Rep::kNumber: {
                const double number = core->number(value);
                std::memcpy(args, &number, sizeof number);
                args += 2;
                break;
            }
            case Rep::kBoolean:
                *args++ = OrkCore::boolean(value);
                break;
            case Rep::kString:
                *args++ = toWord(core->coerce_s(value));
                break;
            case Rep::kNamespace:
            case Rep::kObject: {
                const bool fits = value.isObject() && value.object()->traits()->isSubtypeOf(param.type);
                *args++ = toWord(payload((fits ? value : toplevel().coerce(value, param.type)).word()));
                break;
            }
        }
    }
    for (int32_t i = declared + 1; i <= argc; ++i) *args++ = argv[i].word();
}

Atom MethodEnv::coerceEnter(int32_t argc, const Atom* argv) {
    // Natives can call each other without end too.
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core->stackLimit) core->stackOverflow(this);
    if (const ValueEntry entry = valueEntryForAtoms(*method, argc, argv))
        return enterWithValues(entry, *this, argc, argv);
    method->resolveSignature(&toplevel());
    checkArgumentCount(argc);
    late::noteCallWithValues(this);

    const uint64_t bytes =
        method->nativeArgSize + sizeof(Atom) * uint64_t(std::max(0, argc - method->paramCount));
    auto* args =
        static_cast<Slot*>(bytes <= kMaxStackArgumentBytes ? alloca(bytes) : core->allocRecord(bytes));
    coerceArgsToNative(argc, argv, args);

    const Result result = impl(this, argc, args, 0);
    if (method->returnRep == Rep::kAtom) return Atom::fromWord(uint32_t(result.i));
    return method->returnRep == Rep::kNumber ? core->doubleToAtom(result.d)
                                             : core->nativeToAtom(method->returnRep, &result.i);
}

void MethodEnv::debugEnter(CallStackNode& node) {
    for (CallObserver* observer = core->hooks; observer; observer = observer->next) observer->entered(node);
}

void MethodEnv::debugExit(CallStackNode& node) {
    for (CallObserver* observer = core->hooks; observer; observer = observer->next) observer->leaving(node);
}

WeakKeyHashtable& MethodEnv::getMethodClosureTable() {
    if (!closures_) closures_ = gcNew<WeakKeyHashtable>(core->gc, 0);
    return *closures_;
}

ScriptObject* ScriptEnv::initGlobal() {
    vtable->resolveSignatures();
    return closure = newScriptObject(vtable.get(), toplevel().objectPrototype());
}

ScriptObject* ScriptEnv::run() {
    const PseudoFrame itself(*core, nullptr);  // not for whoever has needed it
    coerceEnter(initGlobal()->atom());
    return closure;
}

}  // namespace ork2
