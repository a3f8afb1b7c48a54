/*
 * Notes who starts something that goes on by itself, and puts those rights and that movie in force
 * again when its script is called later. A Requester reads the player's current state, so it must
 * be made while the asking code still runs. The scopes take their movie from it, or from the
 * called object, and hold it until they end.
 */
#include "vm1/requester.h"

#include <algorithm>

#include "display/display_object.h"
#include "player/core/rights.h"
#include "player/core/script_run.h"
#include "player/movie/movie.h"
#include "vm1/guest_listeners.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

namespace {

// The cast is unchecked: the references come from referenceTo(), which takes only movies.
Movie* movieBehind(GCWeakRef* reference) {
    return reference ? static_cast<Movie*>(reference->get()) : nullptr;
}

GCWeakRef* referenceTo(Movie* movie) {
    return movie ? GC::getWeakRef(movie) : nullptr;
}

Movie* guestBehind(const Ork1Object& object) {
    const auto* const made = dynamic_cast<const MadeOnRequest*>(object.ext->nativeObject.get());
    return made ? made->requester.guest() : nullptr;
}

// Null: it has gone.
Movie* makerOf(const Ork1Object& object) {
    const SecurityContext* const rights = object.securityContext;
    const auto& movies = object.player().loadedMovies;
    const auto isIt = [&](const Movie* movie) {
        return movie->displayObject && movie->securityContext == rights;
    };
    // Movies may share a context; the last in the list wins. Null rights would match a movie that
    // has none, so they give null.
    const auto found = std::find_if(movies.rbegin(), movies.rend(), isIt);
    return rights && found != movies.rend() ? *found : nullptr;
}

}  // namespace

Requester::Requester(Player& player, const Timeline* clip)
    : player(player),
      rights(player.rights.asker),
      version(getMovieVersion(player.currentMovie)),
      codeMovie_(referenceTo(clip ? clip->movie : player.currentMovie)),
      guest_(referenceTo(player.ork1->guestListeners->runningGuest())) {}

Movie* Requester::guest() const {
    Movie* const movie = movieBehind(guest_);
    // A movie can outlive its displayObject, so a live reference alone is not enough.
    return movie && movie->displayObject ? movie : nullptr;
}

Movie* Requester::place() const {
    Movie* const own = movieBehind(codeMovie_);
    return own && own->displayObject ? own : guest();
}

Movie* Requester::movie() const {
    Movie *const own = movieBehind(codeMovie_), *const guest = this->guest();
    // Unlike in place(), the code's own movie counts here even without its displayObject.
    return guest && guest != oldGuestMovieAround(own) ? guest : own;
}

Requester::Scope::Scope(const Requester& requester)
    : rights_(requester.player, requester.rights), movie_(requester.player, requester.movie()) {}

ListenerScope::ListenerScope(const Ork1Object& listener, Movie* guest)
    : movie_(listener.player(), listener.player().scriptRun.scriptDepth ? nullptr
                                : guest                                 ? guest
                                                                        : makerOf(listener)) {}

HandlerScope::HandlerScope(const Ork1Object& object) : HandlerScope(object, guestBehind(object)) {}

// The rights are set before the movie and outlast it, by the order of the members.
HandlerScope::HandlerScope(const Ork1Object& object, Movie* guest)
    : rights_(object.player(), object.securityContext), movie_(object, guest) {}
