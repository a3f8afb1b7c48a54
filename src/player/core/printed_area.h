#pragma once

#include "foundation/geometry/rect.h"

class DisplayObject;

// Measures printed objects, in the twips of their parents. An object must be on the stage, and lie there as
// it will on the paper: while it is turned in space, masks cut it elsewhere.

// What a page shows of an object, if the script gives no area. What masks hide is left out: else the long
// hidden part of a scrolled list would push the part that is seen off the paper.
Rect pageAreaOf(DisplayObject& object);

// All that is in the object, also what masks hide. A scroll rectangle that a script has just set counts, as
// the page will show it.
Rect boundsOf(DisplayObject& object);
