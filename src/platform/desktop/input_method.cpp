#include "platform/host/input_method.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

// What several keys write together. Whoever writes gets it from the input method that the user has set up.
// Games and passwords know only accents and the Compose key, which a context of their own composes. There the
// method does not get the focus: some take every key while they have it, and show a secret readably, whatever
// they are told of the field's purpose.
//
// The method leaves it to the player to show the word that it composes: only then does it hand over the word
// when the keyboard goes elsewhere.

namespace host {
namespace {

// The text that a context hands over while it is asked for something.
std::string committed;
bool isAsking = false;

GtkIMContext* accents = nullptr;
bool isAccentOpen = false;  // it waits for the letter

bool methodWanted = true;

struct Asking {
    Asking() {
        committed.clear();
        isAsking = true;
    }
    ~Asking() { isAsking = false; }
};

bool hearsKey(GtkIMContext* context, GdkEventKey* event) {
    const Asking asking;
    return gtk_im_context_filter_keypress(context, event);
}

bool opensAccent(guint symbol) {
    constexpr guint kFirstDeadKey = GDK_KEY_dead_grave, kLastDeadKey = GDK_KEY_dead_greek;
    return symbol == GDK_KEY_Multi_key || (symbol >= kFirstDeadKey && symbol <= kLastDeadKey);
}

std::optional<WritingPlace> placeIn(Window* window) {
    return window->events && window->focus.isActive ? window->events->writingPlace() : std::nullopt;
}

// The method shows what it offers there.
void tellCaret(void* data) {
    Window* const window = static_cast<Window*>(data);
    InputMethod& method = window->inputMethod;
    stopTimer(std::exchange(method.caretTimer, nullptr));
    const std::optional<WritingPlace> place = placeIn(window);
    if (!place || std::exchange(method.toldCaret, place->caret) == place->caret) return;
    const auto [x, y, w, h] = place->caret;
    const GdkRectangle caret = {x, y, w, h};
    gtk_im_context_set_cursor_location(method.context, &caret);
}

// Not at once: some methods answer that before they hand back the keys that are still on their way, and these
// then come in another order.
void tellCaretSoon(Window* window) {
    InputMethod& method = window->inputMethod;
    if (!method.caretTimer) method.caretTimer = startTimer(0, 1000, tellCaret, window);
}

// --- The word that is being composed

GtkWidget* makeLabel(Window* window) {
    GtkWidget* const overView = gtk_widget_get_parent(window->view);
    GtkWidget* const label = gtk_label_new(nullptr);
    gtk_widget_set_halign(label, GTK_ALIGN_START);
    gtk_widget_set_valign(label, GTK_ALIGN_START);
    gtk_overlay_add_overlay(GTK_OVERLAY(overView), label);
    gtk_overlay_set_overlay_pass_through(GTK_OVERLAY(overView), label, TRUE);
    return label;
}

void addLook(PangoAttrList* looks, PangoAttribute* look) {
    pango_attr_list_insert_before(looks, look);  // the method's own come on top
}

// Over the text behind the caret, as large as its line.
void showComposed(Window* window, const Box& caret, PangoAttrList* looks) {
    constexpr double kLetterSize = 0.8;  // of the line
    constexpr guint16 kFull = 0xFFFF;
    if (!window->inputMethod.label) window->inputMethod.label = makeLabel(window);
    GtkWidget* const label = window->inputMethod.label;
    addLook(looks, pango_attr_foreground_new(0, 0, 0));
    addLook(looks, pango_attr_background_new(kFull, kFull, kFull));
    addLook(looks, pango_attr_size_new_absolute(int(caret.h * kLetterSize * PANGO_SCALE)));
    gtk_label_set_attributes(GTK_LABEL(label), looks);
    gtk_label_set_text(GTK_LABEL(label), window->inputMethod.word.c_str());
    gtk_widget_show(label);
    GtkRequisition size;
    gtk_widget_get_preferred_size(label, nullptr, &size);
    const Box view = window->picture.view();
    gtk_widget_set_margin_start(label, std::clamp(caret.x, 0, std::max(view.w - size.width, 0)));
    gtk_widget_set_margin_top(label, std::clamp(caret.y, 0, std::max(view.h - size.height, 0)));
}

void forgetComposed(InputMethod& method) {
    method.word.clear();
    if (method.label) gtk_widget_hide(method.label);
}

void composedChanged(GtkIMContext* context, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    InputMethod& method = window->inputMethod;
    if (method.isEnding) return;
    char* text = nullptr;
    PangoAttrList* looks = nullptr;
    gtk_im_context_get_preedit_string(context, &text, &looks, nullptr);
    const bool isNew = method.word.empty();
    method.word = text;
    if (isNew) method.isAccent = opensAccent(method.lastSymbol);
    const std::optional<WritingPlace> place = placeIn(window);
    if (method.word.empty() || !place) {
        forgetComposed(method);
    } else {
        tellCaretSoon(window);
        showComposed(window, place->caret, looks);
    }
    pango_attr_list_unref(looks);
    g_free(text);
}

// A method may still hand over a word that it was made to end, or that was taken from it then.
bool isLate(InputMethod& method, const std::string& word) {
    if (word.empty() || word != method.endedWord) return false;
    method.endedWord.clear();
    return true;
}

void textCommitted(GtkIMContext*, const char* text, gpointer data) {
    if (isAsking) {
        committed += text;
        return;
    }
    Window* const window = static_cast<Window*>(data);
    if (!*text || isLate(window->inputMethod, text)) return;
    Visit visit(window);
    if (visit.events()) visit.events()->key({.text = text});
}

// Most methods hand a word over when they lose the keyboard, and the others when they are reset or not at
// all.
std::string endWord(Window* window) {
    InputMethod& method = window->inputMethod;
    if (method.word.empty()) return {};
    method.isEnding = true;
    {
        const Asking asking;
        gtk_im_context_focus_out(method.context);
        if (committed.empty()) gtk_im_context_reset(method.context);
    }
    method.isEnding = false;
    method.field = nullptr;
    // Through XIM the answers to both may come together.
    if (committed == method.word + method.word) committed = method.word;
    // An accent alone is no text yet.
    if (committed.empty() && !method.isAccent) committed = method.word;
    forgetComposed(method);
    return method.endedWord = committed;
}

// --- Keys that are still on their way

// Many methods are programs of their own, which hand a key back, or what they have made of it, when the
// user's next click is waiting already. So the click asks a question first, which comes back behind them: it
// is a key that no keyboard has, and has come up.
bool isAsked = false;
guint32 askedAt = 0;  // the display's time, or GDK_CURRENT_TIME for all keys that come

GdkEvent* makeQuestion(Window* window) {
    GdkEvent* const question = gdk_event_new(GDK_KEY_RELEASE);
    question->key.window = GDK_WINDOW(g_object_ref(gtk_widget_get_window(window->frame)));
    question->key.time = askedAt;
    question->key.keyval = GDK_KEY_VoidSymbol;
    GdkSeat* const seat = gdk_display_get_default_seat(gtk_widget_get_display(window->frame));
    gdk_event_set_device(question, gdk_seat_get_keyboard(seat));
    return question;
}

void awaitKeys(Window* window, guint32 until) {
    constexpr gint64 kPatience = 300'000;  // microseconds; one that hangs is no reason to lose the click
    if (isAsked || gtk_grab_get_current() || !hasInputMethod()) return;
    isAsked = true;
    askedAt = until;
    GdkEvent* const question = makeQuestion(window);
    gtk_main_do_event(question);
    gdk_event_free(question);
    if (!isAsked) return;
    const QuietLoop quiet;
    const gint64 end = g_get_monotonic_time() + kPatience;
    while (isAsked && g_get_monotonic_time() < end)
        if (!g_main_context_iteration(nullptr, FALSE)) g_usleep(200);
    isAsked = false;
}

// --- Accents

void accentDone(GtkIMContext*, const char* text, gpointer) {
    committed += text;
}

GtkIMContext* accentContext() {
    if (!accents) {
        accents = gtk_im_context_simple_new();
        g_signal_connect(accents, "commit", G_CALLBACK(accentDone), nullptr);
    }
    return accents;
}

void dropAccent() {
    if (std::exchange(isAccentOpen, false)) gtk_im_context_reset(accents);
}

// Its context would also take letters that begin something in a method that was loaded once, so it gets none
// before an accent's key.
ComposedKey composeAccent(GdkEventKey* event, const std::string& ownText) {
    constexpr guint kShortcut = GDK_CONTROL_MASK | GDK_MOD1_MASK;
    if (event->type != GDK_KEY_PRESS || event->is_modifier || event->state & kShortcut ||
        !(isAccentOpen || opensAccent(event->keyval)))
        return {.text = ownText};
    if (event->keyval == GDK_KEY_BackSpace) {
        dropAccent();
        return {.isTaken = true};
    }
    const bool isTaken = hearsKey(accentContext(), event);
    isAccentOpen = isTaken && committed.empty() && (!ownText.empty() || opensAccent(event->keyval));
    if (isAccentOpen) return {.isTaken = true};
    // With some keys no accent goes together. It stands by itself then, and the key does what it always does.
    if (opensAccent(event->keyval) || !committed.ends_with(ownText)) return {.text = committed};
    return {.before = committed.substr(0, committed.size() - ownText.size()), .text = ownText};
}

void viewRealized(GtkWidget* view, gpointer data) {
    GtkIMContext* const context = static_cast<Window*>(data)->inputMethod.context;
    gtk_im_context_set_client_window(context, gtk_widget_get_window(view));
}

}  // namespace

void connectInputMethod(Window* window) {
    g_signal_connect(window->view, "realize", G_CALLBACK(viewRealized), window);
    g_signal_connect(window->inputMethod.context, "commit", G_CALLBACK(textCommitted), window);
    g_signal_connect(window->inputMethod.context, "preedit-changed", G_CALLBACK(composedChanged), window);
}

ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText) {
    if (!isWriting(window)) return composeAccent(event, ownText);
    InputMethod& method = window->inputMethod;
    if (event->type == GDK_KEY_PRESS && event->hardware_keycode) {
        method.lastSymbol = event->keyval;
        method.endedWord.clear();
    }
    const bool isTaken = hearsKey(method.context, event);
    if (isLate(method, committed)) committed.clear();
    if (!isTaken) return {.before = committed, .text = ownText};
    // Nothing: it is part of a word, or the method will hand the same event back later.
    return {.text = committed, .isTaken = committed.empty()};
}

bool isAwaitedKey(const GdkEvent* event) {
    return isAsked && (event->type == GDK_KEY_PRESS || event->type == GDK_KEY_RELEASE) &&
           (askedAt == GDK_CURRENT_TIME || int32_t(event->key.time - askedAt) <= 0);
}

void endAwaiting() {
    isAsked = false;
}

void finishWord(Window* window, guint32 time) {
    Visit visit(window);
    awaitKeys(window, time);
    dropAccent();
    const std::string word = endWord(window);
    if (!word.empty() && visit.events()) visit.events()->key({.text = word});
}

std::string takeComposed(const void* field) {
    for (Window* window : openWindows())
        if (field && window->inputMethod.field == field) return endWord(window);
    return {};
}

bool hasInputMethod() {
    static GtkIMContext* const probe = gtk_im_multicontext_new();
    gtk_im_context_set_client_window(probe, nullptr);  // now it chooses one
    const char* const id = gtk_im_multicontext_get_context_id(GTK_IM_MULTICONTEXT(probe));
    constexpr std::string_view kForAccents[] = {"gtk-im-context-simple", "gtk-im-context-none", "cedilla"};
    return id && std::ranges::count(kForAccents, std::string_view(id)) == 0;
}

void useInputMethod(bool on) {
    methodWanted = on;
    for (Window* window : openWindows()) isWriting(window);
}

bool usesInputMethod() {
    return methodWanted && hasInputMethod();
}

bool isWriting(Window* window) {
    InputMethod& method = window->inputMethod;
    const std::optional<WritingPlace> place = placeIn(window);
    const bool wanted = methodWanted || !method.word.empty();
    const void* const field = wanted && place && !place->isSecret ? place->field : nullptr;
    if (field != method.field) {
        if (method.field) {
            const Asking asking;  // whose answer is for a field that has gone
            gtk_im_context_focus_out(method.context);
        }
        forgetComposed(method);
        method.field = field;
        if (field) gtk_im_context_focus_in(method.context);
    }
    if (field) tellCaretSoon(window);
    return field;
}

}  // namespace host
