#include "vm1/interp/library_calls.h"

#include <initializer_list>
#include <utility>

#include "display/action_queue.h"
#include "security/quiet_check.h"
#include "vm1/builtins/library.h"
#include "vm1/object/lent_classes.h"

// Whom a call concerns:
//
// 1. Always the caller, and nobody else if a native is called by the name that the library has given it: no
//    guest can have chosen what it does. The same holds for the library's scripts for clips, which only hand
//    on what they are given, and for those of "zindo.geom", which calculate.
// 2. Otherwise also the function's movie and that of `this`: a guest may have put the function in the
//    caller's way, and chooses what is below `this`.
// 3. Of these calls, those by an event, a message or the library can be the doing of any movie that may use
//    `this`, and so can those by the player in an object that another site's movie has changed. They concern
//    all these movies, unless the function goes by the name that the library has given it.
//
// In each case what loads, connects or sends also asks for the movie of `this` (Ork1NativeCall::asker()), and
// what makes a text or number of an object for that object's movie (conversions.cpp).

namespace {

// The prototype has that script under that name, as a method or for a property. Each site's library has
// functions of its own, so their code is compared.
bool holdsScript(Ork1Object& prototype, Ork1Atom name, const Ork1Function& script) {
    const Ork1Property* const record = prototype.findProperty(name);
    if (!record) return false;
    const auto isIt = [&](Ork1Atom each) {
        return each.isObject() && each.object()->isFunction() && !each.object()->ext->native &&
               static_cast<const Ork1Function*>(each.object())->body == script.body;
    };
    const Ork1PropertyHooks* const hooks =
        record->attributes() & kHasHooks ? prototype.findHooks(record->nameAtom()) : nullptr;
    return isIt(record->value) || (hooks && (isIt(hooks->getter) || isIt(hooks->setter)));
}

// The function is one of the library's scripts for clips or of "zindo.geom", and called by its name there.
bool isOfClipOrGeometry(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function) {
    if (!call.name.isNonEmptyName() || !function.isFunction() || !call.thisObject) return false;
    const auto isFrom = [&](std::initializer_list<const char*> path) {
        Ork1Object* const prototype = globalClass(machine, path);
        return prototype && holdsScript(*prototype, call.name, static_cast<const Ork1Function&>(function));
    };
    if (call.thisObject->getDisplayObject()) return isFrom({"MovieClip", "prototype"});
    const auto isOf = [&](const char* type) { return isFrom({"zindo", "geom", type, "prototype"}); };
    return isOfOtherSite(function) && (isOf("Point") || isOf("Rectangle") || isOf("Matrix"));
}

// A movie of another site has put objects, functions or accessors into the object, or into one that it
// inherits from.
bool isChangedByOthers(const Ork1Object& object) {
    const Ork1Object* at = &object;
    for (uint32_t steps = 0; at && !at->takesFromOthers && steps < Ork1Object::kMaxChain; ++steps)
        at = at->protoObject;
    return at;
}

// Any movie that may use the object can have brought about this call.
bool mayBeOthersDoing(const Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& object) {
    using enum Ork1Machine::CalledBy;
    if (call.name.isNonEmptyName() && runsLibrary(machine)) return true;
    return call.by == kPlayer ? isChangedByOthers(object) : call.by != kScript;
}

}  // namespace

bool runsLibrary(const Ork1Machine& machine) {
    const Ork1ActionContext* const context = machine.player.displayList.actions.currentContext;
    return context && context->function && isLibraryCode(context->body.code);
}

void askOthersConcerned(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function,
                        Ork1Atom thisValue, bool isByItsName) {
    Player& player = machine.player;
    if (call.sender) {  // he comes first: in whose name it loads depends on that
        SecurityContext* const hearers = std::exchange(player.rights.asker, call.sender);
        askAlso(player, hearers);
    }
    if (!machine.domainsDiffer) return;
    if (function.ext->native ? isByItsName : isOfClipOrGeometry(machine, call, function)) return;

    const Ork1Object* object = call.thisObject;
    if (!object && (thisValue.isObject() || thisValue.isClip())) object = machine.toObject(&thisValue);
    askAlso(player, function.securityContext);
    if (!object) return;
    askAlso(player, object->securityContext);
    if (!isByItsName && mayBeOthersDoing(machine, call, *object)) askWhoMayUse(*object);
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
    for (const Movie* movie : player.loadedMovies) {
        SecurityContext* const its = movie->securityContext;
        if (its->isTrusted() || its->dataOnly || own->asks(*its->exactRecord)) continue;
        if (its->canAccess(object.securityContext)) add(its);
    }
    add(own);  // the running code comes last, so that it still finds its own classes
}
