#pragma once

#include "fonts/cff/outline_builder.h"

namespace fonts::cff {

// Draws one glyph; gives its advance in the font's units. A charstring that breaks a rule, nests subroutines
// more than ten deep or does not come to an end is malformed.
Fix16 runCharstring(FontError& error, const CffFont& font, const CffPrivate& values, Glyph glyph,
                    OutlineBuilder& outline);

}  // namespace fonts::cff
