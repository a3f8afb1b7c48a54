/*
 * Searches the timeline's movie and then its parents outwards, passing over exports the asker
 * cannot access; a null asker may see all.
 */
#include "player/movie/exports.h"

#include "player/movie/movie.h"
#include "security/context.h"

Character* findExportFor(SecurityContext* asker, const Timeline& timeline, const char* name) {
    for (const Movie* m = timeline.movie; m; m = m->parentMovie) {
        Character* const c = m->findExport(name);
        if (c && (!asker || !m->securityContext || asker->canAccess(m->securityContext))) return c;
    }
    return nullptr;
}
