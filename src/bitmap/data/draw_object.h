#pragma once

#include "foundation/geometry/rect.h"

class DisplayObject;
struct DrawContext;
struct Matrix;
class Player;
class RasterTarget;
class SecurityContext;

// Pictures that scripts take of the stage's objects.

// Makes of a script's matrix from twips to twips the one to draw with: from twips to the renderer's
// sub-pixels.
void scaleToSubpixels(const Player& player, Matrix* matrix);

// The rights of the first movie in the object, or in what masks it, whose pixels `reader` may not see. Null:
// it may see all.
SecurityContext* checkDrawAccess(SecurityContext* reader, DisplayObject& object);

// Draws the object with all that is in it, from its own space: where it stands, also in 3D, its colour
// transform, its blend mode and whether it is visible do not count. Context and clip are as for
// drawSurfaceToTarget(). The stage notices nothing. Gives the pixels that may have changed.
Rect drawObjectToTarget(RasterTarget& target, DisplayObject& object, const DrawContext& context,
                        const Rect& clip);
