// One load of a movie or an image, from its request until its listeners have heard that it is complete. A
// movie that no Loader has loaded has one, too.
//
// Most come whole before they begin. But a movie may show its first frames while the others still arrive, so
// what has arrived and what has been told do not follow each other.
#pragma once

#include <utility>

#include "api/display/objects.h"
#include "api/events/listeners.h"
#include "api/system/application_domain.h"
#include "player/movie/movie.h"

namespace ork2 {

struct Load final : GCFinalizable {
    explicit Load(Movie& movie) : movie(&movie) {}

    bool hasBegun() const { return DisplayObjectObject::of(movie->displayObject); }
    bool isAboutToBegin() const {  // all has come
        return movie->hasEnded() && !movie->hasFailed() && movie->displayObject && !hasBegun();
    }

    const Member<Movie> movie;
    Member<ApplicationDomainObject> domain;
    int32_t httpStatus = 0;  // 0: none
    bool transferFailed = false;

    bool hasArrived = false;   // whole
    bool isOvertaken = false;  // by the next one, which has not begun
    bool isForgotten = false;  // unloaded, though more of it arrives
    bool isTold = false;       // "init" has been sent, with this size
    int32_t width = 0, height = 0;

    std::pair<uint32_t, int32_t> reported;  // of the bytes, and how many there are
    Member<ListenerList> informed;          // of them, by a Loader
};

}  // namespace ork2
