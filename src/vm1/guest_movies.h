#pragma once

#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/movie.h"

// An old guest is a movie of the first machine that one of the second has loaded, or that has taken its
// place. Its scripts know nothing of what is around it, and take it for the movie of level 0: paths begin at
// it, whether or not it is on the stage.

inline bool isOldGuest(const DisplayObject& object) {
    if (!object.hasOwnTimeline()) return false;  // shapes and old texts share that of the clip around them
    const Movie* movie = object.timeline->movie;
    return object.timeline == movie && !movie->usesOrk2() && movie->parentMovie &&
           movie->parentMovie->usesOrk2();
}

// The old guest that an object is in; null: it is in none.
inline DisplayObject* oldGuestAround(DisplayObject* object) {
    while (object && !isOldGuest(*object)) object = object->parent;
    return object;
}

inline Movie* oldGuestMovieAround(const Timeline* clip) {
    const DisplayObject* guest = clip ? oldGuestAround(clip->displayObject) : nullptr;
    return guest ? guest->timeline->movie.get() : nullptr;
}

// What "_level0" and so on are for the scripts of a clip; null: there is no such level.
inline DisplayObject* levelSeenFrom(DisplayObject* clip, int32_t level) {
    DisplayObject* const guest = level == 0 ? oldGuestAround(clip) : nullptr;
    if (guest) return guest;
    const Movie* movie = clip->player().findLevel(level);
    return movie ? movie->displayObject.get() : nullptr;
}

// The clip around a clip, for its scripts; null: there is none.
inline DisplayObject* parentSeenFrom(const DisplayObject& clip) {
    return clip.parent && clip.parent->timeline && !isOldGuest(clip) ? clip.parent.get() : nullptr;
}

// The main movie of the scripts of a clip, which may have left its place; null: of the movie whose code runs.
inline Movie& mainMovieSeenFrom(const Timeline* clip, const Player& player) {
    if (!clip) clip = player.currentMovie;
    DisplayObject* guest = clip ? oldGuestAround(clip->displayObject) : nullptr;
    if (!guest && clip) guest = oldGuestAround(clip->movie->displayObject);
    return guest ? *guest->timeline->movie : *player.rootMovie;
}

// Where paths begin for the code that runs, or that the player is about to call. Classes outlive the guest
// that has brought them: when the player calls one of their functions, it runs in the guest that has come
// after that one, of the same file if possible.
Movie& mainMovieOfCode(const Player& player);
