/*
 * Defines two kinds of fill that keep every default.
 */
#include "raster/fill_color_record.h"

const FillKind glyphFill = {};
const FillKind lcdGlyphFill = {};
