#pragma once

#include <gtk/gtk.h>

#include <optional>
#include <string>

#include "platform/desktop/composed_word.h"
#include "platform/desktop/composition.h"
#include "platform/host/loop.h"
#include "platform/host/types.h"

namespace host {

struct Window;

// The input method of a window, and the word that it composes.
struct InputMethod {
    GtkIMContext* context;
    const void* field = nullptr;  // that it writes in, of a WritingPlace; null: keys do not go through it
    Box toldCaret = {};
    Timer* caretTimer = nullptr;  // tells the next one from the event loop
    Timer* dropTimer = nullptr;   // finds out from there why the word has gone
    gint64 lastKey = 0;           // when the method had it, in microseconds
    Composition composition = {};
    ComposedWord shown = {};
};

void connectInputMethod(Window* window);

// The caret may have moved in it.
void followPicture(Window* window);

// Keys go through the input method only while the user writes, as it would eat those of games. To be called
// whenever the window, or a text in it, may have gained or lost the keyboard.
void turnMethodToField(Window* window);

void noteKey(GdkEvent* event);  // before any method takes it away
// A method that is a program of its own had the key, and has not used it.
bool isHandedBack(const GdkEvent* event);
// Xlib takes the next key that it is shown for the one that an X input method has just handed back. To be
// called at once for each event that has to wait.
std::optional<MethodAnswer> hearWaitingKey(GdkEvent* event);
// `ownText`: what the key types by itself.
ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText);

// Gives the player the word that is being composed, and before that the keys that are older than `time` but
// still on their way. To be called before it hears of anything that may read the text, move the caret or take
// the keyboard away.
void finishWord(Window* window, guint32 time);

}  // namespace host
