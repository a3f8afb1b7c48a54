/*
 * Defines a constant fill kind whose members all keep their defaults.
 */
#include "raster/fill_color_record.h"

const FillKind perspectiveFill = {};
