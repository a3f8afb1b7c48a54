#include "vm2/exec/late/calls.h"

#include <algorithm>

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/objects/function.h"
#include "vm2/core/pool.h"
#include "vm2/exec/late/operations.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/late/scratch.h"
#include "vm2/exec/native.h"
#include "vm2/jit/compiler.h"

namespace ork2::late {

namespace {

template <bool converts>
[[gnu::always_inline]] inline Value callEntry(MethodEnv* callee, const MethodInfo& method, int32_t argc,
                                              Value* args) {
    for (int32_t i = 0, declared = std::min(argc, method.paramCount); i <= declared; ++i) {
        const MethodInfo::Param& param = method.param(i);
        const Value value = converts ? coerce(callee, args[i], param.type, param.rep) : args[i];
        args[i] = toArgument(param.rep, value);
    }
    return fromResult(method.returnRep, callee->impl(callee, argc, args, 0));
}

constexpr uint32_t kCallsPerValueEntry = 61;
constexpr int32_t kMaxFilledIn = 8;

Value convertAndCall(MethodEnv* callee, int32_t argc, Value* args) {
    return callEntry<true>(callee, *callee->method, argc, args);
}

// The way in for all parameters also serves for fewer arguments, unless the method can tell how many there
// were.
ValueEntry valueEntryWithDefaults(const MethodInfo& method, int32_t argc) {
    constexpr uint32_t kCanTell = MethodInfo::kNeedArguments | MethodInfo::kNative;
    const bool fits = argc < method.paramCount && method.paramCount <= kMaxFilledIn;
    return fits && !(method.flags & kCanTell) ? method.valueEntry : nullptr;
}

Value callWithDefaults(ValueEntry entry, MethodEnv* callee, int32_t argc, const Value* args) {
    const MethodInfo& method = *callee->method;
    Value all[kMaxFilledIn + 1];
    for (int32_t i = 0; i <= method.paramCount; ++i)
        all[i] = i <= argc ? args[i] : Value::of(method.defaultValue(i));
    return entry(callee, method.paramCount, all);
}

[[gnu::noinline]] Value callOtherThanFunction(const Toplevel& toplevel, Value function, int32_t argc,
                                              Value* args) {
    OrkCore& core = toplevel.core();
    if (function.isObject() && function.object()->traits() == core.traits.methodClosure) {
        const auto& closure = *static_cast<MethodClosure*>(function.object());
        // Natives can call each other without end too.
        if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core.stackLimit)
            core.stackOverflow(closure.env);
        args[0] = Value::of(closure.savedThis.get());
        return callChecked(closure.env, argc, args);
    }
    return Value::of(toplevel.op_call(function.toAtom(core), argc, toAtoms(core, args, argc + 1)));
}

[[gnu::always_inline]] inline Value callFunction(MethodEnv* env, Value function, int32_t argc, Value* args) {
    MethodEnv* callee = function.isObject() ? function.object()->functionEnv() : nullptr;
    if (!callee) return callOtherThanFunction(env->toplevel(), function, argc, args);
    if (args[0].isNullOrUndefined()) args[0] = Value::of(callee->scope->globalObject());
    return callChecked(callee, argc, args);
}

void noteAlternate(Site& site, MethodInfo* function) {
    if (site.alternate == function || site.third == function) return;
    site.third = site.alternate;
    site.alternate = function;
}

// The compiler will guess that the site mostly calls what it has called most: each function takes a vote from
// the one that leads.
void noteFunction(Site& site, Value function) {
    constexpr uint8_t kMaxVotes = 100;
    if (site.votes == kHasGuessed || !function.isObject()) return;
    const ScriptObject& object = *function.object();
    const MethodEnv* callee = object.functionEnv();
    if (!callee && object.traits() == object.core().traits.methodClosure)
        callee = static_cast<const MethodClosure&>(object).env;
    if (!callee) return;
    MethodInfo *const called = callee->method, *const leader = site.method;
    if (leader == called) {
        site.votes += site.votes < kMaxVotes;
    } else if (site.votes) {
        --site.votes;
        noteAlternate(site, called);
    } else {
        site.method = called;
        site.votes = 1;
        if (site.alternate == called) site.alternate = nullptr;
        if (site.third == called) site.third = nullptr;
        noteAlternate(site, leader);
    }
}

Value callSlot(MethodEnv* env, const ScriptObject& object, Site& site, Value* args) {
    const Value function = load(site.rep, placeIn(&object, site.offset));
    noteFunction(site, function);
    return callFunction(env, function, static_cast<int32_t>(site.count), args);
}

// The receiver moves up to the arguments, over the parts of the name.
Atom* closeUp(MethodEnv* env, Value* operands, const Site& site) {
    Value* args = operands + namePartCount(site);
    args[0] = operands[0];
    return toAtoms(*env->core, args, site.count + 1);
}

Value callByName(MethodEnv* env, Value* operands, const Site& site, bool passReceiver) {
    const Multiname name = completeName(env, site, operands + 1);
    Atom* argv = closeUp(env, operands, site);
    const Atom object = argv[0];
    if (!passReceiver) argv[0] = Atom::null();
    const Toplevel& toplevel = env->toplevel();
    return Value::of(toplevel.callproperty(object, name, static_cast<int32_t>(site.count), argv,
                                           toplevel.toVTable(object)));
}

// --- The library's methods, in place while nobody hears of calls

bool isArrayMethod(Site::Access access) {
    return access == Site::Access::kArrayPush || access == Site::Access::kArrayPop ||
           access == Site::Access::kArrayShift;
}

Value callOnArray(MethodEnv* env, Value* args, const Site& site) {
    auto& array = *static_cast<ArrayObject*>(args[0].object());
    const bool shifts = site.access == Site::Access::kArrayShift;
    if (env->core->hooks || (shifts && !array.isDense()))
        return callChecked(array.vtable->method(site.offset), static_cast<int32_t>(site.count), args);
    if (shifts) return array.shiftDense();
    if (site.access == Site::Access::kArrayPop) return array.pop();
    array.append(args[1]);
    return Value::integer(array.length());
}

bool isFunctionMethod(Site::Access access) {
    return access == Site::Access::kFunctionCall || access == Site::Access::kFunctionApply;
}

// The native keeps its place on the call stack.
Value callThroughFunction(MethodEnv* env, Value* args, Site& site) {
    constexpr uint32_t kMostInPlace = 8;
    noteFunction(site, args[0]);
    ScriptObject& function = *args[0].object();
    const auto argc = static_cast<int32_t>(site.count);
    MethodEnv* native = function.vtable->method(site.offset);
    if (site.access == Site::Access::kFunctionCall) {
        const NativeCall call(native, argc);
        return callBack(function, argc - 1, args + 1);
    }
    const ArrayObject* list =
        ArrayObject::from(*env->core, args[2].isObject() ? args[2].atom() : Atom::null());
    if (!list || !list->isDense() || list->length() > kMostInPlace) return callChecked(native, argc, args);
    const NativeCall call(native, argc);
    Value row[kMostInPlace + 1] = {args[1]};
    std::ranges::copy(list->dense(), row + 1);
    return callBack(function, static_cast<int32_t>(list->length()), row);
}

bool readsLetter(MethodEnv* env, const Value* args, const Site& site) {
    return (site.access == Site::Access::kCharAt || site.access == Site::Access::kCharCodeAt) &&
           args[0].isString() && args[1].isNumber() && !env->core->hooks;
}

Value readLetter(MethodEnv* env, const Value* args, const Site& site) {
    String* text = args[0].string();
    if (site.access == Site::Access::kCharAt) return Value::of(charAt(env, text, args[1]));
    const double code = charCodeAt(text, args[1]);
    return code >= 0 ? Value::integer(static_cast<int64_t>(code)) : Value::number(code);
}

// --- By the receiver

Value callOnObject(MethodEnv* env, Value* args, Site& site, bool passReceiver) {
    const ScriptObject& object = *args[0].object();
    const auto argc = static_cast<int32_t>(site.count);
    if (object.traits() != site.type) {
        const Shortcut* known = earlierShortcut(object, site);
        if (known && known->access == Site::Access::kMethod)
            return callChecked(object.vtable->method(known->offset), argc, args);
        // Each function has a type of its own, and all have the same methods.
        if (isFunctionMethod(site.access) && object.functionEnv())
            return callThroughFunction(env, args, site);
        bindSite(env, object, site, Use::kCall);
    }
    if (site.access == Site::Access::kMethod)
        return callChecked(object.vtable->method(site.offset), argc, args);
    if (isArrayMethod(site.access)) return callOnArray(env, args, site);
    if (isFunctionMethod(site.access)) return callThroughFunction(env, args, site);
    if (site.access == Site::Access::kSlot) {
        if (!passReceiver) args[0] = Value::null();
        return callSlot(env, object, site, args);
    }
    if (site.access == Site::Access::kTable) {
        const std::optional<Value> function = findDynamicProperty(env, object, site);
        if (function && function->isObject()) {
            noteFunction(site, *function);
            return callFunction(env, *function, argc, args);
        }
    }
    Atom* argv = toAtoms(*env->core, args, site.count + 1);
    if (!passReceiver) argv[0] = Atom::null();
    return Value::of(
        env->toplevel().callproperty(object.atom(), site.name, argc, argv, object.vtable, site.binding));
}

// What scripts have added to the prototype of strings or numbers. Null when it is no function, or the name
// may mean something else.
Value findAddedFunction(const Toplevel& toplevel, Value receiver, const Multiname& name) {
    const bool isPlain = name.isBinding() && !name.name->hasCachedIndex() &&
                         name.containsNamespace(toplevel.core().publicNamespace);
    if (!isPlain) return Value::null();
    const Atom sample = receiver.isNumber() ? Atom::fromSmallInt(0) : receiver.atom();
    const auto found =
        ScriptObject::findAlongChain(toplevel.toPrototype(sample), Atom::fromString(name.name));
    return found && found->isObject() ? *found : Value::null();
}

// The methods of strings are called often enough through untyped variables to be remembered too.
Value callOnPrimitive(MethodEnv* env, Value* args, Site& site, bool passReceiver) {
    const VTable& table = *vtableOf(env, args[0], args[0].isString() ? Rep::kString : Rep::kNumber);
    if (table.traits != site.type) {
        site.binding = findCallee(env->toplevel(), table.traits, site.name);
        site.type = table.traits;
        site.access = site.binding.isMethod()
                          ? libraryAccess(*table.traits, site.name, Use::kCall, site.count)
                          : Site::Access::kGeneral;
    }
    if (readsLetter(env, args, site)) return readLetter(env, args, site);
    const Value added = !site.binding && passReceiver ? findAddedFunction(env->toplevel(), args[0], site.name)
                                                      : Value::null();
    if (added.isObject()) return callFunction(env, added, static_cast<int32_t>(site.count), args);
    if (!site.binding.isMethod()) return callByName(env, args, site, passReceiver);
    return callChecked(table.method(site.binding.index()), static_cast<int32_t>(site.count), args);
}

bool keepsElements(const ScriptObject& object) {
    return dynamic_cast<const ArrayObject*>(&object) || dynamic_cast<const ObjectVectorObject*>(&object);
}

// Of `list[i](event)`. Null when the element has to be looked for by its name, or is no object. The site
// remembers for what type an index needs no name.
ScriptObject* functionInList(MethodEnv* env, const Value* operands, Site& site) {
    if (!operands[0].isObject() || !operands[1].isInteger()) return nullptr;
    ScriptObject& list = *operands[0].object();
    if (list.traits() != site.type) {
        const Multiname& name = site.name;
        const bool isPlain = name.hasRuntimeName() && !name.hasRuntimeNamespace() && !name.isAttribute() &&
                             name.containsNamespace(env->core->publicNamespace);
        if (!isPlain || !keepsElements(list)) return nullptr;
        site.type = list.traits();
    }
    const int64_t index = operands[1].asInteger();
    if (site.type == env->core->traits.array) {
        const std::span<const Value> elements = static_cast<ArrayObject&>(list).dense();
        const bool isInside = static_cast<uint64_t>(index) < elements.size();
        const Value element = isInside ? elements[static_cast<size_t>(index)] : Value::null();
        if (element.isObject()) return element.object();
    }
    if (index < 0 || index > INT32_MAX || !list.hasUintProperty(static_cast<uint32_t>(index))) return nullptr;
    const Atom element = list.getUintProperty(static_cast<uint32_t>(index));
    return element.isObject() ? element.object() : nullptr;
}

// Likewise of `handlers[name](event)`, for a plain object.
ScriptObject* functionUnderKey(OrkCore& core, const Value* operands, const Multiname& name) {
    if (!operands[0].isObject() || operands[0].object()->traits() != core.traits.object ||
        !operands[1].isString() || name.hasRuntimeNamespace() || name.isAttribute() ||
        !name.containsNamespace(core.publicNamespace)) {
        return nullptr;
    }
    String* key = core.internString(operands[1].string());
    if (core.traits.object->bindings.getName(key)) return nullptr;
    const Atom found = operands[0].object()->getAtomProperty(key->atom());
    return found.isObject() ? found.object() : nullptr;
}

[[gnu::noinline]] Value callOnAnything(MethodEnv* env, Value* operands, Site& site, bool passReceiver) {
    if (site.name.isRuntime()) {
        const ScriptObject* function = functionInList(env, operands, site);
        if (!function) function = functionUnderKey(*env->core, operands, site.name);
        if (!function) return callByName(env, operands, site, passReceiver);
        noteFunction(site, Value::of(function));
        operands[1] = operands[0];
        return callFunction(env, Value::of(function), static_cast<int32_t>(site.count), operands + 1);
    }
    if (operands[0].isObject()) return callOnObject(env, operands, site, passReceiver);
    return operands[0].isString() || operands[0].isNumber()
               ? callOnPrimitive(env, operands, site, passReceiver)
               : callByName(env, operands, site, passReceiver);
}

bool haveSameSignature(const MethodInfo& a, const MethodInfo& b) {
    if (a.paramCount != b.paramCount || a.optionalCount != b.optionalCount || a.returnType != b.returnType)
        return false;
    for (int32_t i = 1; i <= a.paramCount; ++i) {
        if (a.paramType(i) != b.paramType(i)) return false;
    }
    return true;
}

}  // namespace

Binding findCallee(const Toplevel& toplevel, const Traits* type, const Multiname& name) {
    // Packages have names like "a.b" instead.
    const auto hasUri = [](const Namespace* ns) {
        return ns->kind() == Namespace::Kind::kPublic && ns->uri()->view().find(u':') != Text::npos;
    };
    const Binding binding = toplevel.getBinding(type, name);
    if (binding || !type || std::ranges::none_of(name.namespaces(), hasUri)) return binding;
    return type->findLibraryMember(name);
}

Value callPrepared(MethodEnv* callee, int32_t argc, Value* args) {
    callee->method->resolveSignature(&callee->toplevel());
    return callEntry<false>(callee, *callee->method, argc, args);
}

void noteCallWithValues(MethodEnv* callee) {
    static uint32_t calls = 0;  // whoever is called often will soon be the one
    if (++calls % kCallsPerValueEntry) return;
    MethodInfo& method = *callee->method;
    const bool isNative = method.is(MethodInfo::kNative) && callee->core->compiler.enabled;
    if (method.valueEntry || !(isNative || method.is(MethodInfo::kCompiled))) return;
    const ValueEntry made = jit::makeValueEntry(method, &callee->toplevel());
    method.valueEntry = made ? made : convertAndCall;
}

Value checkAndCall(MethodEnv* callee, int32_t argc, Value* args) {
    MethodInfo& method = *callee->method;
    if (argc != method.paramCount || !method.is(MethodInfo::kResolved)) [[unlikely]] {
        method.resolveSignature(&callee->toplevel());
        if (!method.acceptsCount(argc)) callee->checkArgumentCount(argc);
    }
    if (!method.quickCode) {
        if (const ValueEntry entry = valueEntryWithDefaults(method, argc))
            return callWithDefaults(entry, callee, argc, args);
        noteCallWithValues(callee);
        return convertAndCall(callee, argc, args);
    }
    for (int32_t i = 0, declared = std::min(argc, method.paramCount); i <= declared; ++i) {
        args[i] = coerce(callee, args[i], method.paramType(i), method.paramRep(i));
    }
    return enter(callee, argc, args);  // converting may have called it, and so compiled it
}

Value callBack(ScriptObject& function, int32_t argc, Value* args) {
    MethodEnv* callee = function.functionEnv();
    return callee ? callFunction(callee, Value::of(&function), argc, args)
                  : callOtherThanFunction(function.toplevel(), Value::of(&function), argc, args);
}

// --- Finding the callee

Value findFunction(MethodEnv* env, Value object, Site* site) {
    if (!object.isObject() || object.object()->traits() != site->type ||
        site->access != Site::Access::kTable) {
        return Value::null();
    }
    const ScriptObject& target = *object.object();
    if (const ValueField* place = knownPlace(env, target, *site)) return *place;
    if (const Hashtable::Pair* pair = rememberedPair(target, *site)) return Value::of(pair->value.get());
    return findDynamicProperty(env, target, *site).value_or(Value::null());
}

VTable* vtableOf(MethodEnv* env, Value receiver, Rep rep) {
    const Toplevel& toplevel = env->toplevel();
    if (rep == Rep::kInt) return toplevel.builtinClass(CoreClass::kInt)->ivtable();
    if (rep == Rep::kUint) return toplevel.builtinClass(CoreClass::kUint)->ivtable();
    return toplevel.toVTable(receiver.isNumber() ? Atom::fromSmallInt(0) : receiver.atom());
}

// Linking has checked the class that names the interface, but a subclass may hide the name behind something
// else.
uint32_t bindInterfaceMethod(MethodEnv* env, ScriptObject* receiver, const Site* site) {
    Traits* type = receiver->traits();
    const Binding found = type->findBinding(site->name), wanted = site->binding;
    const bool isOfKind = wanted.isMethod()    ? found.isMethod()
                          : wanted.hasGetter() ? found.hasGetter()
                                               : found.hasSetter();
    const uint32_t id = wanted.hasSetter() ? found.setterId() : found.index();
    MethodInfo* method = isOfKind ? type->methods()[id] : nullptr;
    if (method) method->resolveSignature(&env->toplevel());
    if (!method || !haveSameSignature(*method, *site->method)) {
        env->toplevel().throwVerifyError(ErrorId::kIllegalOverride, site->name, type);
    }
    type->interfaceTable[site->offset] = {::toWord(site->method.get()), id};
    return id;
}

MethodEnv* staticCallee(MethodEnv* env, uint32_t methodIndex) {
    if (MethodEnv* callee = env->vtable->poolEnv->methodEnv(methodIndex)) return callee;
    env->toplevel().throwVerifyError(ErrorId::kUnboundFunction, env->method->pool->methods[methodIndex].get(),
                                     env->method.get());
}

ScriptObject* createExtraArguments(MethodEnv* env, int32_t argc, Value* args) {
    const MethodInfo& method = *env->method;
    const int32_t declared = std::min(argc, method.paramCount);
    if (method.is(MethodInfo::kNeedRest))
        return ArrayObject::makeOf(env->toplevel(), {args + 1 + declared, size_t(argc - declared)});
    Scratch<Atom> argv(*env->core, size_t(argc) + 1);
    for (int32_t i = 0; i <= argc; ++i)
        argv.set(i, (i > declared ? args[i] : fromArgument(method.paramRep(i), args[i])).toAtom(*env->core));
    return env->createArguments(argc, argv.data());
}

ScriptObject* makeExtraArguments(MethodEnv* env, Value* first, uint32_t count) {
    const MethodInfo& method = *env->method;
    return method.is(MethodInfo::kNeedRest)
               ? ArrayObject::makeOf(env->toplevel(), {first, count})
               : createExtraArguments(env, static_cast<int32_t>(count), first - 1);
}

// --- function.apply without an Array

template <class MakeArray>
static Value applyRow(MethodEnv* env, Value function, Value receiver, std::span<const Value> row, Site* site,
                      MakeArray makeArray) {
    const VTable* table = function.isObject() ? function.object()->vtable : nullptr;
    if (table && table->isOfFunction && site->access == Site::Access::kFunctionApply) {
        noteFunction(*site, function);
        const NativeCall call(table->method(site->offset), 2);
        Scratch<Value> args(*env->core, row.size() + 1);
        args.set(0, receiver);
        for (size_t i = 0; i < row.size(); ++i) args.set(i + 1, row[i]);
        return callFunction(env, function, static_cast<int32_t>(row.size()), args.data());
    }
    Value args[] = {function, receiver, Value::of(makeArray())};
    return site->name.name ? callProperty(env, args, nullptr, site)
                           : callChecked(table->method(site->offset), 2, args);
}

Value applyRest(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count, Site* site) {
    return applyRow(env, function, receiver, {row, count}, site,
                    [&] { return makeExtraArguments(env, row, count); });
}

Value applyLiteral(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count, Site* site) {
    return applyRow(env, function, receiver, {row, count}, site, [&] {
        return ArrayObject::makeOf(env->toplevel(), {row, count});
    });
}

// --- The routines of operations.def

Value call(MethodEnv* env, Value* operands, const Value*, Site* site) {
    noteFunction(*site, operands[0]);
    return callFunction(env, operands[0], static_cast<int32_t>(site->count), operands + 1);
}

Value callProperty(MethodEnv* env, Value* operands, const Value*, Site* site) {
    if (operands[0].isObject() && operands[0].object()->traits() == site->type) {
        const ScriptObject& object = *operands[0].object();
        const ValueField* place = knownPlace(env, object, *site);
        if (place && place->get().isObject()) {
            noteFunction(*site, *place);
            return callFunction(env, *place, static_cast<int32_t>(site->count), operands);
        }
        const auto argc = static_cast<int32_t>(site->count);
        if (site->access == Site::Access::kMethod)
            return callChecked(object.vtable->method(site->offset), argc, operands);
        if (site->access == Site::Access::kSlot) return callSlot(env, object, *site, operands);
        const Hashtable::Pair* pair = rememberedPair(object, *site);
        if (pair && pair->value.get().isObject()) {
            noteFunction(*site, Value::plain(pair->value));
            return callFunction(env, Value::plain(pair->value), argc, operands);
        }
        if (isArrayMethod(site->access)) return callOnArray(env, operands, *site);
        if (isFunctionMethod(site->access)) return callThroughFunction(env, operands, *site);
    } else if (readsLetter(env, operands, *site)) {
        return readLetter(env, operands, *site);
    }
    return callOnAnything(env, operands, *site, true);
}

Value callPropertyUnbound(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return callOnAnything(env, operands, *site, false);
}

Value callSuper(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Multiname name = completeName(env, *site, operands + 1);
    return Value::of(env->callsuper(name, static_cast<int32_t>(site->count), closeUp(env, operands, *site)));
}

Value construct(MethodEnv* env, Value* operands, const Value*, Site* site) {
    MethodEnv* const function = operands[0].isObject() ? operands[0].object()->functionEnv() : nullptr;
    if (function) {
        noteFunction(*site, operands[0]);
        auto& maker = *static_cast<FunctionObject*>(operands[0].object());
        const Value instance = Value::of(maker.newInstance());
        operands[0] = instance;
        const Value result = callChecked(function, static_cast<int32_t>(site->count), operands);
        maker.learnFrom(*instance.object());
        const bool replaces = result.isPlain() && (result.atom().isObject() || result.atom().isNull());
        return replaces ? result : instance;
    }
    Atom* argv = toAtoms(*env->core, operands, site->count + 1);
    return Value::of(env->toplevel().op_construct(argv[0], static_cast<int32_t>(site->count), argv));
}

// Of `new library.Name()` and `new list[i]()`. Null when that is no function that a plain object or a list
// holds.
static Value findConstructor(MethodEnv* env, const Value* operands, Site& site) {
    Value found = Value::null();
    if (site.name.isRuntime()) {
        const ScriptObject* function = functionInList(env, operands, site);
        if (!function) function = functionUnderKey(*env->core, operands, site.name);
        if (function) found = Value::of(function);
    } else if (operands[0].isObject()) {
        const ScriptObject& holder = *operands[0].object();
        if (holder.traits() != site.type) bindSite(env, holder, site, Use::kRead);
        found = findFunction(env, operands[0], &site);
    }
    return found.isObject() && found.object()->functionEnv() ? found : Value::null();
}

Value constructProperty(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Value constructor = findConstructor(env, operands, *site);
    if (constructor.isObject()) {
        operands += site->name.isRuntime();
        operands[0] = constructor;
        return construct(env, operands, nullptr, site);
    }
    const Multiname name = completeName(env, *site, operands + 1);
    Atom* argv = closeUp(env, operands, *site);
    const Toplevel& toplevel = env->toplevel();
    return Value::of(
        toplevel.constructprop(name, static_cast<int32_t>(site->count), argv, toplevel.toVTable(argv[0])));
}

Value applyType(MethodEnv* env, Value* operands, const Value*, Site* site) {
    const Atom* atoms = toAtoms(*env->core, operands, site->count + 1);
    return Value::of(env->toplevel().op_applytype(atoms[0], static_cast<int32_t>(site->count), atoms + 1));
}

}  // namespace ork2::late
