/*
 * Turns what happens in the player into script events, through raiseEvent, which builds the event
 * object only once it knows that somebody on the chain listens. Plain events end there. Error
 * events, and status events of level "error", go on to look at the outcome, and kUnheard leads to
 * a line written with reportUnhandled. reportUnless gives that line an entry into scripts of its
 * own, after the dispatch has ended. reportIfError does the same reporting for an event object
 * that already exists.
 */
#include "api/events/raise.h"

#include <algorithm>

#include "api/events/error_events.natives.h"
#include "api/events/event.natives.h"
#include "api/events/media_events.natives.h"
#include "api/events/net_events.natives.h"
#include "api/events/text_events.natives.h"
#include "api/events/timer_event.natives.h"
#include "player/core/player.h"

namespace ork2 {
namespace {

PlayerVmCore& coreOf(const ScriptObject& object) {
    return PlayerVmCore::of(object.core());
}

// The short way to raiseEvent for an event that neither bubbles nor can be cancelled and needs no
// label. The arguments are captured by reference, which works because make() runs, if at all,
// before raiseEvent returns.
template <class... Arguments>
Raised raise(EventDispatcherObject& at, ApiClass eventClass, String* type, const Arguments&... arguments) {
    return raiseEvent(at, type, nullptr,
                      [&] { return constructEvent(at, eventClass, type, Flow::kAtTarget, arguments...); });
}

// A count too large for int32_t is clamped, not wrapped: 3,000,000,000 becomes 2,147,483,647,
// where a plain cast would give -1,294,967,296.
int32_t asByteCount(int64_t count) {
    int32_t clamped;
    clampInt64ToInt32(count, &clamped);
    return clamped;
}

// --- What nobody has heard

template <class Report>
void reportUnless(Raised outcome, EventDispatcherObject& at, Report report) {
    // kHeard and kPrevented both mean that a listener got the event, so neither is reported. The
    // report needs this entry because it may run script code, for instance to turn a thrown value
    // into a string.
    if (outcome == Raised::kUnheard) enterScripts(coreOf(at), nullptr, nullptr, report);
}

void reportText(EventDispatcherObject& at, ErrorArg what, String* text) {
    at.reportUnhandled(what, at.core().concatStrings({" text=", text}));
}

// `code` is an ErrorArg because one caller has a C string and the other a String*.
void reportCode(EventDispatcherObject& at, const char* className, ErrorArg code) {
    at.reportUnhandled(className, at.core().concatStrings({" level=error, code=", code}));
}

// `object` must hold an object, since it is dereferenced unchecked. Nothing is converted: a
// property holding the number 5 gives null, not "5". Reading may run a script's getter and
// therefore throw.
String* stringProperty(Atom object, String* name) {  // null when it is something else
    const Atom value = object.object()->toplevel().getPublicProperty(object, name);
    return value.isString() ? value.string() : nullptr;
}

// `status` has the properties "level" and "code".
void reportIfLevelIsError(EventDispatcherObject& at, const char* className, Atom status) {
    PlayerVmCore& core = coreOf(at);
    // The test for an object comes first because stringProperty relies on it. "code" is read only
    // after the level has matched, so its getter does not run for other levels.
    const String* level = status.isObject() ? stringProperty(status, core.name<"level">()) : nullptr;
    if (level && level->equalsLatin1("error"))
        reportCode(at, className, stringProperty(status, core.name<"code">()));
}

// Nothing derives `className` from `eventClass`; the caller must pass a pair that belongs
// together, as the name appears in the report.
void raiseError(EventDispatcherObject& at, ApiClass eventClass, const char* className, String* type,
                String* text) {
    reportUnless(raise(at, eventClass, type, text), at, [&] { reportText(at, className, text); });
}

}  // namespace

bool dispatchEventOfType(EventDispatcherObject& at, String* type, Flow flow, SecurityContext* actedIn) {
    const auto make = [&] { return constructEvent(at, EventNatives::kClass, type, flow); };
    return raiseEvent(at, type, nullptr, make, {}, actedIn) == Raised::kPrevented;
}

void dispatchEventToSubtree(EventDispatcherObject& top, String* type) {
    // Spares the walk through a whole subtree when no listener exists for the type. The recursion
    // repeats the test at each level.
    if (!anybodyListens(coreOf(top), type)) return;
    dispatchEventOfType(top, type);
    // Looked at after the dispatch to `top`, whose listeners may have changed its children: one
    // that they added is included.
    if (!top.nativeObject || !top.nativeObject->firstChild) return;

    // Listeners may rearrange the children.
    Unwound<CollectedList<Member<EventDispatcherObject>>> children(top.gc());
    children->reserve(8);
    // A child for which of() gives null is left out, and its own descendants with it, as the
    // recursion goes only through collected objects.
    for (const DisplayObject* child = top.nativeObject->firstChild; child; child = child->nextSibling) {
        if (EventDispatcherObject* object = EventDispatcherObject::of(*child)) children->add(object);
    }
    // With children A, B and C, when a listener of A removes B, B fails the parent test and C
    // still gets the event. A child added during this loop is not in the list and gets nothing.
    for (EventDispatcherObject* child : *children) {
        if (child->nativeObject && child->nativeObject->parent == top.nativeObject)
            dispatchEventToSubtree(*child, type);
    }
}

void dispatchActivityEvent(EventDispatcherObject& at, bool activating) {
    raise(at, ActivityEventNatives::kClass, coreOf(at).name<"activity">(), activating);
}

// Goes to raiseEvent directly because raise() passes no label; the other labelled events do the
// same.
void dispatchFullScreenEvent(EventDispatcherObject& at, bool fullScreen) {
    String* type = coreOf(at).name<"fullScreen">();
    raiseEvent(at, type, "[fullScreenEvent]", [&] {
        return constructEvent(at, FullScreenEventNatives::kClass, type, Flow::kAtTarget, fullScreen);
    });
}

void dispatchHTTPStatusEvent(EventDispatcherObject& at, int32_t status) {
    raise(at, HTTPStatusEventNatives::kClass, coreOf(at).name<"httpStatus">(), status);
}

// The two counts are clamped separately, so very large transfers lose their proportion:
// 3,000,000,000 of 4,000,000,000 bytes reads as 2,147,483,647 of 2,147,483,647.
void dispatchProgressEvent(EventDispatcherObject& at, String* type, int64_t bytesLoaded, int64_t bytesTotal) {
    raiseEvent(at, type, "[progressEvent]", [&] {
        return constructEvent(at, ProgressEventNatives::kClass, type, Flow::kAtTarget,
                              asByteCount(bytesLoaded), asByteCount(bytesTotal));
    });
}

void dispatchSampleDataEvent(EventDispatcherObject& at, double position, ScriptObject* data) {
    raise(at, SampleDataEventNatives::kClass, coreOf(at).name<"sampleData">(), position, data);
}

// The type is "complete", so a listener added under that common name receives a ShaderEvent here.
void dispatchShaderEvent(EventDispatcherObject& at, ScriptObject* bitmapData, ScriptObject* byteArray,
                         ScriptObject* vector) {
    raise(at, ShaderEventNatives::kClass, coreOf(at).name<"complete">(), bitmapData, byteArray, vector);
}

void dispatchSyncEvent(EventDispatcherObject& at, ScriptObject* changeList) {
    raise(at, SyncEventNatives::kClass, coreOf(at).name<"sync">(), changeList);
}

void dispatchTimerEvent(EventDispatcherObject& at, String* type) {
    raise(at, TimerEventNatives::kClass, type);
}

bool dispatchTextEvent(EventDispatcherObject& at, String* type, Flow flow, std::string_view text) {
    return raiseEvent(at, type, "[textEvent]", [&] {
               return constructEvent(at, TextEventNatives::kClass, type, flow, text);
           }) == Raised::kPrevented;
}

void dispatchDataEvent(EventDispatcherObject& at, String* type, std::string_view data) {
    raise(at, DataEventNatives::kClass, type, data);
}

void dispatchStatusEvent(EventDispatcherObject& at, const char* code, const char* level) {
    const Raised outcome = raise(at, StatusEventNatives::kClass, coreOf(at).name<"status">(), code, level);
    // The null test must come first, since a string_view cannot be made from a null pointer. Any
    // other level stays silent even when unheard. A null code goes to the event as it is, but is
    // reported as an empty text.
    if (level && level == std::string_view("error"))
        reportUnless(outcome, at, [&] { reportCode(at, "StatusEvent", code ? code : ""); });
}

void dispatchNetStatusEvent(EventDispatcherObject& at, ScriptObject* info) {
    reportUnless(raise(at, NetStatusEventNatives::kClass, coreOf(at).name<"netStatus">(), info), at, [&] {
        // Unlike the C strings of a status event, `info` is a script object whose getters may
        // throw. Such an error is swallowed, and nothing is reported then.
        tryScript(at.core(), Catch::kSwallow,
                  [&] { reportIfLevelIsError(at, "NetStatusEvent", Atom::fromObject(info)); });
    });
}

// A null text means that nothing is raised or reported.
void dispatchErrorEvent(EventDispatcherObject& at, String* text) {
    if (text) raiseError(at, ErrorEventNatives::kClass, "ErrorEvent", coreOf(at).name<"error">(), text);
}

void dispatchErrorEventById(EventDispatcherObject& at, ErrorId id) {
    dispatchErrorEvent(at, at.core().getErrorMessage(id));
}

void dispatchAsyncErrorEvent(EventDispatcherObject& at, std::string_view callbackName, Atom error) {
    PlayerVmCore& core = coreOf(at);
    String* type = core.name<"asyncError">();
    // Formatted before anybody is known to listen, because the path without an error value needs
    // the text too.
    String* text = core.formatErrorMessage(ErrorId::kCallbackFailed, {at.traits(), callbackName});
    // Without an error value no event is made, even for a listener; the listeners at `at` merely
    // decide whether the text is reported.
    if (error.isNullOrUndefined()) {
        if (!at.hasListenersFor(type)) reportText(at, "AsyncErrorEvent", text);
        return;
    }
    reportUnless(raise(at, AsyncErrorEventNatives::kClass, type, text, error), at, [&] {
        // The event carries text and error apart, while the report has to join them in one line.
        // Converting the error may call a script's toString.
        reportText(at, "AsyncErrorEvent", core.concatStrings({text, " error=", core.string(error)}));
    });
}

void dispatchIOErrorEvent(EventDispatcherObject& at, ErrorId id, const char* url) {
    PlayerVmCore& core = coreOf(at);
    String* message = core.formatErrorMessage(id);
    // Null and empty URLs count alike. With the message "M" and the URL "a.mp3" the event says "M
    // URL: a.mp3", but an unheard one is reported with "M" alone.
    String* text = url && *url ? core.concatStrings({message, " URL: ", url}) : message;
    reportUnless(raise(at, IOErrorEventNatives::kClass, core.name<"ioError">(), text), at,
                 [&] { reportText(at, "IOErrorEvent", message); });
}

void dispatchSecurityErrorEvent(EventDispatcherObject& at, ErrorId id, ErrorArg a, ErrorArg b, ErrorArg c) {
    PlayerVmCore& core = coreOf(at);
    raiseError(at, SecurityErrorEventNatives::kClass, "SecurityErrorEvent", core.name<"securityError">(),
               core.formatErrorMessage(id, {a, b, c}));
}

// Must be called inside an entry into scripts. isA takes in subclasses, so one branch covers the
// whole ErrorEvent family, and its report is headed by the event's type, not by a class name. A
// StatusEvent has level and code itself, a NetStatusEvent in its `info`. An event of another kind,
// or a text that is no string, reports nothing.
void reportIfError(EventDispatcherObject& at, EventObject& event) {
    PlayerVmCore& core = coreOf(at);
    const Atom value = event.atom();
    if (core.isA(value, ErrorEventNatives::kClass)) {
        if (String* text = stringProperty(value, core.name<"text">())) reportText(at, event.type.get(), text);
    } else if (core.isA(value, StatusEventNatives::kClass)) {
        reportIfLevelIsError(at, "StatusEvent", value);
    } else if (core.isA(value, NetStatusEventNatives::kClass)) {
        reportIfLevelIsError(at, "NetStatusEvent",
                             event.toplevel().getPublicProperty(value, core.name<"info">()));
    }
}

}  // namespace ork2
