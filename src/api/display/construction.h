// From what timelines place to script objects, and the scripts of their frames.
//
// A timeline only queues. Once in each frame, and from version 10 on also after each jump, executeQueued
// constructs what is new and then runs the frame scripts, both in the order of the tree.
#pragma once

class DisplayObject;
class TimelineThread;

namespace ork2 {

class DisplayObjectObject;
class PlayerCodeContext;
class PlayerVmCore;

void createStage(PlayerCodeContext& context);

// Constructs the class that the object's character is linked to, or the one of its kind. Null when there is
// none, or when the constructor has failed, which is reported.
enum class AddedEvents { kSend, kLeaveOut };
DisplayObjectObject* createScriptObjectFor(DisplayObject& object, AddedEvents events);
// The native object that the script object under construction is for, once; null when a script is
// constructing.
DisplayObject* takePendingDisplayObject(PlayerVmCore& core);

void queueConstruction(DisplayObject& object);
void queueFrameScript(DisplayObject& clip);
// `jumping`: the clip whose jump asks for it. While a constructor runs, only what is in that clip goes on.
void executeQueued(PlayerVmCore& core, const DisplayObject* jumping = nullptr);

// What has left the tree plays on when a script may bring it back. Otherwise it stops at the end of the
// frame: it would be heard until the collector comes, and its scripts would miss their parent. Where the
// references do not tell, the collector comes soon.
void leftTree(DisplayObject& object);
void stopLostClips(PlayerVmCore& core);  // once in each frame

// --- What the stage reports

void frameEntered(TimelineThread& timeline);
void objectPlaced(DisplayObject& object);
void announceAdded(DisplayObject& object);    // "added", and "addedToStage" for all that is in it
void announceRemoved(DisplayObject& object);  // while it still has its parent
void removedByTimeline(DisplayObject& object);

}  // namespace ork2
