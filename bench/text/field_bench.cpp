// How fast a long text is broken into lines, beside Pango, and how fast a glyph's picture is rendered from
// its distance field.
#include <pango/pangocairo.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <random>

#include "bench/measure.h"
#include "foundation/player_globals.h"
#include "memory/script_thread.h"
#include "odc/odc.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/aa/distance_field.h"
#include "text/classic/aa/distance_shape.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/text_field.h"

namespace {

// Gives the mean wall-clock time of one call, not the least: the total of the rounds is divided by
// their count. With one round, as for Pango and the first layout below, the costs of a first time
// are in the result.
template <class Work>
double microseconds(int rounds, Work work) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < rounds; ++i) work();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() /
           rounds;
}

// Both sides have to break at the same width, or their times cannot be compared.
constexpr int kWidth = 400;

// The caller times this function whole, so font lookup and the freeing of the objects count as
// well as the breaking.
void breakByPango(const std::string& text) {
    PangoContext* const context = pango_font_map_create_context(pango_cairo_font_map_get_default());
    PangoFontDescription* const font = pango_font_description_from_string("sans");
    pango_font_description_set_absolute_size(font, 12 * PANGO_SCALE);
    PangoLayout* const layout = pango_layout_new(context);
    pango_layout_set_font_description(layout, font);
    pango_layout_set_width(layout, kWidth * PANGO_SCALE);
    pango_layout_set_text(layout, text.data(), int(text.size()));
    // Pango lays text out lazily. Asking for the line count forces the work, though the count
    // itself is not needed; without this call almost nothing would be timed.
    pango_layout_get_line_count(layout);
    g_object_unref(layout);
    pango_font_description_free(font);
    g_object_unref(context);
}

void wrapText() {
    // Declared before the player, which keeps a pointer to it, and so destroyed after it.
    PlayerGlobals globals;
    const auto player = std::make_unique<Player>(&globals);
    const odc::Bytes bytes = odc::buildMovie("#movie 9\n").bytes;
    Movie* movie = player->openLevel(0);
    movie->pushData(bytes.data(), static_cast<uint32_t>(bytes.size()));

    TextFormatRecord format;
    format.init("_sans", -240, 0, 0xFF000000, 9);
    TextField& field = *gcNew<TextField>(player->gc, 0, *movie, format);
    field.setFlag(TextField::kWordWrap, true);
    field.internFormat(format);
    field.internParagraphFormat({});
    // The default seed gives the same text in every run, so results of different runs can be
    // compared.
    std::minstd_rand random;
    const char16_t* words[] = {u"the ", u"quick ", u"brown ", u"fox ", u"jumps ", u"over ", u"a ", u"dog. "};
    std::vector<TextCell> cells;
    while (cells.size() < 100000) {
        // About one pick in a hundred is a line break, the others one of the eight words. Words
        // are added whole, so the text may pass the limit a little: from 99,999 cells, "quick "
        // leads to 100,005.
        for (const char16_t* c = random() % 100 ? words[random() % 8] : u"\n"; *c; ++c) cells.push_back({*c});
    }
    field.insertCells({0, 0}, cells);
    std::string text;  // all of it is ASCII
    for (const TextCell& cell : cells) text += char(cell.code);
    // Timed once and used for both ratios below.
    const double theirs = microseconds(1, [&] { breakByPango(text); });
    printRatio("100,000 characters in lines, Pango; us",
               microseconds(1,
                            [&] {
                                setTextRect(field, {0, kWidth, 0, 300});
                            }),
               theirs);
    // The field already has its text and rectangle here, so this is the mean of ten repeated
    // layouts and leaves out the first one.
    printRatio("the same again, Pango; us", microseconds(10, [&] { relayoutText(field); }), theirs);
}

void renderRing() {
    GlyphOutline ring;
    for (float radius : {300.0f, 210.0f}) {
        for (int i = 0; i <= 16; ++i) {
            // A step is an eighth of pi, so 16 steps close the circle. The inner circle runs the
            // other way round, which makes it a hole.
            const float angle = (radius == 300 ? 1 : -1) * float(i) * 0.3926991f,
                        r = radius * (i % 2 ? 1.08f : 1);
            const auto kind = i == 0  ? OutlinePoint::kMove
                              : i % 2 ? OutlinePoint::kControl
                                      : OutlinePoint::kAnchor;
            ring.push_back({r * std::cos(angle), r * std::sin(angle), kind});
        }
    }
    // Built once and outside the timing; what is measured below is placing and rendering from the
    // finished shape.
    const DistanceShape shape(ring, {});
    for (float size : {12.0f, 48.0f}) {
        const GlyphRenderParams params{0, 0, size, 1, 1, 0, 1, GridFit::kNone, -0.5f, 0.5f, 10};
        std::printf("an \"o\" of %.0f pixels, in colours: %.1f us\n", size,
                    microseconds(2000, [&] { renderGlyph(shape, params, placeGlyph(shape, params)); }));
    }
}

}  // namespace

int main() {
    // The player needs the script thread; the glyph code is called without it.
    runOnScriptThread(wrapText);
    renderRing();
}
