// Turns what the mouse does into events: it remembers the object that the mouse is over, the one on which its
// button went down, and the last click.
#pragma once

#include "api/integration/core.h"
#include "foundation/clock.h"
#include "memory/collected_list.h"
#include "memory/survey.h"
#include "player/calls/events.h"

namespace ork2 {

class EventDispatcherObject;
class InteractiveObjectObject;

class MouseTracker final : public ApiService {
  public:
    explicit MouseTracker(PlayerVmCore& core);
    ~MouseTracker() override;

    void handle(event_calls::Mouse event, int32_t wheelDelta);
    void leaveOutOf(GCSurvey& survey);  // who was under the mouse is not needed for that

  private:
    using Path = CollectedList<Member<EventDispatcherObject>>;

    InteractiveObjectObject* findTarget() const;
    void moveOnto(InteractiveObjectObject* target);
    void release(InteractiveObjectObject& target);

    // The object under the mouse and those around it, from the inside out, as they were when it came there:
    // one that loses its child under the mouse still hears that the mouse leaves it.
    Path hovered_;
    Member<GCWeakRef> pressed_;
    Point pressedAt_, clickedAt_;  // window pixels
    Member<GCWeakRef> clicked_;    // both may go, though nothing else is clicked
    Moment clickTime_;
};

}  // namespace ork2
