#pragma once

#include "fonts/layout/line_finisher.h"
#include "foundation/packed_table.h"

namespace fonts {

// A run at rest, in a twentieth of its room: most of what a record tells is as in the one before.
class PackedRun {
  public:
    explicit PackedRun(GlyphRun&& run);
    GlyphRun unpack() const;

    int count() const { return int(records_.count()); }
    FontError error() const { return error_; }

  private:
    struct Component {  // of a ligature
        uint32_t record, index;
        uint16_t word, atom;
    };

    void packExtras(const GlyphRun& run);
    void unpackExtras(GlyphRun& run) const;

    PackedTable<GlyphBoundary> boundaries_;
    PackedTable<GlyphFields> records_;
    PackedTable<Component> components_;
    std::vector<std::pair<int, std::shared_ptr<const RecordExtras>>> otherExtras_;  // by record
    PackedTable<uint32_t> atomTable_, wordTable_;
    int64_t characters_;
    FontError error_;
};

class PackedAtoms {
  public:
    PackedAtoms() = default;
    explicit PackedAtoms(AtomTable table);  // of a line, whose extent the caller knows
    AtomTable unpack() const;

  private:
    PackedTable<AtomTable::Atom> atoms_;
    std::unique_ptr<const std::vector<AtomTable>> groups_;  // null: none
    int32_t right_ = 0;
};

}  // namespace fonts
