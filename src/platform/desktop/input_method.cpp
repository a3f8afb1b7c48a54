#include "platform/host/input_method.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/desktop/accents.h"
#include "platform/desktop/awaited_keys.h"
#include "platform/desktop/event_queue.h"
#include "platform/desktop/gtk_window.h"
#include "platform/desktop/loop_control.h"

// What several keys write together. Whoever writes gets it from the input method that the user has set up.
// Games and passwords know only accents. There the method does not get the focus: some take every key while
// they have it, and show a secret readably, whatever they are told of the field's purpose.
//
// The method leaves it to the player to show the word that it composes: only then does it hand over the word
// when the keyboard goes elsewhere.

namespace host {
namespace {

guint lastSymbol = 0;  // of the keys that were pressed

bool methodWanted = true;

// Where the text goes that a method hands over while it is asked for something.
std::string* askedText = nullptr;

template <class Ask>
std::string handedOverBy(Ask ask) {
    std::string text;
    std::string* const outer = std::exchange(askedText, &text);
    ask();
    askedText = outer;
    return text;
}

MethodAnswer askFor(GdkEventKey* event, GtkIMContext* context) {
    MethodAnswer answer;
    answer.text = handedOverBy([&] { answer.isTaken = gtk_im_context_filter_keypress(context, event); });
    return answer;
}

std::string_view methodName(GtkIMContext* context) {
    const char* const id = gtk_im_multicontext_get_context_id(GTK_IM_MULTICONTEXT(context));
    return id ? id : "";
}

bool isXMethod(GtkIMContext* context) {
    return methodName(context) == "xim";
}

// None while a menu is open: some methods take its keys, too, and Escape ends the user's language there.
std::optional<WritingPlace> placeIn(Window* window) {
    const bool hasKeyboard = window->focus.isActive && !GTK_IS_MENU_SHELL(gtk_grab_get_current());
    return window->events && hasKeyboard ? window->events->writingPlace() : std::nullopt;
}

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
    if (method.shown.line.w) showComposed(window, *place, Preedit(method.context));
}

// Not at once: some methods answer that before they hand back the keys that are still on their way, and these
// then come in another order.
void tellCaretSoon(Window* window) {
    InputMethod& method = window->inputMethod;
    if (!method.caretTimer) method.caretTimer = startTimer(0, 1000, tellCaret, window);
}

// Some methods take the word away when the keyboard goes to another window, and before this one hears of
// that.
bool losesKeyboard(Window* window) {
    const GdkWindow* const frame = gtk_widget_get_window(window->frame);
    const auto takesIt = [frame](const event_queue::Queued& queued) {
        const GdkEventFocus& event = queued.get()->focus_change;
        return event.type == GDK_FOCUS_CHANGE && event.window == frame && !event.in;
    };
    return !gtk_window_is_active(GTK_WINDOW(window->frame)) ||
           std::ranges::any_of(event_queue::waiting(), takesIt);
}

void explainDrop(Window* window) {
    InputMethod& method = window->inputMethod;
    stopTimer(std::exchange(method.dropTimer, nullptr));
    if (method.composition.isDropped() && !losesKeyboard(window)) method.composition.forget();
}

// Not at once: the method may have been heard in the middle of reading events.
void explainDropSoon(Window* window) {
    const auto explain = [](void* data) { explainDrop(static_cast<Window*>(data)); };
    InputMethod& method = window->inputMethod;
    if (!method.dropTimer) method.dropTimer = startTimer(0, 1000, explain, window);
}

void composedChanged(GtkIMContext* context, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    Composition& composition = window->inputMethod.composition;
    const Preedit preedit(context);
    const bool isAccent = opensAccent(lastSymbol);
    if (composition.isEnding())
        return composition.changed(preedit.text, isAccent);  // nothing is shown any more
    const std::optional<WritingPlace> place = placeIn(window);
    if (place || !*preedit.text)
        composition.changed(preedit.text, isAccent);
    else
        composition.forget();
    if (composition.isDropped()) explainDropSoon(window);
    if (!place || !composition.isShown()) return hideComposed(window);
    tellCaretSoon(window);
    showComposed(window, *place, preedit);
}

// Behind all that has come before it: as a press of no key, with its text.
void queueWord(Window* window, const std::string& word) {
    GdkEvent* const event = makeKeyOfNoKeyboard(window, GDK_KEY_PRESS);
    event->key.string = g_strdup(word.c_str());
    gdk_event_put(event);
    gdk_event_free(event);
}

bool isQueuedWord(const GdkEventKey* event) {
    return event->keyval == GDK_KEY_VoidSymbol && event->string && *event->string;
}

MethodAnswer answerTo(GdkEventKey* event, GtkIMContext* context) {
    if (const MethodAnswer* const early = event_queue::earlyAnswerTo(event)) return *early;
    if (isQueuedWord(event)) return {.text = event->string, .isTaken = true};
    return askFor(event, context);
}

void textCommitted(GtkIMContext* context, const char* text, gpointer data) {
    Window* const window = static_cast<Window*>(data);
    Composition& composition = window->inputMethod.composition;
    if (askedText) {
        composition.textCame();
        *askedText += text;
        return;
    }
    const std::string word = composition.handedOver(text);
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
    explainDrop(window);
    return method.composition.end([&] {
        std::string text = handedOverBy([&] { gtk_im_context_focus_out(method.context); });
        if (text.empty()) text = handedOverBy([&] { gtk_im_context_reset(method.context); });
        method.field = nullptr;
        hideComposed(window);
        return text;
    });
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
    if (window->inputMethod.shown.line.w) tellCaretSoon(window);
}

void noteKey(GdkEvent* event) {
    const bool isPress = event->type == GDK_KEY_PRESS;
    if (!(isPress || event->type == GDK_KEY_RELEASE) || !event->key.hardware_keycode) return;
    if (isPress) lastSymbol = event->key.keyval;
    for (Window* window : openWindows()) {
        if (window->frame != gtk_get_event_widget(event)) continue;
        turnMethodToField(window);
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

std::optional<MethodAnswer> hearWaitingKey(GdkEvent* event) {
    if (!isHandedBack(event)) return {};
    GtkWidget* const widget = gtk_get_event_widget(event);  // for a word that is the view
    for (Window* window : openWindows()) {
        const InputMethod& method = window->inputMethod;
        if (widget && gtk_widget_get_toplevel(widget) == window->frame && method.field &&
            isXMethod(method.context))
            return askFor(&event->key, method.context);
    }
    return {};
}

ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText) {
    InputMethod& method = window->inputMethod;
    if (!method.field) return composeAccent(event, ownText, placeIn(window).has_value());
    MethodAnswer answer = answerTo(event, method.context);
    method.lastKey = g_get_monotonic_time();
    return method.composition.keyAnswered(std::move(answer), ownText, event->type == GDK_KEY_PRESS);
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
    const bool wanted = methodWanted || method.composition.isShown();
    const void* const field = wanted && place && !place->isSecret ? place->field : nullptr;
    if (field != method.field) {
        endWord(window);  // for a field that has gone
        if (method.field) handedOverBy([&] { gtk_im_context_focus_out(method.context); });
        method.field = field;
        if (field) gtk_im_context_focus_in(method.context);
    }
    if (field) tellCaretSoon(window);
}

}  // namespace host
