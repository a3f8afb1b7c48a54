/*
 * Implements the methods that objects and functions share: watching and adding properties, asking
 * about members and prototypes, registering classes, and calling functions with a chosen receiver.
 * The table enters most of them through onObject, which fetches the object called on and skips the
 * method if there is none; construct is entered directly, as it works from its argument. Methods
 * that answer yes or no mostly set false first, so that an early return means failure. Arguments
 * for a called function travel over the machine's operand stack.
 */
#include <algorithm>

#include "player/core/player.h"
#include "player/core/script_run.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Object and Function.
namespace {

constexpr int32_t kMost = 1 << 20;  // elements of a list that are looked at: a length can be any number

// Fits a method that needs an object to the table's signature. The methods behind it can therefore
// use the object without a check for null.
template <void (*method)(Ork1NativeCall& call, Ork1Object* object)>
void onObject(Ork1NativeCall& call) {
    if (Ork1Object* object = call.thisObject()) method(call, object);
}

Ork1Atom nameArgument(Ork1NativeCall& call, uint32_t i) {
    return call.machine().toName(call.argument(i));
}

// Object(x) and new Object(x): x itself, or an object for a primitive value.
void construct(Ork1NativeCall& call) {
    const Ork1Atom value = call.argument(0);
    Ork1Atom object;
    if (!value.isUndefined() && !value.isNull()) {
        call.machine().toObjectWrapper(value, &object);
    } else if (call.construct) {
        return;
    } else if (Ork1Object* made = call.machine().newObject()) {
        object = Ork1Atom::rawObject(made);
    }
    (call.construct ? call.thisValue : call.result) = object;
}

// Two arguments are enough: name and callback. The third is passed on to the callback's record as
// argument(2) gives it.
void watch(Ork1NativeCall& call, Ork1Object* object) {
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount < 2) return;
    call.result = Ork1Atom::boolean(object->watch(nameArgument(call, 0), call.argument(1), call.argument(2),
                                                  call.machine().caseSensitive()));
}

void unwatch(Ork1NativeCall& call, Ork1Object* object) {
    call.result = Ork1Atom::boolean(false);
    if (!call.argumentCount) return;
    call.result = Ork1Atom::boolean(object->unwatch(nameArgument(call, 0)));
}

void addProperty(Ork1NativeCall& call, Ork1Object* object) {
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount < 3) return;
    const Ork1Atom name = nameArgument(call, 0);
    // The hooks looked up next exist only once the property has been added, so the mark on them
    // comes after it.
    if (!object->addProperty(name, call.argument(1), call.argument(2), 0)) return;
    if (Ork1PropertyHooks* const hooks = object->findHooks(name))
        hooks->isSetterOfMovie = !call.player.scriptRun.installingClassLibrary;
    call.result = Ork1Atom::boolean(true);
}

void valueOf(Ork1NativeCall& call, Ork1Object*) {
    call.result = call.thisValue;
}

void toString(Ork1NativeCall& call, Ork1Object* object) {
    call.result = call.machine().text(object->isFunction() ? "[type Function]" : "[object Object]");
}

// Null without an argument, or if the name has no text; both askers below then answer false.
Ork1Property* ownMember(Ork1NativeCall& call, Ork1Object* object) {
    if (!call.argumentCount) return nullptr;
    const OwnedText name = call.machine().toCString(call.arguments[0]);
    return name ? object->findPropertyByCString(name.get()) : nullptr;
}

void hasOwnProperty(Ork1NativeCall& call, Ork1Object* object) {
    const Ork1Property* record = ownMember(call, object);
    // A record with kClearedByStore counts as not there, though it is found.
    call.result = Ork1Atom::boolean(record && !(record->attributes() & kClearedByStore));
}

void isPropertyEnumerable(Ork1NativeCall& call, Ork1Object* object) {
    const Ork1Property* record = ownMember(call, object);
    call.result = Ork1Atom::boolean(record && !(record->attributes() & kDontEnumerate));
}

void isPrototypeOf(Ork1NativeCall& call, Ork1Object* object) {
    Ork1Atom value = call.argument(0);
    Ork1Object* other = call.machine().toObject(&value);
    if (other && !call.machine().canAccessObject(other, Access::kUse)) other = nullptr;
    uint32_t steps = 0;
    // Starts at the prototype of the argument, so an object is not its own prototype. A value that
    // is no object, or one closed to the caller, ends as null and gives false. The count of steps
    // ends a chain that runs in a circle.
    do {
        other = other ? other->getProto() : nullptr;
    } while (other && other != object && ++steps < Ork1Object::kMaxChain);
    call.result = Ork1Atom::boolean(other == object);
}

void registerClass(Ork1NativeCall& call, Ork1Object*) {
    call.result = Ork1Atom::boolean(false);
    if (call.argumentCount < 2) return;
    const Ork1Atom value = call.arguments[1];
    // Undefined or null takes the registration away; anything else has to be a function.
    const bool removes = value.isUndefined() || value.isNull();
    if (!removes && !(value.isObject() && value.object()->isFunction())) return;
    const OwnedText name = call.machine().toCString(call.arguments[0]);
    if (!name) return;
    call.result =
        Ork1Atom::boolean(call.machine().registerClass(name.get(), removes ? nullptr : value.object()));
}

// Without an object to be called on, a function gets the global one.
Ork1Object* receiver(Ork1NativeCall& call) {
    Ork1Atom value = call.argument(0);
    Ork1Object* object = call.machine().toObject(&value);
    return object ? object : call.machine().getGlobalObject(true);
}

void callFunction(Ork1NativeCall& call, Ork1Object* function) {
    if (!function->isFunction()) return;
    Ork1Object* object = receiver(call);
    if (object && !call.machine().canAccessObject(object, Access::kUse)) return;
    const uint32_t count = call.argumentCount ? call.argumentCount - 1 : 0;
    // Pushed from last to first, so that the first argument lies on top. For call(o, 1, 2) the
    // count is 2: the 2 is pushed, then the 1, and o is left out as the receiver.
    for (uint32_t i = count; i > 0; --i) call.machine().operandStack.push(call.arguments[i]);
    call.result = call.machine().callWithStack(function, object, count);
}

void applyFunction(Ork1NativeCall& call, Ork1Object* function) {
    if (!function->isFunction()) return;
    Ork1Machine& machine = call.machine();
    Ork1Object* object = receiver(call);
    if (object && !machine.canAccessObject(object, Access::kUse)) return;
    Ork1Atom value = call.argument(1);
    Ork1Object* list = machine.toObject(&value);
    // A list that claims 5000000 elements counts as 1048576, a negative length as 0; without a
    // list the function is called with no arguments.
    const int32_t count = list ? std::clamp(list->getLength(), 0, kMost) : 0;
    // From last to first, in the same order as callFunction pushes them.
    for (int32_t i = count - 1; i >= 0 && !machine.isOutOfTime(); --i) {
        Ork1Atom element;
        list->getElement(i, &element);
        machine.operandStack.push(element);
    }
    call.result = machine.callWithStack(function, object, uint32_t(count));
}

constexpr Ork1NativeMethod kMethods[] = {
    {0, onObject<watch>},         {1, onObject<unwatch>},
    {2, onObject<addProperty>},   {3, onObject<valueOf>},
    {4, onObject<toString>},      {5, onObject<hasOwnProperty>},
    {6, onObject<isPrototypeOf>}, {7, onObject<isPropertyEnumerable>},
    {8, onObject<registerClass>}, {9, construct},
    {10, onObject<callFunction>}, {11, onObject<applyFunction>},
};

}  // namespace

const Ork1NativeClass objectClass{101, kMethods};
