#pragma once

#include <utility>

#include "memory/unwind_scope.h"

class DisplayObject;
class Player;
class TimelineThread;

// A timeline moves while a frame of it, or a jump to one, is on the stack. What its clip holds then is not
// yet what the frame has, and scripts that listen for removals may run.
bool isAnythingMoving(const Player& player);
bool isMoving(const DisplayObject& clip);  // or something in it

// On the stack for each timeline that does.
class MovingTimeline : UnwindScope {
  public:
    explicit MovingTimeline(const TimelineThread& timeline)
        : timeline_(timeline), outer_(std::exchange(innermost_, this)) {}

    template <class Predicate>
    static bool any(Predicate predicate) {
        const MovingTimeline* moving = innermost_;
        while (moving && !predicate(moving->timeline_)) moving = moving->outer_;
        return moving;
    }

  protected:
    ~MovingTimeline() override { innermost_ = outer_; }

  private:
    static inline const MovingTimeline* innermost_ = nullptr;

    const TimelineThread& timeline_;
    const MovingTimeline* const outer_;
};
