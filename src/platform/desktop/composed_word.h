#pragma once

#include <gtk/gtk.h>

#include <memory>

#include "platform/host/types.h"

// The word that is being composed, as a window shows it. It stands where the caret is, on a ground of its
// own, and moves aside what its field shows behind that. The movie hears nothing of it, and paints what it
// always does.
namespace host {

struct Window;
struct WritingPlace;

// The word as its method wants it shown.
struct Preedit {
    explicit Preedit(GtkIMContext* context) {
        gtk_im_context_get_preedit_string(context, &text, &looks, &caretAt);
    }
    ~Preedit() {
        pango_attr_list_unref(looks);
        g_free(text);
    }
    Preedit(const Preedit&) = delete;
    Preedit& operator=(const Preedit&) = delete;

    char* text = nullptr;
    PangoAttrList* looks = nullptr;
    int caretAt = 0;  // in letters
};

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};

struct ComposedWord {
    std::unique_ptr<PangoLayout, Unref> layout = {};
    int caretAt = 0;  // in its letters
    Box box = {};     // where it is shown; this and the others are parts of the view
    Box behind = {};  // that it moves aside
    Box line = {};    // both, as they are shown; empty: neither is
};

void showComposed(Window* window, const WritingPlace& place, const Preedit& preedit);
void hideComposed(Window* window);
void paintComposed(Window* window, cairo_t* cr);  // over the picture of the view

}  // namespace host
