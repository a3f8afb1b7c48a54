#include "text/classic/drawing/letter_shift.h"

#include <span>

#include "text/classic/aa/glyph_draw_context.h"
#include "text/classic/drawing/device_text_renderer.h"
#include "text/classic/drawing/glyph_run.h"
#include "text/classic/lines/seen_letters.h"
#include "text/classic/text_field.h"
#include "text/classic/text_measuring.h"

// Each word, with the blank behind it, is as wide as it is laid out. What it gains or loses by that goes to
// all of its letters alike: in proportion to their widths, wide ones would stand apart from narrow ones.
std::vector<double> refittedAdvances(const TextField& field, const ShownRun& run) {
    std::vector<double> advances;
    size_t word = 0;
    double wanted = 0, width = 0;
    const auto endWord = [&] {
        const std::span letters = std::span(advances).subspan(word);
        for (double& advance : letters) advance += (wanted - width) / double(letters.size());
        word = advances.size();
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

LetterSize sizeOfOutlines(const Matrix& toSubpixels, int antialiasScale) {
    const std::optional<TextScale> scale = TextScale::of(toSubpixels, antialiasScale);
    return scale && scale->isLevel() && scale->scaleX == 1 ? LetterSize::kAsLaidOut : LetterSize::kOther;
}

double letterShift(TextField& field, const ShownRun& run, int32_t offset, LetterSize size) {
    if (size == LetterSize::kAsLaidOut || offset <= 0 || offset >= std::ssize(run.whole)) return 0;
    if (!field.hasFlag(TextField::kUseOutlines)) return shiftOfDeviceLetter(field, run, offset);
    GlyphRun laidOut(field, run.format, run.whole, run.following);
    if (!laidOut.fitted) return 0;
    const std::vector<double> advances = refittedAdvances(field, run);
    double shift = 0;
    for (size_t i = 0; laidOut.next() && laidOut.at < offset; ++i) shift += advances[i] - laidOut.advance;
    return shift;
}
