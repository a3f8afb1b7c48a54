#pragma once

#include <gtk/gtk.h>

#include <bitset>
#include <string>
#include <vector>

#include "platform/desktop/loop_control.h"
#include "platform/host/dialog.h"
#include "platform/host/loop.h"
#include "platform/host/window.h"
#include "platform/linux/view_picture.h"

namespace host {

// A key that the player has heard going down, and not yet coming up.
struct HeardKey {
    unsigned code;  // Linux event code
    uint8_t key;
    std::string text;
};

struct Window {
    WindowEvents* events;  // null once the player has closed the window
    ViewPicture picture;   // as large as the view that the player knows of
    GtkWidget *frame, *bar, *view;
    GtkIMContext* inputMethod;
    GtkWidget* notice = nullptr;  // a label over the view; made when it is first shown
    Timer* noticeTimer = nullptr;
    Cursor cursor = Cursor::kArrow;
    int x = 0, y = 0;      // the mouse
    bool pressed = false;  // the player has yet to hear that the primary button is up
    bool pointerOver = false;
    bool pointerGuessed = false;   // the place is not from the desktop
    bool pointerCame = false;      // the player has yet to hear that the mouse left
    Timer* leaveTimer = nullptr;   // to tell so from the event loop
    Timer* sizeTimer = nullptr;    // runs while the desktop changes the size
    Box windowed = {};             // the view's size and the window's place before full screen
    Box windowedView = {};         // and the view's place
    int looksForFullScreen = 0;    // left until the desktop must have entered or left it
    GtkWidget* popUp = nullptr;    // the menu opened last
    bool resizing = false;         // the player has heard of a size that may not be the last
    bool active = false;           // what the player knows
    Timer* activeTimer = nullptr;  // runs while the keyboard is lent
    bool wasLent = false;          // when that was looked at last
    std::vector<HeardKey> heardKeys = {};
    const void* writtenField = nullptr;  // that the input method writes in; null: in none
    std::string composed = {};           // the word that it shows there
    std::string endedWord = {};          // the last one that it was made to end
    Box toldCaret = {};                  // to the method
    Timer* caretTimer = nullptr;         // to tell it from the event loop
    GtkWidget* composedLabel = nullptr;  // over the view; made when it is first shown
    guint lastSymbol = 0;                // of the keys that the method has heard
    bool composesAccent = false;         // that symbol has begun what it shows
    bool isEndingWord = false;
    bool shown = false;  // until then the sizes below wait: measuring the menu bar earlier costs time twice
    Box wanted = {}, smallest = {}, largest = {};  // of the view
    int visits = 0;
};

// Every signal of the toolkit enters the player through one of these: the player may close the window in any
// call, and the record must last until the signal's handlers have returned.
class Visit {
  public:
    explicit Visit(Window* window) : window_(window) { ++window->visits; }
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    WindowEvents* events() const { return window_->events; }

  private:
    Window* window_;
};

constexpr size_t kKeyCodes = 248;  // that X11 has, as Linux event codes

// keys.cpp: connects the keyboard to the window.
void connectKeys(Window* window);
// When the keyboard comes back to a window: brings up to date which keys are down, and tells the player of
// those that have come up elsewhere.
void askForHeldKeys(GtkWidget* window);
void tellMissedReleases(Window* window);
std::bitset<kKeyCodes> keysDown();  // by Linux event code
uint32_t modifiersOf(guint state);
// Which keys but modifiers will be down once events that still wait have been handled, and whether Ctrl will
// then belong to a game.
class KeysAhead {
  public:
    explicit KeysAhead(const Window& window);
    bool follow(const GdkEventKey& event);  // true: this key goes down, and may be a command with Ctrl

  private:
    const bool isWritten_;  // nobody plays while he writes
    bool controlIsKept_;
    std::bitset<kKeyCodes> down_;  // by Linux event code
};

// input_method.cpp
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

// dialog.cpp. A dialog that can be cancelled from outside while this lives; all kinds end their own loop when
// they hear of a response. Destroy the dialog first: what follows may take its time, and should not find it
// on the screen.
struct OpenDialog {
    OpenDialog(gpointer dialog, Window* window, Asker asker = Asker::kMovie);
    ~OpenDialog();
    OpenDialog(const OpenDialog&) = delete;
    OpenDialog& operator=(const OpenDialog&) = delete;

  private:
    const QuietLoop isHeard_{false};
};
// Without a window the one that the user works in, so that the dialog lies in front of it.
Window* ownerOf(Window* window);
GtkWindow* parentOf(Window* window);

// questions.cpp: while a movie asks, keys and clicks may come before the user has seen the question. Those
// are dropped.
void watchQuestions(bool on);
bool isAnswerTooEarly(const GdkEvent* event);

// window.cpp: a menu or dialog takes the keyboard, or gives it back. Looks after it until it is settled.
void watchKeyboard(Window* window);

// menu_bar.cpp
void fillMenuBar(Window* window);

const std::vector<Window*>& openWindows();

// Texts come from movies too; the toolkit takes only valid UTF-8.
std::string validText(const std::string& text);

}  // namespace host
