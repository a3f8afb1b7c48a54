/*
 * Runs queued scripts at once and lets a debugger hold one. callAndWait() keeps handling events
 * until post() delivers an answer. The wait also ends, with 0, once no debugger is attached.
 */
#include "player/core/player_worker.h"

#include "player/calls/debug.h"
#include "player/calls/local_connections.h"
#include "player/calls/ork1.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

bool PlayerWorker::isRunning() const {
    return debug_calls::isAttached(*player_);
}

void PlayerWorker::postRun(bool nested) {
    // A run may start inside another, so the outer state is put back afterwards.
    const bool outer = running_;
    running_ = true;
    ork1_calls::runActions(*player_, nested);
    if (!waiting_) debug_calls::resetStepping(*player_);
    ork1_calls::runQueuedCalls(*player_);
    running_ = outer;
    player_->setWorkerBusy(false);
}

int32_t PlayerWorker::callAndWait(int32_t key) {
    // A nested wait would overwrite the key and answer of the first, so it gets 0 at once.
    if (!isRunning() || waiting_) return 0;
    player_->setWorkerBusy(true);
    waiting_ = true;
    answered_ = false;
    key_ = key;
    ++waitCount_;
    local_connection_calls::beginWait(*player_);
    while (!answered_) {
        player_->handleEvents();
        if (!answered_) debug_calls::serviceWhileHalted(*player_);
        if (!isRunning()) endWait();  // the debugger has gone: the script goes on without it
    }
    local_connection_calls::endWait(*player_);
    --waitCount_;
    waiting_ = false;
    player_->setWorkerBusy(false);
    if (key == 0) debug_calls::scriptResumed(*player_);
    return answer_;
}

void PlayerWorker::post(int32_t value, int32_t key) {
    // The first answer with the current key wins; late or foreign ones are dropped.
    if (!waiting_ || answered_ || key != key_) return;
    answer_ = value;
    answered_ = true;
}

void PlayerWorker::endWait() {
    // Does nothing if an answer has already come.
    post(0, key_);
}
