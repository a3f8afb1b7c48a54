// From what timelines place to script objects, and the scripts of their frames.
//
// A timeline only queues. Once in each frame, and from version 10 on also after each jump, the queues run:
// what is new is constructed, and then the frame scripts run, both in the order of the tree. Between and
// after them all who listen hear "frameConstructed" and "exitFrame". Input and what arrives only run the
// queues.
#pragma once

class DisplayObject;
class Timeline;

namespace ork2 {

class PlayerVmCore;

void queueConstruction(DisplayObject& object);
// Of a movie of the first machine that a Loader has loaded, before its first frame's scripts run: they find
// it where it is shown.
void constructGuest(DisplayObject& root);
void queueFrameScript(DisplayObject& clip);
enum class FrameEvents { kSend, kLeaveOut };
void executeQueued(PlayerVmCore& core, FrameEvents events);
// While a constructor runs or another clip moves, only what is in the clip that has jumped goes on.
void executeAfterJump(PlayerVmCore& core, DisplayObject& clip);

// --- What the stage reports

void frameEntered(Timeline& timeline);
void objectPlaced(DisplayObject& object);
void announceAdded(DisplayObject& object);    // "added", and "addedToStage" for all that is in it
void announceRemoved(DisplayObject& object);  // while it still has its parent
void removedByTimeline(DisplayObject& object, bool inJumpBack);

}  // namespace ork2
