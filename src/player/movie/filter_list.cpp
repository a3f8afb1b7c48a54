#include "player/movie/filter_list.h"

#include "player/movie/movie_hooks.h"
#include "player/movie/tag_reader.h"
#include "raster/scan/blend_groups.h"

static void skipFilter(TagReader& reader) {
    // Types 4, 5 and 7 begin with counts; the sizes are those of what follows.
    static constexpr uint8_t kSizes[] = {23, 9, 15, 27, 19, 0, 80, 19};
    uint8_t type = reader.readU8();
    if (type >= sizeof kSizes) return;
    uint32_t size = kSizes[type];
    if (type == 4 || type == 7) {
        size += reader.readU8() * 5;
    } else if (type == 5) {
        uint32_t columns = reader.readU8();
        size = 8 + columns * reader.readU8() * 4 + 5;
    }
    reader.skipBytes(size);
}

MovieFilters::~MovieFilters() {
    if (list_) movieHooks.freeFilters(list_);
}

DisplayObjectFilterList* MovieFilters::read(TagReader& reader) {
    if (movieHooks.readFilters) return list_ = movieHooks.readFilters(reader);
    int count = reader.readU8();
    for (int i = 0; i < count && !reader.atEnd(); ++i) skipFilter(reader);
    reader.truncated = false;  // a short list is no damage: what is missing counts as 0
    return nullptr;
}

uint8_t readBlendMode(TagReader& reader) {
    uint8_t mode = reader.readU8();
    return mode < kBlendShader ? mode : uint8_t{kBlendNormal};
}
