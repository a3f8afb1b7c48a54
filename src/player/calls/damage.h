#pragma once

class GCFinalizable;
class Movie;

// What the stage tells the script machines of a movie that ends because it is damaged;
// api/integration/calls.cpp and vm1/builtins/clip/movie_clip_loader.cpp answer. Scripts may run.
namespace api_calls {
bool movieDamaged(Movie& movie);  // false: no script of this machine has loaded it
}
namespace ork1_calls {
void loadBroken(Movie& place, GCFinalizable& news);  // the movie's
}
