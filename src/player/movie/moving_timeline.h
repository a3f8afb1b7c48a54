#pragma once

#include <utility>

#include "memory/unwind_scope.h"

class DisplayObject;
class Player;
class Timeline;

// A timeline moves while a frame of it, or a jump to one, is on the stack. What its clip holds then need not
// yet be what the frame has, and scripts that listen for removals may run.
bool isAnythingMoving(const Player& player);
// The clip, or something in it, has yet to get what its frame places. One that such a script has sent
// elsewhere has its new frame, though the old jump is still on the stack.
bool isInFrame(const DisplayObject& clip);

// On the stack for each timeline that does.
class MovingTimeline : UnwindScope {
  public:
    explicit MovingTimeline(const Timeline& timeline)
        : timeline(timeline), outer_(std::exchange(innermost_, this)) {}

    virtual bool isInFrame() const = 0;

    template <class Predicate>
    static bool any(Predicate predicate) {
        const MovingTimeline* moving = innermost_;
        while (moving && !predicate(*moving)) moving = moving->outer_;
        return moving;
    }

    const Timeline& timeline;

  protected:
    ~MovingTimeline() override { innermost_ = outer_; }

  private:
    static inline const MovingTimeline* innermost_ = nullptr;

    const MovingTimeline* const outer_;
};
