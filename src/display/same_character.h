#pragma once

#include "player/movie/character.h"

// Whether an object that shows the one already looks as its timeline wants it with the other. What is a
// Bitmap to scripts has a character of its own for the placed picture, under the same number: a script may
// draw there.
inline bool isSameCharacter(const Character* shown, const Character* placed) {
    return shown == placed || (shown && placed && shown->kind == kPlacedBitmapKind && shown->ownedByObject &&
                               shown->movie == placed->movie && shown->id == placed->id);
}
