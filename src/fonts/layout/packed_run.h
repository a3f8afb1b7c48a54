#pragma once

#include "fonts/layout/line_finisher.h"
#include "foundation/packed_table.h"

namespace fonts {

// A run at rest, in a twentieth of its room: most of what a record tells is as in the one before.
class PackedRun {
  public:
    explicit PackedRun(const GlyphRun& run);
    GlyphRun unpack() const;

    int count() const { return int(records_.count()); }
    FontError error() const { return error_; }

  private:
    PackedTable<GlyphBoundary> boundaries_;
    PackedTable<GlyphFields> records_;
    std::vector<std::pair<int, std::shared_ptr<const RecordExtras>>> extras_;  // by record
    PackedTable<uint32_t> atomTable_, wordTable_;
    int64_t characters_;
    FontError error_;
};

class PackedAtoms {
  public:
    PackedAtoms() = default;
    explicit PackedAtoms(AtomTable table);
    AtomTable unpack() const;

  private:
    PackedTable<AtomTable::Atom> atoms_;
    AtomTable rest_;
};

}  // namespace fonts
