#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/host/file.h"
#include "platform/host/window.h"

// The layer without a display, for tests: a test plays the user and the clock. Main thread only.
//
// Time stands still until a test moves it with `step`, or a call of `sleepMs` on the main thread does. The
// headless half may be used without `start`: its main thread is then the first one that uses the layer.
namespace host {

void step(int ms);  // one millisecond at a time, each with the timers that are due
// Steps with a real pause each, for work that threads or a server on this machine finish: of 1 ms, and until
// all other threads rest. So what they take is the same on a busy machine.
bool stepUntil(bool (*done)(void*), void* arg, int maxMs);
int firings();               // how often timers have fired since the last call
void useRealClock(bool on);  // the clock also moves by itself: for scripts that never end
void setWallClock(double ms);

// Runs in each `handleEvents`, which takes 1 ms of real time: what a test does while a script waits. Null for
// nothing.
void whileWaiting(void (*act)(void*), void* arg);
void setFolder(Folder which, const char* path);  // until then every folder lies in the temporary one

// What a user does. The player hears of it before the call returns.
void sendKey(Window* window, const KeyInput& input);
void compose(Window* window, const std::string& word);  // of which an input method shows so much by now
Box caret(Window* window);                              // where it does so; empty: nobody writes
void sendMouse(Window* window, const MouseInput& input);
void sendSize(Window* window, int w, int h);
void sendActive(Window* window, bool on);
void sendSeen(Window* window, bool on);
void sendFullScreen(Window* window, bool on);  // by the desktop's own command
void sendClose(Window* window);
void sendMenu(Window* window, int menu, int item);  // opens the menu first; disabled items do nothing

void setScreenDensity(int density);  // of the screen that shows the windows; at first 1
void setDisplayProfile(const std::string& profile);
void setInputMethod(bool there);  // at first there is none

// What a user sees.
Window* window(int index);  // in the order they were opened; null behind the last
const Pixels& frame(Window* window);
std::vector<Box> redrawn(Window* window);  // rectangles drawn since the last call
Cursor cursor(Window* window);
bool isScreenKeptAwake();

// The sound played since the last call, several outputs mixed sample by sample. Nothing is heard with the
// real clock's time: only steps pull sound.
std::vector<int16_t> heard();

// The devices that can record; at first there are none. What is fed is recorded by whichever of them is open,
// at whatever rate. `feedSound` returns when the recorder has come back for more, or false after some
// seconds.
void setAudioInputs(const std::vector<std::string>& names);
bool feedSound(const std::vector<int16_t>& samples);
int recordingRate();  // 0: none is open

// Cameras; at first there are none. Whoever waits for their names does so for `searchMs`. What is fed is the
// next picture of whichever is open: rows of `width` pixels, the top one first.
void setCameras(const std::vector<std::string>& names, int searchMs = 0);
void feedCamera(const std::vector<uint32_t>& pixels, int width);
Box cameraSize();  // as the player has asked for it; empty: none is open

// The answer to the next dialog: the button, and the values of a form's inputs or the chosen paths. Without
// an answer a dialog counts as cancelled.
void answer(int button, const std::vector<std::string>& values);

// The dialogs and pop-up menus since the last call: title, then texts and buttons or items, each on a line.
std::vector<std::string> shown();
std::string shownFolder();  // where the latest file dialog has begun

// PostScript documents since the last call. The dialog before one takes the first and the last page as
// values; its button is the number of quarter turns.
std::vector<std::string> printed();

void setPrograms(bool there);        // for addresses; at first there are some
std::vector<std::string> browsed();  // the addresses that the browser was started with since the last call

}  // namespace host
