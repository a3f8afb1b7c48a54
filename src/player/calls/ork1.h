#pragma once

#include <span>

#include "foundation/strings/byte_text.h"
#include "vm1/object/ork1_atom.h"

class DisplayObject;
class Movie;
class Ork1Machine;
class Ork1Object;
class Player;
class Timeline;
class UrlRequest;

// What the stage asks of the first script machine. vm1/calls.cpp answers, action_loop.cpp for its runs, and
// movie_clip_loader.cpp for what its listeners hear. Scripts may run in most of these.
namespace ork1_calls {

// --- The player. It has the machine from its constructor until only finalizers are left.
Ork1Machine* create(Player& player);
void destroy(Ork1Machine* machine);  // before its collector goes

// Runs what waits in the display list's queues. `nested`: from native code inside a run, to the end of the
// context that was pushed for it.
void runActions(Player& player, bool nested);
void runQueuedCalls(Player& player);  // those that were put off while a debugged script waited

// --- Rights
// Whether there is code of more than one domain; else the machine need not check what it accesses.
void domainsDiffer(Player& player, bool differ);
bool mayUseObject(Player& player, Ork1Object& object);  // the running code may

// --- What happens
// Sends a message to the listeners of a global object: "Key", "Mouse", "Selection" or "Stage".
void broadcast(Player& player, const char* object, const char* message,
               std::span<const Ork1Atom> arguments = {});
// Either may be null. The objects and the listeners of "Selection" hear of it.
void focusChanged(Player& player, DisplayObject* from, DisplayObject* to);
void movieOpened(Movie& movie);         // it has its header and its own rights
void movieLoaded(Movie& movie);         // nothing more will arrive, and its first frame has run
void movieStopped(const Movie& movie);  // it plays no more
void printClip(Player& player, const UrlRequest& request);  // the request's target

// --- Names
Ork1Atom makeName(Player& player, const char* text, int movieVersion);  // interned, for a movie like that

// What lies below a dragged clip, with "/". Null: its own main movie, or what its scripts cannot name.
OwnedText dropTargetPath(DisplayObject& dragged, Timeline& clip);

// --- Clips and their script objects
Ork1Object* newClipObject(Timeline& clip);
void clearClipObject(Ork1Object& object);  // of a movie that is used again
void applyInitObject(Timeline& clip);      // the members of clip.pendingInitObject
void initClipClass(Timeline& clip);        // runs the constructor of the clip's registered class
void refreshEventFlags(Timeline& clip);    // of its script object

// A member of a clip's script object, or inherited by it, as a boolean. Without one, or when it is undefined,
// the default.
bool boolMember(Timeline& clip, const char* name, bool defaultValue);
DisplayObject* hitArea(Timeline& clip);  // the clip that its "hitArea" names; or null

}  // namespace ork1_calls
