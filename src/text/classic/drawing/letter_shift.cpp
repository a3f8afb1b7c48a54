#include "text/classic/drawing/letter_shift.h"

#include "text/classic/aa/glyph_draw_context.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

// Each word is moved with the blank behind it, to be as wide as it is laid out.
std::vector<double> refittedAdvances(const TextField& field, const ShownRun& run) {
    std::vector<double> advances;
    size_t word = 0;
    double wanted = 0, width = 0;
    const auto endWord = [&] {
        const double stretch = wanted > 0 && width > 0 ? wanted / width : 1;
        for (; word < advances.size(); ++word) advances[word] *= stretch;
        wanted = width = 0;
    };
    GlyphRun laidOut(field, run.format, run.whole, run.following),
        shown(field, run.format, run.whole, run.following, false);
    while (laidOut.next() && shown.next()) {
        advances.push_back(shown.advance);
        wanted += laidOut.advance;
        width += shown.advance;
        if (shown.code == u' ') endWord();
    }
    endWord();
    return advances;
}

double scaleOfOutlines(const Matrix& toSubpixels, int antialiasScale) {
    const std::optional<TextScale> scale = TextScale::of(toSubpixels, antialiasScale);
    return scale && scale->isLevel() ? scale->scaleX : 0;
}

double letterShift(TextField& field, const ShownRun& run, int32_t offset, double scale) {
    if (scale == 1 || offset <= 0 || offset >= std::ssize(run.whole)) return 0;
    if (!field.hasFlag(TextField::kUseOutlines)) return shiftOfDeviceLetter(field, run, offset, scale);
    GlyphRun laidOut(field, run.format, run.whole, run.following);
    if (!laidOut.fitted) return 0;
    const std::vector<double> advances = refittedAdvances(field, run);
    double shift = 0;
    for (size_t i = 0; laidOut.next() && laidOut.at < offset; ++i) shift += advances[i] - laidOut.advance;
    return shift;
}

// Letters that are seen in another order than the text has stand in their places.
double letterShift(TextField& field, int32_t index, int32_t offset, double scale) {
    const int32_t count = field.line(index).shownCount();
    if (scale == 1 || offset <= 0 || offset >= count || !reorderedRuns(field, index).empty()) return 0;
    int32_t begin = 0, end = 0;
    while (end < offset) end = endOfShownRun(field, index, begin = end);
    return letterShift(field, {field, field.line(index), begin, end}, offset - begin, scale);
}
