/*
 * Keeps a list of all living EndsWithMovie objects, so that unloading a movie can stop those its
 * scripts made.
 */
#include "player/movie/ends_with_movie.h"

#include <utility>
#include <vector>

#include "player/movie/movie.h"

static std::vector<EndsWithMovie*> allEnding;  // the collector does not look in here

EndsWithMovie::EndsWithMovie(Movie* movie) : place_(uint32_t(allEnding.size())) {
    if (movie) movie_ = GC::getWeakRef(movie);
    allEnding.push_back(this);
}

EndsWithMovie::~EndsWithMovie() {
    // The last entry moves into the gap, so removal needs no search. For the last entry itself
    // this changes nothing.
    allEnding.back()->place_ = place_;
    allEnding[place_] = allEnding.back();
    allEnding.pop_back();
}

const Movie* EndsWithMovie::maker() const {
    return movie_ ? static_cast<const Movie*>(movie_->get()) : nullptr;
}

// Others may go meanwhile, and the last take their places.
void EndsWithMovie::endAllOf(const Movie& movie) {
    for (size_t i = allEnding.size(); i-- > 0;) {
        if (i >= allEnding.size() || !allEnding[i]->movie_ || allEnding[i]->movie_->get() != &movie) continue;
        // Cleared first, so maker() is already null within movieStopped().
        allEnding[i]->movie_ = nullptr;
        allEnding[i]->movieStopped();
    }
}
