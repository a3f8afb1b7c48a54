#include "platform/desktop/accents.h"

#include <utility>

namespace host {
namespace {

GtkIMContext* accents = nullptr;
bool isOpen = false;   // it waits for the letter
std::string composed;  // with the key that it is asked about

void accentDone(GtkIMContext*, const char* text, gpointer) {
    composed += text;
}

GtkIMContext* accentContext() {
    if (!accents) {
        accents = gtk_im_context_simple_new();
        g_signal_connect(accents, "commit", G_CALLBACK(accentDone), nullptr);
    }
    return accents;
}

}  // namespace

bool opensAccent(guint symbol) {
    constexpr guint kFirstDeadKey = GDK_KEY_dead_grave, kLastDeadKey = GDK_KEY_dead_greek;
    return symbol == GDK_KEY_Multi_key || (symbol >= kFirstDeadKey && symbol <= kLastDeadKey);
}

// The context would also take letters that begin something in a method that was loaded once, so it gets none
// before an accent's key.
//
// Each press is told, also one that types nothing yet.
ComposedKey composeAccent(GdkEventKey* event, const std::string& ownText, bool isWriting) {
    constexpr guint kShortcut = GDK_CONTROL_MASK | GDK_MOD1_MASK;
    if (event->type != GDK_KEY_PRESS || event->is_modifier || event->state & kShortcut ||
        !(isOpen || opensAccent(event->keyval)))
        return {.text = ownText};
    const bool isBackspace = event->keyval == GDK_KEY_BackSpace;
    const ComposedKey silent = {.isTaken = isWriting && (isBackspace || event->keyval == GDK_KEY_space)};
    if (isBackspace) {
        dropAccent();
        return silent;
    }
    composed.clear();
    const bool isTaken = gtk_im_context_filter_keypress(accentContext(), event);
    isOpen = isTaken && composed.empty() && (!ownText.empty() || opensAccent(event->keyval));
    if (isOpen) return silent;
    // With some keys no accent goes together. It stands by itself then, and the key does what it always does.
    if (opensAccent(event->keyval) || !composed.ends_with(ownText)) return {.text = composed};
    return {.before = composed.substr(0, composed.size() - ownText.size()), .text = ownText};
}

void dropAccent() {
    if (std::exchange(isOpen, false)) gtk_im_context_reset(accents);
}

}  // namespace host
