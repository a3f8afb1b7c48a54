// What the player asks of its debugger session. Without one there is nothing to do.
#include "player/calls/debug.h"

#include "debug/profiler/profiler_output.h"
#include "debug/session/debugger_session.h"
#include "display/display_object.h"
#include "foundation/player_globals.h"
#include "player/core/player.h"
#include "vm1/object/ork1_object.h"

namespace debug_calls {

namespace {

// A session can exist with no debugger on it, since readTag makes one for a movie's sake. Both
// cases give null here, so callers need a single test.
DebuggerSession* attached(const Player& player) {
    DebuggerSession* session = player.debuggerSession;
    return session && session->isAttached() ? session : nullptr;
}

DebuggerSession* attached(const Ork1Object& object) {
    return attached(object.player());
}

}  // namespace

bool isAttached(const Player& player) {
    return attached(player);
}

// Asked of the session whether or not it is attached.
bool isEvaluating(const Player& player) {
    return player.debuggerSession && player.debuggerSession->isEvaluating();
}

// The session must go first: if it is still connected, its destructor runs end(), which looks at
// player.profilerOutput to close a profile that serves the debugger. Each pointer is emptied
// before its object is deleted, so code reached from the destructor finds null in the player and
// not a half-destroyed object.
void destroy(Player& player) {
    delete std::exchange(player.debuggerSession, nullptr);
    delete std::exchange(player.profilerOutput, nullptr);
}

void startProfile(Player& player) {
    if (player.globals->config.profilingOutputFileEnable) ProfilerOutput::of(player);
}

void profile(Player& player, ProfileRecord record) {
    if (player.profilerOutput) player.profilerOutput->writePlayerRecord(record);
}

// An output that exists but writes no file gets no movie from here; the debugger's profile command
// writes the root movie itself.
void movieLoaded(Movie& movie) {
    ProfilerOutput* output = movie.player->profilerOutput;
    if (output && output->writesFile()) output->writeMovie(movie);
}

void endProfileFile(Player& player) {
    if (player.profilerOutput) player.profilerOutput->close();
}

// Not limited to an attached session, because service() is what makes the first attempt to
// connect. With attached() here that attempt would not happen.
bool service(Player& player) {
    return player.debuggerSession && player.debuggerSession->service();
}

void framePlayed(Player& player) {
    if (auto* session = attached(player)) session->framePlayed();
}

// Handles incoming messages without running the queued player controls, which wait for service().
void serviceWhileHalted(Player& player) {
    if (auto* session = attached(player)) session->drain();
}

void scriptResumed(Player& player) {
    if (auto* session = attached(player)) session->resumed();
}

void resetStepping(Player& player) {
    if (auto* session = attached(player)) session->resetStepping();
}

// The reason sets this stop apart from the debugger's own pause command, which gives kRequest.
void requestBreak(Player& player) {
    if (auto* session = attached(player)) session->requestStop(debugger::StopReason::kHaltAction);
}

// An empty result means that there is no session to decide; a session that is not attached is
// still asked.
std::optional<bool> mayGoOn(Player& player) {
    return player.debuggerSession ? player.debuggerSession->mayGoOn() : std::nullopt;
}

// The one call here that makes a session when there is none, so what a movie says about debugging
// is kept before a debugger connects.
void readTag(Movie& movie, int tagCode, TagReader& body) {
    DebuggerSession::of(*movie.player).readTag(movie, tagCode, body);
}

bool holdsBack(const Movie& movie) {
    return movie.player->debuggerSession && movie.player->debuggerSession->holdsBack(movie);
}

// Passed on without an attached debugger too, as the session keeps its list of movies either way.
void movieStopped(Movie& movie) {
    if (movie.player->debuggerSession) movie.player->debuggerSession->movieStopped(movie);
}

void clipPlaced(DisplayObject& object) {
    if (auto* session = attached(object.player())) session->announceClip(object);
}

void clipRemoved(DisplayObject& object) {
    if (auto* session = attached(object.player())) session->clipRemoved(object);
}

void trace(Player& player, const char* text) {
    if (auto* session = attached(player)) session->trace(text);
}

void logError(Player& player, const char* text) {
    if (auto* session = attached(player)) session->logError(text);
}

void poll(Player& player) {
    if (auto* session = attached(player)) session->poll();
}

// With nobody attached the answer is true, whereas beginsLine() answers false.
bool reachLine(Player& player) {
    auto* session = attached(player);
    return !session || session->reachLine();
}

bool beginsLine(const Player& player, const uint8_t* action) {
    auto* session = attached(player);
    return session && session->beginsLine(action);
}

// Sends the same snapshot that a debugger gets on connecting.
void globalsMade(Player& player) {
    if (auto* session = attached(player)) session->sendSnapshot();
}

void listStarted(Player& player, Timeline& clip) {
    if (auto* session = attached(player)) session->listStarted(clip);
}

void objectMade(Ork1Object& object) {
    if (auto* session = attached(object)) session->objectMade(object);
}

void objectDestroyed(Ork1Object& object) {
    if (auto* session = attached(object)) session->objectDestroyed(object);
}

void accessorsChanged(Ork1Object& object) {
    if (auto* session = attached(object)) session->reportAccessors(object);
}

void membersStored(Ork1Object& object) {
    if (auto* session = attached(object)) session->reportMembers(object);
}

void memberStored(Ork1Object& object, Ork1Atom name, Ork1Atom value, uint16_t attributes) {
    if (auto* session = attached(object)) session->reportMember(object, name, value, attributes);
}

void memberDeleted(Ork1Object& object, Ork1Atom name) {
    if (auto* session = attached(object)) session->memberDeleted(object, name);
}

// kReads marks the access as a read. The machine's reportsReads is set while some watch has that
// flag.
void memberRead(Player& player, Ork1Object* holder, Ork1Atom name, Ork1Atom value) {
    if (auto* session = attached(player)) session->checkWatch(holder, name, value, debugger::kReads);
}

void fault(Player& player, Fault fault, const char* text) {
    if (auto* session = attached(player)) session->fault(fault, text);
}

void targetMissing(Player& player, Timeline* base, const char* path) {
    if (auto* session = attached(player)) session->targetMissing(base, path);
}

}  // namespace debug_calls
