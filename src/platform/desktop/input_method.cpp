#include "platform/host/input_method.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/desktop/awaited_keys.h"
#include "platform/desktop/event_queue.h"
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

guint lastSymbol = 0;  // of the keys that were pressed

bool methodWanted = true;

struct Asking {
    Asking() {
        committed.clear();
        isAsking = true;
    }
    ~Asking() { isAsking = false; }
};

// How a key that has to wait remembers the method's answer: in a field that nobody else reads.
enum EarlyAnswer : gint8 { kIsKnown = 0x20, kIsTaken = 0x40 };

bool hearsKey(GtkIMContext* context, GdkEventKey* event) {
    if (event->send_event & kIsKnown) {
        committed = event->string;
        return event->send_event & kIsTaken;
    }
    const Asking asking;
    return gtk_im_context_filter_keypress(context, event);
}

std::string_view methodName(GtkIMContext* context) {
    const char* const id = gtk_im_multicontext_get_context_id(GTK_IM_MULTICONTEXT(context));
    return id ? id : "";
}

bool isXMethod(GtkIMContext* context) {
    return methodName(context) == "xim";
}

bool opensAccent(guint symbol) {
    constexpr guint kFirstDeadKey = GDK_KEY_dead_grave, kLastDeadKey = GDK_KEY_dead_greek;
    return symbol == GDK_KEY_Multi_key || (symbol >= kFirstDeadKey && symbol <= kLastDeadKey);
}

// None while a menu is open: some methods take its keys, too, and Escape ends the user's language there.
std::optional<WritingPlace> placeIn(Window* window) {
    const bool hasKeyboard = window->focus.isActive && !GTK_IS_MENU_SHELL(gtk_grab_get_current());
    return window->events && hasKeyboard ? window->events->writingPlace() : std::nullopt;
}

struct Composed {
    explicit Composed(GtkIMContext* context) {
        gtk_im_context_get_preedit_string(context, &text, &looks, &caretAt);
    }
    ~Composed() {
        pango_attr_list_unref(looks);
        g_free(text);
    }
    Composed(const Composed&) = delete;
    Composed& operator=(const Composed&) = delete;

    char* text = nullptr;
    PangoAttrList* looks = nullptr;
    int caretAt = 0;  // in letters
};

void showComposed(Window* window, const WritingPlace& place, const Composed& composed);

// Xlib waits for an X method's answer to that, and turns the order of all words round that come before it.
constexpr int kAnswerMs = 50;

bool mayAnswer(const InputMethod& method) {
    return g_get_monotonic_time() - method.lastKey < kAnswerMs * 1000 || !event_queue::waiting().empty();
}

// The method shows what it offers there, and the word moves with it.
void tellCaret(void* data) {
    Window* const window = static_cast<Window*>(data);
    InputMethod& method = window->inputMethod;
    if (isXMethod(method.context) && mayAnswer(method)) return delayTimer(method.caretTimer, kAnswerMs);
    stopTimer(std::exchange(method.caretTimer, nullptr));
    const std::optional<WritingPlace> place = placeIn(window);
    if (!place || std::exchange(method.toldCaret, place->caret) == place->caret) return;
    const auto [x, y, w, h] = place->caret;
    const GdkRectangle caret = {x, y, w, h};
    gtk_im_context_set_cursor_location(method.context, &caret);
    if (method.line.w) showComposed(window, *place, Composed(method.context));
}

// Not at once: some methods answer that before they hand back the keys that are still on their way, and these
// then come in another order.
void tellCaretSoon(Window* window) {
    InputMethod& method = window->inputMethod;
    if (!method.caretTimer) method.caretTimer = startTimer(0, 1000, tellCaret, window);
}

// --- The word that is being composed
//
// It stands where the caret is, on a ground of its own, and moves aside what its field shows behind that. The
// movie hears nothing of it, and paints what it always does.

constexpr int kCaretWidth = 1;

void addLook(PangoAttrList* looks, PangoAttribute* look) {
    pango_attr_list_insert_before(looks, look);  // the method's own come on top
}

void repaint(Window* window, Box box) {
    gtk_widget_queue_draw_area(window->view, box.x, box.y, box.w, box.h);
}

// As large as the line.
void showComposed(Window* window, const WritingPlace& place, const Composed& composed) {
    constexpr double kLetterSize = 0.8;  // of the line
    InputMethod& method = window->inputMethod;
    const Box &caret = place.caret, &behind = place.behind, view = window->picture.view();
    addLook(composed.looks, pango_attr_size_new_absolute(int(caret.h * kLetterSize * PANGO_SCALE)));
    method.layout.reset(gtk_widget_create_pango_layout(window->view, method.word.c_str()));
    pango_layout_set_attributes(method.layout.get(), composed.looks);
    int width = 0;
    pango_layout_get_pixel_size(method.layout.get(), &width, nullptr);
    width += kCaretWidth;
    repaint(window, method.line);
    method.caretAt = composed.caretAt;
    method.wordBox = {std::clamp(caret.x, 0, std::max(view.w - width, 0)),
                      std::clamp(caret.y, 0, std::max(view.h - caret.h, 0)), width, caret.h};
    method.behind = behind;
    const int end = std::max(method.wordBox.x + width, behind.x + behind.w);
    method.line = {method.wordBox.x, method.wordBox.y, end - method.wordBox.x, caret.h};
    repaint(window, method.line);
}

void forgetComposed(Window* window) {
    window->inputMethod.word.clear();
    repaint(window, std::exchange(window->inputMethod.line, {}));
}

void changeComposed(Window* window, const Composed& composed) {
    InputMethod& method = window->inputMethod;
    if (method.word.empty()) method.isAccent = opensAccent(lastSymbol);
    const bool isOver = !*composed.text, isDropped = isOver && method.isAtRest && !method.isAccent;
    method.droppedWord = isDropped ? method.word : "";
    method.isAtRest = !isOver;
    method.word = composed.text;
    const std::optional<WritingPlace> place = placeIn(window);
    if (method.word.empty() || !place) return forgetComposed(window);
    method.lateWord.clear();
    tellCaretSoon(window);
    showComposed(window, *place, composed);
}

void composedChanged(GtkIMContext* context, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    InputMethod& method = window->inputMethod;
    const Composed composed(context);
    if (!method.isEnding)
        changeComposed(window, composed);
    else if (*composed.text)
        method.word = composed.text;  // the last key is answered only now
}

// A method may still hand over a word that it was made to end, or that was taken from it then. What it makes
// of later keys comes behind that.
void dropLate(InputMethod& method, std::string& text) {
    if (method.lateWord.empty() || !text.starts_with(method.lateWord)) return;
    text.erase(0, method.lateWord.size());
    method.lateWord.clear();
    method.owedWord.clear();
}

// A key or a text has come, for which the word may go.
void goesOn(InputMethod& method) {
    method.isAtRest = false;
    method.droppedWord.clear();
}

// Behind all that has come before it.
void queueWord(Window* window, const std::string& word) {
    GdkEvent* const event = makeKeyOfNoKeyboard(window, GDK_KEY_PRESS);
    event->key.send_event = kIsKnown | kIsTaken;
    event->key.string = g_strdup(word.c_str());
    gdk_event_put(event);
    gdk_event_free(event);
}

void textCommitted(GtkIMContext* context, const char* text, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    InputMethod& method = window->inputMethod;
    goesOn(method);
    if (isAsking) {
        committed += text;
        return;
    }
    std::string word = text;
    dropLate(method, word);
    if (word.empty()) return;
    // The toolkit forgets a Wayland method's word only after this call. Whoever reads the display meanwhile,
    // as a busy script does or a dialog, would get it once more.
    if (methodName(context).starts_with("wayland")) return queueWord(window, word);
    Visit visit(window);
    event_queue::handleOlderKeys();
    if (visit.events()) visit.events()->key({.text = word});
}

// Most methods hand a word over when they lose the keyboard, and the others when they are reset or not at
// all.
std::string endWord(Window* window) {
    InputMethod& method = window->inputMethod;
    if (!method.droppedWord.empty()) return method.lateWord = std::exchange(method.droppedWord, {});
    if (method.word.empty()) return {};
    method.isEnding = true;
    {
        const Asking asking;
        gtk_im_context_focus_out(method.context);
        if (committed.empty()) gtk_im_context_reset(method.context);
    }
    method.isEnding = false;
    method.field = nullptr;
    // Through XIM the answers to both may come together, or beside that to an earlier one.
    const std::string word = method.word, &owed = method.owedWord;
    if (!owed.empty() && (committed == owed || committed == owed + word)) committed.erase(0, owed.size());
    if (committed == word + word || committed == word + owed) committed = word;
    method.owedWord = committed.empty() ? word : "";
    method.lateWord = committed.empty() ? word : committed;
    forgetComposed(window);
    const bool isNoText = committed.empty() && method.isAccent;  // an accent alone is none yet
    return isNoText ? "" : method.lateWord;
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
//
// Each press is told, also one that types nothing yet. But a blank or Backspace would do its own work in a
// field.
ComposedKey composeAccent(Window* window, GdkEventKey* event, const std::string& ownText) {
    constexpr guint kShortcut = GDK_CONTROL_MASK | GDK_MOD1_MASK;
    if (event->type != GDK_KEY_PRESS || event->is_modifier || event->state & kShortcut ||
        !(isAccentOpen || opensAccent(event->keyval)))
        return {.text = ownText};
    const bool isBackspace = event->keyval == GDK_KEY_BackSpace;
    const ComposedKey silent = {.isTaken =
                                    (isBackspace || event->keyval == GDK_KEY_space) && placeIn(window)};
    if (isBackspace) {
        dropAccent();
        return silent;
    }
    const bool isTaken = hearsKey(accentContext(), event);
    isAccentOpen = isTaken && committed.empty() && (!ownText.empty() || opensAccent(event->keyval));
    if (isAccentOpen) return silent;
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

void followPicture(Window* window) {
    if (window->inputMethod.line.w) tellCaretSoon(window);
}

void paintComposed(Window* window, cairo_t* cr) {
    const InputMethod& method = window->inputMethod;
    if (method.word.empty() || !method.line.w) return;
    const auto [x, y, w, h] = method.wordBox;
    const Box& behind = method.behind;
    const int moved = x + w - behind.x - kCaretWidth, density = window->picture.density();
    cairo_save(cr);  // without the movie's own caret, which stays below the word
    cairo_rectangle(cr, x + w, y, std::max(behind.x + behind.w - x - w, 0), h);
    cairo_clip(cr);
    cairo_translate(cr, moved, 0);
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
    PangoLayout* const layout = method.layout.get();
    int height = 0;
    pango_layout_get_pixel_size(layout, nullptr, &height);
    cairo_move_to(cr, x, y + (h - height) / 2);
    pango_cairo_show_layout(cr, layout);
    const char* const text = pango_layout_get_text(layout);
    PangoRectangle caret;
    pango_layout_get_cursor_pos(layout, int(g_utf8_offset_to_pointer(text, method.caretAt) - text), &caret,
                                nullptr);
    cairo_rectangle(cr, x + PANGO_PIXELS(caret.x), y, kCaretWidth, h);
    cairo_fill(cr);
    cairo_restore(cr);
}

void noteKey(GdkEvent* event) {
    const bool isPress = event->type == GDK_KEY_PRESS;
    if (!(isPress || event->type == GDK_KEY_RELEASE) || !event->key.hardware_keycode) return;
    if (isPress) lastSymbol = event->key.keyval;
    for (Window* window : openWindows()) {
        if (window->frame != gtk_get_event_widget(event)) continue;
        turnMethodToField(window);
        if (isPress && !event->key.is_modifier) goesOn(window->inputMethod);
    }
}

// Methods that are modules of the toolkit mark them. Through X they come from no keyboard.
bool isHandedBack(const GdkEvent* event) {
    constexpr guint kMark = 1u << 25;
    if (event->type != GDK_KEY_PRESS && event->type != GDK_KEY_RELEASE) return false;
    if (event->key.state & kMark) return true;
    GdkDevice* const source = gdk_event_get_source_device(event);
    return source && gdk_device_get_device_type(source) == GDK_DEVICE_TYPE_MASTER &&
           std::ranges::any_of(openWindows(), [](Window* w) { return isXMethod(w->inputMethod.context); });
}

void hearWaitingKey(GdkEvent* event) {
    if (!isHandedBack(event)) return;
    GtkWidget* const widget = gtk_get_event_widget(event);  // for a word that is the view
    for (Window* window : openWindows()) {
        const InputMethod& method = window->inputMethod;
        if (!widget || gtk_widget_get_toplevel(widget) != window->frame || !method.field ||
            !isXMethod(method.context))
            continue;
        GdkEventKey& key = event->key;
        const bool isTaken = hearsKey(method.context, &key);
        g_free(key.string);
        key.string = g_strdup(committed.c_str());
        key.send_event |= isTaken ? kIsKnown | kIsTaken : kIsKnown;
    }
}

ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText) {
    InputMethod& method = window->inputMethod;
    if (!method.field) return composeAccent(window, event, ownText);
    const bool isTaken = hearsKey(method.context, event);
    method.lastKey = g_get_monotonic_time();
    if (committed != ownText) dropLate(method, committed);
    if (!isTaken && event->type == GDK_KEY_PRESS) method.lateWord.clear();
    if (!isTaken) return {.before = committed, .text = ownText};
    // Nothing: it is part of a word, or the method will hand the same event back later.
    return {.text = committed, .isTaken = committed.empty()};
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
    for (Window* window : openWindows()) turnMethodToField(window);
}

bool usesInputMethod() {
    return methodWanted && hasInputMethod();
}

void turnMethodToField(Window* window) {
    InputMethod& method = window->inputMethod;
    const std::optional<WritingPlace> place = placeIn(window);
    const bool wanted = methodWanted || !method.word.empty();
    const void* const field = wanted && place && !place->isSecret ? place->field : nullptr;
    if (field != method.field) {
        endWord(window);  // for a field that has gone
        if (method.field) {
            const Asking asking;
            gtk_im_context_focus_out(method.context);
        }
        method.field = field;
        if (field) gtk_im_context_focus_in(method.context);
    }
    if (field) tellCaretSoon(window);
}

}  // namespace host
