/*
 * Carries out calls whose target is settled only at run time: it finds the callee, converts the
 * arguments in place and enters the method. Throughout, args[0] is the receiver and args[1] to
 * args[argc] are the arguments. callProperty first tries what its site remembers; on a miss
 * callOnAnything sorts by the kind of receiver, may bind the site anew and falls back to the
 * general lookup by name. Found functions go through callFunction or callBack, which settle the
 * receiver before callChecked. Sites also collect votes on what they call, and constructing and
 * applying share these same paths.
 */
#include "vm2/exec/late/calls.h"

#include <algorithm>

#include "vm2/classes/arrays/array.h"
#include "vm2/classes/arrays/vector.h"
#include "vm2/classes/objects/function.h"
#include "vm2/core/pool.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/late/operations.h"
#include "vm2/exec/late/properties.h"
#include "vm2/exec/late/scratch.h"
#include "vm2/exec/native.h"
#include "vm2/jit/compiler.h"

namespace ork2::late {

namespace {

// Overwrites the declared slots with the callee's own representation, so they can't be read as
// plain Values afterwards. With converts false the values must have the parameters' types already,
// and only the representation changes.
template <bool converts>
[[gnu::always_inline]] inline Value callEntry(MethodEnv* callee, const MethodInfo& method, int32_t argc,
                                              Value* args) {
    // Slot 0 is the receiver, hence <=. With 2 parameters and argc 3, slots 0, 1 and 2 are
    // prepared and slot 3 stays a Value for the rest array or arguments object.
    for (int32_t i = 0, declared = std::min(argc, method.paramCount); i <= declared; ++i) {
        const MethodInfo::Param& param = method.param(i);
        const Value value = converts ? coerce(callee, args[i], param.type, param.rep) : args[i];
        args[i] = toArgument(param.rep, value);
    }
    return fromResult(method.returnRep, callee->impl(callee, argc, args, 0));
}

constexpr uint32_t kCallsPerValueEntry = 61;
// Bounds the array on the stack in callWithDefaults; methods with more parameters take the
// ordinary way.
constexpr int32_t kMaxFilledIn = 8;

// Has the form of a ValueEntry, so that it can be stored in a method for which none could be made.
Value convertAndCall(MethodEnv* callee, int32_t argc, Value* args) {
    return callEntry<true>(callee, *callee->method, argc, args);
}

// The way in for all parameters also serves for fewer arguments, unless the method can tell how many there
// were.
ValueEntry valueEntryWithDefaults(const MethodInfo& method, int32_t argc) {
    constexpr uint32_t kCanTell = MethodInfo::kNeedArguments | MethodInfo::kNative;
    // With 3 parameters, argc 1 fits, while argc 3 leaves nothing to fill in. The result can still
    // be null if the method has no value entry yet.
    const bool fits = argc < method.paramCount && method.paramCount <= kMaxFilledIn;
    return fits && !(method.flags & kCanTell) ? method.valueEntry : nullptr;
}

// The argument count must have been accepted before, so that what is missing is optional. With
// argc 1 and 3 parameters, slots 0 and 1 come from the caller, 2 and 3 from the defaults, and the
// callee is told 3. The caller's own slots stay as they were.
Value callWithDefaults(ValueEntry entry, MethodEnv* callee, int32_t argc, const Value* args) {
    const MethodInfo& method = *callee->method;
    Value all[kMaxFilledIn + 1];
    for (int32_t i = 0; i <= method.paramCount; ++i)
        all[i] = i <= argc ? args[i] : Value::of(method.defaultValue(i));
    return entry(callee, method.paramCount, all);
}

// Takes whatever has no function environment. Method closures are unpacked here; the rest, null
// included, goes to op_call as atoms.
[[gnu::noinline]] Value callOtherThanFunction(const Toplevel& toplevel, Value function, int32_t argc,
                                              Value* args) {
    OrkCore& core = toplevel.core();
    if (function.isObject() && function.object()->traits() == core.traits.methodClosure) {
        const auto& closure = *static_cast<MethodClosure*>(function.object());
        // Natives can call each other without end too.
        if (reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) < core.stackLimit)
            core.stackOverflow(closure.env);
        // A method closure keeps the receiver it was made with, whatever the caller passed.
        args[0] = Value::of(closure.savedThis.get());
        const CallForTaker call(core, closure.contextOfCall());
        return callChecked(closure.env, argc, args);
    }
    return Value::of(toplevel.op_call(function.toAtom(core), argc, toAtoms(core, args, argc + 1)));
}

// For a receiver that the function was found by.
[[gnu::always_inline]] inline Value callFunction(MethodEnv* env, Value function, int32_t argc, Value* args) {
    // Null for primitives, and for objects such as method closures that can be called without
    // being functions themselves.
    MethodEnv* callee = function.isObject() ? function.object()->functionEnv() : nullptr;
    if (!callee) return callOtherThanFunction(env->toplevel(), function, argc, args);
    // receiverOf works on an atom and may choose another receiver for this callee; numbers pass
    // unchanged.
    if (!args[0].isNumber()) args[0] = Value::plain(receiverOf(*callee, args[0].atom()));
    return callChecked(callee, argc, args);
}

// Keeps the last two newcomers besides the leader, without repeats. If alternate is A and third is
// B, then C makes them C and A and drops B, while another A or B changes nothing.
void noteAlternate(FunctionVotes& votes, MethodInfo* function) {
    if (votes.alternate == function || votes.third == function) return;
    votes.third = votes.alternate;
    votes.alternate = function;
}

// The compiler will guess that the site mostly calls what it has called most.
void noteFunction(CallSite& site, Value function) {
    constexpr uint8_t kMaxVotes = 100;
    FunctionVotes& votes = site.votes;
    // Once a guess has been made the votes stay as they are.
    if (votes.hasGuessed || !function.isObject()) return;
    const ScriptObject& object = *function.object();
    const MethodEnv* callee = object.functionEnv();
    // A method closure votes for the method it is bound to.
    if (!callee && object.traits() == object.core().traits.methodClosure)
        callee = static_cast<const MethodClosure&>(object).env;
    if (!callee) return;
    MethodInfo *const called = callee->method, *const leader = votes.leader;
    // A running majority vote. Calls to A, A, B, B, B give A 1, A 2, A 1, A 0 and then B 1. The
    // cap lets a site change its mind: even a leader at 100 is replaced by the 101st call in a row
    // to something else.
    if (leader == called) {
        votes.count += votes.count < kMaxVotes;
        return;
    }
    site.meet(called->pool.get());
    if (votes.count) {
        --votes.count;
        noteAlternate(votes, called);
    } else {
        votes.leader = called;
        votes.count = 1;
        // The new leader must leave the other two places before the old one moves in, or a
        // function would be listed twice.
        if (votes.alternate == called) votes.alternate = nullptr;
        if (votes.third == called) votes.third = nullptr;
        noteAlternate(votes, leader);
    }
}

// The slot's offset and representation belong to site.type, so the object must be of that type.
Value callSlot(MethodEnv* env, const ScriptObject& object, CallSite& site, Value* args) {
    const Value function = load(site.rep, placeIn(&object, site.slotOffset()));
    noteFunction(site, function);
    return callFunction(env, function, site.argumentCount, args);
}

// The receiver moves up to the arguments, over the parts of the name.
Atom* closeUp(MethodEnv* env, Value* operands, const CallSite& site) {
    // With two name parts the operands are receiver, part, part, first argument. The receiver is
    // copied to index 2, right before the arguments; without parts it stays where it is.
    Value* args = operands + namePartCount(site);
    args[0] = operands[0];
    return toAtoms(*env->core, args, site.argumentCount + 1);
}

Value callByName(MethodEnv* env, Value* operands, const CallSite& site, bool passReceiver) {
    // The name has to be put together first, because closeUp writes over its parts.
    const Multiname name = completeName(env, site, operands + 1);
    Atom* argv = closeUp(env, operands, site);
    const Atom object = argv[0];
    // The lookup still uses the object; only the receiver handed to the function becomes null.
    if (!passReceiver) argv[0] = Atom::null();
    const Toplevel& toplevel = env->toplevel();
    return Value::of(
        toplevel.callproperty(object, name, site.argumentCount, argv, toplevel.toVTable(object)));
}

// --- The library's methods, in place while nobody hears of calls

bool isArrayMethod(Shortcut::Access access) {
    return access == Shortcut::Access::kArrayPush || access == Shortcut::Access::kArrayPop ||
           access == Shortcut::Access::kArrayShift;
}

// The site's access vouches for the cast. It must also stand only for pushes of a single argument,
// as args[1] is all that gets appended.
Value callOnArray(MethodEnv* env, Value* args, const CallSite& site) {
    auto& array = *static_cast<ArrayObject*>(args[0].object());
    const bool shifts = site.access == Shortcut::Access::kArrayShift;
    // With hooks present the real method is called, so that the call can be noticed. An array that
    // isn't dense also needs the full method for shifting.
    if (env->core->hooks || (shifts && !array.isDense()))
        return callChecked(array.vtable->method(site.dispatchId()), site.argumentCount, args);
    if (shifts) return array.shiftDense();
    if (site.access == Shortcut::Access::kArrayPop) return array.pop();
    array.append(args[1]);
    return Value::integer(array.length());
}

bool isFunctionMethod(Shortcut::Access access) {
    return access == Shortcut::Access::kFunctionCall || access == Shortcut::Access::kFunctionApply;
}

// The native keeps its place on the call stack.
Value callThroughFunction(MethodEnv* env, Value* args, CallSite& site) {
    constexpr uint32_t kMostInPlace = 8;
    noteFunction(site, args[0]);
    ScriptObject& function = *args[0].object();
    const int32_t argc = site.argumentCount;
    MethodEnv* native = function.vtable->method(site.dispatchId());
    if (site.access == Shortcut::Access::kFunctionCall) {
        // For f.call(r, a, b) the slots are f, r, a, b and argc is 3; from args + 1 on they form a
        // call of f with receiver r and 2 arguments. There must be at least one argument, the
        // receiver. The NativeCall object lives until callBack has returned.
        const NativeCall call(native, argc);
        return callBack(function, argc - 1, args + 1);
    }
    // Anything but an object counts as no list here, and the native method decides what to do with
    // it.
    const ArrayObject* list =
        ArrayObject::from(*env->core, args[2].isObject() ? args[2].atom() : Atom::null());
    if (!list || !list->isDense() || list->length() > kMostInPlace) return callChecked(native, argc, args);
    // Remembered besides the votes, since site.argumentCount counts the operands of apply and not
    // the elements passed on.
    site.appliedCount = list->length();
    const NativeCall call(native, argc);
    // The elements are copied because the call converts its arguments in place, which would
    // otherwise change the script's array. Slot 0 is the receiver, so 8 elements need 9 slots.
    Value row[kMostInPlace + 1] = {args[1]};
    std::ranges::copy(list->dense(), row + 1);
    return callBack(function, static_cast<int32_t>(list->length()), row);
}

// The access is tested first, so args[1] is read only for a site known to ask for a letter.
bool readsLetter(MethodEnv* env, const Value* args, const CallSite& site) {
    return (site.access == Shortcut::Access::kCharAt || site.access == Shortcut::Access::kCharCodeAt) &&
           args[0].isString() && args[1].isNumber() && !env->core->hooks;
}

Value readLetter(MethodEnv* env, const Value* args, const CallSite& site) {
    String* text = args[0].string();
    if (site.access == Shortcut::Access::kCharAt) return Value::of(charAt(env, text, args[1]));
    const double code = charCodeAt(text, args[1]);
    // An index outside the string gives NaN, which fails the comparison and stays a double; a code
    // such as 65 becomes the integer 65.
    return code >= 0 ? Value::integer(static_cast<int64_t>(code)) : Value::number(code);
}

// --- By the receiver

Value callOnObject(MethodEnv* env, Value* args, CallSite& site, bool passReceiver) {
    const ScriptObject& object = *args[0].object();
    const int32_t argc = site.argumentCount;
    if (object.traits() != site.type) {
        // Trying the earlier types first keeps a site that sees several of them from being bound
        // again at each change. Only methods are taken from there.
        const Shortcut* known = earlierShortcut(object, site);
        if (known && known->access == Shortcut::Access::kMethod)
            return callChecked(object.vtable->method(known->dispatchId()), argc, args);
        // Each function has a type of its own, and all have the same methods.
        if (isFunctionMethod(site.access) && object.functionEnv())
            return callThroughFunction(env, args, site);
        // Afterwards the site describes this object's type, which the tests of its access below
        // rely on.
        bindSite(env, object, site, Use::kCall);
    }
    // passReceiver doesn't matter for a method: it gets the object either way.
    if (site.access == Shortcut::Access::kMethod)
        return callChecked(object.vtable->method(site.dispatchId()), argc, args);
    if (isArrayMethod(site.access)) return callOnArray(env, args, site);
    if (isFunctionMethod(site.access)) return callThroughFunction(env, args, site);
    if (site.access == Shortcut::Access::kSlot) {
        if (!passReceiver) args[0] = Value::null();
        return callSlot(env, object, site, args);
    }
    if (site.access == Shortcut::Access::kTable) {
        const std::optional<Value> function = findDynamicProperty(env, object, site);
        // A missing property or one that holds no object goes on to callproperty, which handles
        // the failure as well.
        if (function && function->isObject()) {
            noteFunction(site, *function);
            return callFunction(env, *function, argc, args);
        }
    }
    // The object's atom is passed separately, so clearing argv[0] doesn't affect where the name is
    // looked up.
    Atom* argv = toAtoms(*env->core, args, site.argumentCount + 1);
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
    // Only the prototype is wanted, so 0 can stand for whichever number the receiver is.
    const Atom sample = receiver.isNumber() ? Atom::fromSmallInt(0) : receiver.atom();
    const auto found =
        ScriptObject::findAlongChain(toplevel.toPrototype(sample), Atom::fromString(name.name));
    return found && found->isObject() ? *found : Value::null();
}

// The methods of strings are called often enough through untyped variables to be remembered too.
Value callOnPrimitive(MethodEnv* env, Value* args, CallSite& site, bool passReceiver) {
    // Asking with kNumber even for integers gives all numbers one table, so a site that sees 3 and
    // then 1.5 keeps its binding.
    const VTable& table = *vtableOf(env, args[0], args[0].isString() ? Rep::kString : Rep::kNumber);
    if (table.traits != site.type) {
        site.binding = findCallee(env->toplevel(), table.traits, site.name);
        site.type = table.traits;
        // Reset first, because a name that is no method of this type must not keep the shortcut of
        // the type before.
        site.access = Shortcut::Access::kGeneral;
        if (site.binding.isMethod()) {
            const MethodInfo& method = *table.traits->methods()[site.binding.index()];
            site.access = libraryAccess(*table.traits, method, site.argumentCount);
        }
    }
    if (readsLetter(env, args, site)) return readLetter(env, args, site);
    // Members of the class come first; the prototype is searched only when the class has no such
    // name. The result isn't remembered, so functions that scripts add or replace later are found.
    const Value added = !site.binding && passReceiver ? findAddedFunction(env->toplevel(), args[0], site.name)
                                                      : Value::null();
    if (added.isObject()) return callFunction(env, added, site.argumentCount, args);
    if (!site.binding.isMethod()) return callByName(env, args, site, passReceiver);
    return callChecked(table.method(site.binding.index()), site.argumentCount, args);
}

// Asks by C++ class, so that subclasses of these lists count too. functionInList needs this only
// when the list's type isn't the one its site remembers.
bool keepsElements(const ScriptObject& object) {
    return dynamic_cast<const ArrayObject*>(&object) || dynamic_cast<const ObjectVectorObject*>(&object);
}

// Of `list[i](event)`. Null when the element has to be looked for by its name, or is no object. The site
// remembers for what type an index needs no name.
ScriptObject* functionInList(MethodEnv* env, const Value* operands, CallSite& site) {
    if (!operands[0].isObject() || !operands[1].isInteger()) return nullptr;
    ScriptObject& list = *operands[0].object();
    if (list.traits() != site.type) {
        const Multiname& name = site.name;
        // The index must be the whole name: no namespace computed at run time, no attribute, and
        // the public namespace among those searched.
        const bool isPlain = name.hasRuntimeName() && !name.hasRuntimeNamespace() && !name.isAttribute() &&
                             name.containsNamespace(env->core->publicNamespace);
        if (!isPlain || !keepsElements(list)) return nullptr;
        site.meet(list.traits());
        site.type = list.traits();
    }
    const int64_t index = operands[1].asInteger();
    if (site.type == env->core->traits.array) {
        const std::span<const Value> elements = static_cast<ArrayObject&>(list).dense();
        // The cast turns a negative index into a huge one: -1 becomes 2^64 - 1 and fails this
        // single comparison.
        const bool isInside = static_cast<uint64_t>(index) < elements.size();
        const Value element = isInside ? elements[static_cast<size_t>(index)] : Value::null();
        // A gap, or an index past the dense part, isn't settled yet; the list itself is asked
        // below.
        if (element.isObject()) return element.object();
    }
    // Checks the range before narrowing to 32 bits. For -1 or 2147483648 the caller looks by name
    // instead.
    if (index < 0 || index > INT32_MAX || !list.hasUintProperty(static_cast<uint32_t>(index))) return nullptr;
    const Atom element = list.getUintProperty(static_cast<uint32_t>(index));
    return element.isObject() ? element.object() : nullptr;
}

// Of `handlers[name](event)`, for a plain object.
ScriptObject* functionUnderKey(OrkCore& core, const Value* operands, const Multiname& name) {
    // The traits must be exactly those of a plain object, so instances of other classes are left
    // to the general lookup.
    if (!operands[0].isObject() || operands[0].object()->traits() != core.traits.object ||
        !operands[1].isString() || name.hasRuntimeNamespace() || name.isAttribute() ||
        !name.containsNamespace(core.publicNamespace)) {
        return nullptr;
    }
    // Keys are looked up by their interned string, which text put together at run time need not
    // be.
    String* key = core.internString(operands[1].string());
    // A name that the class itself defines isn't a plain property, so the general lookup has to
    // treat it.
    if (core.traits.object->bindings.getName(key)) return nullptr;
    const Atom found = operands[0].object()->getAtomProperty(key->atom());
    return found.isObject() ? found.object() : nullptr;
}

// The last resort of a property call: it may bind the site, and works for any receiver. Null and
// undefined end in callByName.
[[gnu::noinline]] Value callOnAnything(MethodEnv* env, Value* operands, CallSite& site, bool passReceiver) {
    if (site.name.isRuntime()) {
        const ScriptObject* function = functionInList(env, operands, site);
        if (!function) function = functionUnderKey(*env->core, operands, site.name);
        if (!function) return callByName(env, operands, site, passReceiver);
        noteFunction(site, Value::of(function));
        // For list[i](x) the operands are list, i, x. The list moves over the index, giving list,
        // x. One step is enough because both searches above refuse a namespace computed at run
        // time.
        operands[1] = operands[0];
        return callFunction(env, Value::of(function), site.argumentCount, operands + 1);
    }
    if (operands[0].isObject()) return callOnObject(env, operands, site, passReceiver);
    return operands[0].isString() || operands[0].isNumber()
               ? callOnPrimitive(env, operands, site, passReceiver)
               : callByName(env, operands, site, passReceiver);
}

bool haveSameSignature(const MethodInfo& a, const MethodInfo& b) {
    if (a.paramCount != b.paramCount || a.optionalCount != b.optionalCount || a.returnType != b.returnType)
        return false;
    // Starts at 1: the receiver's type naturally differs between an interface and the class that
    // implements it.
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
    // The ordinary lookup wins. Library members are searched only if it finds nothing and one of
    // the name's namespaces has a colon in its URI.
    if (binding || !type || std::ranges::none_of(name.namespaces(), hasUri)) return binding;
    return type->findLibraryMember(name);
}

// The caller answers for the number and types of the arguments; neither is checked here. The
// signature is resolved first because callEntry reads the parameters' representations from it.
Value callPrepared(MethodEnv* callee, int32_t argc, Value* args) {
    callee->method->resolveSignature(&callee->toplevel());
    return callEntry<false>(callee, *callee->method, argc, args);
}

void noteCallWithValues(MethodEnv* callee) {
    static uint32_t calls = 0;  // whoever is called often will soon be the one
    // One counter serves all methods, so calls 61, 122 and so on pick whichever method is being
    // called then. A method with half of all calls is soon picked, a rare one seldom.
    if (++calls % kCallsPerValueEntry) return;
    MethodInfo& method = *callee->method;
    const bool isNative = method.is(MethodInfo::kNative) && callee->core->compiler.enabled;
    if (method.valueEntry || !(isNative || method.is(MethodInfo::kCompiled))) return;
    const ValueEntry made = jit::makeValueEntry(method, &callee->toplevel());
    // A failure is recorded too, through convertAndCall, so that making an entry isn't tried
    // again.
    method.valueEntry = made ? made : convertAndCall;
}

// Takes Values that still need converting. A resolved method called with exactly its declared
// number of arguments skips the check of the count.
Value checkAndCall(MethodEnv* callee, int32_t argc, Value* args) {
    MethodInfo& method = *callee->method;
    if (argc != method.paramCount || !method.is(MethodInfo::kResolved)) [[unlikely]] {
        method.resolveSignature(&callee->toplevel());
        if (!method.acceptsCount(argc)) callee->checkArgumentCount(argc);
    }
    if (!method.quickCode) {
        // A value entry does its own converting, as convertAndCall does, so the arguments are
        // passed on untouched.
        if (const ValueEntry entry = valueEntryWithDefaults(method, argc))
            return callWithDefaults(entry, callee, argc, args);
        noteCallWithValues(callee);
        return convertAndCall(callee, argc, args);
    }
    // Arguments beyond the declared ones have no type to be converted to and stay as they are.
    for (int32_t i = 0, declared = std::min(argc, method.paramCount); i <= declared; ++i) {
        args[i] = coerce(callee, args[i], method.paramType(i), method.paramRep(i));
    }
    return enter(callee, argc, args);  // converting may have called it, and so compiled it
}

// Unlike callFunction, this replaces a null or undefined receiver with the global object of the
// callee's own scope, not the caller's.
Value callBack(ScriptObject& function, int32_t argc, Value* args) {
    MethodEnv* callee = function.functionEnv();
    if (!callee) return callOtherThanFunction(function.toplevel(), Value::of(&function), argc, args);
    if (args[0].isNullOrUndefined()) args[0] = Value::of(callee->scope->globalObject());
    return callChecked(callee, argc, args);
}

// --- Finding the callee

Value findFunction(MethodEnv* env, Value object, PropertySite* site) {
    // Null means that nothing was found this way, not that the property is missing: a site of
    // another type or access gives null too.
    if (!object.isObject() || object.object()->traits() != site->type ||
        site->access != Shortcut::Access::kTable) {
        return Value::null();
    }
    const ScriptObject& target = *object.object();
    // The cheaper places come first: a known field, then a remembered table entry, and only then a
    // real search.
    if (const ValueField* place = knownPlace(env, target, *site)) return *place;
    if (const Hashtable::Pair* pair = rememberedPair(target, *site)) return Value::of(pair->value.get());
    return findDynamicProperty(env, target, *site).value_or(Value::null());
}

VTable* vtableOf(MethodEnv* env, Value receiver, Rep rep) {
    const Toplevel& toplevel = env->toplevel();
    // The representation has to decide here, as an int and a Number can have the same value but
    // differ in class. All other numbers share the table of 0.
    if (rep == Rep::kInt) return toplevel.builtinClass(CoreClass::kInt)->ivtable();
    if (rep == Rep::kUint) return toplevel.builtinClass(CoreClass::kUint)->ivtable();
    return toplevel.toVTable(receiver.isNumber() ? Atom::fromSmallInt(0) : receiver.atom());
}

// Linking has checked the class that names the interface, but a subclass may hide the name behind something
// else.
uint32_t bindInterfaceMethod(MethodEnv* env, ScriptObject* receiver, const InterfaceSite* site) {
    Traits* type = receiver->traits();
    const Binding found = type->findBinding(site->name);
    const bool isOfKind = site->wanted == Binding::kMethod   ? found.isMethod()
                          : site->wanted == Binding::kGetter ? found.hasGetter()
                                                             : found.hasSetter();
    // A getter and a setter share one binding, so the setter needs its own id.
    const uint32_t id = site->wanted == Binding::kSetter ? found.setterId() : found.index();
    MethodInfo* method = isOfKind ? type->methods()[id] : nullptr;
    if (method) method->resolveSignature(&env->toplevel());
    // Matching names aren't enough: the caller passes its arguments by the interface's signature,
    // so the method found must agree with it in types and count.
    if (!method || !haveSameSignature(*method, *site->method)) {
        env->toplevel().throwVerifyError(ErrorId::kIllegalOverride, site->name, type);
    }
    // Filled in only after both checks. The interface's method is stored beside the id to tell
    // which method the entry is for.
    type->interfaceTable[site->entry] = {toWord(site->method.get()), id};
    return id;
}

// A method without an environment can't be called, and ends in a verify error.
MethodEnv* staticCallee(MethodEnv* env, uint32_t methodIndex) {
    if (MethodEnv* callee = env->vtable->poolEnv->methodEnv(methodIndex)) return callee;
    env->toplevel().throwVerifyError(ErrorId::kUnboundFunction, env->method->pool->methods[methodIndex].get(),
                                     env->method.get());
}

ScriptObject* createExtraArguments(MethodEnv* env, int32_t argc, Value* args) {
    const MethodInfo& method = *env->method;
    // With argc 5 and 2 declared, the rest array takes args[3] to args[5], so 3 values. With fewer
    // arguments than parameters it is empty.
    const int32_t declared = std::min(argc, method.paramCount);
    if (method.is(MethodInfo::kNeedRest))
        return ArrayObject::makeOf(env->toplevel(), {args + 1 + declared, size_t(argc - declared)});
    Scratch<Atom> argv(*env->core, size_t(argc) + 1);
    // The declared slots, the receiver included, were already turned into the parameters'
    // representation and have to be turned back; those after them are still Values.
    for (int32_t i = 0; i <= argc; ++i)
        argv.set(i, (i > declared ? args[i] : fromArgument(method.paramRep(i), args[i])).toAtom(*env->core));
    return env->createArguments(argc, argv.data());
}

// For a rest array, first and count cover the extra values alone. Otherwise they cover all
// arguments, and the receiver must lie in the slot right before first.
ScriptObject* makeExtraArguments(MethodEnv* env, Value* first, uint32_t count) {
    const MethodInfo& method = *env->method;
    return method.is(MethodInfo::kNeedRest)
               ? ArrayObject::makeOf(env->toplevel(), {first, count})
               : createExtraArguments(env, static_cast<int32_t>(count), first - 1);
}

// --- function.apply without an Array

template <class MakeArray>
static Value applyRow(MethodEnv* env, Value function, Value receiver, std::span<const Value> row,
                      CallSite* site, MakeArray makeArray) {
    // When the site knows that this is Function's own apply, the row is passed directly and no
    // array is made; makeArray runs only on the way below.
    const VTable* table = function.isObject() ? function.object()->vtable : nullptr;
    if (table && table->isOfFunction && site->access == Shortcut::Access::kFunctionApply) {
        noteFunction(*site, function);
        site->appliedCount = static_cast<uint32_t>(row.size());
        // The native is shown with 2 arguments, receiver and list, as the script wrote the call.
        const NativeCall call(table->method(site->dispatchId()), 2);
        // A copy, since the call converts its arguments in place and the row still belongs to the
        // caller.
        Scratch<Value> args(*env->core, row.size() + 1);
        args.set(0, receiver);
        for (size_t i = 0; i < row.size(); ++i) args.set(i + 1, row[i]);
        return callBack(*function.object(), static_cast<int32_t>(row.size()), args.data());
    }
    Value args[] = {function, receiver, Value::of(makeArray())};
    // A site without a name has its method fixed already, and then the function must be an object,
    // as its table is used unchecked.
    return site->name.name ? callProperty(env, args, nullptr, site)
                           : callChecked(table->method(site->dispatchId()), 2, args);
}

// The row may have to become an arguments object, so makeExtraArguments decides what the fallback
// gets.
Value applyRest(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count, CallSite* site) {
    return applyRow(env, function, receiver, {row, count}, site,
                    [&] { return makeExtraArguments(env, row, count); });
}

Value applyLiteral(MethodEnv* env, Value function, Value receiver, Value* row, uint32_t count,
                   CallSite* site) {
    return applyRow(env, function, receiver, {row, count}, site, [&] {
        return ArrayObject::makeOf(env->toplevel(), {row, count});
    });
}

// --- The routines of operations.def

Value call(MethodEnv* env, Value* operands, const Value*, Site* any) {
    auto* site = any->as<CallSite>();
    noteFunction(*site, operands[0]);
    // The operands are function, receiver, arguments; one step on they have the usual layout.
    return callFunction(env, operands[0], site->argumentCount, operands + 1);
}

Value callProperty(MethodEnv* env, Value* operands, const Value*, Site* any) {
    auto* site = any->as<CallSite>();
    if (operands[0].isObject() && operands[0].object()->traits() == site->type) {
        const ScriptObject& object = *operands[0].object();
        const ValueField* place = knownPlace(env, object, *site);
        // A known place that holds no object isn't an answer, and the other ways are tried.
        if (place && place->get().isObject()) {
            noteFunction(*site, *place);
            return callFunction(env, *place, site->argumentCount, operands);
        }
        const int32_t argc = site->argumentCount;
        if (site->access == Shortcut::Access::kMethod)
            return callChecked(object.vtable->method(site->dispatchId()), argc, operands);
        if (site->access == Shortcut::Access::kSlot) return callSlot(env, object, *site, operands);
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

// For calls where a function found as a property's value shouldn't receive the object it was found
// on.
Value callPropertyUnbound(MethodEnv* env, Value* operands, const Value*, Site* site) {
    return callOnAnything(env, operands, *site->as<CallSite>(), false);
}

Value callSuper(MethodEnv* env, Value* operands, const Value*, Site* any) {
    auto* site = any->as<CallSite>();
    const Multiname name = completeName(env, *site, operands + 1);
    return Value::of(env->callsuper(name, site->argumentCount, closeUp(env, operands, *site)));
}

Value construct(MethodEnv* env, Value* operands, const Value*, Site* any) {
    auto* site = any->as<CallSite>();
    // Null for classes, which op_construct handles below.
    MethodEnv* const function = operands[0].isObject() ? operands[0].object()->functionEnv() : nullptr;
    if (function) {
        noteFunction(*site, operands[0]);
        auto& maker = *static_cast<FunctionObject*>(operands[0].object());
        const Value instance = Value::of(maker.newInstance());
        // The new instance takes the function's slot as receiver. It is also kept in a local,
        // because the call may convert the slots.
        operands[0] = instance;
        const Value result = callChecked(function, site->argumentCount, operands);
        // Comes after the call, when the constructor has added its properties to the instance.
        maker.learnFrom(*instance.object());
        // An object returned by the function, or null, replaces the instance; undefined or a
        // number doesn't.
        const bool replaces = result.isPlain() && (result.atom().isObject() || result.atom().isNull());
        return replaces ? result : instance;
    }
    Atom* argv = toAtoms(*env->core, operands, site->argumentCount + 1);
    return Value::of(env->toplevel().op_construct(argv[0], site->argumentCount, argv));
}

// Of `new library.Name()` and `new list[i]()`. Null when that is no function that a plain object or a list
// holds.
static Value findConstructor(MethodEnv* env, const Value* operands, CallSite& site) {
    Value found = Value::null();
    if (site.name.isRuntime()) {
        const ScriptObject* function = functionInList(env, operands, site);
        if (!function) function = functionUnderKey(*env->core, operands, site.name);
        if (function) found = Value::of(function);
    } else if (operands[0].isObject()) {
        const ScriptObject& holder = *operands[0].object();
        // Bound for reading, since the constructor is fetched as a value and not called on its
        // holder.
        if (holder.traits() != site.type) bindSite(env, holder, site, Use::kRead);
        found = findFunction(env, operands[0], &site);
    }
    // Classes and method closures have no function environment and so are left to constructprop.
    return found.isObject() && found.object()->functionEnv() ? found : Value::null();
}

Value constructProperty(MethodEnv* env, Value* operands, const Value*, Site* any) {
    auto* site = any->as<CallSite>();
    const Value constructor = findConstructor(env, operands, *site);
    if (constructor.isObject()) {
        // For new list[i](x) the constructor goes into the slot of i, right before x; with a fixed
        // name it replaces the holder in slot 0.
        operands += site->name.isRuntime();
        operands[0] = constructor;
        return construct(env, operands, nullptr, site);
    }
    const Multiname name = completeName(env, *site, operands + 1);
    Atom* argv = closeUp(env, operands, *site);
    const Toplevel& toplevel = env->toplevel();
    return Value::of(toplevel.constructprop(name, site->argumentCount, argv, toplevel.toVTable(argv[0])));
}

Value applyType(MethodEnv* env, Value* operands, const Value*, Site* site) {
    // The type being applied comes before its count parameters, hence count + 1 atoms.
    const uint32_t count = site->as<RowSite>()->count;
    const Atom* atoms = toAtoms(*env->core, operands, count + 1);
    return Value::of(env->toplevel().op_applytype(atoms[0], static_cast<int32_t>(count), atoms + 1));
}

}  // namespace ork2::late
