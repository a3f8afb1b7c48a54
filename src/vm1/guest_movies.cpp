/*
 * Narrows down the movie that paths begin at by ever weaker evidence: the clip of the current
 * context, then the guest whose event is being run, then the rights of the asker matched against
 * the loaded movies.
 */
#include "vm1/guest_movies.h"

#include "display/action_queue.h"
#include "display/display_list.h"
#include "player/core/rights.h"
#include "security/context.h"
#include "vm1/guest_listeners.h"
#include "vm1/ork1_machine.h"

Movie& mainMovieOfCode(const Player& player) {
    const Ork1ActionContext* const context = player.displayList.actions.currentContext;
    Movie& main = mainMovieSeenFrom(context ? context->ownClipOrMovie() : nullptr, player);
    const SecurityContext* const rights = player.rights.asker;
    if (!main.usesOrk2() || !rights) return main;
    if (Movie* const guest = player.ork1->guestListeners->runningGuest()) return *guest;
    Movie* neighbour = nullptr;
    // Searched from the end of the list. The same security context wins at once; the first guest
    // of the same domain is only remembered, as an exact match may still follow.
    for (auto it = player.loadedMovies.rbegin(); it != player.loadedMovies.rend(); ++it) {
        Movie* const movie = *it;
        if (!movie->displayObject || !isOldGuest(*movie->displayObject)) continue;
        if (movie->securityContext == rights) return *movie;
        if (!neighbour && movie->securityContext->domainRecord() == rights->domainRecord()) neighbour = movie;
    }
    return neighbour ? *neighbour : main;
}
