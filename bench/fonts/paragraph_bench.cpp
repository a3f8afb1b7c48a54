// Shapes long paragraphs and breaks them into lines, beside Pango with the same font and width.
#include <pango/pangocairo.h>

#include <cstdio>
#include <ctime>

#include "bench/measure.h"
#include "tests/fonts/text_fixture.h"

namespace {

using namespace fonts;

constexpr int kSize = 12, kWidth = 500;

// Counts the processor time of the whole process, so the work of other threads would be included.
template <typename Work>
double bestMilliseconds(Work work) {
    double best = 1e9;
    for (int round = 0; round < 20; ++round) {
        const std::clock_t start = std::clock();
        work();
        best = std::min(best, 1000.0 * double(std::clock() - start) / CLOCKS_PER_SEC);
    }
    return best;
}

// The size is set on each character before shaping, because the widths that the line breaker adds
// up depend on it.
GlyphRun shape(const std::u16string& text, const SpaceRules& rules) {
    GlyphRun run = test::characters(text, test::font(test::kSans));
    for (int i = 0; i < run.count(); ++i) run[i].fontSize = kSize * kFix11One;
    return test::shaped(std::move(run), rules);
}

// What an edit costs: the whole text is shaped anew, but only its line is broken.
void ourEdit(const std::u16string& text) {
    const SpaceRules rules(Locale::root());
    GlyphRun run = shape(text, rules);
    // A line can start only where a break is allowed, so the search goes on from the middle to the
    // next such place. It relies on there being one in the second half, which the spaces of the
    // repeated sentences provide.
    int middle = run.count() / 2;
    while (run.boundary(middle).breakOpportunity == BreakOpportunity::kNone) ++middle;
    LineBreaker::breakLine(run, rules, {.start = middle, .width = kWidth * kFix11One});
}

int ourLines(const std::u16string& text) {
    SpaceRules rules(Locale::root());
    // Pango's layout does not justify unless told to, so ours must not either.
    rules.lineJustification = LineJustification::kUnjustified;
    GlyphRun run = shape(text, rules);
    int lines = 0;
    // Each line starts where the last one ended. When breakLine() returns none, the text is used
    // up and the loop ends with the count.
    for (LineRequest request{.width = kWidth * kFix11One};
         const auto line = LineBreaker::breakLine(run, rules, request); ++lines)
        request.start = line->end;
    return lines;
}

// The layout is new each time, since Pango would otherwise keep its lines and answer at once.
// Asking for their number is what makes it shape and break the text.
int pangoLines(PangoContext* context, const char* text) {
    PangoLayout* layout = pango_layout_new(context);
    pango_layout_set_width(layout, kWidth * PANGO_SCALE);
    pango_layout_set_text(layout, text, -1);
    const int lines = pango_layout_get_line_count(layout);
    g_object_unref(layout);
    return lines;
}

// Repeats whole sentences until the text has at least the wanted length: the English one of 78
// letters is taken 257 times for 20000, which gives 20046.
void compare(PangoContext* context, const char* name, std::u16string_view sentence, size_t letters,
             double goal) {
    std::u16string text;
    while (text.size() < letters) text += sentence;
    // Converted once, outside the time that Pango is given.
    char* utf8 =
        g_utf16_to_utf8(reinterpret_cast<const gunichar2*>(text.c_str()), -1, nullptr, nullptr, nullptr);
    const double ours = bestMilliseconds([&] { ourLines(text); }),
                 theirs = bestMilliseconds([&] { pangoLines(context, utf8); });
    printRatio(name + std::string(", lines, Pango"), ours, theirs, goal);
    // An edit contains the same shaping and then one broken line, so the ratio shows what that
    // line adds. The goal allows it a tenth.
    const double shaping = bestMilliseconds([&] { shape(text, SpaceRules(Locale::root())); }),
                 edit = bestMilliseconds([&] { ourEdit(text); });
    printRatio(name + std::string(", one edit, shaping"), edit, shaping, 1.1);
    g_free(utf8);
}

}  // namespace

int main() {
    PangoContext* context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoFontDescription* font = pango_font_description_from_string("DejaVu Sans");
    pango_font_description_set_absolute_size(font, kSize * PANGO_SCALE);
    pango_context_set_font_description(context, font);
    // Keeps fractions in Pango's positions, so that rounded widths do not move its line breaks.
    pango_context_set_round_glyph_positions(context, FALSE);
    compare(context, "English",
            u"The first office of a writer is to find a way, however difficult, to be read. ", 20000, 1);
    compare(context, "Arabic", u"يولد جميع الناس أحرارا متساوين في الكرامة والحقوق. ", 5000, 1.5);
}
