// Calling a method.

#include "vm2/classes/objects/method_closures.h"
#include "vm2/core/core.h"
#include "vm2/core/pool.h"
#include "vm2/exec/env.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/late/scratch.h"
#include "vm2/exec/toplevel.h"

namespace ork2 {
MethodEnv::MethodEnv(MethodInfo* method, VTable* vtable)
    : core(vtable->traits->core), method(method), vtable(vtable), scope(vtable->scope) {
    // A method may only be bound to a table of the very traits that declare it. On a mismatch both
    // types go to the console before the verify error is thrown.
    if (method->declaringTraits == vtable->traits) return;
    core->console.format("ERROR %S %t %t\n", method->name(), method->declaringTraits.get(),
                         vtable->traits.get());
    core->throwVerifyError(vtable->toplevel, ErrorId::kCorruptKob);
}

void MethodEnv::prepare() {
    if (!method->is(MethodInfo::kEntered)) {
        const PseudoFrame frame(*core, nullptr, vtable->poolEnv->codeContext);  // whose code may be damaged
        method->verify(&toplevel());
        // Set only once verify() has returned. When it throws, the flag stays clear and the next
        // call verifies again.
        method->flags |= MethodInfo::kEntered;
        if (core->verifyEagerly) method->pool->runPendingVerification(&toplevel());
    }
    // Each env holds its own impl, so it is copied even when another env of the same method has
    // already had it verified.
    impl = method->impl;
}

Result MethodEnv::lazyEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId) {
    env->prepare();
    return env->impl(env, argc, args, interfaceId);
}

Result MethodInfo::firstCallEntry(MethodEnv* env, int32_t argc, Value* args, uint32_t interfaceId) {
    return MethodEnv::lazyEntry(env, argc, args, interfaceId);
}

void MethodEnv::checkArgumentCount(int32_t argc) const {
    if (method->acceptsCount(argc)) return;
    toplevel().throwArgumentError(ErrorId::kArgumentCount, method, method->requiredCount(), argc);
}

Atom MethodEnv::coerceEnter(int32_t argc, const Atom* argv) {
    // Natives can call each other without end too.
    if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core->stackLimit) core->stackOverflow(this);
    // argc leaves out the receiver, which stands in argv[0]: with an argc of 2, three values are
    // copied.
    Scratch<Value> args(*core, size_t(argc) + 1);
    for (int32_t i = 0; i <= argc; ++i) args.set(i, Value::of(argv[i]));
    return late::callChecked(this, argc, args.data()).toAtom(*core);
}

void MethodEnv::debugEnter(CallStackNode& node) {
    for (CallObserver* observer = core->hooks; observer; observer = observer->next) observer->entered(node);
}

void MethodEnv::debugExit(CallStackNode& node) {
    for (CallObserver* observer = core->hooks; observer; observer = observer->next) observer->leaving(node);
}

WeakKeyHashtable& MethodEnv::getMethodClosureTable() {
    // Made on first use, so a method that nobody takes a closure of has no table.
    if (!closures_) closures_ = gcNew<MethodClosures>(core->gc, 0);
    return *closures_;
}

ScriptEnv::ScriptEnv(MethodInfo* method, VTable* vtable) : MethodEnv(method, vtable) {}

void ScriptEnv::setGlobal(ScriptObject* object) {
    global_ = object;
}

ScriptObject* ScriptEnv::initGlobal() {
    vtable->resolveSignatures();
    return global_ = newScriptObject(vtable.get(), toplevel().objectPrototype());
}

ScriptObject* ScriptEnv::run() {
    const PseudoFrame itself(*core, nullptr);  // not for whoever has needed it
    // initGlobal() stores global_ before the script's code runs, so the object can be found while
    // that code is still filling it. What the code returns is dropped; the global object is the
    // answer.
    coerceEnter(initGlobal()->atom());
    return global_;
}

}  // namespace ork2
