// The base of every object that receives events: its listeners, and the way of an event through the display
// tree.
//
// Listeners may do anything: add and remove listeners, move objects, dispatch again. The way of an event is
// fixed before the first of them runs, and an error in one is reported and ends only that one. The player
// raises events through raise.h and broadcasts.h.
#pragma once

#include <span>

#include "api/events/event.h"
#include "display/display_object.h"
#include "security/context.h"
#include "vm2/core/errors.h"
#include "vm2/exec/call_stack.h"

class Movie;

namespace ork2 {

class EventDispatcherObject;
class ListenerList;
class PlayerVmCore;
struct Listener;

// A display object and its ancestors, from the inside out, as far as they and it may access each other. Empty
// for any other dispatcher. For the stack only.
class AncestorChain {
  public:
    using Path = std::span<const Member<EventDispatcherObject>>;

    // `former`: the object and what was around it before it left the tree; empty: as they are now.
    explicit AncestorChain(EventDispatcherObject& start, Path former = {});
    AncestorChain(const AncestorChain&) = delete;
    AncestorChain& operator=(const AncestorChain&) = delete;

    std::span<EventDispatcherObject* const> objects() const { return {objects_, size_}; }

  private:
    static constexpr uint32_t kLocalRoom = 16;

    void append(EventDispatcherObject* object);

    EventDispatcherObject** objects_ = local_;
    uint32_t size_ = 0, room_ = kLocalRoom;
    EventDispatcherObject* local_[kLocalRoom];
};

class EventDispatcherObject : public ScriptObject {
  public:
    // A LoaderInfo is shared by two security domains, and does not tell one of the other's listeners.
    enum class Reader { kPlayer, kScript };

    EventDispatcherObject(VTable* vtable, ScriptObject* prototype);
    ~EventDispatcherObject() override;

    static EventDispatcherObject* of(const DisplayObject& object) {  // or null
        return static_cast<EventDispatcherObject*>(object.ork2Object());
    }

    // Types are interned.
    void addListener(String* type, bool capture, ScriptObject* function, int32_t priority, bool weak);
    void removeListener(String* type, bool capture, const ScriptObject* function);
    void removeListenersOfMovie(const Movie* movie);
    ListenerList* getListenerList(const String* type, bool capture) const;  // null without listeners

    virtual bool hasListenersFor(const String* type, Reader reader = Reader::kPlayer);
    bool willTriggerAny(const String* type, const AncestorChain& chain, Reader reader = Reader::kPlayer);
    // Capture, target and bubble phase. Throws error 2094 where dispatches nest too deep on a display object.
    void dispatchWithChain(EventObject& event, const AncestorChain& chain);
    virtual void invokeListeners(EventObject& event);  // those of this object, for the event's phase

    // What events name as their target: another object, when this one dispatches on its behalf.
    ScriptObject* effectiveTarget() { return target_ ? target_.get() : this; }
    EventDispatcherObject* displayTarget();  // the same when it is a display object, else null
    bool isOnStage();

    // Shown with an error event that nobody listens to.
    void captureCreationStack();
    void reportUnhandled(ErrorArg what, String* details);

    uint64_t size() const override;

    // Both null unless this is a display object, whose native half may be missing too.
    Member<DisplayObject> nativeObject;
    Member<SecurityContext> creatorContext;  // of the code that has constructed it

  protected:
    virtual bool hidesForeignListeners() const { return false; }
    void callListeners(std::span<const Listener> listeners, EventObject& event);

  private:
    friend struct EventDispatcherNatives;

    template <class Predicate>
    void removeListenersIf(String* type, bool capture, Predicate unwanted);
    ListenerList* writableList(String* type, bool capture, ListenerList* list);
    template <class Visit>
    void forEachList(Visit visit) const;
    void flowThrough(EventObject& event, std::span<EventDispatcherObject* const> ancestors);

    Hashtable lists_[2] = {};  // type to ListenerList, by `capture`
    Member<ScriptObject> target_;
    Member<StackTrace> creationStack_;
    int32_t dispatchDepth_ = 0;
    bool recursionReported_ = false;
};

// May the code of one use what belongs to the other? A refusal is not logged.
bool mayAccessQuietly(SecurityContext& asker, SecurityContext& owner);
bool canAccessEachOther(SecurityContext& a, SecurityContext& b);

}  // namespace ork2
