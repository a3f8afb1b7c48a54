/*
 * Judges how the running code stands to an object: whether it is of another site, may change it,
 * or finds a given member in it. The running code is represented by the asker in the player's
 * rights, which is compared with the object's security context or asked for access to it.
 */
#include "vm1/object/lent_classes.h"

#include "player/core/player.h"
#include "player/core/rights.h"
#include "security/quiet_check.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

bool isOfOtherSite(const Ork1Object& object) {
    const SecurityContext *const own = object.player().rights.asker, *const its = object.securityContext;
    // If either side has no context, the object does not count as foreign.
    return own && its && own->exactRecord != its->exactRecord;
}

SecurityContext* ownerOfParts(const Ork1Object& object) {
    return isOfOtherSite(object) ? object.securityContext.get() : nullptr;
}

bool mayChange(Ork1Object& object) {
    Ork1Machine& machine = *object.player().ork1;
    if (machine.needsNoAccessCheck(&object)) return true;
    SecurityContext* const own = object.player().rights.asker;
    // For built-in objects the asker's own context decides; other objects, or a missing asker, go
    // to the machine's general check.
    return own && object.flags & Ork1Object::kBuiltIn ? own->canAccess(object.securityContext)
                                                      : machine.canAccessObject(&object, Access::kUse);
}

bool isThereForCaller(Ork1Object& object, const Ork1Property& record) {
    SecurityContext *const own = object.player().rights.asker, *const its = object.securityContext;
    if (!own || !its || !(object.flags & Ork1Object::kBuiltIn) || its->domainRecord() == own->domainRecord())
        return true;
    const QuietCheck quiet(object.player());
    // Members of the global object that can be enumerated count as variables.
    const bool isVariable =
        its->domainRecord()->globalObject == &object && !(record.attributes() & kDontEnumerate);
    if (isVariable && !own->canAccess(its)) return false;

    const auto isOpen = [&](Ork1Atom value) {
        value = value.plain();
        return !value.isObject() || object.player().ork1->canAccessObject(value.object(), Access::kUse);
    };
    const Ork1PropertyHooks* const hooks =
        record.attributes() & kHasHooks ? object.findHooks(record.nameAtom()) : nullptr;
    // A value that is no object hides nothing. With hooks, the getter and the setter must be open
    // as well as the value.
    return isOpen(record.value) && (!hooks || (isOpen(hooks->getter) && isOpen(hooks->setter)));
}
