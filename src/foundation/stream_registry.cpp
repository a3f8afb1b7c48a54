/*
 * Keeps the list of live transfers and sockets and decides when each is deleted. Items enter the
 * list from their constructor, and `purgeFinished` takes them out and deletes them. Visits go over
 * a copy of the list and raise `walks_`, which holds back deletion until `endWalk`. The lock
 * guards the list and that counter, and is not held while items are visited or destroyed.
 */
#include "foundation/stream_registry.h"

#include <algorithm>
#include <cassert>
#include <mutex>

#include "foundation/clock.h"
#include "memory/script_thread.h"

RegisteredStream::RegisteredStream(StreamRegistry& registry, Player* player)
    : id(++registry.lastId_), owner(player) {
    assert(script_thread::isCurrent());
    // Last: from here on other threads read it.
    std::lock_guard guard(registry.lock_);
    registry.streams_.push_back(this);
}

RegisteredStream* StreamRegistry::find(int32_t id) {
    std::lock_guard guard(lock_);
    auto found = std::find_if(streams_.begin(), streams_.end(),
                              [=](RegisteredStream* stream) { return stream->id == id && !stream->closed; });
    return found == streams_.end() ? nullptr : *found;
}

void StreamRegistry::purgeFinished(const Player* owner) {
    assert(script_thread::isCurrent());
    std::vector<RegisteredStream*> finished;
    {
        std::lock_guard guard(lock_);
        // A walk holds plain pointers to the items, so deleting one now would leave it dangling.
        if (walks_ > 0) {
            return;  // the next purge takes them
        }
        // One look at each item: other threads set its flags meanwhile.
        std::vector<RegisteredStream*> left;
        for (RegisteredStream* stream : streams_) {
            bool goes = stream->isFinished() && (!stream->owner || stream->owner == owner);
            (goes ? finished : left).push_back(stream);
        }
        streams_.swap(left);
    }
    // The items have left the list, so `find` cannot return them, and their destructors run
    // without the lock.
    for (RegisteredStream* stream : finished) {
        delete stream;
    }
}

void StreamRegistry::notifyMatching(const Player* owner) {
    forEach([=](RegisteredStream& stream) {
        if (stream.owner == owner && stream.asUrlLoad()) {
            stream.abandon();
        }
    });
}

void StreamRegistry::notifyMatching(const Movie* movie) {
    forEach([=](RegisteredStream& stream) {
        if (stream.movie() == movie) {
            // `movie()` still answers during `abandon`, because the link is cut only afterwards.
            stream.abandon();
            stream.setMovie(nullptr);
        }
    });
}

void StreamRegistry::closeOwned(const Player* owner) {
    assert(script_thread::isCurrent());
    constexpr int kPauseMs = 5, kLongestMs = 2000;
    // `waited` adds up the pauses alone, not the time spent in `poll`: at most 2000 / 5 = 400
    // sleeps.
    for (int waited = 0;; waited += kPauseMs) {
        bool allDone = true;
        forEach([&](RegisteredStream& stream) {
            if (stream.owner != owner) {
                return;
            }
            if (stream.asUrlLoad() && !stream.closed) {
                stream.abandon();
                stream.closed = true;
            }
            if (!stream.done) {
                stream.poll();  // what was sent at the last moment still goes out
            }
            // Read after `poll`, which may have finished the item.
            allDone &= stream.done;
        });
        if (allDone || waited >= kLongestMs) {
            break;
        }
        sleepMilliseconds(kPauseMs);
    }
    // What is still at work is deleted by a later purge, when it is done.
    forEach([=](RegisteredStream& stream) {
        if (stream.owner == owner) {
            if (!stream.done) {
                stream.shutdown();
            }
            stream.closed = true;
            // Without an owner the item suits a purge for any player, including the one below.
            stream.owner = nullptr;
        }
    });
    purgeFinished(owner);
}

std::vector<RegisteredStream*> StreamRegistry::beginWalk() {
    assert(script_thread::isCurrent());
    std::lock_guard guard(lock_);
    walks_++;
    // The copy is made under the lock; items added during the walk are not visited by it.
    return streams_;
}

void StreamRegistry::endWalk() {
    std::lock_guard guard(lock_);
    walks_--;
}
