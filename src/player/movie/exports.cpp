#include "player/movie/exports.h"

#include "player/movie/movie_thread.h"
#include "security/context.h"

Character* findExportFor(SecurityContext* asker, const TimelineThread& timeline, const char* name) {
    for (const MovieThread* m = timeline.movie; m; m = m->parentMovie) {
        Character* const c = m->findExport(name);
        if (c && (!asker || !m->securityContext || asker->canAccess(m->securityContext))) return c;
    }
    return nullptr;
}
