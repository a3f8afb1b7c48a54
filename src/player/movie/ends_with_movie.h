#pragma once

#include <cstdint>

#include "memory/member.h"

class Movie;

// A base of what a movie's scripts make and what then goes on by itself: streams, connections, sockets,
// sounds that load. It ends without a word when that movie is unloaded, whoever still names it. A part of a
// collected object.
class EndsWithMovie {
  public:
    static void endAllOf(const Movie& movie);

    EndsWithMovie(const EndsWithMovie&) = delete;
    EndsWithMovie& operator=(const EndsWithMovie&) = delete;

  protected:
    explicit EndsWithMovie(Movie* movie);  // null: only the player's end is its own
    ~EndsWithMovie();
    const Movie* maker() const;  // null: it has ended

  private:
    virtual void movieStopped() = 0;

    Member<GCWeakRef> movie_;
    uint32_t place_;  // among all
};
