#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

struct Character;
class DisplayObject;
struct MouseRules;
class Movie;
class Player;
class Timeline;

// What the stage tells the second script machine about movies, frames and display objects;
// api/integration/calls.cpp answers, and api/media/sound_channel.cpp for sounds. Scripts may run in most of
// these, and no error of theirs comes out.
namespace api_calls {

// --- The player. These do nothing until a movie has needed the machine.
void executeQueued(Player& player);  // constructors and frame scripts
void finishFrame(Player& player);    // the same, with the events that each frame has once
// What may still do something by itself, though no script reaches it; as words.
std::vector<uint32_t> blocksToSpare(const Player& player);
void serviceSounds(Player& player);  // asks for samples, and tells of sounds that have ended
bool isRunning(const Player& player);
int runningVersion(const Player& player);  // whose rules the running code follows; 0: none runs
void abortScripts(Player& player);         // the content is bad
void pauseWatchdog(Player& player, bool pause);
void reset(Player& player);
void destroy(Player& player);

// --- Movies of both machines
void movieOpened(Movie& movie);                  // it has its header and its own rights
void movieRefused(Movie& movie);                 // its own rights do not go with those of its loader
void dataArrived(Movie& movie);                  // before the frames in it run
void frameReached(Movie& movie, int32_t frame);  // of its main timeline, before the frame runs
void movieStarted(Movie& movie);                 // one that a script has loaded has run its first frame
void movieLoaded(Movie& movie);                  // nothing more will arrive
void movieStopped(Movie& movie);
void movieLeft(Movie& movie);  // its place for good: no script brings it back

// --- Its own movies and their objects
Character* characterOfClass(Movie& movie, const char* className);  // null: none
void frameEntered(Timeline& timeline);
void objectPlaced(DisplayObject& object);
// Out of the list, but it still has its parent.
void removedByTimeline(DisplayObject& object, bool inJumpBack);

// --- Objects that have a script object
void addedToParent(DisplayObject& object);
void removedFromParent(DisplayObject& object);  // before it leaves
void releaseObject(DisplayObject& object);      // it goes away, and the script object stays without it
void showButtonState(DisplayObject& button);    // the one that it has just taken
void contentReplaced(DisplayObject& object);  // a text, button or picture shows another character of its kind
void mouseRules(const DisplayObject& object, MouseRules* out);
std::array<DisplayObject*, 3> buttonStates(const DisplayObject& button);  // up, over and down; null: none
std::optional<bool> preference(const DisplayObject& object,
                               const char* name);  // "tabEnabled" and the like, if set

}  // namespace api_calls
