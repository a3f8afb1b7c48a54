/*
 * Gives a timeline its movie or display list and, on request, its script object. An object that
 * exists is kept, so asking for it twice makes only one.
 */
#include "display/display_list.h"
#include "player/calls/ork1.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "vm1/object/ork1_object.h"

static void makeScriptObject(Timeline& clip) {
    if (!clip.scriptObject) clip.scriptObject = ork1_calls::newClipObject(clip);
}

void Timeline::ensureScriptObject(Movie* newMovie, bool create) {
    movie = newMovie;
    if (create) makeScriptObject(*this);
}

void Timeline::attachScriptObject(DisplayList* list, bool create, bool registerTimeline) {
    displayList = list;
    if (registerTimeline) list->timelines.push(this);
    if (create) makeScriptObject(*this);
}

void Timeline::applyInitObject() {
    if (!pendingInitObject) return;
    // The call gets only the clip, so the pending object is cleared after it, and later calls
    // return at once.
    ork1_calls::applyInitObject(*this);
    pendingInitObject = nullptr;
}
