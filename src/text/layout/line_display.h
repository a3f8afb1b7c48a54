#pragma once

#include "display/display_object.h"
#include "memory/collected_list.h"
#include "player/movie/movie.h"
#include "text/layout/line_runs.h"

namespace layout {

// A text line on the stage. Its inline graphics are its children.
class LineDisplay final : public DisplayObject {
  public:
    // In twips, `bounds` is the room that the line takes, whatever its glyphs do. It has no parent yet.
    static LineDisplay* create(Movie& movie, std::vector<LineRun> runs, const Rect& bounds);
    LineDisplay(std::vector<LineRun> runs, const Rect& bounds);

    void getCharacterBounds(bool, Rect* out) const override { *out = inkBounds_; }
    void ownBounds(Rect* out) const override { *out = bounds_; }
    void boundsThroughMatrix(const Matrix& toDevice, Rect* out) override;

    uint64_t size() const;  // with all that it owns

    const std::vector<LineRun> runs;

  private:
    const Rect bounds_;
    Rect inkBounds_;
    CollectedList<Member<Movie>> fontOwners_;  // keep the runs' fonts
};

}  // namespace layout
