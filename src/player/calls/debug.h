#pragma once

#include <cstdint>
#include <optional>

class DisplayObject;
class Movie;
class Ork1Atom;
class Ork1Object;
class Player;
class TagReader;
class Timeline;

// With the numbers that a profile holds.
enum class ProfileRecord : uint8_t {
    kFrameBegin = 0x27,
    kFrameEnd = 0x28,
    kPhaseBegin = 0x29,
    kPhaseEnd = 0x2A,
    kRenderBegin = 0x4B,
    kRenderEnd = 0x4C,
};

// What the stage and the scripts tell a remote debugger, and ask of it; debug/session/calls.cpp answers. A
// player without Player::debuggerSession has none, which each function finds out first.
namespace debug_calls {

// --- Debugging as a whole
bool isAttached(const Player& player);
bool isEvaluating(const Player& player);  // the scripts that run do so for the debugger
void destroy(Player& player);

// --- Profiles. Only some players have a Player::profilerOutput
void startProfile(Player& player);  // if the configuration wants one from the beginning
void profile(Player& player, ProfileRecord record);
void movieLoaded(Movie& movie);       // all its data are there
void endProfileFile(Player& player);  // the next movie gets another

// --- The play step
bool service(Player& player);  // true: the movie stands still
void framePlayed(Player& player);

// --- Scripts that wait
void serviceWhileHalted(Player& player);
void scriptResumed(Player& player);
void resetStepping(Player& player);
void requestBreak(Player& player);            // the running script wants to be stopped here
std::optional<bool> mayGoOn(Player& player);  // a script that has run for too long; none: the user decides

// --- Movies
void readTag(Movie& movie, int tagCode, TagReader& body);  // 58, 63 or 64
bool holdsBack(const Movie& movie);  // its first frame waits until a debugger has had its chance
void movieStopped(Movie& movie);

// --- What happens
void clipPlaced(DisplayObject& object);
void clipRemoved(DisplayObject& object);
void trace(Player& player, const char* text);
void logError(Player& player, const char* text);

// --- The first script machine. Ork1Machine::debugging says which of these it has to call
void poll(Player& player);       // now and then, in code without lines
bool reachLine(Player& player);  // before a line's first action, where a script may wait; false: it ends
bool beginsLine(const Player& player, const uint8_t* action);  // an address in the running movie's code
void globalsMade(Player& player);
void listStarted(Player& player, Timeline& clip);
void objectMade(Ork1Object& object);
void objectDestroyed(Ork1Object& object);
void accessorsChanged(Ork1Object& object);  // it has got a prototype, or its class has set it up
void membersStored(Ork1Object& object);     // all that it has
void memberStored(Ork1Object& object, Ork1Atom name, Ork1Atom value, uint16_t attributes);
void memberDeleted(Ork1Object& object, Ork1Atom name);
void memberRead(Player& player, Ork1Object* holder, Ork1Atom name, Ork1Atom value);  // null: a variable

enum class Fault : uint8_t {  // numbered as the debugger's users know them
    kTargetMissing = 0,
    kRecursionLimit = 1,
    kWithNothing = 2,
    kEndlessChain = 3,
    kLoadFailed = 4,
    kThrown = 5,
    kScriptTooLong = 8,
    kLogged = 9,
};
void fault(Player& player, Fault fault, const char* text = nullptr);
// A script's path leads to no clip; `base`, where it began, may be null.
void targetMissing(Player& player, Timeline* base, const char* path);

}  // namespace debug_calls
