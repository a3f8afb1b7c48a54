#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "foundation/platform_thread.h"

class Movie;
class Player;
class SocketBase;
class StreamRegistry;
class UrlLoad;

// A transfer or socket that platform callbacks find by its id.
//
// Any thread may set the two flags. Once both are set the registry deletes the item at its next purge, so
// setting the second one is the last thing that another thread does with it.
class RegisteredStream {
  public:
    RegisteredStream(StreamRegistry& registry, Player* owner);
    RegisteredStream(const RegisteredStream&) = delete;
    RegisteredStream& operator=(const RegisteredStream&) = delete;
    virtual ~RegisteredStream() = default;  // for the registry only, which still lists the item otherwise

    virtual UrlLoad* asUrlLoad() { return nullptr; }
    virtual SocketBase* asSocket() { return nullptr; }
    virtual void poll() {}      // moves it on; on the script thread, while no script runs
    virtual void shutdown() {}  // its player is being destroyed
    // Its movie or player is gone: a URL stream ends, a socket becomes closed.
    virtual void abandon() = 0;

    std::atomic<bool> done = true;     // it has nothing left to do, and no other thread works for it
    std::atomic<bool> closed = false;  // nobody waits for it any more
    const int32_t id;
    Player* owner;  // null once the player is gone

    bool isFinished() const { return done && closed; }

    // The movie that the item works for, or null. The collector does not see it:
    // `StreamRegistry::notifyMatching` must be called before the movie goes.
    Movie* movie() const { return reinterpret_cast<Movie*>(~hiddenMovie_); }
    void setMovie(Movie* movie) { hiddenMovie_ = ~reinterpret_cast<uintptr_t>(movie); }

  private:
    uintptr_t hiddenMovie_ = ~uintptr_t(0);  // complement of the address
};

// All transfers and sockets of the process. Any thread may look items up; the rest is for the script thread.
// No item is deleted while a `forEach` or another call that visits items is under way, so what they call may
// add, finish and purge items.
class StreamRegistry {
  public:
    RegisteredStream* find(int32_t id);  // null when it is closed

    // Deletes the finished items of this player and those without one.
    void purgeFinished(const Player* owner);
    // Abandons the URL streams of a player, or all items that work for a movie.
    void notifyMatching(const Player* owner);
    void notifyMatching(const Movie* movie);
    // The player is being destroyed: ends its items, waiting up to 2 seconds for other threads.
    void closeOwned(const Player* owner);

    // Calls `visit` with each item that is there now. A script error must not pass through it.
    template <class Visit>
    void forEach(Visit visit) {
        for (RegisteredStream* stream : beginWalk()) {
            visit(*stream);
        }
        endWalk();
    }

  private:
    friend class RegisteredStream;

    std::vector<RegisteredStream*> beginWalk();
    void endWalk();

    RecursiveMutex lock_;
    std::vector<RegisteredStream*> streams_;  // oldest first
    std::atomic<int32_t> lastId_ = 0;
    int walks_ = 0;
};
