// Events that go to every object that listens for them, wherever it is, without capture or bubble phase.
//
// Dispatchers are called in the order in which they began to listen; one that begins during a broadcast waits
// for the next. A broadcast does not start while the same one runs. Listening keeps no object alive.
#pragma once

#include <cstdint>
#include <vector>

class SecurityContext;

namespace ork2 {

class EventDispatcherObject;
class PlayerVmCore;
class ScriptObject;
class String;

enum class Broadcast : uint8_t {
    // To display objects
    kEnterFrame,
    kFrameConstructed,
    kExitFrame,
    kRender,  // only on the stage, after requestRender by code that the listener's may access both ways
    // To any dispatcher
    kActivate,
    kDeactivate,
    kAllComplete,  // only where trusted local code listens
};

// Without `target` each dispatcher is the event's target itself.
void broadcast(PlayerVmCore& core, Broadcast kind, ScriptObject* target = nullptr);

void requestRender(PlayerVmCore& core, SecurityContext& asker);

// False when no dispatcher has ever had a listener for the interned type, which saves asking each one.
bool anybodyListens(PlayerVmCore& core, const String* type);

// Those who hear of each frame, wherever they are, and so may do something by themselves.
std::vector<EventDispatcherObject*> frameListeners(PlayerVmCore& core);
bool hearsFrames(const EventDispatcherObject& dispatcher);
bool isSentInFrames(PlayerVmCore& core, const String* type);

// For a dispatcher that gets its first listener of a type and phase. Answers the ticket for its ListenerList.
uint32_t startListening(EventDispatcherObject& dispatcher, const String* type, bool capture);

}  // namespace ork2
