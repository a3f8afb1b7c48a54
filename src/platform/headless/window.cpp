/*
 * Keeps windows as pictures in memory, together with the state of one played desktop: the active
 * window, held keys and buttons, lock keys and the screen's density. The player's calls change a
 * window's record, and `draw` and `fill` collect the changed boxes until `redrawn` takes them. The
 * functions that play the user go the other way: those that change state do so before they call
 * the window's events, so a handler that asks back sees the new state. A handler may also close
 * windows, which is why `sendActive` and `sendMenu` look theirs up again after such a call.
 */
#include "platform/host/window.h"

#include <algorithm>
#include <cassert>
#include <utility>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"
#include "platform/host/input_method.h"
#include "platform/host/system.h"
#include "platform/linux/menu_bar.h"
#include "platform/linux/view_picture.h"

namespace host {

struct Window {
    WindowEvents* events;
    ViewPicture picture;
    std::vector<Box> redrawn;
    Cursor cursor = Cursor::kArrow;
    int x = 0, y = 0;
    bool pointerOver = false;
    Box windowed = {};  // the view's size before full screen, none outside it
    Menu popUp = {};
    std::string composed = {};
    // Identifies the field that `composed` was written in; it is only compared, never followed.
    const void* composedIn = nullptr;
};

namespace {

constexpr Box kScreen = {0, 0, 1280, 1024};
constexpr uint8_t kCapsLockKey = 0x39, kNumLockKey = 0x47;

std::vector<Window*> windows;
int screenDensity = 1;
Window* active = nullptr;
// Buttons and keys belong to the desktop, not to a window: one pressed in one window counts as
// held in all.
uint32_t heldButtons = 0;
uint8_t heldKeys[16] = {};
bool capsLock = false, numLock = true;

bool isOpen(Window* window) {
    return std::find(windows.begin(), windows.end(), window) != windows.end();
}

void setBit(uint8_t map[16], uint8_t key, bool on) {
    // The low three bits of the key choose the bit, the rest the byte: 0x39 is bit 1 of byte 7.
    // The mask with 15 keeps the index inside the 16 bytes.
    const uint8_t bit = uint8_t(1 << (key & 7));
    uint8_t& byte = map[(key >> 3) & 15];
    byte = on ? byte | bit : byte & ~bit;
}

void note(Window* window, Box changed) {
    if (changed.w > 0) window->redrawn.push_back(changed);
}

}  // namespace

Window* openWindow(WindowEvents* events, const char*, int width, int height) {
    assert(script_thread::isCurrent());
    windows.push_back(new Window{events, {1, 1}, {}});
    windows.back()->picture.resize(width, height, screenDensity);
    return windows.back();
}

void closeWindow(Window* window) {
    assert(script_thread::isCurrent());
    std::erase(windows, window);
    // The closed window is not told that it lost the keyboard, and no other window gets it.
    if (active == window) active = nullptr;
    delete window;
}

// The desktop gives a new window the keyboard, and tells it so a little later.
void showWindow(Window* window) {
    assert(script_thread::isCurrent());
    later([window] {
        // By the next step the window may be closed, or a test may have made it active already.
        // The check by pointer comes first, since a closed window is deleted.
        if (isOpen(window) && active != window) sendActive(window, true);
    });
}

void setTitle(Window*, const char*) {}

void setViewSize(Window* window, int w, int h) {
    assert(script_thread::isCurrent());
    window->picture.resize(w, h, screenDensity);
}

void setSizeLimits(Window*, int, int, int, int) {}

void setFullScreen(Window* window, bool on) {
    assert(script_thread::isCurrent());
    // A width above 0 in `windowed` doubles as the mark of full screen, so a repeated request does
    // nothing and cannot overwrite the remembered size.
    if (on == (window->windowed.w > 0)) return;
    const Box size = on ? kScreen : window->windowed;
    window->windowed = on ? window->picture.view() : Box{};
    // Only the picture changes here; unlike `sendSize`, this does not call `resized`.
    window->picture.resize(size.w, size.h, screenDensity);
}

static std::string screenProfile;

void setDisplayProfile(const std::string& profile) {
    screenProfile = profile;
}

std::string displayProfile(Window*) {
    return screenProfile;
}

// A count, so with two `AwakeScreen` objects alive the screen stays awake until both are gone.
static int awakeScreens = 0;

AwakeScreen::AwakeScreen() {
    ++awakeScreens;
}

AwakeScreen::~AwakeScreen() {
    --awakeScreens;
}

bool isScreenKeptAwake() {
    return awakeScreens > 0;
}

void showNotice(Window*, const char* text, int) {
    noteShown(text);
}

Box screenBox(Window*) {
    return kScreen;
}

ViewRange viewRange(Window*) {
    return {1, 1, kScreen.w, kScreen.h};
}

int density(Window* window) {
    return window->picture.density();
}

void draw(Window* window, const Pixels& from, Box source, Box target) {
    assert(script_thread::isCurrent());
    note(window, window->picture.draw(from, source, target));
}

void fill(Window* window, Box box, uint32_t rgb) {
    note(window, window->picture.fill(box, rgb));
}

void setCursor(Window* window, Cursor cursor) {
    window->cursor = cursor;
}

bool pointer(Window* window, int* x, int* y) {
    *x = window->x;
    *y = window->y;
    return window->pointerOver;
}

uint32_t buttons() {
    return heldButtons;
}

void keyMap(uint8_t map[16]) {
    std::copy(std::begin(heldKeys), std::end(heldKeys), map);
    // For the two lock keys the map tells whether the lock is on, in place of whether the key is
    // held down.
    setBit(map, kCapsLockKey, capsLock);
    setBit(map, kNumLockKey, numLock);
}

bool isActive(Window* window) {
    return active == window;
}

int doubleClickMs() {
    return 400;
}

int doubleClickPixels() {
    return 5;
}

int caretMs() {
    return 600;
}

void setMenuBar(const std::vector<Menu>& menus) {
    menuBar() = menus;
}

void openMenuBar(Window*) {
    noteShown("menu bar");
}

void popUpMenu(Window* window, int, int, const Menu& menu) {
    // Nothing waits for the choice: the menu is kept in the window until `sendMenu` picks from it.
    window->popUp = menu;
    std::string text = menu.title;
    for (const MenuItem& item : menu.items) text += "\n" + item.text;
    noteShown(text);
}

void sendKey(Window* window, const KeyInput& input) {
    // A lock changes with the first press only; repeats and the release leave it as it is.
    if (input.down && !input.repeat && input.key == kCapsLockKey) capsLock = !capsLock;
    if (input.down && !input.repeat && input.key == kNumLockKey) numLock = !numLock;
    // Input without a key of its own, at `kNoKey` or above, must not reach the map, where the
    // index would wrap round to another key.
    if (input.key < kNoKey) setBit(heldKeys, input.key, input.down);
    window->events->key(input);
}

void compose(Window* window, const std::string& word) {
    const std::optional<WritingPlace> place = window->events->writingPlace();
    // Without a place to write, the word is dropped and an earlier one is cleared too.
    window->composed = place ? word : "";
    window->composedIn = place ? place->field : nullptr;
}

Box caret(Window* window) {
    return window->events->writingPlace().value_or(WritingPlace()).caret;
}

// Finds the window by the field last composed in and empties its word, so a second call gets an
// empty string. An unknown field gives the same.
std::string takeComposed(const void* field) {
    const auto window = std::ranges::find(windows, field, &Window::composedIn);
    return window == windows.end() ? std::string() : std::exchange((*window)->composed, {});
}

void sendMouse(Window* window, const MouseInput& input) {
    // Button 1 is bit 0 and button 3 is the value 4; button 0, as in a plain move, changes no bit.
    const uint32_t bit = input.button > 0 ? 1u << (input.button - 1) : 0;
    if (input.kind == MouseInput::kDown) heldButtons |= bit;
    if (input.kind == MouseInput::kUp) heldButtons &= ~bit;
    // When the pointer leaves, the last position stays, and only `pointerOver` tells that it is
    // gone.
    if (input.kind != MouseInput::kLeave) {
        window->x = input.x;
        window->y = input.y;
    }
    const Box view = window->picture.view();
    // The right and lower edges are outside: in a view 100 wide, x = 99 is over it and x = 100 is
    // not.
    window->pointerOver = input.kind != MouseInput::kLeave && input.x >= 0 && input.y >= 0 &&
                          input.x < view.w && input.y < view.h;
    window->events->mouse(input);
}

void sendSize(Window* window, int w, int h) {
    window->picture.resize(w, h, screenDensity);
    window->events->resized(w, h, false);
}

void setScreenDensity(int density) {
    screenDensity = density;
    for (Window* window : std::vector(windows)) {
        const Box view = window->picture.view();
        if (isOpen(window)) sendSize(window, view.w, view.h);
    }
}

void sendActive(Window* window, bool on) {
    // Keys held at a change of focus are forgotten, or they would stay set if their release is
    // never sent.
    std::fill(std::begin(heldKeys), std::end(heldKeys), 0);
    Window* before = std::exchange(active, on ? window : nullptr);
    // The old window hears of its loss first; when it is the same window, the call below tells it,
    // so it hears once.
    if (before && before != window) before->events->activated(false);
    if (isOpen(window)) window->events->activated(on);
}

void sendSeen(Window* window, bool on) {
    window->events->seen(on);
}

void sendFullScreen(Window* window, bool on) {
    window->events->screenFilled(on);
}

void sendClose(Window* window) {
    window->events->closeRequested();
}

void sendMenu(Window* window, int menu, int item) {
    // Any choice uses up the pop-up menu, even one meant for another menu, and it is taken before
    // the handler runs, so that the handler may open a new one.
    const Menu popUp = std::exchange(window->popUp, {});
    if (menu == popUp.id) {
        for (const MenuItem& i : popUp.items)
            if (i.item == item && i.enabled) return window->events->menuChosen(menu, item, i.command);
        return;
    }
    window->events->menuOpening(menu);
    // Looked up only after `menuOpening`, so items that the handler changes or disables there
    // count as they are now.
    const MenuItem* found = findMenuItem(menu, item);
    if (isOpen(window) && found && found->enabled) window->events->menuChosen(menu, item, found->command);
}

Window* window(int index) {
    return index >= 0 && index < int(windows.size()) ? windows[index] : nullptr;
}

const Pixels& frame(Window* window) {
    window->picture.surface();
    return window->picture.pixels();
}

std::vector<Box> redrawn(Window* window) {
    return std::exchange(window->redrawn, {});
}

Cursor cursor(Window* window) {
    return window->cursor;
}

}  // namespace host
