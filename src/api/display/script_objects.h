// The script object of what the player has placed: which class it gets, making it, and the name by which the
// script object of its parent knows it.
#pragma once

class DisplayObject;

namespace ork2 {

class DisplayObjectObject;
class PlayerCodeContext;
class PlayerVmCore;

void createStage(PlayerCodeContext& context);

// Whose code makes the object's class. A movie of the first machine is made by its loader's.
PlayerCodeContext* contextFor(const DisplayObject& object);

// Constructs the class that the object's character is linked to, or the one of its kind. Null when there is
// none, or when the constructor has failed, which is reported.
enum class AddedEvents { kSend, kLeaveOut };
DisplayObjectObject* createScriptObjectFor(DisplayObject& object, AddedEvents events);
// The native object that the script object under construction is for, once; null when a script is
// constructing.
DisplayObject* takePendingDisplayObject(PlayerVmCore& core);

// The parent's script object gets a property of the child's name.
void nameIn(DisplayObjectObject* parent, const DisplayObject& child);
// A constructor may jump, and its timeline take the new object out. The next one of its name may be there
// then.
bool hasLeftAgain(const DisplayObject& object);

}  // namespace ork2
