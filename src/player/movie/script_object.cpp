#include "display/display_list.h"
#include "player/calls/ork1.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/object/ork1_object.h"

static void makeScriptObject(TimelineThread& clip) {
    if (!clip.scriptObject) clip.scriptObject = ork1_calls::newClipObject(clip);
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
    ork1_calls::applyInitObject(*this);
    pendingInitObject = nullptr;
}
