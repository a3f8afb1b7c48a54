/*
 * Attaches hooks to an object's members: watchers, which may change a value on its way in, and
 * getters with setters, written in script or native. Both live in one Ork1PropertyHooks for each
 * name, kept in the object's extension, and the member's record is marked with kHasHooks.
 * makeHooks() finds or makes that entry for watch() and addProperty(). The native variants first
 * make function objects and then go through addProperty() too.
 */
#include <cstring>

#include "player/core/player.h"
#include "player/core/script_run.h"
#include "security/scoped_context.h"
#include "vm1/builtins/library.h"
#include "vm1/object/lent_classes.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

namespace {

// The function that an atom stands for; null: it is none.
Ork1Object* functionOf(Ork1Machine& machine, Ork1Atom value) {
    // The parameter is a copy, so nothing that toObject() writes through the pointer reaches the
    // caller's atom.
    Ork1Object* object = machine.toObject(&value);
    return object && object->isFunction() ? object : nullptr;
}

}  // namespace

Ork1PropertyHooks* Ork1Object::makeHooks(Ork1Atom name, bool caseSensitive) {
    forgetRow();
    if (isOfOtherSite(*this)) takesFromOthers = true;
    Ork1Extension& own = ensureExtension();
    if (!own.hooks) own.hooks = gcNew<Ork1Hashtable<Ork1PropertyHooks>>(GC::of(this), 0);
    if (!own.hooks) return nullptr;
    // An entry that exists is handed back with its contents, so a watcher and an accessor of the
    // same name don't displace each other.
    if (Ork1PropertyHooks* found = own.hooks->find(name.text(), caseSensitive)) return found;
    auto* made = gcNew<Ork1PropertyHooks>(GC::of(this), 0);
    // An entry that couldn't be put into the table is not returned, as whatever were set in it
    // would be lost.
    return made && own.hooks->put(name.text(), made, caseSensitive) ? made : nullptr;
}

// --- Watchers

bool Ork1Object::watch(Ork1Atom name, Ork1Atom callback, Ork1Atom userData, bool caseSensitive) {
    if (!name.isNonEmptyName() || !functionOf(*player().ork1, callback) || !mayChange(*this)) return false;
    Ork1PropertyHooks* hooks = makeHooks(name, caseSensitive);
    if (!hooks) return false;
    hooks->watchCallback = callback;
    hooks->watchData = userData;
    // A name can be watched before there is such a member. Then there is no record to mark, and
    // only the table knows of the watcher.
    if (Ork1Property* record = findProperty(name)) record->setAttributes(record->attributes() | kHasHooks);
    return true;
}

bool Ork1Object::unwatch(Ork1Atom name) {
    const bool mayRemove = name.isNonEmptyName() && mayChange(*this);
    Ork1PropertyHooks* hooks = mayRemove ? findHooks(name) : nullptr;
    // Removing the entry would take the accessor with it, so where there is a getter everything
    // stays and the answer is false.
    if (!hooks || !hooks->getter.get().isUndefined()) return false;
    if (Ork1Property* record = findProperty(name)) record->setAttributes(record->attributes() & ~kHasHooks);
    ext->hooks->remove(name.text(), player().ork1->caseSensitive());
    return true;
}

// The callback gets name, old value, new value and its own data, and answers what is stored.
void Ork1Object::callWatcher(Ork1PropertyHooks* hooks, Ork1Property* record, Ork1Atom* value, bool isNew) {
    // On each early return *value stays as it came in.
    if (!hooks || !hooks->mayEnter()) return;
    Ork1Machine& machine = *player().ork1;
    Ork1Atom callback = hooks->watchCallback;
    Ork1Object* function = machine.toObject(&callback);
    if (!function) return;

    // Name and old value are copied out before the call, because the callback may add or delete
    // members, and the record must not be relied on afterwards.
    const Ork1Atom name = record->nameAtom();
    Ork1Atom old = record->value.get().plain();
    // A new member has no old value of its own, so the nearest prototype that has the name
    // supplies it. If "x" is 5 there and 7 is written to the object, the callback gets "x", 5 and
    // 7.
    if (isNew && old.isUndefined()) {
        uint32_t steps = 0;
        for (Ork1Object* proto = getProto(); proto; proto = proto->getProto()) {
            if (++steps > kMaxChain) {
                machine.reportEndlessChain();
                break;
            }
            if (Ork1Property* inherited = proto->findProperty(name)) {
                old = inherited->value.get().plain();
                break;
            }
        }
    }
    const Ork1Atom arguments[] = {name, old, *value, hooks->watchData};
    Ork1PropertyHooks::Running running(hooks, machine.version());
    *value = machine.callObject(function, this, arguments, 4);
}

// --- Accessors

bool Ork1Object::addProperty(Ork1Atom name, Ork1Atom getter, Ork1Atom setter, uint16_t attributes) {
    Ork1Machine& machine = *player().ork1;
    if (!name.isNonEmptyName() || !functionOf(machine, getter) || !mayChange(*this)) return false;
    // A null setter is accepted, anything else has to be a function. These checks come before the
    // member is made, so a refusal leaves the object unchanged.
    if (!setter.isNull() && !functionOf(machine, setter)) return false;
    if (player().scriptRun.installingClassLibrary) {
        for (const Ork1Atom each : {getter, setter})
            if (each.isObject() && each.object()->ext->native) nameNative(*each.object(), name);
    }

    Ork1Property* record = findProperty(name);
    // The mark needs a record to sit on, so a missing member is made first. The flag keeps a
    // prototype's setter from taking the undefined instead.
    if (!record) record = putMember(name, Ork1Atom::undefined(), kNoInheritedSetter);
    Ork1PropertyHooks* hooks = record ? makeHooks(name, machine.caseSensitive()) : nullptr;
    if (!hooks) return false;
    // The new attributes are added to those the member already has; none are cleared.
    record->setAttributes(record->attributes() | attributes | kHasHooks);
    hooks->getter = getter;
    hooks->setter = setter;
    flags |= kHasAccessors;
    return true;
}

bool Ork1Object::addNativeAccessor(Ork1Atom name, uint32_t classNumber, uint32_t getter, uint32_t setter,
                                   uint16_t attributes, bool isLibrarys) {
    Ork1Machine& machine = *player().ork1;
    Ork1Object* functions[] = {machine.createNativeFunction(classNumber, getter),
                               machine.createNativeFunction(classNumber, setter)};
    // Both functions must exist before anything is attached, so there is never a getter without
    // its setter.
    if (!functions[0] || !functions[1]) return false;
    if (isLibrarys) functions[0]->functionName = functions[1]->functionName = name;
    return addProperty(name, Ork1Atom::rawObject(functions[0]), Ork1Atom::rawObject(functions[1]),
                       attributes);
}

bool Ork1Object::addNativeAccessorByName(const char* name, uint32_t classNumber, uint32_t getter,
                                         uint32_t setter, uint16_t attributes, bool isLibrarys) {
    return addNativeAccessor(player().ork1->makeName(name), classNumber, getter, setter, attributes,
                             isLibrarys);
}

bool Ork1Object::addNativeAccessors(const char* names, uint32_t classNumber, uint32_t firstMethod) {
    Ork1Object* proto = getProto();
    // The accessors go on the prototype, which all its objects share, so they are added once.
    // False also tells that they were there already.
    if (!proto || (proto->flags & kHasNativeAccessors)) return false;
    // Scripts choose what their classes inherit from, and accessors take the place of members.
    if (!(proto->flags & kBuiltIn) && !proto->mayAccess(Access::kUse)) return false;
    const ExactRights rights(player(), proto->securityContext);
    uint32_t method = firstMethod;
    // The names stand one behind the other, each with its own terminator, and an empty one ends
    // the list. Each takes two method numbers: with "x" and "y" and a firstMethod of 10, "x" gets
    // getter 10 and setter 11, "y" gets 12 and 13.
    for (const char* name = names; *name; name += std::strlen(name) + 1, method += 2) {
        proto->addNativeAccessorByName(name, classNumber, method, method + 1, 0);
    }
    proto->flags |= kHasNativeAccessors;
    return true;
}
