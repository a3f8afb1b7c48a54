/*
 * Answers whether a timeline is moving by walking the chain of MovingTimeline entries on the
 * stack, innermost first, until one fits.
 */
#include "player/movie/moving.h"

#include "display/display_object.h"
#include "player/movie/timeline_thread.h"

bool isAnythingMoving(const Player& player) {
    return MovingTimeline::any([&](const TimelineThread& timeline) { return timeline.player == &player; });
}

bool isMoving(const DisplayObject& clip) {
    return MovingTimeline::any([&](const TimelineThread& timeline) {
        return timeline.displayObject && timeline.displayObject->isSelfOrDescendantOf(&clip);
    });
}
