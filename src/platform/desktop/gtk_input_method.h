#pragma once

#include <gtk/gtk.h>

#include <memory>
#include <string>

#include "platform/host/loop.h"
#include "platform/host/types.h"

namespace host {

struct Window;

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};

// The input method of a window, and the word that it composes.
struct InputMethod {
    GtkIMContext* context;
    const void* field = nullptr;  // that it writes in, of a WritingPlace; null: keys do not go through it
    Box toldCaret = {};
    Timer* caretTimer = nullptr;  // tells the next one from the event loop
    gint64 lastKey = 0;           // when the method had it, in microseconds

    std::string word = {};  // as it is shown; empty: none is being composed
    bool isAccent = false;  // an accent's key has begun it: it is no text yet
    std::unique_ptr<PangoLayout, Unref> layout = {};
    int caretAt = 0;   // in its letters
    Box wordBox = {};  // where it is shown; this and the others are parts of the view
    Box behind = {};   // that it moves aside
    Box line = {};     // both, as they are shown; empty: neither is

    bool isEnding = false;  // the method is just being made to end the word
    bool isAtRest = false;  // neither a key nor a text has come since the word has last changed
    // By the method alone, which may hear before this window does that another one has the keyboard.
    std::string droppedWord = {};
    // The one ended last. The method may hand it over late or once more, until another one has shown itself.
    std::string lateWord = {};
    std::string owedWord = {};  // the same where it has not done so at all: it may come with the next one
};

void connectInputMethod(Window* window);

// The caret may have moved in it.
void followPicture(Window* window);

// Over the picture of the view.
void paintComposed(Window* window, cairo_t* cr);

// Keys go through the input method only while the user writes, as it would eat those of games. To be called
// whenever the window, or a text in it, may have gained or lost the keyboard.
void turnMethodToField(Window* window);

// What a key's event means together with those before it. `ownText`: what it types by itself.
struct ComposedKey {
    std::string before = {};  // has ended with this key, which then does its own work
    std::string text = {};
    bool isTaken = false;  // the player hears nothing of it now
};
void noteKey(GdkEvent* event);  // before any method takes it away
// A method that is a program of its own had the key, and has not used it.
bool isHandedBack(const GdkEvent* event);
// Xlib takes the next key that it is shown for the one that an X input method has just handed back. To be
// called at once for each event that has to wait.
void hearWaitingKey(GdkEvent* event);
ComposedKey composeKey(Window* window, GdkEventKey* event, const std::string& ownText);

// Gives the player the word that is being composed, and before that the keys that are older than `time` but
// still on their way. To be called before it hears of anything that may read the text, move the caret or take
// the keyboard away.
void finishWord(Window* window, guint32 time);

}  // namespace host
