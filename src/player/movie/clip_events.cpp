/*
 * Queues what a clip does on an event: first the matching records of its placement, then the
 * method of its script object. A queue that the caller hands over wins; without one, the event and
 * `defer` choose among those of the display list. runConstructEvent hands over the queue of a new
 * context, so that its work runs at once and apart from the rest.
 */
#include <bit>

#include "display/action_queue.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "player/calls/storage.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"
#include "vm1/object/ork1_scope.h"

bool Timeline::dispatchClipEvent(ClipEvent event, uint8_t keyCode, bool defer, ActionQueue* queue) {
    if (!displayList || !movie || movie->usesOrk2()) return false;
    const bool initializes = event == kInitializeEvent;
    auto target = [&](Ork1Actions::Queue usual) -> ActionQueue* {
        if (queue) return queue;
        return displayList->actions.actionQueues[initializes ? Ork1Actions::kInitQueue : usual];
    };
    bool queued = false;

    if (clipActions && (clipActions->eventFlags() & event)) {
        ActionQueue* codeQueue = target(defer ? Ork1Actions::kDeferredQueue : Ork1Actions::kMainQueue);
        ClipActions::Iterator records(*clipActions);
        for (ClipActions::Record record; records.next(&record);) {
            if (!(record.eventFlags & event)) continue;
            // The mask only says that the record waits for a key; which one is stored beside it.
            if (event == kKeyPressEvent && record.keyCode != keyCode) continue;
            displayList->queueActions(codeQueue, record.code, record.offset, this, -1,
                                      clipActions->securityContext, nullptr, record.length);
            queued = true;
        }
    }
    // Placed code hears every key, methods only those for their object. The settings panel has them all.
    const bool isForOthers = (event & (kKeyDownEvent | kKeyUpEvent)) &&
                             displayObject != player->input.focus.object &&
                             displayObject != storage_calls::panel(*player);
    // A method is queued without code, by the number of its event: kMouseDownEvent, 0x10, gives 4.
    // Placed code has -1 there. `defer` does not matter for methods.
    if (scriptObject && (scriptObject->eventFlags & event) && getMovieVersion(movie) > 5 && !isForOthers) {
        displayList->queueActions(target(Ork1Actions::kMainQueue), nullptr, 0, this,
                                  std::countr_zero<uint32_t>(event), nullptr, nullptr, ActionEntry::kOpenEnd);
        queued = true;
    }
    return queued;
}

void Timeline::runConstructEvent() {
    // Without a handler no context is made.
    if (!(classEventFlags() & kConstructEvent)) return;
    auto* context = gcNew<Ork1ActionContext>(player->gc, 0, player);
    if (!context) return;
    displayList->actions.pushActionContext(context);
    dispatchClipEvent(kConstructEvent, 0, false, context->queue);
    player->runActions(true);
}
