#include "player/movie/ends_with_movie.h"

#include <utility>
#include <vector>

#include "player/movie/movie_thread.h"

static std::vector<EndsWithMovie*> all;  // the collector does not look in here

EndsWithMovie::EndsWithMovie(MovieThread* movie) : place_(uint32_t(all.size())) {
    if (movie) movie_ = GC::getWeakRef(movie);
    all.push_back(this);
}

EndsWithMovie::~EndsWithMovie() {
    all.back()->place_ = place_;
    all[place_] = all.back();
    all.pop_back();
}

// Others may go meanwhile, and the last take their places.
void EndsWithMovie::endAllOf(const MovieThread& movie) {
    for (size_t i = all.size(); i-- > 0;) {
        if (i >= all.size() || !all[i]->movie_ || all[i]->movie_->get() != &movie) continue;
        all[i]->movie_ = nullptr;
        all[i]->movieStopped();
    }
}
