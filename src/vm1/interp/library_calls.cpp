#include "vm1/interp/library_calls.h"

#include <initializer_list>
#include <utility>

#include "display/action_queue.h"
#include "security/quiet_check.h"
#include "vm1/builtins/library.h"
#include "vm1/object/lent_classes.h"

// Whom a call concerns:
//
// 1. The caller alone, if a native is called by the name that the library has given it: nobody else can have
//    chosen what it does. So it is with the scripts of clips, which only hand on what they are given, and
//    with those of "zindo.geom", which calculate.
// 2. Else also the function's movie and that of `this`: a guest may have put the function in the caller's
//    way, and chooses what is below `this`.
// 3. And all who may use `this`, where any of them can have brought the call about: it goes by another name
//    than the library's, and an event, a message or the library makes it, or the player in an object that
//    another site's movie has changed.
//
// In each case what loads, connects or sends also asks for the movie of `this` (Ork1NativeCall::asker()), and
// what makes a text or number of an object for that object's movie (conversions.cpp).

namespace {

// Messages from outside may name any function, so there a name tells nothing.
bool isByLibrarysName(const Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function) {
    return call.by != Ork1Machine::CalledBy::kMessage && call.name.isNonEmptyName() &&
           function.functionName.get().isNonEmptyName() &&
           machine.isSameName(call.name.text(), function.functionName);
}

// The prototype has the script under that name, as a method or for a property.
bool holdsScript(Ork1Object& prototype, Ork1Atom name, const Ork1Function& script) {
    const Ork1Property* const record = prototype.findProperty(name);
    if (!record) return false;
    const auto is = [&](Ork1Atom each) {
        return each.isObject() && each.object()->isFunction() && !each.object()->ext->native &&
               static_cast<const Ork1Function*>(each.object())->body == script.body;
    };
    const Ork1PropertyHooks* const hooks =
        record->attributes() & kHasHooks ? prototype.findHooks(record->nameAtom()) : nullptr;
    return is(record->value) || (hooks && (is(hooks->getter) || is(hooks->setter)));
}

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

// A movie of another site has put objects, functions or accessors into the object, or into what it inherits
// from.
bool isChangedByOthers(const Ork1Object& object) {
    const Ork1Object* at = &object;
    for (uint32_t steps = 0; at && !at->takesFromOthers && steps < Ork1Object::kMaxChain; ++steps)
        at = at->protoObject;
    return at;
}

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

void askAllConcerned(Ork1Machine& machine, const Ork1Machine::Call& call, const Ork1Object& function,
                     Ork1Atom thisValue) {
    Player& player = machine.player;
    if (call.sender) {  // he comes first: in whose name it loads depends on that
        SecurityContext* const hearers = std::exchange(player.rights.asker, call.sender);
        askAlso(player, hearers);
    }
    if (!machine.domainsDiffer) return;
    const bool isByItsName = isByLibrarysName(machine, call, function);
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
