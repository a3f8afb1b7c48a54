#pragma once

#include <cairo.h>

#include "platform/host/font.h"

namespace host {

// The font at this size (the em in pixels) as lines of text are laid out with it; null for kNoFont. The
// caller destroys it.
cairo_scaled_font_t* scaledFont(FontId font, double size);

bool hasOutlines(cairo_scaled_font_t* font);  // fonts of coloured letters hold pictures of them

}  // namespace host
