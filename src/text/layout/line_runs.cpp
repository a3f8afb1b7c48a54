/*
 * Flattens the records of a line into runs of glyphs that look alike, placed from the line's
 * origin. Groups are walked recursively with origin and rotation added up on the way, so a run
 * needs no reference to the group it came from.
 */
#include "text/layout/line_runs.h"

#include <algorithm>

namespace layout {

using namespace fonts;

Offset Offset::moved(int32_t along, int32_t up, Rotation rotation) const {
    // A row for each quarter turn: 100 along and 20 up become (-20, 100) after one. 64 bits, as
    // the smallest int32_t has no negative; saturate() then limits the sum.
    const int64_t turned[4][2] = {
        {along, up}, {-int64_t(up), along}, {-int64_t(along), -int64_t(up)}, {up, -int64_t(along)}};
    const auto& [dx, dy] = turned[size_t(rotation) % 4];
    return {saturate(x + dx), saturate(y + dy)};
}

static void addRuns(std::vector<LineRun>& runs, const Paragraph& paragraph, const GlyphRun& source, int start,
                    int end, Offset origin, Rotation rotation) {
    for (int i = start; i < end;) {
        const GlyphRecord& first = source[i];
        if (const GlyphRun* group = first.group()) {
            addRuns(runs, paragraph, *group, 0, group->count(),
                    origin.moved(first.penX, first.penY, rotation), rotation + first.rotation);
        }
        // Graphics give no run, and a group is stepped over here once its content has been added.
        if (first.kind != RecordKind::kGlyph) {
            ++i;
            continue;
        }
        // The format is compared too, since rendering mode and stem hints come from the style it
        // leads to.
        const int runEnd =
            source.endOfSame(i, end, &GlyphRecord::kind, &GlyphRecord::font, &GlyphRecord::fontSize,
                             &GlyphRecord::color, &GlyphRecord::rotation, &GlyphRecord::format);
        const TextStyle& style = paragraph.styleOf(first);
        std::vector<LineRun::Glyph> glyphs;
        glyphs.reserve(size_t(runEnd - i));
        for (; i < runEnd; ++i)
            glyphs.push_back({origin.moved(source[i].penX, source[i].penY, rotation), source[i].code});
        runs.push_back({first.font, first.fontSize, first.color, rotation + first.rotation,
                        style.renderingMode, style.hintsStems, PackedTable(glyphs)});
    }
}

std::vector<LineRun> buildLineRuns(Paragraph& paragraph, const Line& line, Rotation lineRotation) {
    std::vector<LineRun> runs;
    addRuns(runs, paragraph, paragraph.run(), line.start, line.end, {}, lineRotation);
    std::ranges::reverse(runs);  // where letters overlap, the first one is on top
    return runs;
}

}  // namespace layout
