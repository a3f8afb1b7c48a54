// How the player raises an event at a dispatcher.
//
// No event object is made unless somebody would receive it, and no script error leaves these functions. They
// answer true when a listener has prevented the default action. An error event that nobody hears is shown to
// the user. Types are interned: `core.name<"complete">()`.
#pragma once

#include <string_view>

#include "api/events/broadcasts.h"
#include "api/events/dispatcher.h"
#include "api/integration/enter.h"
#include "api/integration/toplevel.h"

namespace ork2 {

enum class Flow : uint8_t { kAtTarget = 0, kBubbles = 1, kCancelable = 2, kBubblesCancelable = 3 };

// The arguments are those of the class's constructor behind type, bubbles and cancelable.
template <class... Arguments>
EventObject* constructEvent(EventDispatcherObject& at, ApiClass eventClass, String* type, Flow flow,
                            const Arguments&... arguments) {
    const bool bubbles = uint8_t(flow) & uint8_t(Flow::kBubbles),
               cancelable = uint8_t(flow) & uint8_t(Flow::kCancelable);
    return PlayerToplevel::of(&at).make<EventObject>(eventClass, type, bubbles, cancelable, arguments...);
}

enum class Raised { kUnheard, kHeard, kPrevented };

// Dispatches what `make()` answers. `label` names the work in samples, and may be null. `former`: see
// AncestorChain. `actedIn`: see EventObject.
template <class Make>
Raised raiseEvent(EventDispatcherObject& at, String* type, const char* label, Make make,
                  AncestorChain::Path former = {}, SecurityContext* actedIn = nullptr) {
    PlayerVmCore& core = PlayerVmCore::of(at.core());
    Raised outcome = Raised::kUnheard;
    if (!anybodyListens(core, type)) return outcome;
    enterScripts(core, label, nullptr, [&] {
        const AncestorChain chain(at, former);
        if (!at.willTriggerAny(type, chain)) return;
        outcome = Raised::kHeard;
        EventObject* event = make();
        if (actedIn) event->setActedIn(*actedIn);
        at.dispatchWithChain(*event, chain);
        if (event->defaultPrevented) outcome = Raised::kPrevented;
    });
    return outcome;
}

// --- Plain events

bool dispatchEventOfType(EventDispatcherObject& at, String* type, Flow flow = Flow::kAtTarget,
                         SecurityContext* actedIn = nullptr);
// To a display object and then to all that is in it, parents first. One that has left it meanwhile is passed
// over.
void dispatchEventToSubtree(EventDispatcherObject& top, String* type);

void dispatchActivityEvent(EventDispatcherObject& at, bool activating);
void dispatchFullScreenEvent(EventDispatcherObject& at, bool fullScreen);
void dispatchHTTPStatusEvent(EventDispatcherObject& at, int32_t status);
void dispatchProgressEvent(EventDispatcherObject& at, String* type, int64_t bytesLoaded, int64_t bytesTotal);
void dispatchSampleDataEvent(EventDispatcherObject& at, double position, ScriptObject* data);
void dispatchShaderEvent(EventDispatcherObject& at, ScriptObject* bitmapData, ScriptObject* byteArray,
                         ScriptObject* vector);
void dispatchSyncEvent(EventDispatcherObject& at, ScriptObject* changeList);
void dispatchTimerEvent(EventDispatcherObject& at, String* type);

// Texts are UTF-8.
bool dispatchTextEvent(EventDispatcherObject& at, String* type, Flow flow, std::string_view text);
void dispatchDataEvent(EventDispatcherObject& at, String* type, std::string_view data);

// --- Errors, and status events whose level may be "error"

void dispatchStatusEvent(EventDispatcherObject& at, const char* code, const char* level);
void dispatchNetStatusEvent(EventDispatcherObject& at, ScriptObject* info);
void dispatchErrorEvent(EventDispatcherObject& at, String* text);
void dispatchErrorEventById(EventDispatcherObject& at, ErrorId id);
void dispatchAsyncErrorEvent(EventDispatcherObject& at, std::string_view callbackName, Atom error);
void dispatchIOErrorEvent(EventDispatcherObject& at, ErrorId id, const char* url = nullptr);
void dispatchSecurityErrorEvent(EventDispatcherObject& at, ErrorId id, ErrorArg a = {}, ErrorArg b = {},
                                ErrorArg c = {});

// For an event of a script's own that nobody has heard. May throw.
void reportIfError(EventDispatcherObject& at, EventObject& event);

// With the modifier keys and the mouse's button as they are.
EventObject* constructMouseEvent(EventDispatcherObject& at, String* type, Flow flow, double localX,
                                 double localY, const ScriptObject* related, int32_t delta = 0);

// --- The user's work (raise_input.cpp). Targets and related objects are interactive display objects; a
// related one of another security domain is hidden. Modifier keys and the mouse's position are the player's.

void dispatchMouseEvent(EventDispatcherObject& at, String* type, Flow flow,
                        EventDispatcherObject* related = nullptr, int32_t delta = 0,
                        AncestorChain::Path former = {});
void dispatchKeyboardEvent(EventDispatcherObject& at, String* type, int32_t charCode, int32_t keyCode,
                           int32_t keyLocation, SecurityContext* actedIn);
bool dispatchFocusEvent(EventDispatcherObject& at, String* type, Flow flow, EventDispatcherObject* related,
                        int32_t keyCode = 0, SecurityContext* actedIn = nullptr);
// At a menu or at one of its items.
void dispatchContextMenuEvent(EventDispatcherObject& at, String* type, EventDispatcherObject* owner,
                              EventDispatcherObject* mouseTarget);

}  // namespace ork2
