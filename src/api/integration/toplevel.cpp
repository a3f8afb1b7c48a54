/*
 * Builds the root that movies with shared classes stand on, and answers for natives in whose name
 * code runs, what it may touch and which classes and errors it gets. A root is set up by start();
 * after that, player classes are looked up when first wanted and kept in a table. Access checks
 * compare two security contexts: that of the running code and that of the movie which owns a type.
 * The number of living roots decides whether calls must find out for whom they work. Class aliases
 * are kept for each root, but may be read across roots of one site.
 */
#include "api/integration/toplevel.h"

#include "api/errors/errors.natives.h"
#include "foundation/clock.h"
#include "player/core/permissions.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "raster/scan/blend_mode.h"
#include "security/quiet_check.h"
#include "security/security_manager.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/core/unkept_key.h"
#include "vm2/core/xml_escaping.h"
#include "vm2/exec/foreign_objects.h"
#include "vm2/exec/scripts.h"

namespace ork2 {
namespace {

// The lists are later indexed without a check of their size, so each slot has to exist, as null,
// before its first use.
template <class T>
void fillWithNull(CollectedList<Member<T>>& list, uint32_t count) {
    list.reserve(count);
    while (count--) list.add(nullptr);
}

// Returns one of its own literals, never a part of the argument, so the result outlives the text.
// A text that starts with "https:" gives "https"; the comparison is exact, so capitals end in
// "<unknown>".
const char* protocolOf(std::string_view url) {
    for (const char* protocol : {"http", "https", "ftp"}) {
        if (url.substr(0, url.find(':')) == protocol) return protocol;
    }
    return "<unknown>";
}

int32_t portOf(const char* text) {
    Url url;
    url.set(text);
    return url.port;
}

// An object of a library class is any movie's of its domain: there the first one decides, also when it has
// gone.
SecurityContext* ownerOf(const VTable& type) {
    const PlayerToplevel& top = PlayerToplevel::of(*type.toplevel);
    // Code of a movie has a context in its pool environment. Library classes have none and fall to
    // the toplevel's owner, and until there is one, to the movie whose load made the toplevel.
    const auto* owner = static_cast<PlayerCodeContext*>(type.poolEnv->codeContext.get());
    if (!owner) owner = top.owner;
    return owner ? owner->securityContext : top.firstMovie->securityContext;
}

// A missing context on either side refuses. An equal exactRecord answers without canAccess;
// otherwise the QuietCheck has to live until that call is done.
bool isOpenToMovie(SecurityContext* asker, SecurityContext* owner, Player& player) {
    if (!asker || !owner) return false;
    if (asker->exactRecord == owner->exactRecord) return true;
    const QuietCheck quiet(player);
    return asker->canAccess(owner);
}

bool isOpenToFunction(const MethodEnv& function, const ScriptObject& object) {
    return isOpenToMovie(ownerOf(*function.vtable), ownerOf(*object.vtable),
                         PlayerToplevel::of(*object.vtable->toplevel).player());
}

// The owner is tested first because contextForWork builds its result from it. Null here means that
// no movie's code has used this toplevel yet.
CodeContext* contextOfTaker(const Toplevel& taker) {
    const auto& top = static_cast<const PlayerToplevel&>(taker);
    return top.owner ? top.contextForWork(*top.owner->securityContext) : nullptr;
}

bool haveOneSite(const Toplevel& a, const Toplevel& b) {
    const auto siteOf = [](const Toplevel& toplevel) {
        const PlayerCodeContext* const owner = static_cast<const PlayerToplevel&>(toplevel).owner;
        return owner ? owner->securityContext->exactRecord.get() : nullptr;
    };
    // Two toplevels without an owner would compare equal as null, so the first test keeps them
    // from counting as one site.
    return siteOf(a) && siteOf(a) == siteOf(b);
}

// Where there is one only, it has taken all methods: calls need not find out for whom they work.
void noteToplevels(int change) {
    // The count is for the whole process, not for one player. The second toplevel raises it to 2
    // and sets both hooks; when one of the two goes, it is 1 again and they are cleared.
    static int alive = 0;
    alive += change;
    contextWithTaker = alive > 1 ? contextOfTaker : nullptr;
    isOpenTo = alive > 1 ? isOpenToFunction : nullptr;
}

// Finds classes by alias and aliases by type. The class tables are weak, so an alias alone does
// not keep a class alive.
struct ClassAliases : GCFinalizable {
    Member<WeakValueHashtable> classes = gcNew<WeakValueHashtable>(GC::of(this), 0);
    // By the type, which lives as long as its class: that tells whether an alias still counts.
    Member<WeakValueHashtable> owners = gcNew<WeakValueHashtable>(GC::of(this), 0);
    // This table is not weak: an entry can outlast its class, so readers must ask isOwned before
    // they use what they find.
    Member<HeapHashtable> aliases = gcNew<HeapHashtable>(GC::of(this), 0);

    bool isOwned(Atom type) const { return owners->get(type).isObject(); }
    void dropOrphans() const {
        // Index 0 both starts the walk and ends it. Entries are removed during the walk, so
        // removing one must not move the others.
        for (int32_t at = 0; (at = aliases->nextIndex(at, &at));) {
            if (!isOwned(aliases->keyAt(at))) aliases->remove(aliases->keyAt(at));
        }
    }
};

}  // namespace

// Whoever may use an object also gets at its class, which all share that have the library.
bool isOpenToCaller(const VTable& type) {
    // Without a current context no movie is asking, and the answer is yes. For a shared library
    // class the outermost movie decides instead of the owner, since access to an object also opens
    // the class that all of them use.
    const auto* caller = static_cast<PlayerCodeContext*>(currentCodeContext(type.toplevel->core()));
    const PlayerToplevel& top = PlayerToplevel::of(*type.toplevel);
    const bool isShared = !type.poolEnv->codeContext && top.outermost;
    return !caller || isOpenToMovie(caller->securityContext, isShared ? top.outermost.get() : ownerOf(type),
                                    top.player());
}

PlayerToplevel* PlayerToplevel::start(PlayerVmCore& core, Movie* firstMovie) {
    mayScript = [](const ScriptObject& object) { return isOpenToCaller(*object.vtable); };
    areOfOneSite = haveOneSite;
    toplevelOfMovie = [](const CodeContext& movie) -> const Toplevel& {
        return static_cast<const PlayerCodeContext&>(movie).toplevel();
    };
    // The pool comes first, as the domain, the scripts and the size of the class table are all
    // taken from it.
    ConstantPool& library = core.playerPool(*firstMovie);
    auto* libraryEnv = gcNew<DomainEnv>(core.gc, 0, library.domain.get(), nullptr);
    PlayerToplevel& toplevel = of(*startToplevel(core, *libraryEnv));
    prepareScripts(library, *libraryEnv, nullptr);
    // The constructor cannot do this, as it does not know the library's size. Until it is done,
    // playerClass has no slots to read, so no player class may be asked for earlier.
    fillWithNull(toplevel.classes_, library.instanceTraits.size());
    toplevel.libraryEnv = libraryEnv;
    // Applications get a domain of their own below the library's: they see its definitions, while
    // their own stay out of it.
    toplevel.applicationEnv =
        gcNew<DomainEnv>(core.gc, 0, gcNew<Domain>(core.gc, 0, library.domain.get()), libraryEnv);
    toplevel.firstMovie = firstMovie;
    return &toplevel;
}

PlayerToplevel::PlayerToplevel(VTable* vtable)
    : Toplevel(vtable), creationTime(Moment::now()), classes_(gc()), states_(gc()) {
    // The size is fixed here, which is enough because state types get their numbers as the program
    // starts, before any toplevel exists.
    fillWithNull(states_, api_detail::indexCount<PlayerToplevel>);
    noteToplevels(1);
}

PlayerToplevel::~PlayerToplevel() {
    noteToplevels(-1);
}

PlayerCodeContext& PlayerToplevel::codeContext() const {
    CodeContext* context = currentCodeContext(core());
    if (!context) throwSecurityError(ErrorId::kNoSecurityContext);
    return static_cast<PlayerCodeContext&>(*context);
}

PlayerCodeContext* PlayerToplevel::contextForWork(SecurityContext& asked) const {
    const auto* const running = static_cast<PlayerCodeContext*>(currentCodeContext(core()));
    // The running code is already of the asked context, so it needs no other.
    if (running && running->securityContext == &asked) return nullptr;
    // With no code running, the asked context stands in as its own caller, so the rights are
    // worked out from it alone.
    SecurityContext& caller = running ? *running->securityContext : asked;
    SecurityContext* const rights = player().securityManager->everybody(asked, caller);
    if (!rights) core().throwOutOfMemory();
    // If the rights are just the caller's, its present context will do and the answer is null.
    // That holds only while code runs; otherwise a context must be returned, as there is none to
    // fall back on.
    return running && rights == &caller ? nullptr : &owner->withRights(*rights);
}

PlayerCodeContext& PlayerToplevel::contextForLater() const {
    // Null from contextForWork means that running code exists and suffices, so codeContext finds
    // it. Only without an owner can codeContext be reached with nothing running, and then it
    // throws.
    PlayerCodeContext* const shared = owner ? contextForWork(*owner->securityContext) : nullptr;
    return shared ? *shared : codeContext();
}

// --- Classes

ClassClosure* PlayerToplevel::getPlayerClass(ApiClass id) {
    const Traits* instances = vm().classTraits(id);
    const Multiname name = instances->pool->spell(instances->ns, instances->name);
    ScriptEnv* script = libraryEnv->getNamedScriptEnv(name).value;
    ScriptObject* global = script->global();
    auto* found = static_cast<ClassClosure*>(getproperty(global->atom(), name, global->vtable).object());
    // Its script has been cut short, as by a stack that was nearly used up.
    if (!found) throwReferenceError(ErrorId::kClassNotFound, name);
    // Stored only after success: a failed lookup leaves the slot null, and the next call tries
    // again.
    return classes_[uint32_t(id)] = found;
}

void PlayerToplevel::requireInternalConstruction(const Traits* instances) const {
    // Reading the permission also clears it, so it serves one constructor only. An object made
    // inside that constructor needs a permission of its own.
    if (!std::exchange(vm().allowInternalConstruction, false)) {
        throwArgumentError(ErrorId::kCannotInstantiate, instances->name);
    }
}

void PlayerToplevel::registerClassAlias(String* alias, ClassClosure* type) {
    const ClassAliases& known = state<ClassAliases>();
    const Atom name = core().internString(alias)->atom();
    const Atom key = unkeptKey(type->instanceTraits());
    known.classes->add(name, type->atom());
    known.owners->add(key, type->atom());
    // Entries of dead classes are cleared only when the table is full, just before the new one
    // needs room.
    if (known.aliases->isFull()) known.dropOrphans();
    known.aliases->add(key, name);
}

ClassClosure* PlayerToplevel::findClassForAlias(String* alias) {
    const Atom found = state<ClassAliases>().classes->get(core().internString(alias)->atom());
    // A class that is closed to the running code is treated like an unknown alias, so
    // getClassForAlias answers with Object for both.
    return found.isObject() && isOpenToCaller(*found.object()->vtable)
               ? static_cast<ClassClosure*>(found.object())
               : nullptr;
}

ClassClosure* PlayerToplevel::getClassForAlias(String* alias) {
    ClassClosure* found = findClassForAlias(alias);
    return found ? found : builtinClass(CoreClass::kObject);
}

// Sections of one site that stand apart in a page store their objects in one file.
String* PlayerToplevel::getAliasForTraits(const Traits* instances) {
    // Its own table comes first, then those of other loaded movies of the same site, in their
    // order, and the first alias found wins. While only one toplevel lives, noteToplevels keeps
    // contextWithTaker null and that walk is skipped.
    const Atom key = unkeptKey(instances);
    const auto find = [key](PlayerToplevel& library) -> String* {
        const ClassAliases& known = library.state<ClassAliases>();
        const Atom found = known.aliases->get(key);
        return found.isString() && known.isOwned(key) ? found.string() : nullptr;
    };
    if (String* const own = find(*this)) return own;
    // There is no other library, or no need to ask one: plain objects are of all.
    if (!contextWithTaker || instances == core().traits.object) return core().names.empty;
    for (const Movie* movie : player().loadedMovies) {
        auto* const library = static_cast<PlayerToplevel*>(movie->classLibrary.get());
        if (!library || library == this || !haveOneSite(*this, *library)) continue;
        if (String* const others = find(*library)) return others;
    }
    return core().names.empty;
}

String* PlayerToplevel::stringOf(Atom value) const {
    return core().isXML(value) || core().isXMLList(value) ? toXMLString(core(), value) : core().string(value);
}

// --- Arguments

void PlayerToplevel::checkNonNegative(int32_t value, const char* parameter) const {
    if (value < 0) throwRangeError(ErrorId::kNegativeParameter, parameter, value);
}

uint8_t PlayerToplevel::blendModeIndex(const String* name) const {
    checkNullArgument(name, "blendMode");
    // The position in the table is the number that is returned, so the order of the names matters.
    // The counter has 8 bits: the table must stay below 256 entries or the loop could not end.
    for (uint8_t index = 0; index < std::size(kBlendModeNames); ++index) {
        if (name->equalsLatin1(kBlendModeNames[index])) return index;
    }
    throwArgumentError(ErrorId::kNotAcceptedValue, "blendMode");
}

String* PlayerToplevel::blendModeName(uint8_t index) const {
    // Number 0 and numbers past the table's end give null instead of an error.
    return index > 0 && index < std::size(kBlendModeNames) ? core().internStringUTF8(kBlendModeNames[index])
                                                           : nullptr;
}

// --- Errors

void PlayerToplevel::throwError(ApiClass type, ErrorId id, ErrorArg a, ErrorArg b, ErrorArg c) {
    // The error class is taken from the running code's toplevel, not from this one: each has its
    // own classes, and a catch clause there compares with its own.
    core().throwErrorV(callersToplevel(*this).playerClass(type), id, a, b, c);
}

void PlayerToplevel::throwIOError(ErrorId id, ErrorArg a) {
    throwError(IOErrorNatives::kClass, id, a);
}

void PlayerToplevel::throwEOFError() {
    throwError(EOFErrorNatives::kClass, ErrorId::kReadPastEnd);
}

void PlayerToplevel::throwMemoryError() {
    throwError(MemoryErrorNatives::kClass, ErrorId::kOutOfMemory);
}

void PlayerToplevel::throwIllegalOperationError(ErrorId id, ErrorArg a, ErrorArg b) {
    throwError(IllegalOperationErrorNatives::kClass, id, a, b);
}

void PlayerToplevel::throwSecurityError(AccessStatus status, const char* operation, const char* callerUrl,
                                        const char* targetUrl) const {
    // Indexed by the player's allowNetworkingMode, so the order must follow its numbers: 0 is
    // "all", 2 is "none".
    constexpr const char* kNetworkingModes[] = {"all", "internal", "none"};
    // The refusals need no break because each of them throws. The arguments change their order
    // from case to case, as each message has its own places for them.
    switch (status) {
        case AccessStatus::kNone:
        case AccessStatus::kAllowed:
            return;
        case AccessStatus::kDomainNotAllowed:
            throwSecurityError(ErrorId::kSandboxNeedsAllowDomain, operation, callerUrl, targetUrl);
        case AccessStatus::kPolicyNotLoaded:
            throwSecurityError(ErrorId::kSandboxPolicyNotChecked, operation, callerUrl, targetUrl);
        case AccessStatus::kPolicyRefuses:
            throwSecurityError(ErrorId::kSandboxPolicyRefused, operation, callerUrl, targetUrl);
        case AccessStatus::kLocalTargetRefused:
            throwSecurityError(ErrorId::kLocalResource, callerUrl, targetUrl);
        case AccessStatus::kNetworkRefused:
            throwSecurityError(ErrorId::kLocalCannotAccessInternet, callerUrl, targetUrl);
        case AccessStatus::kForbiddenProtocol:
            throwSecurityError(ErrorId::kForbiddenProtocol, targetUrl);
        case AccessStatus::kNetworkingDisabled:
            throwSecurityError(ErrorId::kSandboxAllowNetworking, callerUrl, operation,
                               kNetworkingModes[player().permissions.allowNetworkingMode]);
        case AccessStatus::kForbiddenPort:
            throwSecurityError(ErrorId::kForbiddenPort, portOf(targetUrl), protocolOf(targetUrl), callerUrl);
        case AccessStatus::kBrowserScripting:
            throwSecurityError(ErrorId::kBrowserScripting, operation, targetUrl, callerUrl);
        case AccessStatus::kNeedsUserAction:
            throwSecurityError(ErrorId::kNeedsUserAction);
    }
}

// Asks for the running code first, so without any this throws even when the owner is null. The
// same context passes at once, and a null owner is refused without an error.
bool PlayerToplevel::checkAccess(SecurityContext* owner, const char* operation) const {
    SecurityContext& caller = currentSecurityContext();
    if (owner == &caller) return true;
    if (!owner) return false;
    const AccessStatus status = caller.checkAccess(owner);
    throwSecurityError(status, operation, urlOf(caller), urlOf(*owner));
    // Reached when the status raised no error: kAllowed gives true, while kNone gives a silent
    // false.
    return status == AccessStatus::kAllowed;
}

}  // namespace ork2
