#include "api/integration/core.h"

#include <cassert>

#include "api/errors/errors.natives.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"
#include "debug/profiler/profiler_output.h"
#include "debug/vm2/player_debugger.h"
#include "display/action_queue.h"
#include "display/display_list.h"
#include "foundation/host_name.h"
#include "foundation/patience.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "platform/host/clock.h"
#include "platform/host/closing.h"
#include "player/core/lifetime.h"
#include "player/core/playback.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/damage.h"
#include "player/movie/movie.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/sampler.h"
#include "vm2/kob/parser.h"

namespace ork2 {

// A bit of `attention` beside OrkCore's: the time of all running scripts is over. Until the outermost has
// gone none is entered, or each listener and callback around them would have to be ended by itself.
static constexpr uint32_t kScriptsEnd = 1 << 8;
static constexpr uint32_t kScriptsOver = 1 << 9;  // none runs any more

ApiService::ApiService(PlayerVmCore& core) : GCRootRegion(core.gc), core_(core) {}

PlayerVmCore& PlayerVmCore::of(Player& player) {
    if (!player.ork2) player.ork2 = new PlayerVmCore(player);
    return *player.ork2;
}

PlayerVmCore::PlayerVmCore(Player& player)
    : OrkCore(player.gc), player(player), watchdog(attention), services_(api_detail::indexCount<ApiService>) {
    if (api_detail::indexCount < String >> kMaxNames) std::abort();
    const Configuration& config = player.globals->config;
    verbose = config.od3Verbose;
    compiler = {config.od3Mir, config.od3Cse, config.od3Dce};
    if (config.od3StaticProfile) startStaticProfile();
    if (config.od3DynamicProfile) startDynamicProfile();
    console.sink = this;
    initBuiltinPool();
    sampler->enabled = config.od3Sampling;
    if (config.od3AutoStartSampling) sampler->startSampling();
    if (player.profilerOutput) player.profilerOutput->watchScripts(*this);
}

PlayerVmCore::~PlayerVmCore() {
    printProfiles();
    reset();
}

void PlayerVmCore::reset() {
    assert(script_thread::isCurrent());
    for (std::unique_ptr<ApiService>& service : services_) service.reset();
    stage = nullptr;
    stopScripts = false;
    attention &= ~kScriptsOver;
    consoleLine_.clear();
}

void PlayerVmCore::movieStopped(Movie& movie) {
    for (const std::unique_ptr<ApiService>& service : services_) {
        if (service) service->movieStopped(movie);
    }
}

void PlayerVmCore::presweep() {
    for (const std::unique_ptr<ApiService>& service : services_) {
        if (service) service->presweep();
    }
    OrkCore::presweep();
}

// --- The player's library

ConstantPool& PlayerVmCore::playerPool(const Movie& firstMovie) {
    int32_t& version = player.scriptRun.ork2Version;
    if (!version)
        version = getMovieVersion(player.rootMovie->usesOrk2() ? player.rootMovie.get() : &firstMovie);
    contentIsVersion10 = version >= 10;
    if (!playerPool_) {
        const PseudoFrame frame(*this, "[playerglobal.kob]");
        playerPool_ = parseLibrary(*this, nullptr, gcNew<Domain>(gc, 0, builtinDomain), kPlayerLibrary);
    }
    return *playerPool_;
}

Traits* PlayerVmCore::classTraits(ApiClass id) {
    return playerPool_->instanceTraits[uint32_t(id)];
}

uint32_t PlayerVmCore::toplevelSize() const {
    return sizeof(PlayerToplevel);
}

Toplevel* PlayerVmCore::createToplevel(VTable* vtable) {
    return newScriptObject<PlayerToplevel>(vtable);
}

// --- Limits

bool PlayerVmCore::canRunScripts() const {
    return !player.lifetime.closing && !player.lifetime.resetting && !player.playback.badContent &&
           !gc->sweeping() && !(attention & kScriptsOver) && !(isRunning() && (attention & kScriptsEnd));
}

namespace {

// What the scripts of one frame share, so that a hundred timers cannot take the whole time a hundred times.
struct FrameTime : ApiService {
    using ApiService::ApiService;

    static constexpr uint64_t kOneAfterAnother = 2 * uint64_t{300'000};  // microseconds
    static constexpr int32_t kAfterTheEnd = 1000;  // for each script of a frame whose time is used up

    void start() {
        const Player& player = core_.player;
        const bool goesOn = player.lifetime.stepStart == frame_ && seenAt_ &&
                            host::microseconds() - seenAt_ < kOneAfterAnother;
        frame_ = player.lifetime.stepStart;
        if (!goesOn) {
            seenAt_ = 0;
            isUsedUp_ = false;
            core_.watchdog.start(player.scriptRun.scriptTimeout);
        } else if (isUsedUp_) {
            core_.watchdog.start(std::min(player.scriptRun.scriptTimeout, kAfterTheEnd));
        }
    }

    bool isUsedUp() const { return isUsedUp_; }
    void seeRunning() { seenAt_ = host::microseconds(); }

    // A script has been ended. True: that happens again and again.
    bool end() {
        constexpr uint64_t kSoon = 120'000'000;
        constexpr int kOften = 3;
        isUsedUp_ = true;
        ended_ = seenAt_ - lastEnd_ < kSoon ? ended_ + 1 : 1;
        lastEnd_ = seenAt_;
        return ended_ == kOften;
    }

  private:
    double frame_ = 0;      // by its start
    uint64_t seenAt_ = 0;   // when a script ran that takes long; microseconds
    uint64_t lastEnd_ = 0;  // likewise
    bool isUsedUp_ = false;
    int ended_ = 0;
};

}  // namespace

void startScriptTimer(PlayerVmCore& core) {
    assert(script_thread::isCurrent());
    core.attention &= ~kScriptsEnd;
    core.service<FrameTime>().start();
}

FirstMachineWaits::FirstMachineWaits(Player& player) : player_(player), before_(player.scriptRun.waiting) {
    player.scriptRun.waiting = player.displayList.actions.currentContext;
}

FirstMachineWaits::~FirstMachineWaits() {
    player_.scriptRun.waiting = before_;
}

void PlayerVmCore::abortScripts() {
    attention |= kInterruptDue;
}

void PlayerVmCore::checkPatience() {
    if (!patience::lost) return;
    attention |= kInterruptDue;
    checkInterrupt();
}

static void endAllScripts(PlayerVmCore& core) {
    core.consoleWriteLine(core.newString("The scripts of this movie have been stopped, as they do not end."));
    core.attention |= kScriptsOver;
    core.stopScripts = true;
}

void PlayerVmCore::interrupt(MethodEnv* env) {
    Toplevel& toplevel = env->toplevel();
    PlayerDebugger* debugger = PlayerDebugger::of(player);
    if (debugger) debugger->poll();
    if (host::isCloseAsked()) player.markBadContent();
    if (player.playback.badContent) {
        abortScripts();
        throwUncatchable(toplevel, ErrorId::kScriptTerminated);
    }
    // What the user measures or debugs may take its time. Movies can start the sampler, too.
    const bool isMeasured = player.globals->config.od3AutoStartSampling && sampler->isRunning();
    if (isMeasured || (debugger && debugger->liftsTimeLimit()))
        watchdog.start(player.scriptRun.scriptTimeout);
    FrameTime& time = service<FrameTime>();
    time.seeRunning();
    Watchdog::Verdict verdict = watchdog.judge();
    if (verdict == Watchdog::Verdict::kTimeout && time.isUsedUp()) verdict = Watchdog::Verdict::kTerminate;
    if (debugger && verdict != Watchdog::Verdict::kInTime) debugger->reportTimeout();
    switch (verdict) {
        case Watchdog::Verdict::kInTime:
            return;
        case Watchdog::Verdict::kTimeout:
            throwErrorV(toplevel.playerClass(ScriptTimeoutErrorNatives::kClass), ErrorId::kScriptTimeout);
        case Watchdog::Verdict::kTerminate:
            if (time.end()) endAllScripts(*this);
            throwUncatchable(toplevel, ErrorId::kScriptTerminated);
    }
}

void PlayerVmCore::throwUncatchable(Toplevel& toplevel, ErrorId id) {
    const uint32_t due = attention.exchange(0);  // the error's own constructor must get through
    ScriptObject* error = PlayerToplevel::of(toplevel).make(ScriptTimeoutErrorNatives::kClass,
                                                            getErrorMessage(id), int32_t(id));
    attention |= due | kScriptsEnd;
    Exception* exception = Exception::make(*this, error->atom());
    exception->uncatchable = true;
    exception->reported = due & kScriptsEnd;  // once is enough
    throwException(exception);
}

ClassClosure* PlayerVmCore::stackOverflowClass(Toplevel& toplevel) {
    return toplevel.playerClass(StackOverflowErrorNatives::kClass);
}

// --- Output

void PlayerVmCore::write(std::string_view bytes) {
    for (size_t end; (end = bytes.find('\n')) != bytes.npos; bytes.remove_prefix(end + 1)) {
        consoleLine_.append(bytes.substr(0, end));
        player.trace(consoleLine_.c_str());
        consoleLine_.clear();
    }
    consoleLine_.append(bytes);
}

// Whoever reads the log could log in with the names and passwords in addresses.
void PlayerVmCore::consoleWriteLine(String* line) {
    const std::string text = withoutUsers(line->toUTF8());
    console.write(text.c_str()).writeChar('\n');
    if (!player.globals->config.suppressDebuggerExceptionDialogs) player.showScriptError(text.c_str());
}

// A class that is not there may be in a movie that has not been loaded: then a guest goes on.
static void endIfVerifyError(PlayerVmCore& core, const Exception& error) {
    const Atom thrown = error.atom;
    if (!thrown.isObject() || !error.codeContext) return;
    PlayerToplevel& top = PlayerToplevel::of(thrown.object());
    if (!core.istype(thrown, top.builtinClass(CoreClass::kVerifyError)->instanceTraits())) return;
    Movie& movie = *static_cast<PlayerCodeContext*>(error.codeContext.get())->movie;
    if (movie.isRoot()) {
        core.stopScripts = true;
    } else if (core.integer(top.getPublicProperty(thrown, core.name<"errorID">())) !=
               int32_t(ErrorId::kClassNotFound)) {
        const std::string calls = error.stackTrace->format(core)->toUTF8();  // "\tat f()", a line for each
        reportDamage(movie, "its code" + (calls.empty() ? "" : " " + calls.substr(1, calls.find('\n') - 1)));
    }
}

void PlayerVmCore::reportUncaughtError(Exception* error) {
    if (player.playback.badContent) return;  // the movie has been ended, and that is the error
    endIfVerifyError(*this, *error);
    if (error->reported) return;
    // The error may be that the stack is used up, and its text comes from a script too.
    constexpr uintptr_t kRoomForReport = 64 * 1024;
    const Finally restore([this, limit = stackLimit] { stackLimit = limit; });
    stackLimit = std::min(stackLimit, script_thread::stackLimit() - kRoomForReport);
    tryScript(*this, Catch::kSwallow, [&] {
        String* frames = error->stackTrace->format(*this);
        String* const text = string(error->atom);
        consoleWriteLine(frames->empty() ? text : concatStrings({text, "\n", frames}));
    });
}

}  // namespace ork2
