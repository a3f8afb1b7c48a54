#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/movie/movie.h"
#include "security/kept_apart.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "vm1/guest_movies.h"
#include "vm1/object/ork1_object.h"
#include "vm1/ork1_machine.h"

// What the running code may do with objects of other movies, once there are movies of several domains.

// Built-in classes serve whoever may use a movie that has them: its clips would have no methods otherwise.
static bool isLentTo(SecurityContext& own, const SecurityContext& its) {
    if (!its.isClone || its.domainRecord() == own.domainRecord() || !its.manager) return false;
    return its.manager->openMovieOf(*its.domainRecord(), own);
}

bool Ork1Machine::canAccessSlowly(Ork1Object& object, Access kind) {
    SecurityContext *const own = player.rights.asker, *const its = object.securityContext;
    if (!own) return true;
    const Timeline* clip = object.getDisplayObject();
    if (clip && !(its && areKeptApart(*own, *its))) {
        // A movie may be named and placed, though its variables are closed.
        if (kind == Access::kName && clip == clip->movie) return true;
        const Ork1ActionContext* code = player.displayList.actions.currentContext;
        if (code && code->version < 6 && getMovieVersion(clip->movie) < 6 && !own->isForSeveral())
            return true;
    }
    // The player's own objects belong to nobody.
    return !its || isLentTo(*own, *its) || own->canAccess(its);
}

bool Ork1Machine::mayUseStage() {
    return !player.rights.asker || player.rights.asker->canAccessStageOwner();
}

// The clip gets the prototype of its own domain, whoever needs it first.
void Ork1Machine::supplyClipPrototype(Ork1Object* clip) {
    if (domainsDiffer && clip->protoObject) return;  // it is there, but closed to the running code
    CalleeRights owner(player, clip->securityContext);
    setPrototypeFromClass(clip, names.movieClipClass);
}

// A script can give any clip to a method as `this`.
bool Ork1Machine::mayCallMethodsOf(Timeline& clip) {
    if (!domainsDiffer) return true;
    if (!clip.scriptObject) clip.ensureScriptObject(clip.movie, true);
    return !clip.scriptObject || canAccessObject(clip.scriptObject, Access::kUse);
}

bool Ork1Machine::mayWorkFor(Timeline& clip) {
    const QuietCheck quiet(player);
    return mayCallMethodsOf(clip);
}

bool Ork1Machine::mayPlace(const DisplayObject& object) {
    const DisplayObject* const around = object.parent;
    // For its scripts an old guest is the main movie, which whoever plays there may replace.
    if (!domainsDiffer || isOldGuest(object)) return true;
    return around && around != player.displayList.stageRoot && around->timeline
               ? mayCallMethodsOf(*around->timeline)
               : mayUseStage();
}

bool Ork1Machine::mayReplace(const DisplayObject& object) {
    return !domainsDiffer || mayWorkFor(*object.timeline) || mayPlace(object);
}

bool Ork1Machine::findMethodAcrossDomains(Ork1Object* object, Ork1Atom name, Ork1Atom* function,
                                          Ork1Object** holder) {
    {
        ScopedSecurityWarnings quiet(player, false);
        if (getMemberOrVariable(object, name, function, holder)) return true;
    }
    canAccessObject(object, Access::kUse);  // says why, if that is the reason
    return false;
}
