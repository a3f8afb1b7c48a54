/*
 * Reads filters and blend modes from tags. MovieFilters frees its list when destroyed, so the list
 * must be used before then.
 */
#include "player/movie/filter_list.h"

#include "player/calls/bitmap.h"
#include "player/movie/tag_reader.h"
#include "raster/scan/blend_groups.h"

MovieFilters::~MovieFilters() {
    if (list_) bitmap_calls::freeFilters(list_);
}

DisplayObjectFilterList* MovieFilters::read(TagReader& reader) {
    return list_ = bitmap_calls::readFilters(reader);
}

uint8_t readBlendMode(TagReader& reader) {
    uint8_t mode = reader.readU8();
    // Modes from kBlendShader upwards become normal.
    return mode < kBlendShader ? mode : uint8_t{kBlendNormal};
}
