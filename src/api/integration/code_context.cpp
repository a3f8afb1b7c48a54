#include "api/integration/code_context.h"

#include "api/display/construction.h"
#include "api/display/sprite.natives.h"
#include "api/errors/errors.natives.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "debug/profiler/profiler_output.h"
#include "debug/vm2/player_debugger.h"
#include "display/display_object.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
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

std::vector<PlayerCodeContext*>& linkingMovies(const PlayerCodeContext& any) {
    return PlayerVmCore::ifAlive(&any)->service<LinkingMovies>().all;
}

bool canBeLinked(CharacterKind kind) {
    return kind <= kBinaryDataKind;
}

// The movies of a security domain share one toplevel. What the first machine loads has names of its own, as
// with a Loader: else the second movie with a class "Main" would run the code of the first one, and end with
// it.
DomainEnv* applicationEnvOf(PlayerVmCore& core, MovieThread& movie) {
    DomainRecord& record = *movie.securityContext->exactRecord;
    if (!record.toplevel) record.toplevel = PlayerToplevel::start(core, &movie);
    DomainEnv* const shared = static_cast<PlayerToplevel*>(record.toplevel.get())->applicationEnv;
    const bool loadedByOrk2 = movie.parentMovie && movie.parentMovie->usesOrk2();
    if (&movie == core.player.rootMovie || loadedByOrk2) return shared;
    return gcNew<DomainEnv>(core.gc, 0, gcNew<Domain>(core.gc, 0, shared->domain.get()), shared);
}

}  // namespace

PlayerCodeContext* PlayerCodeContext::ifMade(const MovieThread& movie) {
    return static_cast<PlayerCodeContext*>(movie.codeContext.get());
}

PlayerCodeContext* PlayerCodeContext::of(MovieThread& movie) {
    return movie.codeContext ? ifMade(movie) : make(movie, nullptr);
}

PlayerCodeContext* PlayerCodeContext::make(MovieThread& movie, DomainEnv* domainEnv) {
    if (!movie.securityContext || movie.player->lifetime.closing) return nullptr;
    PlayerVmCore& core = PlayerVmCore::of(*movie.player);
    enterScripts(core, "[builtins]", nullptr, [&] {
        if (!domainEnv) domainEnv = applicationEnvOf(core, movie);
        auto* context = gcNew<PlayerCodeContext>(core.gc, 0, movie, domainEnv);
        movie.codeContext = context;
        if (core.player.profilerOutput) core.player.profilerOutput->movieRegistered();
        if (!core.stage) createStage(*context);
    });
    return ifMade(movie);
}

PlayerCodeContext::PlayerCodeContext(MovieThread& movie, DomainEnv* domainEnv)
    : movie(&movie),
      securityContext(movie.securityContext),
      domainEnv(domainEnv),
      linkedClasses_(GC::of(this)) {}

PlayerCodeContext::~PlayerCodeContext() {
    if (!linkedClasses_.empty() && PlayerVmCore::ifAlive(this)) std::erase(linkingMovies(*this), this);
}

PlayerToplevel& PlayerCodeContext::toplevel() const {
    return PlayerToplevel::of(*domainEnv->toplevel());
}

// --- Loading

// All code first, then all links, then the scripts that want to run: a link may name a class of a later tag.
void PlayerCodeContext::decodeArrivedCode() {
    PlayerVmCore& core = toplevel().vm();
    const std::shared_ptr<MovieBytes> keep = movie->bytes;
    const std::vector<MovieThread::CodeTag> tags = std::exchange(movie->arrivedCode, {});
    CollectedList<Member<ScriptEnv>> pending(core.gc);
    if (ProfilerOutput* output = core.player.profilerOutput) output->writeCodeUrl(urlOf(*securityContext));

    for (auto [code, body] : tags) {
        if (code == kTagSymbolClasses) continue;
        const bool runNow = code == kTagBytecode1 || !(body.readU32() & kLazyInitialization);
        if (code == kTagBytecode2) body.readString();
        const std::span kob(body.here(), body.remaining());
        enterScripts(core, "[kob-decode]", this, [&] {
            ScriptEnv* entry = loadKobTag(kob);
            if (runNow) pending.add(entry);
        });
    }
    for (auto [code, body] : tags) {
        if (code != kTagSymbolClasses) continue;
        for (uint16_t count = body.readU16(); count > 0; --count) {
            const uint16_t id = body.readU16();
            const char* className = body.readString();
            if (!className) break;
            Character* const character = movie->dictionary.find(id);
            if (id && !character) continue;  // of a library that is missing: the class stays without a symbol
            enterScripts(core, "[kob-decode]", this, [&] { bindSymbolClass(character, className); });
        }
    }
    for (ScriptEnv* script : pending) enterScripts(core, "[kob-decode]", this, [&] { script->global(); });
}

ScriptEnv* PlayerCodeContext::loadKobTag(std::span<const uint8_t> kob) {
    ConstantPool& pool = *parseKobFile(toplevel(), domainEnv->domain, kob);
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
    if (linkedClasses_.empty()) linkingMovies(*this).push_back(this);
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
}

ClassClosure* PlayerCodeContext::classForCharacter(const Character& character) const {
    if (!character.boundToClass) return nullptr;
    const bool isMain = character.ownedByObject;
    for (const PlayerCodeContext* other : linkingMovies(*this)) {
        if (isMain && other->movie != character.movie) continue;
        const auto found = other->classOfCharacter_.find(isMain ? nullptr : &character);
        if (found != other->classOfCharacter_.end() && &other->toplevel() == &toplevel())
            return found->second;
    }
    return nullptr;
}

Character* PlayerCodeContext::findCharacterForClass(const Traits* instances,
                                                    std::optional<CharacterKind> kind) const {
    // A character may be linked to a class of the library; that does not make it the content of all its
    // instances.
    for (const Traits* type = instances; type && !type->pool->isBuiltin; type = type->base) {
        for (const PlayerCodeContext* other : linkingMovies(*this)) {
            const auto found = other->characterOfClass_.find(type);
            if (found == other->characterOfClass_.end()) continue;
            Character* character = found->second;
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
