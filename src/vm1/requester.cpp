#include "vm1/requester.h"

#include <algorithm>

#include "display/display_object.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie_thread.h"
#include "vm1/guest_listeners.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

MovieThread* movieBehind(GCWeakRef* reference) {
    return reference ? static_cast<MovieThread*>(reference->get()) : nullptr;
}

GCWeakRef* referenceTo(MovieThread* movie) {
    return movie ? GC::getWeakRef(movie) : nullptr;
}

MovieThread* guestBehind(const Ork1Object& object) {
    const auto* const made = dynamic_cast<const MadeOnRequest*>(object.ext->nativeObject.get());
    return made ? made->requester.guest() : nullptr;
}

// Null: it has gone.
MovieThread* makerOf(const Ork1Object& object) {
    const SecurityContext* const rights = object.securityContext;
    const auto& movies = object.player().loadedMovies;
    const auto isIt = [&](const MovieThread* movie) {
        return movie->displayObject && movie->securityContext == rights;
    };
    const auto found = std::find_if(movies.rbegin(), movies.rend(), isIt);
    return rights && found != movies.rend() ? *found : nullptr;
}

}  // namespace

Requester::Requester(Player& player, const TimelineThread* clip)
    : player(player),
      rights(player.rights.asker),
      version(getMovieVersion(player.currentMovie)),
      codeMovie_(referenceTo(clip ? clip->movie : player.currentMovie)),
      guest_(referenceTo(player.ork1->guestListeners->runningGuest())) {}

MovieThread* Requester::guest() const {
    MovieThread* const movie = movieBehind(guest_);
    return movie && movie->displayObject ? movie : nullptr;
}

MovieThread* Requester::place() const {
    MovieThread* const own = movieBehind(codeMovie_);
    return own && own->displayObject ? own : guest();
}

MovieThread* Requester::movie() const {
    MovieThread *const own = movieBehind(codeMovie_), *const guest = this->guest();
    return guest && guest != oldGuestMovieAround(own) ? guest : own;
}

Requester::Scope::Scope(const Requester& requester)
    : rights_(requester.player, requester.rights), movie_(requester.player, requester.movie()) {}

ListenerScope::ListenerScope(const Ork1Object& listener, MovieThread* guest)
    : movie_(listener.player(), listener.player().scriptRun.scriptDepth ? nullptr
                                : guest                                 ? guest
                                                                        : makerOf(listener)) {}

HandlerScope::HandlerScope(const Ork1Object& object) : HandlerScope(object, guestBehind(object)) {}

HandlerScope::HandlerScope(const Ork1Object& object, MovieThread* guest)
    : rights_(object.player(), object.securityContext), movie_(object, guest) {}
