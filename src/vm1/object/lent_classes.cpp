#include "vm1/object/lent_classes.h"

#include <utility>

#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie_thread.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

bool isOfOtherSite(const Ork1Object& object) {
    const SecurityContext *const own = object.player().rights.asker, *const its = object.securityContext;
    return own && its && own->exactRecord != its->exactRecord;
}

SecurityContext* ownerOfParts(const Ork1Object& object) {
    return isOfOtherSite(object) ? object.securityContext.get() : nullptr;
}

bool mayHoldOthersFunctions(const Ork1Object& object) {
    const Ork1Object* at = &object;
    for (uint32_t steps = 0; at && !at->takesFromOthers && steps < Ork1Object::kMaxChain; ++steps)
        at = at->protoObject;
    return at;
}

void askWhoMayUse(const Ork1Object& object) {
    Player& player = object.player();
    if (!player.ork1->domainsDiffer || !player.rights.asker) return;
    const QuietCheck quiet(player);
    SecurityContext* const own = std::exchange(player.rights.asker, nullptr);
    const auto add = [&](SecurityContext* other) {
        if (player.rights.asker) return askAlso(player, other);
        player.rights = {other};
    };
    for (const MovieThread* movie : player.loadedMovies) {
        SecurityContext* const its = movie->securityContext;
        if (its->isTrusted() || its->dataOnly || own->asks(*its->exactRecord)) continue;
        if (its->canAccess(object.securityContext)) add(its);
    }
    add(own);  // last, so the classes are still its own
}

bool mayChange(Ork1Object& object) {
    Ork1Machine& machine = *object.player().ork1;
    if (machine.needsNoAccessCheck(&object)) return true;
    SecurityContext* const own = object.player().rights.asker;
    return own && object.flags & Ork1Object::kBuiltIn ? own->canAccess(object.securityContext)
                                                      : machine.canAccessObject(&object, Access::kUse);
}

bool isThereForCaller(Ork1Object& object, const Ork1Property& record) {
    SecurityContext *const own = object.player().rights.asker, *const its = object.securityContext;
    if (!own || !its || !(object.flags & Ork1Object::kBuiltIn) || its->domainRecord() == own->domainRecord())
        return true;
    const QuietCheck quiet(object.player());
    const bool isVariable =
        its->domainRecord()->globalObject == &object && !(record.attributes() & kDontEnumerate);
    if (isVariable && !own->canAccess(its)) return false;

    const auto isOpen = [&](Ork1Atom value) {
        value = value.plain();
        return !value.isObject() || object.player().ork1->canAccessObject(value.object(), Access::kUse);
    };
    const Ork1PropertyHooks* const hooks =
        record.attributes() & kHasHooks ? object.findHooks(record.nameAtom()) : nullptr;
    return isOpen(record.value) && (!hooks || (isOpen(hooks->getter) && isOpen(hooks->setter)));
}
