#include "vm1/ork1_machine.h"

#include <cstring>
#include <string>

#include "display/display_hooks.h"
#include "display/display_object.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "player/core/capabilities.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "security/scoped_context.h"
#include "vm1/builtins/text/selection.h"
#include "vm1/object/intern_table.h"
#include "vm1/object/ork1_hashtable.h"
#include "vm1/print_requests.h"

Ork1Machine::Ork1Machine(Player& player)
    : GCRootRegion(player.gc),
      player(player),
      operandStack(player.gc),
      thrownValues(player.gc),
      registerStack(player.gc),
      internTable_(std::make_unique<Ork1InternTable>(player)) {
    player.ork1 = this;  // what is made from here on asks for it
    emptyString = Ork1String::copyOf(player.gc, u"", 0, false);
    defaultExtension = gcNew<Ork1Extension>(player.gc, 0);

    const struct {
        AtomMember1& name;
        const char16_t* text;
    } known[] = {{names.proto, u"__proto__"},
                 {names.constructor, u"constructor"},
                 {names.hiddenConstructor, u"__constructor__"},
                 {names.prototype, u"prototype"},
                 {names.resolve, u"__resolve"},
                 {names.length, u"length"},
                 {names.thisName, u"this"},
                 {names.super, u"super"},
                 {names.arguments, u"arguments"},
                 {names.callee, u"callee"},
                 {names.caller, u"caller"},
                 {names.valueOf, u"valueOf"},
                 {names.toString, u"toString"},
                 {names.global, u"_global"},
                 {names.root, u"_root"},
                 {names.parent, u"_parent"},
                 {names.listeners, u"_listeners"},
                 {names.broadcastMessage, u"broadcastMessage"},
                 {names.number, u"number"},
                 {names.string, u"string"},
                 {names.boolean, u"boolean"},
                 {names.object, u"object"},
                 {names.function, u"function"},
                 {names.movieClip, u"movieclip"},
                 {names.undefined, u"undefined"},
                 {names.null, u"null"},
                 {names.objectClass, u"Object"},
                 {names.functionClass, u"Function"},
                 {names.arrayClass, u"Array"},
                 {names.movieClipClass, u"MovieClip"},
                 {names.numberClass, u"Number"},
                 {names.stringClass, u"String"},
                 {names.booleanClass, u"Boolean"}};
    for (const auto& [name, text] : known) {
        const auto length = uint32_t(std::char_traits<char16_t>::length(text));
        name = Ork1Atom::name(internTable_->intern(text, length, false));
        name.get().text()->nameInfo(player);
    }

    // Every collection marks the built-in classes, which must not happen for every few new numbers.
    constexpr uint32_t kStartPages = 768;
    player.gc->startThreshold = std::max(player.gc->startThreshold, kStartPages);
}

Ork1Machine::~Ork1Machine() {
    player.ork1 = nullptr;
}

// --- The player's side

namespace {

Ork1Machine* create(Player& player) {
    return new Ork1Machine(player);
}

void destroy(Ork1Machine* machine) {
    delete machine;
}

void runActions(Player& player, bool nested) {
    player.ork1->runActions(nested);
}

void broadcast(Player& player, const char* object, const char* message, const Ork1Atom* arguments,
               int count) {
    player.ork1->broadcast(object, message, arguments, uint32_t(count));
}

char* targetPath(TimelineThread& clip) {
    CharBuffer path;
    clip.player->ork1->getTargetPath(&clip, '/', &path);
    return copyString(path.text());
}

void refreshEventFlags(TimelineThread& clip) {
    if (clip.scriptObject) clip.scriptObject->cacheEventFlags();
}

Ork1Atom makeName(Player& player, const char* text, int movieVersion) {
    return player.ork1->makeName(text, movieVersion);
}

Ork1Object* newClipObject(TimelineThread& clip) {
    auto* object = gcNew<Ork1ClipObject>(clip.player->gc, 0, *clip.player, &clip);
    MovieThread* movie = clip.movie;
    if (object && movie && movie->securityContext) object->setSecurityContext(movie->securityContext);
    return object;
}

// The empty clip was its loader's. A watcher or a text field left there would spy on a movie of another site.
void takeClipFromLoader(MovieThread& movie) {
    Ork1Object& object = *movie.scriptObject;
    SecurityContext* const loader = object.securityContext;
    object.setSecurityContext(movie.securityContext);
    const ScopedSecurityWarnings quiet(*movie.player, false);
    const ScopedSecurityTrace noPrompt(*movie.player, false);
    if (!loader || movie.isRoot() || loader->canAccess(movie.securityContext)) return;
    if (movie.displayObject) movie.displayObject->destroyChildren();
    object.clearProperties();
}

void movieOpened(MovieThread& movie) {
    Ork1Machine& machine = *movie.player->ork1;
    Ork1Object* object = movie.scriptObject;
    ScopedSecurityContext rights(*movie.player, movie.securityContext);
    takeClipFromLoader(movie);
    // Its loader has used the empty clip. An image has no classes of its own.
    if (object->protoObject && !movie.isRoot() && !movie.securityContext->dataOnly) {
        machine.setPrototypeFromClass(object, machine.names.movieClipClass);
    }
    if (movie.isRoot()) object->setStringMemberByName("$version", Capabilities::version().c_str());
    if (const char* query = findChar(movie.url.text.text(), '?')) {
        machine.decodeVariables(object, std::string(query + 1, std::strcspn(query + 1, "#")).c_str(),
                                movie.version);
    }
}

void movieLoaded(MovieThread& movie) {
    Ork1Object* loader = movie.clipLoader;
    if (!loader || movie.currentFrame < 0) return;
    Player& player = *movie.player;
    player.runQueuedScripts();
    movie.clipLoader = nullptr;
    if (!movie.displayObject) return;
    {
        ScopedSecurityContext rights(player, loader->effectiveContext());
        const Ork1Atom clip = player.ork1->clipAtom(&movie);
        player.ork1->broadcastMessage(loader, player.ork1->makeName("onLoadInit"), &clip, 1);
    }
    player.runQueuedScripts();
}

void runQueuedCalls(Player& player) {
    player.ork1->runQueuedCalls();
}

void applyInitObject(TimelineThread& clip) {
    clip.player->ork1->applyInitObject(&clip);
}

void initClipClass(TimelineThread& clip) {
    clip.player->ork1->initClipClass(&clip);
}

// What the player asks of a clip, it asks with the clip's own rights. Undefined: there is no such member.
Ork1Atom memberOf(TimelineThread& clip, const char* name) {
    Ork1Atom value;
    if (!clip.scriptObject) return value;
    ScopedSecurityContext rights(*clip.player, clip.scriptObject->effectiveContext());
    clip.player->ork1->getMemberByName(clip.scriptObject, name, &value);
    return value;
}

bool boolMember(TimelineThread& clip, const char* name, bool defaultValue) {
    const Ork1Atom value = memberOf(clip, name);
    return value.isUndefined() ? defaultValue : clip.player->ork1->toBoolean(value);
}

DisplayObject* hitArea(TimelineThread& clip) {
    TimelineThread* area = clip.player->ork1->clipOf(memberOf(clip, "hitArea"));
    return area ? area->displayObject.get() : nullptr;
}

}  // namespace

void installOrk1() {
    ork1Hooks.create = create;
    ork1Hooks.destroy = destroy;
    ork1Hooks.runActions = runActions;
    ork1Hooks.domainsDiffer = [](Player& player, bool differ) {
        if (player.ork1) player.ork1->checkAccessFromNowOn(differ);
    };
    displayHooks.mayUseObject = [](Player& player, Ork1Object& object) {
        return player.ork1->canAccessObject(&object, Access::kUse);
    };
    ork1Hooks.broadcast = broadcast;
    ork1Hooks.movieOpened = movieOpened;
    ork1Hooks.movieLoaded = movieLoaded;
    ork1Hooks.printClip = printRequestedClip;
    ork1Hooks.targetPath = targetPath;
    ork1Hooks.refreshEventFlags = refreshEventFlags;
    ork1Hooks.makeName = makeName;
    ork1Hooks.newClipObject = newClipObject;
    ork1Hooks.clearClipObject = [](Ork1Object& object) { object.clearProperties(); };
    ork1Hooks.runQueuedCalls = runQueuedCalls;
    ork1Hooks.applyInitObject = applyInitObject;
    ork1Hooks.initClipClass = initClipClass;
    ork1Hooks.boolMember = boolMember;
    ork1Hooks.hitArea = hitArea;
    ork1Hooks.focusChanged = announceFocus;
}
