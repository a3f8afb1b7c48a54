#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "text/classic/text_format.h"
#include "text/classic/text_line.h"

class TextField;

// The size of text in whichever fonts the field uses, in its layout units.

const FontMetrics& ensureMetrics(TextField& field, TextFormatRecord& format);

// Before text in a device font that would not show its direction by itself, as a single bracket.
constexpr char16_t kRightwardMark = u'\u200E', kLeftwardMark = u'\u200F';

// Cells of one line and one font, as they are shown: a password's are stars. `mark` comes before them.
class ShownRun {
  public:
    ShownRun(TextField& field, const TextLine& line, int32_t from, int32_t to,  // at least one cell
             std::optional<char16_t> mark = {});
    ShownRun(TextFormatRecord& format, TextCells cells) : format(format), cells(cells), whole(cells) {}
    ShownRun(const ShownRun&) = delete;

    // Leaves these of its cells, at least one. They stay in their places among the others.
    void cut(int32_t from, int32_t to);
    TextCells before() const { return whole.first(cells.data() - whole.data()); }
    bool isOfOneFormat() const {
        return std::ranges::all_of(cells, [this](auto& cell) { return cell.format == cells[0].format; });
    }

    TextFormatRecord& format;  // of the first cell, before it was cut; the others are in the same font
    TextCells cells;
    TextCells whole;         // before it was cut
    char16_t following = 0;  // in the line
    std::optional<uint16_t> followingFormat;

  private:
    std::vector<TextCell> replaced_;
};

double measureText(TextField& field, const ShownRun& run);

// Whether a letter's place and shape depend on those around it: the fonts of the device are set so.
bool isSetByNeighbours(const TextField& field);

// Whether such letters may look otherwise beside others, or run left: from Hebrew to Mongolian, and in forms.
constexpr bool mayJoin(char16_t code) {
    return (code >= 0x590 && code < 0x1E00) || code >= 0xFB1D;
}

bool isTab(const TextField& field, const TextCell& cell);  // in a password it is a character like the others
// Where the run that begins at `from` ends: behind a tab, or before one or another format; `to` at the
// latest. Marks, and all that is joined to one letter, have its font. Only another font parts letters that
// may join, or anything in a line that has such letters and is not very long. Elsewhere each format is
// measured by itself.
int32_t endOfRun(const TextField& field, const TextLine& line, int32_t from, int32_t to);
