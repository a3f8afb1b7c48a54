#pragma once

#include <cstdint>
#include <optional>

#include "display/placement_record.h"
#include "player/movie/filter_list.h"
#include "player/movie/tag_reader.h"

struct ButtonCharacter;

// The objects that a button of the first script machine is made of, and when each of them is there.
//
//     ButtonRecordReader records(button);
//     while (records.next()) ...
class ButtonRecordReader {
  public:
    enum Use : uint8_t { kUp = 1, kOver = 2, kDown = 4, kHitArea = 8 };  // the last one never shows

    explicit ButtonRecordReader(const ButtonCharacter& button);

    bool next();  // false at the end, also at that of damaged data
    bool damaged() const { return reader_.truncated; }

    uint8_t uses = 0;
    PlacementRecord placement;  // good until the next one; the depth counts from that of the button

    // Behind the last record: the code of a button that knows only its release.
    const TagReader& rest() const { return reader_; }

  private:
    const ButtonCharacter& button_;
    TagReader reader_, colors_;
    std::optional<MovieFilters> filters_;
};
