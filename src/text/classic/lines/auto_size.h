#pragma once

#include "foundation/geometry/rect.h"

class TextField;

// The field's bounds. Those of a field that sizes itself are first put around its text.
Rect& updateLayout(TextField& field);

// For a field that begins to wrap. One that is narrow, around no text, becomes as wide as it was made.
void takeSidesBack(TextField& field);

// The layout in the area that the field ends up with: what scrolls, and what is seen, depends on its size.
void validateSizeAndLayout(TextField& field);
