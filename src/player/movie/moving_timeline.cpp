/*
 * Asks the moving timelines on the stack, innermost first, about a player or a clip.
 */
#include "player/movie/moving_timeline.h"

#include "display/display_object.h"
#include "player/movie/timeline.h"

bool isAnythingMoving(const Player& player) {
    return MovingTimeline::any(
        [&](const MovingTimeline& moving) { return moving.timeline.player == &player; });
}

bool isInFrame(const DisplayObject& clip) {
    return MovingTimeline::any([&](const MovingTimeline& moving) {
        // A timeline may be without a display object; such a one matches no clip.
        const DisplayObject* const object = moving.timeline.displayObject;
        return moving.isInFrame() && object && object->isSelfOrDescendantOf(&clip);
    });
}
