/*
 * Reads a button's records one by one into `placement`, which the next call overwrites. Newer
 * buttons carry colors, filters and blend modes within each record, older ones keep their colors
 * in a separate block that is read in step.
 */
#include "display/button_records.h"

#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "player/movie/tags.h"

ButtonRecordReader::ButtonRecordReader(const ButtonCharacter& button)
    : button_(button),
      reader_(button.data, 0, button.dataLength),
      colors_(button.colorTransforms, 0, button.colorTransformsLength) {
    if (button.tagCode == kTagButton2) reader_.readU16();  // where its code is
}

bool ButtonRecordReader::next() {
    constexpr uint8_t kHasFilters = 0x10, kHasBlendMode = 0x20;
    filters_.reset();
    placement = PlacementRecord();
    const uint8_t flags = reader_.readU8();
    if (!flags) return false;
    uses = flags & (kUp | kOver | kDown | kHitArea);
    placement.flags =
        PlacementRecord::kCharacter | PlacementRecord::kMatrix | PlacementRecord::kColorTransform;
    // Null for an unknown id; next() still answers true, so callers must check.
    placement.character = button_.movie->dictionary.find(reader_.readU16());
    placement.depth = reader_.readU16();
    reader_.readMatrix(&placement.matrix);
    if (button_.tagCode == kTagButton2) {
        reader_.readColorTransform(&placement.colorTransform, true);
    } else if (!colors_.atEnd()) {
        colors_.readColorTransform(&placement.colorTransform, false);
    }
    const bool version8 = getMovieVersion(button_.movie) >= 8;
    if (version8 && (flags & kHasFilters)) {
        placement.flags |= PlacementRecord::kFilters;
        // `placement` refers to what `filters_` holds, which the next call resets. Filters precede
        // the blend mode in the data, so they must be read first.
        placement.filters = filters_.emplace().read(reader_);
    }
    if (version8 && (flags & kHasBlendMode)) placement.blendMode = readBlendMode(reader_);
    return !reader_.truncated;
}
