#pragma once

#include "memory/unwind_scope.h"
#include "player/core/player.h"

// While it lives, names and texts follow the rules of that movie, and what code without a clip asks for is
// looked for in it. The first machine sets the same for the code that it runs.
class ScopedMovie final : private UnwindScope {
  public:
    ScopedMovie(Player& player, Movie* movie)  // null changes nothing
        : player_(player), before_(player.currentMovie) {
        if (movie) player.currentMovie = movie;
    }
    ~ScopedMovie() override { player_.currentMovie = before_; }

  private:
    Player& player_;
    Movie* const before_;
};
