#include "api/integration/code_context.h"

#include <algorithm>
#include <string>

#include "api/display/script_objects.h"
#include "api/display/sprite.natives.h"
#include "api/errors/errors.natives.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "debug/profiler/profiler_output.h"
#include "debug/vm2/player_debugger.h"
#include "display/display_object.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"
#include "security/context.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/scripts.h"
#include "vm2/kob/parser.h"

namespace ork2 {
namespace {

constexpr uint32_t kLazyInitialization = 1;  // in the flags of tag 82

// The movies that have linked classes, oldest first. Each takes itself out when it is collected.
struct LinkingMovies : ApiService {
    using ApiService::ApiService;
    std::vector<PlayerCodeContext*> all;
};

// Code and class links of frames that their movie's timeline has not reached.
//
// A library may stand still in its first frame, so its code is read as soon as it has arrived. But the first
// frames of an application may load what the next ones need. Until the timeline gets there, code that lacks a
// class waits, and links make their classes only when somebody wants one.
struct EarlyCode : ApiService {
    using ApiService::ApiService;

    struct Link {
        uint32_t position;  // in the movie's bytes
        Character* character;
        std::string className;
    };
    struct OfMovie {
        int32_t reachedFrame = 0;
        std::vector<Movie::CodeTag> code;
        std::vector<Link> links;
    };
    std::unordered_map<PlayerCodeContext*, OfMovie> all;
};

EarlyCode::OfMovie& earlyCodeOf(PlayerCodeContext& context) {
    return PlayerVmCore::of(*context.movie->player).service<EarlyCode>().all[&context];
}

// The first byte of the frames that the timeline has not reached.
uint32_t endOfReachedFrames(Movie& movie, const EarlyCode::OfMovie& early) {
    TagReader next;
    return movie.findTags(std::max(early.reachedFrame, movie.currentFrame) + 1, &next) ? next.position
                                                                                       : UINT32_MAX;
}

std::string dotted(std::string className) {
    if (const size_t at = className.rfind("::"); at != className.npos) className.replace(at, 2, ".");
    return className;
}

// Its code may still wait.
std::vector<EarlyCode::Link>::iterator linkOf(EarlyCode::OfMovie& early, const Character* key) {
    return early.code.empty() ? std::ranges::find(early.links, key, &EarlyCode::Link::character)
                              : early.links.end();
}

bool anyLinkWaits(PlayerVmCore& core) {
    return std::ranges::any_of(core.service<EarlyCode>().all,
                               [](const auto& entry) { return !entry.second.links.empty(); });
}

const EarlyCode::Link* linkTo(PlayerCodeContext& movie, const Traits& type) {
    const std::vector<EarlyCode::Link>& links = earlyCodeOf(movie).links;
    if (links.empty() ||
        movie.domainEnv->domain->getNamedTraits(type.pool->spell(type.ns, type.name)) != &type)
        return nullptr;
    const std::string package = type.ns->uri()->toUTF8();
    const std::string name = (package.empty() ? "" : package + ".") + type.name->toUTF8();
    const auto found = std::ranges::find(links, name, &EarlyCode::Link::className);
    return found == links.end() ? nullptr : &*found;
}

std::vector<PlayerCodeContext*>& linkingMovies(const PlayerCodeContext& any) {
    return PlayerVmCore::ifAlive(&any)->service<LinkingMovies>().all;
}

void listAsLinking(PlayerCodeContext& movie) {
    std::vector<PlayerCodeContext*>& all = linkingMovies(movie);
    if (std::ranges::find(all, &movie) == all.end()) all.push_back(&movie);
}

// Its class may do anything, also want others.
template <class Bind>
void makeLink(PlayerCodeContext& movie, EarlyCode::OfMovie& early,
              std::vector<EarlyCode::Link>::iterator place, Bind bind) {
    const EarlyCode::Link link = std::move(*place);
    early.links.erase(place);
    enterScripts(movie.toplevel().vm(), "[kob-decode]", &movie, [&] { bind(link); });
}

// A library may have brought what applications lack.
void readWhatHasWaited(const PlayerCodeContext& library) {
    PlayerVmCore& core = library.toplevel().vm();
    CollectedList<Member<PlayerCodeContext>> waiting(core.gc);
    for (const auto& [movie, early] : core.service<EarlyCode>().all) {
        if (!early.code.empty()) waiting.add(movie);
    }
    for (PlayerCodeContext* movie : waiting) movie->decodeArrivedCode();
}

bool canBeLinked(CharacterKind kind) {
    return kind <= kBinaryDataKind;
}

// What the first machine loads has names of its own, as with a Loader: else the second movie with a class
// "Main" would run the code of the first one, and end with it.
DomainEnv* applicationEnvOf(PlayerVmCore& core, Movie& movie) {
    Movie& home = movie.home ? *movie.home : movie;
    if (!home.classLibrary) {
        PlayerToplevel* const made = PlayerToplevel::start(core, &movie);
        made->outermost = home.securityContext;
        home.classLibrary = made;
    }
    DomainEnv* const shared = static_cast<PlayerToplevel*>(home.classLibrary.get())->applicationEnv;
    const bool loadedByOrk2 = movie.parentMovie && movie.parentMovie->usesOrk2();
    if (movie.isRoot() || loadedByOrk2) return shared;
    return gcNew<DomainEnv>(core.gc, 0, gcNew<Domain>(core.gc, 0, shared->domain.get()), shared);
}

// What a movie loads into its own domain is a part of it, as a library of tweens, and follows its rules.
int versionOf(const Movie& movie, const DomainEnv* domainEnv) {
    const int own = getMovieVersion(&movie);
    const PlayerCodeContext* loader =
        movie.parentMovie ? PlayerCodeContext::ifMade(*movie.parentMovie) : nullptr;
    return loader && loader->domainEnv == domainEnv ? std::max(own, loader->version) : own;
}

}  // namespace

PlayerCodeContext* PlayerCodeContext::ifMade(const Movie& movie) {
    return static_cast<PlayerCodeContext*>(movie.codeContext.get());
}

PlayerCodeContext* PlayerCodeContext::of(Movie& movie) {
    return movie.codeContext ? ifMade(movie) : make(movie, nullptr);
}

PlayerCodeContext* PlayerCodeContext::make(Movie& movie, DomainEnv* domainEnv) {
    if (!movie.securityContext || movie.player->lifetime.closing) return nullptr;
    PlayerVmCore& core = PlayerVmCore::of(*movie.player);
    enterScripts(core, "[builtins]", nullptr, [&] {
        if (!domainEnv) domainEnv = applicationEnvOf(core, movie);
        auto* context = gcNew<PlayerCodeContext>(core.gc, 0, movie, domainEnv, movie.securityContext.get());
        movie.codeContext = context;
        Member<PlayerCodeContext>& owner = context->toplevel().owner;
        if (!owner || owner->securityContext->dataOnly) owner = context;
        if (core.player.profilerOutput) core.player.profilerOutput->movieRegistered();
        if (!core.stage) createStage(*context);
    });
    return ifMade(movie);
}

PlayerCodeContext::PlayerCodeContext(Movie& movie, DomainEnv* domainEnv, SecurityContext* rights)
    : CodeContext(versionOf(movie, domainEnv)),
      movie(&movie),
      securityContext(rights),
      domainEnv(domainEnv),
      linkedClasses_(GC::of(this)) {}

PlayerCodeContext::~PlayerCodeContext() {
    PlayerVmCore* const core = PlayerVmCore::ifAlive(this);
    if (!core) return;
    std::erase(core->service<LinkingMovies>().all, this);
    core->service<EarlyCode>().all.erase(this);
}

PlayerToplevel& PlayerCodeContext::toplevel() const {
    return PlayerToplevel::of(*domainEnv->toplevel());
}

PlayerCodeContext& PlayerCodeContext::withRights(SecurityContext& rights) {
    if (&rights == securityContext) return *this;
    if (!withOtherRights_ || withOtherRights_->securityContext != &rights)
        withOtherRights_ = gcNew<PlayerCodeContext>(GC::of(this), 0, *movie, domainEnv.get(), &rights);
    return *withOtherRights_;
}

// --- Loading

// All code first, then all links, then the scripts that want to run: a link may name a class of a later tag.
void PlayerCodeContext::decodeArrivedCode() {
    PlayerVmCore& core = toplevel().vm();
    const std::shared_ptr<MovieBytes> keep = movie->bytes;
    EarlyCode::OfMovie& early = earlyCodeOf(*this);
    const uint32_t reachedEnd = endOfReachedFrames(*movie, early);
    Unwound<std::vector<Movie::CodeTag>> tags(std::exchange(early.code, {}));
    std::ranges::move(std::exchange(movie->arrivedCode, {}), std::back_inserter(*tags));
    CollectedList<Member<ScriptEnv>> pending(core.gc);
    if (ProfilerOutput* output = core.player.profilerOutput) output->writeCodeUrl(urlOf(*securityContext));

    bool hasNewClasses = false;
    for (const Movie::CodeTag& tag : *tags) {
        auto [code, body] = tag;
        if (code == kTagSymbolClasses) continue;
        const bool mayWait = body.position >= reachedEnd;
        const bool runNow = code == kTagBytecode1 || !(body.readU32() & kLazyInitialization);
        if (code == kTagBytecode2) body.readString();
        const std::span kob(body.here(), body.remaining());
        ScriptEnv* entry = nullptr;
        const auto load = [&] { entry = loadKobTag(kob); };
        enterScripts(core, "[kob-decode]", this,
                     [&] { mayWait ? void(tryScript(core, Catch::kSwallow, load)) : load(); });
        hasNewClasses |= entry != nullptr;
        if (entry && runNow) pending.add(entry);
        if (!entry && mayWait) early.code.push_back(tag);
    }
    for (auto [code, body] : *tags) {
        if (code != kTagSymbolClasses) continue;
        const uint32_t position = body.position;
        for (uint16_t count = body.readU16(); count > 0; --count) {
            const uint16_t id = body.readU16();
            const char* className = body.readString();
            if (!className) break;
            Character* const character = movie->dictionary.find(id);
            if (id && !character) continue;  // of a library that is missing: the class stays without a symbol
            const DisplayObject* const root = movie->displayObject;
            if (Character* const linked = character || !root ? character : root->character)
                linked->boundToClass = true;  // or it will be, when somebody asks
            early.links.push_back({position, character, dotted(className)});
            listAsLinking(*this);
        }
    }
    while (true) {
        const auto due = std::ranges::find_if(
            early.links, [&](const EarlyCode::Link& link) { return link.position < reachedEnd; });
        if (due == early.links.end()) break;
        makeLink(*this, early, due, [&](const EarlyCode::Link& link) {
            bindSymbolClass(link.character, link.className.c_str());
        });
    }
    for (ScriptEnv* script : pending) enterScripts(core, "[kob-decode]", this, [&] { script->global(); });
    if (hasNewClasses) readWhatHasWaited(*this);
}

void frameReached(Movie& movie, int32_t frame) {
    PlayerCodeContext* const context = PlayerCodeContext::ifMade(movie);
    if (!context) return;
    EarlyCode::OfMovie& early = earlyCodeOf(*context);
    if (frame <= early.reachedFrame) return;
    early.reachedFrame = frame;
    if (!early.code.empty() || !early.links.empty()) context->decodeArrivedCode();
}

ScriptEnv* PlayerCodeContext::loadKobTag(std::span<const uint8_t> kob) {
    const CodeOf of = getMovieVersion(movie) >= 10 ? CodeOf::kMovie
                      : isVersion10()              ? CodeOf::kOldPart
                                                   : CodeOf::kOldMovie;
    ConstantPool& pool = *parseKobFile(toplevel(), domainEnv->domain, kob, of);
    if (PlayerDebugger* debugger = PlayerDebugger::of(*movie->player)) debugger->codeLoaded(pool, *movie);
    return prepareScripts(pool, *domainEnv, this);
}

// --- Linked classes

// Without a character it is the class of the main timeline.
void PlayerCodeContext::bindSymbolClass(Character* character, const char* className) {
    PlayerToplevel& top = toplevel();
    PlayerVmCore& core = top.vm();
    ClassClosure* linked = top.getClassByName(*domainEnv, core.newString(className));
    if (character) {
        if (!canBeLinked(character->kind)) {
            top.throwError(InvalidZMVErrorNatives::kClass, ErrorId::kInvalidMovieData,
                           movie->url.text.text());
        }
        return bind(*character, linked);
    }
    if (!linked->instanceTraits()->isSubtypeOf(core.classTraits(SpriteNatives::kClass))) {
        top.throwTypeError(ErrorId::kRootNotSprite, className);
    }
    if (movie->displayObject && movie->displayObject->character)
        bind(*movie->displayObject->character, linked);
}

// In both directions the first link stays.
void PlayerCodeContext::bind(Character& character, ClassClosure* linked) {
    listAsLinking(*this);
    linkedClasses_.add(linked);
    // That of a main timeline goes with its display object, and the next movie's may lie at its address.
    Character* const key = character.ownedByObject ? nullptr : &character;
    characterOfClass_.try_emplace(linked->instanceTraits(), key);
    classOfCharacter_.try_emplace(key, linked);
    character.boundToClass = true;
}

void PlayerCodeContext::unbindCharacters() {
    std::erase(linkingMovies(*this), this);
    classOfCharacter_.clear();
    characterOfClass_.clear();
    linkedClasses_.clear();
    earlyCodeOf(*this).links.clear();
}

ClassClosure* PlayerCodeContext::classForCharacter(const Character& character) const {
    if (!character.boundToClass) return nullptr;
    const bool isMain = character.ownedByObject;
    const Character* const key = isMain ? nullptr : &character;
    const std::vector<PlayerCodeContext*>& movies = linkingMovies(*this);
    for (size_t i = 0; i < movies.size(); ++i) {
        PlayerCodeContext& other = *movies[i];
        if ((isMain && other.movie != character.movie) || &other.toplevel() != &toplevel()) continue;
        EarlyCode::OfMovie& early = earlyCodeOf(other);
        const auto link = linkOf(early, key);
        if (!other.classOfCharacter_.contains(key) && link != early.links.end()) {
            makeLink(other, early, link, [&](const EarlyCode::Link& due) {
                other.bindSymbolClass(due.character, due.className.c_str());
            });
        }
        const auto found = other.classOfCharacter_.find(key);
        if (found != other.classOfCharacter_.end()) return found->second;
    }
    return nullptr;
}

Character* PlayerCodeContext::findCharacterForClass(const Traits* instances,
                                                    std::optional<CharacterKind> kind) const {
    const bool mayWait = anyLinkWaits(toplevel().vm());
    // A character may be linked to a class of the library; that does not make it the content of all its
    // instances.
    for (const Traits* type = instances; type && !type->pool->isBuiltin; type = type->base) {
        for (PlayerCodeContext* other : linkingMovies(*this)) {
            const auto found = other->characterOfClass_.find(type);
            const bool isMade = found != other->characterOfClass_.end();
            const EarlyCode::Link* const link = mayWait && !isMade ? linkTo(*other, *type) : nullptr;
            if (!isMade && !link) continue;
            Character* character = isMade ? found->second : link->character;
            if (!character && other->movie->displayObject) character = other->movie->displayObject->character;
            if (!character) continue;
            if (!kind || *kind == (character->kind == kLoadedMovieKind ? kSpriteKind : character->kind))
                return character;
            toplevel().throwError(InvalidZMVErrorNatives::kClass, ErrorId::kInvalidMovieData,
                                  securityContext->url().text.text());
        }
    }
    return nullptr;
}

}  // namespace ork2
