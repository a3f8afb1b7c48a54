#pragma once

#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/movie_thread.h"

// A guest is a movie of the first machine that one of the second has loaded, or that has taken its place. Its
// scripts know nothing of what is around it, and take it for the movie of level 0: paths begin at it, whether
// or not it is on the stage.

inline bool isGuest(const DisplayObject& object) {
    if (!object.hasOwnTimeline()) return false;  // shapes and old texts share that of the clip around them
    const MovieThread* movie = object.timeline->movie;
    return object.timeline == movie && !movie->usesOrk2() && movie->parentMovie &&
           movie->parentMovie->usesOrk2();
}

// The guest that an object is in; null: it is in none.
inline DisplayObject* guestAround(DisplayObject* object) {
    while (object && !isGuest(*object)) object = object->parent;
    return object;
}

inline MovieThread* guestMovieAround(const TimelineThread* clip) {
    const DisplayObject* guest = clip ? guestAround(clip->displayObject) : nullptr;
    return guest ? guest->timeline->movie.get() : nullptr;
}

// What "_level0" and so on are for the scripts of a clip; null: there is no such level.
inline DisplayObject* levelSeenFrom(DisplayObject* clip, int32_t level) {
    DisplayObject* const guest = level == 0 ? guestAround(clip) : nullptr;
    if (guest) return guest;
    const MovieThread* movie = clip->player().findLevel(level);
    return movie ? movie->displayObject.get() : nullptr;
}

// The main movie of the scripts of a clip, which may have left its place; null: of the player.
inline MovieThread& mainMovieSeenFrom(const TimelineThread* clip, const Player& player) {
    DisplayObject* guest = clip ? guestAround(clip->displayObject) : nullptr;
    if (!guest && clip) guest = guestAround(clip->movie->displayObject);
    return guest ? *guest->timeline->movie : *player.rootMovie;
}
