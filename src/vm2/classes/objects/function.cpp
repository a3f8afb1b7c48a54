/*
 * Implements the Function class and the closures that bind a method to its receiver. Function.call
 * and Function.apply both go through callWith(), which lays out the receiver and arguments for the
 * call. A bound closure puts its own receiver in place and enters its method. MethodClosureClass
 * hands out an existing closure where it can, found through weak references. FunctionClass has to
 * be set up before MethodClosureClass, whose prototype it creates.
 */
#include "vm2/classes/objects/function.h"

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/objects/function.natives.h"
#include "vm2/classes/objects/method_closures.h"
#include "vm2/classes/objects/object.h"
#include "vm2/exec/late/calls.h"
#include "vm2/exec/late/scratch.h"
#include "vm2/exec/native.h"

namespace ork2 {
namespace {

// Calls a function with the receiver and `count` arguments, which argument(i) gives.
template <class Argument>
Atom callWith(ScriptObject* function, Atom receiver, uint32_t count, Argument argument) {
    OrkCore& core = function->core();
    // Slot 0 is for the receiver. Widening before the addition keeps the largest uint32_t count
    // from wrapping to 0.
    Scratch<Value> args(core, size_t{count} + 1);
    args.set(0, Value::of(receiver));
    for (uint32_t i = 0; i < count; ++i) args.set(i + 1, argument(i));
    // The count leaves out the receiver, although the array includes it.
    return late::callBack(*function, int32_t(count), args.data()).toAtom(core);
}

}  // namespace

// --- Function

FunctionClass::FunctionClass(VTable* vtable) : ClassClosure(vtable) {
    // Registered before the script call below, so the toplevel already knows this class while its
    // constructor is running.
    toplevel().setBuiltinClass(CoreClass::kFunction, this);
    prototype = createEmptyFunction();
    toplevel().builtinClass<ObjectClass>(CoreClass::kObject)->linkPrototypes();
}

ClassClosure* FunctionClass::createEmptyFunction() {
    // The empty function comes from a script method of this class, found by name and called with
    // the class as receiver. It must return a ClassClosure, since the cast is not checked.
    const Binding emptyCtor =
        Binding::fromWord(traits()->bindings.getName(core().internStringUTF8("emptyCtor")));
    return static_cast<ClassClosure*>(vtable->method(emptyCtor.index())->coerceEnter(atom()).object());
}

Atom FunctionClass::construct(int32_t argc, Atom*) {
    // Source text is not compiled: one argument is enough for an EvalError.
    if (argc > 0) toplevel().throwError(CoreClass::kEvalError, ErrorId::kFunctionFromText);
    return createEmptyFunction()->atom();
}

Atom FunctionNatives::get_prototype(NativeCall&, ClassClosure* self) {
    const ScriptObject* prototype = self->getPrototype();
    return prototype ? prototype->atom() : Atom::undefined();
}

void FunctionNatives::set_prototype(NativeCall& call, ClassClosure* self, Atom value) {
    // Null and undefined both clear the prototype; other values that are no objects are refused.
    if (!value.isObject() && !value.isNullOrUndefined())
        call.toplevel().throwTypeError(ErrorId::kPrototypeNotPlain);
    self->setPrototype(value.isObject() ? value.object() : nullptr);
}

int32_t FunctionNatives::get_length(NativeCall&, ClassClosure* self) {
    // A function without a method of its own is measured by the init method of its vtable, and has
    // length 0 if that is missing, too.
    const MethodEnv* env = self->getMethodEnv() ? self->getMethodEnv() : self->vtable->init.get();
    return env ? env->method->paramCount : 0;
}

Atom FunctionNatives::call(NativeCall&, ClassClosure* self, Atom receiver, Rest args) {
    return callWith(self, receiver, uint32_t(args.size()), [&](uint32_t i) { return Value::of(args[i]); });
}

Atom FunctionNatives::apply(NativeCall& call, ClassClosure* self, Atom receiver, Atom args) {
    // With a count of 0 the lambda is not called; it only satisfies the template.
    if (args.isNullOrUndefined()) return callWith(self, receiver, 0, [](uint32_t) { return Value::null(); });
    ArrayObject* array = ArrayObject::from(call.core, args);
    if (!array) call.toplevel().throwTypeError(ErrorId::kApplyNeedsArray);
    return callWith(self, receiver, array->length(), [&](uint32_t i) { return array->getValue(i); });
}

// --- MethodClosure

MethodClosure::MethodClosure(VTable* vtable, ScriptObject* prototype, MethodEnv* env, Atom savedThis)
    : ClassClosure(vtable, prototype), env(env), savedThis(savedThis) {}

Atom MethodClosure::call(int32_t argc, Atom* argv) {
    // Whatever receiver the caller passed is overwritten in its own array, so argv needs slot 0
    // even when argc is 0.
    argv[0] = savedThis;
    // Has to stay in scope until the method has returned.
    const CallForTaker call(core(), contextOfCall());
    return env->coerceEnter(argc, argv);
}

Atom MethodClosure::construct(int32_t, Atom*) {
    toplevel().throwTypeError(ErrorId::kMethodAsConstructor, env->method);
}

String* MethodClosure::format(OrkCore& core) const {
    return core.concatStrings(
        {"MC{", core.formatAtom(savedThis), " ", env->method, "}@", core.toHexString(atom().word())});
}

MethodClosureClass::MethodClosureClass(VTable* vtable) : ClassClosure(vtable) {
    prototype = toplevel().builtinClass<FunctionClass>(CoreClass::kFunction)->createEmptyFunction();
}

// Those of a toplevel that has gone are gone, too: its table serves the next one.
static MethodClosures& closuresOf(MethodEnv& method, Toplevel& taker) {
    auto* made = static_cast<MethodClosures*>(&method.getMethodClosureTable());
    // The method's own toplevel, and methods outside a library, use the first table directly.
    if (&method.toplevel() == &taker || !method.isOfLibrary()) return *made;
    // Other takers have tables further along the chain. The first foreign taker finds no name on
    // the first table, so a second is appended and claimed for it, which ends the loop.
    while (!made->taker || made->taker->get() != &taker) {
        if (!made->next) made->next = gcNew<MethodClosures>(GC::of(made), 0);
        made = made->next;
        if (!made->taker || !made->taker->get()) made->taker = GC::getWeakRef(&taker);
    }
    return *made;
}

MethodClosure* MethodClosureClass::create(MethodEnv* env, Atom receiver) {
    const auto make = [&] {
        return newScriptObject<MethodClosure>(ivtable(), prototype.get(), env, receiver);
    };
    if (receiver.isDouble()) return make();  // a box has no identity

    MethodClosures& made = closuresOf(*env, toplevel());
    // Spares the table lookup when the same receiver is read repeatedly. The weak reference gives
    // null once the closure has been collected.
    auto* newest = made.newest ? static_cast<MethodClosure*>(made.newest->get()) : nullptr;
    if (newest && newest->savedThis == receiver) return newest;
    if (const Atom known = made.get(receiver); !known.isUndefined()) {
        made.newest = payload<GCWeakRef>(known.word());
        // An entry may outlive its closure; then a new one is made below and entered for the same
        // receiver.
        if (GCFinalizable* alive = made.newest->get()) return static_cast<MethodClosure*>(alive);
    }
    MethodClosure* closure = make();
    // The table gets a weak reference, so that remembering a closure does not keep it alive.
    const Atom weak = WeakKeyHashtable::getKey(closure->atom());
    made.add(receiver, weak);
    made.newest = payload<GCWeakRef>(weak.word());
    return closure;
}

int32_t MethodClosureNatives::get_length(NativeCall&, MethodClosure* self) {
    return self->env->method->paramCount;
}

Atom MethodClosureNatives::get_savedThis(NativeCall&, MethodClosure* self) {
    return self->savedThis;
}

}  // namespace ork2
