/*
 * Lays the word being composed over a window's picture at the caret, and draws what stood behind
 * the caret again to the right of it. showComposed measures and places the word and only asks for
 * a repaint; paintComposed draws later from what was stored. The two share the window's
 * ComposedWord, whose line, once empty, tells that nothing is shown.
 */
#include "platform/desktop/composed_word.h"

#include <algorithm>
#include <utility>

#include "platform/desktop/gtk_window.h"

namespace host {
namespace {

constexpr int kCaretWidth = 1;

void addLook(PangoAttrList* looks, PangoAttribute* look) {
    pango_attr_list_insert_before(looks, look);  // the method's own come on top
}

void repaint(Window* window, Box box) {
    gtk_widget_queue_draw_area(window->view, box.x, box.y, box.w, box.h);
}

}  // namespace

// As large as the line.
void showComposed(Window* window, const WritingPlace& place, const Preedit& preedit) {
    constexpr double kLetterSize = 0.8;  // of the line
    ComposedWord& word = window->inputMethod.shown;
    const Box &caret = place.caret, &behind = place.behind, view = window->picture.view();
    addLook(preedit.looks, pango_attr_size_new_absolute(int(caret.h * kLetterSize * PANGO_SCALE)));
    word.layout.reset(gtk_widget_create_pango_layout(window->view, preedit.text));
    pango_layout_set_attributes(word.layout.get(), preedit.looks);
    int width = 0;
    pango_layout_get_pixel_size(word.layout.get(), &width, nullptr);
    width += kCaretWidth;
    // The old place first, while line still holds it: the new word may be shorter or stand
    // elsewhere.
    repaint(window, word.line);
    word.caretAt = preedit.caretAt;
    // Moved left as far as it must be to fit: in a view 300 wide, a word of 80 with the caret at
    // 250 starts at 220. One wider than the view starts at 0.
    word.box = {std::clamp(caret.x, 0, std::max(view.w - width, 0)),
                std::clamp(caret.y, 0, std::max(view.h - caret.h, 0)), width, caret.h};
    word.behind = behind;
    const int end = std::max(word.box.x + width, behind.x + behind.w);
    word.line = {word.box.x, word.box.y, end - word.box.x, caret.h};
    repaint(window, word.line);
}

// Only the line is emptied, which is enough for paintComposed to stop; the layout stays until the
// next word replaces it.
void hideComposed(Window* window) {
    repaint(window, std::exchange(window->inputMethod.shown.line, {}));
}

void paintComposed(Window* window, cairo_t* cr) {
    const ComposedWord& word = window->inputMethod.shown;
    if (!word.line.w) return;
    const auto [x, y, w, h] = word.box;
    const Box& behind = word.behind;
    // With x and behind.x at 100 and w at 31, the picture moves by 30: its column 100 lands on
    // 130, just left of the clip that begins at 131.
    const int moved = x + w - behind.x - kCaretWidth, density = window->picture.density();
    cairo_save(cr);  // without the movie's own caret, which stays below the word
    cairo_rectangle(cr, x + w, y, std::max(behind.x + behind.w - x - w, 0), h);
    cairo_clip(cr);
    cairo_translate(cr, moved, 0);
    // After the move, so that the move counts in units of the view and only the picture's denser
    // pixels are shrunk.
    cairo_scale(cr, 1.0 / density, 1.0 / density);
    cairo_set_source_surface(cr, window->picture.surface(), 0, 0);
    cairo_paint(cr);
    cairo_restore(cr);

    cairo_save(cr);
    cairo_rectangle(cr, x, y, w, h);
    cairo_clip(cr);
    cairo_set_source_rgb(cr, 1, 1, 1);
    cairo_paint(cr);
    cairo_set_source_rgb(cr, 0, 0, 0);
    PangoLayout* const layout = word.layout.get();
    int height = 0;
    pango_layout_get_pixel_size(layout, nullptr, &height);
    cairo_move_to(cr, x, y + (h - height) / 2);
    pango_cairo_show_layout(cr, layout);
    const char* const text = pango_layout_get_text(layout);
    PangoRectangle caret;
    // Pango wants a byte index, caretAt counts letters: behind one "é" the caret is at letter 1
    // but byte 2.
    pango_layout_get_cursor_pos(layout, int(g_utf8_offset_to_pointer(text, word.caretAt) - text), &caret,
                                nullptr);
    cairo_rectangle(cr, x + PANGO_PIXELS(caret.x), y, kCaretWidth, h);
    cairo_fill(cr);
    cairo_restore(cr);
}

}  // namespace host
