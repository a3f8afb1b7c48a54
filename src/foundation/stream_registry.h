#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "foundation/platform_thread.h"

class MovieThread;
class Player;
class SocketBase;
class StreamRegistry;
class UrlStream;

// A transfer or socket that platform callbacks find by its id.
//
// Both flags may be set by any thread. Once both are, the registry deletes the item at its next purge, so
// setting the second one is the last thing a thread does with it.
class RegisteredStream {
  public:
    RegisteredStream(StreamRegistry& registry, Player* owner);
    virtual ~RegisteredStream() = default;  // only the registry deletes an item that it has seen
    RegisteredStream(const RegisteredStream&) = delete;
    RegisteredStream& operator=(const RegisteredStream&) = delete;

    virtual bool isFinished() const { return done && closed; }
    virtual UrlStream* asUrlStream() { return nullptr; }
    virtual SocketBase* asSocket() { return nullptr; }
    virtual void shutdown() {}  // its player is being destroyed
    // Its movie or player is gone: a URL stream fails (`onError`), a socket becomes closed.
    virtual void abandon() = 0;

    std::atomic<bool> done = true;     // nothing runs for it on another thread or in the platform
    std::atomic<bool> closed = false;  // nobody waits for it any more
    const int32_t id;

    Player* owner;  // null once the player is gone
    // The movie that the item works for, or null. Kept so that the collector does not see it; whoever
    // destroys the movie calls `StreamRegistry::notifyMatching` first.
    MovieThread* movie() const;
    void setMovie(MovieThread* movie);

  private:
    friend class StreamRegistry;
    uintptr_t hiddenMovie;  // complement of the address
};

// All transfers and sockets of the process. Items are deleted on the script thread only, by `purgeFinished`
// and `closeOwned`, and never while one of the walks below is under way.
class StreamRegistry {
  public:
    RegisteredStream* find(int32_t id);        // an item that is not closed
    RegisteredStream* findActive(int32_t id);  // despite its name: an item that is closed

    // Deletes the finished items of this player and those without one.
    void purgeFinished(const Player* owner);
    // Abandons the URL streams of a player, or everything that works for a movie.
    void notifyMatching(const Player* owner);
    void notifyMatching(const MovieThread* movie);
    // The player is being destroyed: ends its items, waiting at most 2 s for what runs elsewhere.
    void closeOwned(Player* owner);

    // Calls `visit` for each item present now; it may add, finish and purge items.
    template <class Visit>
    void forEach(Visit visit) {
        Walk walk(*this);
        for (RegisteredStream* stream : walk.streams) {
            visit(*stream);
        }
    }

  private:
    friend class RegisteredStream;
    // While one exists, purges leave everything in place.
    struct Walk {
        explicit Walk(StreamRegistry& registry);
        ~Walk();
        StreamRegistry& registry;
        std::vector<RegisteredStream*> streams;
    };

    int32_t link(RegisteredStream* stream);

    RecursiveMutex lock;
    std::vector<RegisteredStream*> streams;  // newest last
    int32_t lastId = 0;
    int walks = 0;
};
