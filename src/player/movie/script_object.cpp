#include "display/display_list.h"
#include "player/core/ork1_hooks.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

static void makeScriptObject(TimelineThread& clip) {
    if (!clip.scriptObject && ork1Hooks.newClipObject) clip.scriptObject = ork1Hooks.newClipObject(clip);
}

void TimelineThread::ensureScriptObject(MovieThread* newMovie, bool create) {
    movie = newMovie;
    if (create) makeScriptObject(*this);
}

void TimelineThread::attachScriptObject(DisplayList* list, bool create, bool registerTimeline) {
    displayList = list;
    if (registerTimeline) list->timelines.push(this);
    if (create) makeScriptObject(*this);
}

void TimelineThread::applyInitObject() {
    if (!pendingInitObject) return;
    if (ork1Hooks.applyInitObject) ork1Hooks.applyInitObject(*this);
    pendingInitObject = nullptr;
}
