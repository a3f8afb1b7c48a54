/*
 * Makes the global object of a domain when it is first asked for. initGlobalObject creates a
 * temporary movie with a cloned security context, puts a few native functions and constants into a
 * new global object, and has the library's first frame define the rest. runFirstFrameActions
 * queues the scripts of that frame and runs them in a context whose scope is the new object. The
 * object must be in its domain's record before that, since it is fetched from there. Afterwards
 * its members are hidden from enumeration and the movie is disposed of.
 */
#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/numbers.h"
#include "player/calls/debug.h"
#include "player/core/current_movie.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "security/scoped_context.h"
#include "security/security_manager.h"
#include "vm1/builtins/library.h"
#include "vm1/ork1_machine.h"

Ork1Object* Ork1Machine::getGlobalObject(bool create) {
    SecurityContext* context = player.rights.asker;
    if (!context) return nullptr;
    // If the making fails before the object is recorded, the result is still null, so callers must
    // be ready for that even with `create`.
    if (!context->libraryRecord()->globalObject && create) initGlobalObject();
    return static_cast<Ork1Object*>(context->libraryRecord()->globalObject.get());
}

namespace {

// Whatever the class library does has nothing to do with the code that happens to need it first.
class LibraryRun {
  public:
    LibraryRun(Player& player, SecurityContext* context, Movie* movie)
        : player_(player), rights_(player, context), movie_(player, movie) {
        // The destructor sets both flags to false instead of restoring them, so one run must not
        // be nested in another.
        player.scriptRun.settingUpGlobals = player.scriptRun.installingClassLibrary = true;
    }
    ~LibraryRun() { player_.scriptRun.settingUpGlobals = player_.scriptRun.installingClassLibrary = false; }

  private:
    Player& player_;
    const ExactRights rights_;
    const ScopedMovie movie_;
};

}  // namespace

// Every domain of movies has a global object of its own. The built-in classes in it are made by a script, the
// first frame of the library movie.
bool Ork1Machine::initGlobalObject() {
    SecurityContext& needsIt = *player.rights.asker;
    // A context that stands for several is replaced by its owner, and the clone is made from that.
    SecurityContext* clone =
        player.securityManager->cloneContext(needsIt.isForSeveral() ? *needsIt.owner : needsIt);
    Movie* movie = clone ? Movie::create(&player) : nullptr;
    if (!movie) return false;
    constexpr uint8_t kLibraryVersion = 8;
    movie->levelNumber = Movie::kGlobalLevel;
    movie->version = kLibraryVersion;
    movie->caseSensitive = true;
    movie->securityContext = clone;
    movie->attachScriptObject(&player.displayList, true, false);
    {
        LibraryRun run(player, clone, movie);
        Ork1Object* global = newObject(64);
        if (!global) return false;
        const Ork1Atom value = Ork1Atom::rawObject(global);
        // Recorded before any script runs, because runFirstFrameActions asks getGlobalObject for
        // it without creating one.
        clone->domainRecord()->globalObject = global;
        // The object is a member of itself only while the library's script runs; it is deleted
        // again below.
        global->putMember(names.global, value);
        defineNativeMakers(global);

        // Both need each other's prototype, so these are set when both are there.
        constexpr uint32_t kConstruct = 9;
        Ork1Object* object = createNativeFunction(kObjectNatives, kConstruct, true);
        if (object) global->putMember(names.objectClass, Ork1Atom::rawObject(object));
        Ork1Object* function = createNativeFunction(kObjectNatives, kConstruct, true);
        if (function) global->putMember(names.functionClass, Ork1Atom::rawObject(function), kHiddenTo5);
        if (object) setPrototypeFromClass(object, names.functionClass, true);
        if (function) setPrototypeFromClass(function, names.functionClass, true);

        global->setNumberMemberByName("NaN", makeNaN());
        global->setNumberMemberByName("Infinity", makeInfinity());
        runFirstFrameActions(movie);
        global->deleteMember(names.global);

        for (uint32_t i = 0; i < global->count; ++i) {
            Ork1Property& record = global->records[i];
            // Deleted members may leave empty records, which have neither a value nor a name to
            // use.
            if (record.isEmpty()) continue;
            record.setAttributes(record.attributes() | kDontEnumerate);
            Ork1Object* const value = record.value.get().isObject() ? record.value.get().object() : nullptr;
            // Objects that are not native take the name of their member, and so do native ones
            // that have a prototype. Other native ones are left without.
            if (value && (!value->ext->native || value->findProperty(names.prototype)))
                value->functionName = record.nameAtom();
        }
    }
    // Outside the block, so that the rights and the current movie of before are back when this
    // movie goes.
    movie->dispose();
    if (debugging.reportsObjects) debug_calls::globalsMade(player);
    return true;
}

void Ork1Machine::runFirstFrameActions(Movie* movie) {
    constexpr uint32_t kHeader = 8;
    TagReader tags(ork1Library, kHeader, ork1LibrarySize);
    Rect frame;
    tags.readRect(&frame);
    tags.position += 4;  // frame rate and count

    auto* context = gcNew<Ork1ActionContext>(player.gc, 0, &player);
    if (!context) return;
    DisplayList& list = player.displayList;
    // Ends at the first tag whose code is not above kTagShowFrame, so nothing after the first
    // frame is read.
    for (int code; (code = tags.readTagHeader(ork1LibrarySize)) > kTagShowFrame;) {
        const TagReader body = tags.tagBody();
        if (code == kTagDoAction) {
            // Only queues the script; it runs in runActions below, in the order of the tags.
            list.queueActions(context->queue, body.here(), 0, movie, -1, movie->securityContext, nullptr,
                              body.remaining());
        }
        // Jumps to the end of the tag whatever has been read of it, so that tags of other kinds
        // are skipped.
        tags.position = tags.tagEnd;
    }
    Ork1Object* global = getGlobalObject(false);
    list.actions.pushActionContext(context);
    context->kind = Ork1ActionContext::kConstruct;
    context->version = movie->version;
    // The global object takes the place of a clip in this scope, as the library has none to run
    // on.
    context->scopeChain = Ork1ScopeNode::create(global, Ork1ScopeNode::create(global, nullptr));
    if (Ork1Object* activation = context->ensureActivation()) {
        // Put in front, so that names are looked for in the activation before the global object.
        context->scopeChain = Ork1ScopeNode::create(activation, context->scopeChain);
    }
    player.runActions(true);
}
