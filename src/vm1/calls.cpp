#include "player/calls/ork1.h"

#include <cassert>
#include <cstring>
#include <string>

#include "display/display_object.h"
#include "foundation/strings/char_buffer.h"
#include "memory/script_thread.h"
#include "player/core/capabilities.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "security/quiet_check.h"
#include "security/scoped_context.h"
#include "vm1/builtins/text/selection.h"
#include "vm1/guest_listeners.h"
#include "vm1/guest_movies.h"
#include "vm1/load_targets.h"
#include "vm1/object/lent_classes.h"
#include "vm1/ork1_machine.h"
#include "vm1/print_requests.h"

namespace ork1_calls {

// --- The player

Ork1Machine* create(Player& player) {
    return new Ork1Machine(player);
}

void destroy(Ork1Machine* machine) {
    delete machine;
}

void runQueuedCalls(Player& player) {
    assert(script_thread::isCurrent());
    player.ork1->runQueuedCalls();
}

// --- Rights

void domainsDiffer(Player& player, bool differ) {
    player.ork1->domainsDiffer = differ;
}

// Whoever may only use it does not see all that is in it.
bool mayUseObject(Player&, Ork1Object& object) {
    return mayChange(object);
}

// --- What happens

void broadcast(Player& player, const char* object, const char* message, std::span<const Ork1Atom> arguments) {
    assert(script_thread::isCurrent());
    player.ork1->broadcast(object, message, arguments.data(), uint32_t(arguments.size()));
}

void focusChanged(Player& player, DisplayObject* from, DisplayObject* to) {
    announceFocus(player, from, to);
}

// The empty clip was its loader's, as that of a picture goes on to be. A watcher or a text field left there
// would spy on a movie of another site.
static void takeClipFromLoader(Movie& movie) {
    Ork1Object& object = *movie.scriptObject;
    SecurityContext* const loader = object.securityContext;
    if (loader && movie.securityContext->dataOnly) return;
    object.securityContext = movie.securityContext;
    const QuietCheck quiet(*movie.player);
    if (!loader || movie.isRoot() || loader->canAccess(movie.securityContext)) return;
    if (movie.displayObject) movie.displayObject->destroyChildren();
    object.clearProperties();
}

void movieOpened(Movie& movie) {
    Ork1Machine& machine = *movie.player->ork1;
    Ork1Object* object = movie.scriptObject;
    if (!object) return;
    takeClipFromLoader(movie);
    const ExactRights rights(*movie.player, object->securityContext);
    // Its loader has used the empty clip.
    if (object->protoObject && !movie.isRoot() && !movie.securityContext->dataOnly) {
        machine.setPrototypeFromClass(object, machine.names.movieClipClass);
    }
    const bool isLevel0 = movie.isRoot() || (movie.displayObject && isOldGuest(*movie.displayObject));
    if (isLevel0) object->setStringMemberByName("$version", Capabilities::version().c_str());
    if (const char* query = findChar(movie.url.text.text(), '?')) {
        machine.decodeVariables(object, std::string(query + 1, std::strcspn(query + 1, "#")).c_str(),
                                movie.version);
    }
}

void movieStopped(const Movie& movie) {
    Ork1Machine* const machine = movie.player->ork1;
    if (!machine) return;
    if (movie.isRoot()) machine->clipLoads->broken.clear();
    machine->guestListeners->movieStopped(movie);
}

void printClip(Player& player, const UrlRequest& request) {
    printRequestedClip(player, request);
}

// --- Names

Ork1Atom makeName(Player& player, const char* text, int movieVersion) {
    return player.ork1->makeName(text, movieVersion);
}

// The clip around an object that closes off what is around itself. Null: paths begin at the main clip.
static const DisplayObject* closedClipAround(const DisplayObject& object) {
    const DisplayObject* around = object.parent;
    while (around && !around->hasFlag(DisplayObject::kLevelRoot) && !isOldGuest(*around))
        around = around->parent;
    const bool isMain =
        !around || isOldGuest(*around) || around->parent == object.player().displayList.stageRoot;
    return isMain ? nullptr : around;
}

// The scripts of a closed clip look for both in there. What lies elsewhere keeps its whole path, which they
// do not take for something of their own.
OwnedText dropTargetPath(DisplayObject& dragged, Timeline& clip) {
    DisplayObject* const guest = oldGuestAround(&dragged);
    if (guest == clip.displayObject || guest != oldGuestAround(clip.displayObject)) return {};
    Ork1Machine& machine = *clip.player->ork1;
    CharBuffer path, start;
    machine.getTargetPath(&clip, '/', &path);
    const DisplayObject* const closed = closedClipAround(dragged);
    if (closed && closed->timeline && machine.staysInside(closed->timeline)) {
        if (closed == clip.displayObject) return {};  // a drawing on its own timeline, as in any main clip
        if (closed == closedClipAround(*clip.displayObject))
            machine.getTargetPath(closed->timeline, '/', &start);
    }
    return copyString(path.text() + start.length());
}

// --- Clips and their script objects

Ork1Object* newClipObject(Timeline& clip) {
    auto* object = gcNew<Ork1ClipObject>(clip.player->gc, 0, *clip.player, &clip);
    Movie* movie = clip.movie;
    if (object && movie && movie->securityContext) object->securityContext = movie->securityContext;
    return object;
}

void clearClipObject(Ork1Object& object) {
    object.clearProperties();
}

void applyInitObject(Timeline& clip) {
    clip.player->ork1->applyInitObject(&clip);
}

void initClipClass(Timeline& clip) {
    clip.player->ork1->initClipClass(&clip);
}

void refreshEventFlags(Timeline& clip) {
    if (clip.scriptObject) clip.scriptObject->cacheEventFlags();
}

// What the player asks of a clip, it asks with the clip's own rights. Undefined: there is no such member.
static Ork1Atom memberOf(Timeline& clip, const char* name) {
    Ork1Atom value;
    if (!clip.scriptObject) return value;
    ExactRights rights(*clip.player, clip.scriptObject->securityContext);
    clip.player->ork1->getMemberByName(clip.scriptObject, name, &value);
    return value;
}

bool boolMember(Timeline& clip, const char* name, bool defaultValue) {
    const Ork1Atom value = memberOf(clip, name);
    return value.isUndefined() ? defaultValue : clip.player->ork1->toBoolean(value);
}

DisplayObject* hitArea(Timeline& clip) {
    Timeline* area = clip.player->ork1->clipOf(memberOf(clip, "hitArea"));
    return area ? area->displayObject.get() : nullptr;
}

}  // namespace ork1_calls
