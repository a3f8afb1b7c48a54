/*
 * Makes what scripts work with: plain objects, arrays, functions and the arguments object of a
 * call. Plain objects and arrays then look up their class by name in the global object and take
 * constructor and prototype from it. The last two methods belong to the brakes on running scripts:
 * both work on the script run's abort flag, one reading it after a timeout check and one setting
 * it.
 */
#include "foundation/clock.h"
#include "player/calls/debug.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/security_manager.h"
#include "vm1/ork1_machine.h"

[[gnu::flatten]] Ork1Object* Ork1Machine::newObject(uint32_t capacity) {
    auto* object = gcNew<Ork1Object>(player.gc, 0, player, capacity);
    if (debugging.reportsObjects) [[unlikely]]
        debug_calls::objectMade(*object);
    return object;
}

// The player reads its settings at every start. They are mere data until a script of its own has run, for
// which it would have to make all classes.
static bool mayNeedClasses(Player& player) {
    // Either sign is enough: a global object that exists already, or an asker other than the
    // builtin context, even before there is a global object.
    return player.ork1->getGlobalObject(false) ||
           player.rights.asker != player.securityManager->builtinContext();
}

Ork1Object* Ork1Machine::newPlainObject(uint32_t capacity) {
    // The extra records leave room for what the class adds. A request for 2 still fits the
    // smallest block of four, one for 3 does not.
    Ork1Object* object = newObject(capacity + 2);
    if (object && mayNeedClasses(player)) setPrototypeFromClass(object, names.objectClass);
    return object;
}

Ork1Object* Ork1Machine::newArray(uint32_t capacity) {
    Ork1Object* array = newObject(capacity + 3);
    if (!array) return nullptr;
    array->setLength(0, true);
    setPrototypeFromClass(array, names.arrayClass);
    array->kind = kArrayObject;  // last: its rules would only slow those down
    return array;
}

Ork1Function* Ork1Machine::newFunctionObject() {
    auto* function = gcNew<Ork1Function>(player.gc, 0, player);
    if (function && debugging.reportsObjects) debug_calls::objectMade(*function);
    return function;
}

Ork1Object* Ork1Machine::makeArgumentsObject(const Ork1Atom* arguments, uint32_t count, Ork1Object* callee,
                                             Ork1Object* caller) {
    // Room for callee and caller. With the three that newArray() adds, a call with 3 arguments
    // asks for 8 records.
    Ork1Object* array = newArray(count + 2);
    if (!array) return nullptr;
    for (uint32_t i = 0; i < count; ++i) array->putElement(int32_t(i), arguments[i]);
    array->putMember(names.callee, objectAtom(callee), kDontEnumerate | kDontDelete);
    array->putMember(names.caller, caller ? objectAtom(caller) : Ork1Atom::null(),
                     kDontEnumerate | kDontDelete);
    return array;
}

void Ork1Machine::setPrototypeFromClass(Ork1Object* object, Ork1Atom className, bool hiddenTo5) {
    Ork1Object* global = getGlobalObject(true);
    Ork1Property* record = global ? global->findProperty(className) : nullptr;
    // Without a usable class the object simply stays without a prototype; callers are not told.
    if (!record || !record->value.get().isObject()) return;
    const Ork1Atom constructor = record->value;
    Ork1Property* prototype = constructor.object()->findProperty(names.prototype);
    if (!prototype) return;
    const Ork1Atom proto = prototype->value;
    // The short way takes no flags and fits only an object that is still untouched: no members, no
    // clip, no extension block of its own, and no debugger waiting to hear of stores.
    if (!hiddenTo5 && !object->count && !object->getDisplayObject() && object->ext == defaultExtension &&
        !debugging.reportsStores) {
        return object->startAsInstance(constructor, proto);
    }
    object->putMember(names.constructor, constructor, kDontEnumerate | kDontDelete);
    object->setProto(proto, hiddenTo5 ? kHiddenTo5 : 0);
}

bool Ork1Machine::isOutOfTime(uint32_t work) {
    static uint16_t ticks;  // of their own: the interpreter pauses whenever its ticks are a round number
    // The sum wraps at 65536, and only then is the clock asked. With 1000 units a call, the 66th
    // call reaches 66000, leaves 464 and checks.
    if (__builtin_add_overflow(ticks, work, &ticks)) player.checkScriptTimeout();
    // Read at every call, so a stop that was set elsewhere, as by reportEndlessChain(), counts at
    // once.
    return player.scriptRun.abortScripts;
}

void Ork1Machine::reportEndlessChain() {
    debug_calls::fault(player, debug_calls::Fault::kEndlessChain);
    player.logMessage(Player::kError, Message::kRecursionLimit);
    player.scriptRun.abortScripts = true;
}
