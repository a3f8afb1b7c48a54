// The objects of zindo.events.Event and of its subclasses, whose further members are slots of scripts.
//
// Nothing clears an event after its dispatch. One that has a target is used up: dispatchEvent sends a clone.
//
// Who has had a hand in an event or has heard it may have kept it, and would learn from it of every object
// that it is sent on to. So one that isn't only of its target's site names that to code for which it is open,
// and to the sites that have sent the event there or hear of it. Those are noted by name: one mark, lifted
// while listeners of the event's own site run, would leave nothing to those of a third site at an object that
// both have been lent, to the sender, and to a listener that looks again in a timer.
#pragma once

#include "memory/collected_list.h"
#include "security/context.h"
#include "vm2/core/object.h"

namespace ork2 {

class EventDispatcherObject;

class EventObject : public ScriptObject {
  public:
    enum class Phase : uint8_t { kCapturing = 1, kAtTarget = 2, kBubbling = 3 };

    using ScriptObject::ScriptObject;

    bool isStopped() const { return propagationStopped || immediatePropagationStopped; }

    // Is it only of the object's site? All who have heard it know its target: that is no secret to those to
    // whom it is handed on, by its page or by them.
    bool staysAtHome(const ScriptObject& object) const {
        const bool isOfOneSite = !isOfSeveralSites && (!isHeardElsewhere || &object == target);
        return isOfOneSite && &object.toplevel() == &toplevel();
    }
    bool isNamedToCaller(const ScriptObject& object) const;
    void tell(Toplevel& site, ScriptObject& object);  // whose code may see it here from now on
    void handTo(Toplevel& hearer);                    // with its target and where it is
    // Of where the user comes from or goes to: it may lie beside all that the caller has to do with. Who is
    // told of an object hears of what is in it, too.
    bool tellsCallerOf(const EventDispatcherObject& related) const;

    // Of what the user does in a movie of the first machine, of which the Stage hears: only those who may
    // access that movie are told. Null for all other events.
    SecurityContext* actedIn() const { return notes() ? notes()->actedIn.get() : nullptr; }
    void setActedIn(SecurityContext& movie) { writableNotes().actedIn = &movie; }

    Member<String> type;  // interned; null until the constructor has run
    Member<ScriptObject> target, currentTarget;
    Phase eventPhase = Phase::kAtTarget;
    bool bubbles : 1 = false;
    bool cancelable : 1 = false;
    bool propagationStopped : 1 = false;
    bool immediatePropagationStopped : 1 = false;
    bool defaultPrevented : 1 = false;
    bool isOfSeveralSites : 1 = false;  // their code has made it
    bool isHeardElsewhere : 1 = false;  // by code of another site than its own

  private:
    struct Told {
        Member<Toplevel> site;
        Member<ScriptObject> object;
    };
    struct Notes final : GCFinalizable {  // few events have any
        Member<SecurityContext> actedIn;
        CollectedList<Told> told{GC::of(this)};
    };

    bool isToldTo(const Toplevel& site, const ScriptObject& object) const;
    Notes* notes() const { return payload<Notes>(notes_.get().word()); }
    Notes& writableNotes();

    AtomField notes_;  // under the tag of a box, which the collector follows without counting
};

class MouseEventObject final : public EventObject {
  public:
    using EventObject::EventObject;

    double localX = 0, localY = 0;  // pixels of the target
};

}  // namespace ork2
