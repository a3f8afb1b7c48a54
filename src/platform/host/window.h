#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/host/command_keys.h"
#include "platform/host/types.h"

// Windows, the picture they show, the mouse and the keyboard. Main thread only.
//
// The layer keeps the picture of each window's view (the area below the menu bar): the player copies finished
// rectangles into it, and repaints that the desktop asks for never reach the player. Positions are pixels of
// the view. On a scaled screen the picture has several for each of these.
namespace host {

struct Window;

enum class Cursor { kArrow, kHand, kOpenHand, kText, kHidden };

// Bits of `modifiers`.
constexpr uint32_t kCtrl = 0x0100, kShift = 0x0200, kCapsLock = 0x0400, kAlt = 0x0800;

// Keys are numbered by their place on the keyboard, whatever is printed on them (A 0x00, Return 0x24, Ctrl
// 0x37, Left 0x7B and so on; src/platform/linux/keyboard.cpp has the whole table).
constexpr uint8_t kNoKey = 0x7F;

struct KeyInput {
    uint8_t key = kNoKey;  // kNoKey: text that an input method delivers by itself
    uint32_t modifiers = 0;
    // What the key types with Ctrl up, also when it comes up; empty for arrows, Return and the like.
    std::string text = {};
    bool down = true, repeat = false;
};

struct MouseInput {
    enum Kind { kMove, kDown, kUp, kWheel, kLeave } kind = kMove;
    int x = 0, y = 0;
    int button = 0;  // 1 primary, 2 secondary, 3 middle
    int wheel = 0;   // in lines, positive away from the user
    uint32_t modifiers = 0;
    int age = 0;             // milliseconds since a button was used: a busy program hears of it late
    bool moreMoves = false;  // they follow at once: what this one changes may be shown with them
};

// The text field that the user writes in.
struct WritingPlace {
    const void* field = nullptr;  // tells one from another
    Box caret = {};               // in the view, as high as the line
    bool isSecret = false;        // it shows no letters
    Box behind = {};              // what the field shows of that line behind the caret
};

// What the player hears of a window. Any of these may close the window.
struct WindowEvents {
    // Each press is followed by its release, late if the key came up while something else had the keyboard.
    virtual void key(const KeyInput& input) = 0;
    virtual std::optional<WritingPlace> writingPlace() const = 0;  // none: input methods stay out of the way
    virtual CommandKeys commandKeys() const { return CommandKeys(); }  // as they are now
    virtual void mouse(const MouseInput& input) = 0;    // a drag that leaves the view goes on reporting
    virtual void resized(int w, int h, bool live) = 0;  // or `density`; `live`: more sizes are on their way
    virtual void activated(bool on) = 0;                // keyboard gained or lost
    virtual void seen(bool on) = 0;                     // minimised, nobody sees what is drawn
    virtual void screenFilled(bool on) = 0;             // full screen, begun or ended by the desktop itself
    virtual void closeRequested() = 0;                  // the window stays until closeWindow
    virtual void menuOpening(int menu) = 0;             // the time for setMenuItem
    virtual void menuChosen(int menu, int item, int command) = 0;  // from the bar or a pop-up menu

  protected:
    ~WindowEvents() = default;
};

// A hidden window whose view has that size. `events` must live until `closeWindow`, after which none follows.
Window* openWindow(WindowEvents* events, const char* title, int width, int height);
void closeWindow(Window* window);
void showWindow(Window* window);  // and brings it to the front

void setTitle(Window* window, const char* title);

// These two count at once; `resized` and `screenFilled` tell when the desktop decides otherwise. In full
// screen the view is the whole screen, without a menu bar, and afterwards what it was before.
void setViewSize(Window* window, int w, int h);
void setFullScreen(Window* window, bool on);
void setSizeLimits(Window* window, int minW, int minH, int maxW, int maxH);  // of the view, for the user

// A line of text over the view for that time, where no movie can cover it.
void showNotice(Window* window, const char* text, int ms);

Box screenBox(Window* window);  // the screen that shows most of the window; the main screen for null

// Sizes of the view that the desktop grants: not narrower than the menu bar nor below the user's limits, and
// so that all of the window, with its frame, is on the screen.
struct ViewRange {
    int minWidth, minHeight, maxWidth, maxHeight;
};
ViewRange viewRange(Window* window);

// The ICC profile of the screen that shows the window (null: the main one); empty when the desktop knows
// none.
std::string displayProfile(Window* window);

// How many pixels the window's picture has for each of the view's, across and down.
int density(Window* window);

// Copies `source` to `target` of the window's picture, scaled when the sizes differ.
void draw(Window* window, const Pixels& from, Box source, Box target);
void fill(Window* window, Box box, uint32_t rgb);

void setCursor(Window* window, Cursor cursor);
bool pointer(Window* window, int* x, int* y);  // last known position; true when the mouse is over the view
uint32_t buttons();                            // held down now: bit 0 primary, 1 secondary, 2 middle

// One bit for each key, lowest bit first: held down now. The bits of Caps Lock (0x39) and Num Lock (0x47)
// show the lock.
void keyMap(uint8_t map[16]);

bool isActive(Window* window);  // it has the keyboard
int doubleClickMs();
int doubleClickPixels();  // that may lie between its two clicks, of the view
int caretMs();            // half a blink; without end when the user wants no blinking

}  // namespace host
