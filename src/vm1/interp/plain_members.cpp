/*
 * Looks up global variables and the native methods of texts, and gives up with an empty answer as
 * soon as anything unusual could be involved. findPlainGlobal() goes on where findPlainVariable()
 * ended at a clip. The functions for texts start from the global object and go through the String
 * class to its prototype, checking each station anew on every call.
 */
#include "vm1/interp/plain_members.h"

#include "display/display_object.h"

namespace {

constexpr uint32_t kStringNatives = 251, kStringConstructor = 0, kFirstTextMethod = 3;

// Besides its members: its properties and surroundings, the clips in it, what it inherits or resolves.
bool mayShow(Ork1Machine& machine, Ork1Object* clip, Ork1String* name) {
    DisplayObject* const object = clip->getDisplayObject()->displayObject;
    // True is the careful answer: it only costs the long way, while a wrong false would let a
    // global take the place of what the clip shows.
    if (!object || !clip->protoObject || (clip->flags & Ork1Object::kMayResolve) || name->chars()[0] == u'_')
        return true;
    uint32_t steps = 0, hint = 0;
    // Even a hindered record counts, since what the clip inherits comes before the global. After
    // 16 prototypes the search gives up and answers true.
    for (Ork1Object* proto = clip->protoObject; proto; proto = proto->protoObject) {
        if (++steps > kUsualChain || proto->getDisplayObject() || proto->findRecord(name, hint)) return true;
    }
    return object->firstChild && machine.childClip(object, Ork1Atom::name(name));
}

// A null owner is accepted, so lookups can be nested and a failure in the inner one passes
// through.
Ork1Object* objectIn(Ork1Machine& machine, Ork1Object* owner, Ork1Atom name) {
    if (!owner || !isPlainObject(machine, owner)) return nullptr;
    Ork1String* const text = name.text();
    const PlainMember found =
        findPlainMember(machine, owner, text, obstaclesToReading(machine.version()), text->recordHint);
    return found && found.record->value.get().isObject() ? found.record->value.get().object() : nullptr;
}

// Null: a script has put something else in its place.
Ork1Object* findStringClass(Ork1Machine& machine) {
    Ork1Object* const found = objectIn(machine, machine.getGlobalObject(false), machine.names.stringClass);
    return found && found->ext->nativeKind == kStringNatives && found->ext->nativeMethod == kStringConstructor
               ? found
               : nullptr;
}

}  // namespace

[[gnu::flatten]] PlainMember findPlainGlobal(Ork1Machine& machine, const PlainMember& missed,
                                             Ork1String* name, uint16_t obstacles, uint32_t& hint) {
    // findPlainVariable() sets beyondClip only if the clip has no record of that name.
    Ork1Object* const global = missed.beyondClip ? missed.beyondClip->plainObject() : nullptr;
    if (!global || !isPlainObject(machine, global)) return {};
    Ork1Property* const record = unlessHindered(global->findRecord(name, hint), obstacles);
    return record && !mayShow(machine, missed.object, name) ? PlainMember{record, global} : PlainMember{};
}

bool hasPlainTextWrappers(Ork1Machine& machine) {
    return findStringClass(machine);
}

[[gnu::flatten]] Ork1Object* findPlainTextMethod(Ork1Machine& machine, Ork1Atom name) {
    if (!plainNameOf(name)) return nullptr;
    Ork1Object* const method =
        objectIn(machine, objectIn(machine, findStringClass(machine), machine.names.prototype), name);
    // Natives of this kind numbered below 3 are left to the wrapper, as is whatever else a script
    // has put under the name.
    return method && method->ext->nativeKind == kStringNatives &&
                   method->ext->nativeMethod >= kFirstTextMethod
               ? method
               : nullptr;
}
