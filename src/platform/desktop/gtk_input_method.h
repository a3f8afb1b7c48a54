#pragma once

#include <gtk/gtk.h>

#include <string>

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

    std::string word = {};       // as it is shown; empty: none is being composed
    GtkWidget* label = nullptr;  // that shows it over the view; made when it is first needed
    guint lastSymbol = 0;        // of the keys that the method has heard
    bool isAccent = false;       // such a key has begun the word: it is no text yet

    bool isEnding = false;       // the method is just being made to end the word
    std::string endedWord = {};  // the last one of these: the method may hand it over once more
};

void connectInputMethod(Window* window);

// Whether keys go through the input method: only while the user writes, as it would eat those of games. To be
// asked whenever the window, or a text in it, may have gained or lost the keyboard.
bool isWriting(Window* window);

// What a key's event means together with those before it. `ownText`: what it types by itself.
struct ComposedKey {
    std::string before = {};  // has ended with this key, which then does its own work
    std::string text = {};
    bool isTaken = false;  // the player hears nothing of it now
};
ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText);

// Gives the player the word that is being composed, and before that the keys that are older than `time` but
// still on their way. To be called before it hears of anything that may read the text, move the caret or take
// the keyboard away.
void finishWord(Window* window, guint32 time);
bool isAwaitedKey(const GdkEvent* event);
void endAwaiting();  // all of them have come

}  // namespace host
