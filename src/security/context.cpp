#include "security/context.h"

#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/ork1_object.h"

// Every movie is one of this machine that the user trusts, and all of them share one domain.
SecurityContext* contextForMovie(Player& player, int32_t version, bool usesOrk2) {
    if (!player.localDomain) player.localDomain = gcNew<DomainRecord>(player.gc, 0);
    auto* context = gcNew<SecurityContext>(player.gc, 0);
    if (!context) return nullptr;
    context->record = player.localDomain;
    context->origin = context;
    context->version = version;
    context->usesOrk2 = usesOrk2;
    return context;
}
