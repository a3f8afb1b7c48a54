#include <X11/XKBlib.h>
#include <gdk/gdkx.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "platform/desktop/awaited_keys.h"
#include "platform/desktop/gtk_window.h"
#include "platform/linux/keyboard.h"
#include "platform/linux/menu_bar.h"

// Three things about a key, each known in one place: whether it is down (`heldKeys`), whether the player has
// heard that it went down and must hear of the end (Window::heardKeys), and who hears the keyboard now
// (focus.cpp).

namespace host {
namespace {

constexpr uint8_t kCapsLockKey = 0x39, kNumLockKey = 0x47;

struct HeldKey {
    bool down = false;
    uint8_t key = kNoKey;  // as it was when the key went down
    guint32 since = 0;     // the display's time
};

HeldKey heldKeys[kKeyCodes];  // by Linux event code

struct NamedKey {
    guint symbol;
    uint8_t key;
};

// Keys that write are known by their place; these by their meaning, which depends on Num Lock and which users
// move to other places.
constexpr NamedKey kNamedKeys[] = {
    {GDK_KEY_KP_Home, 0x73},      {GDK_KEY_KP_Up, 0x7E},
    {GDK_KEY_KP_Page_Up, 0x74},   {GDK_KEY_KP_Left, 0x7B},
    {GDK_KEY_KP_Right, 0x7C},     {GDK_KEY_KP_End, 0x77},
    {GDK_KEY_KP_Down, 0x7D},      {GDK_KEY_KP_Page_Down, 0x79},
    {GDK_KEY_KP_Insert, 0x72},    {GDK_KEY_KP_Delete, 0x75},
    {GDK_KEY_Home, 0x73},         {GDK_KEY_Up, 0x7E},
    {GDK_KEY_Page_Up, 0x74},      {GDK_KEY_Left, 0x7B},
    {GDK_KEY_Right, 0x7C},        {GDK_KEY_End, 0x77},
    {GDK_KEY_Down, 0x7D},         {GDK_KEY_Page_Down, 0x79},
    {GDK_KEY_Insert, 0x72},       {GDK_KEY_Delete, 0x75},
    {GDK_KEY_Escape, 0x35},       {GDK_KEY_Tab, 0x30},
    {GDK_KEY_ISO_Left_Tab, 0x30}, {GDK_KEY_BackSpace, 0x33},
    {GDK_KEY_Return, 0x24},       {GDK_KEY_Caps_Lock, kCapsLockKey},
    {GDK_KEY_Control_L, 0x37},    {GDK_KEY_Control_R, 0x37},
    {GDK_KEY_Shift_L, 0x38},      {GDK_KEY_Shift_R, 0x3C},
    {GDK_KEY_Alt_L, 0x3A},        {GDK_KEY_Alt_R, 0x3D},
    {GDK_KEY_Super_L, kNoKey},    {GDK_KEY_Super_R, kNoKey},
};

uint8_t keyOf(guint symbol, unsigned code) {
    for (const NamedKey& k : kNamedKeys)
        if (symbol == k.symbol) return k.key;
    const uint8_t key = keyFromLinuxCode(code);
    return key == kCapsLockKey ? kNoKey : key;  // it locks nothing now
}

bool isHeld(uint8_t key) {
    return std::any_of(std::begin(heldKeys), std::end(heldKeys),
                       [key](const HeldKey& held) { return held.down && held.key == key; });
}

GdkKeymap* keymap() {
    return gdk_keymap_get_for_display(gdk_display_get_default());
}

guint numLockBit() {
    GdkDisplay* const display = gdk_display_get_default();
    if (!GDK_IS_X11_DISPLAY(display)) return GDK_MOD2_MASK;
    return XkbKeysymToModifiers(gdk_x11_display_get_xdisplay(display), GDK_KEY_Num_Lock);
}

// A key that locks changes its lock when it goes down. The toolkit hears of that after the event, or long
// before its turn while a movie works.
struct Lock {
    uint8_t key;
    gboolean (*isOnForToolkit)(GdkKeymap*);
    std::optional<bool> known = {};  // from the key event that is handled, or from this key's until the next

    bool isOn() const { return known ? *known : isOnForToolkit(keymap()); }
};
Lock locks[] = {{kCapsLockKey, gdk_keymap_get_caps_lock_state}, {kNumLockKey, gdk_keymap_get_num_lock_state}};

// `state` has the locks as they were before the key's event.
void followLocks(const KeyInput& input, guint state) {
    const bool wereOn[] = {(state & GDK_LOCK_MASK) != 0, (state & numLockBit()) != 0};
    for (size_t i = 0; i < std::size(locks); ++i) {
        if (input.key != locks[i].key)
            locks[i].known = wereOn[i];
        else if (input.down && !input.repeat)
            locks[i].known = !wereOn[i];
    }
}

// Until the next key other programs may change them.
void forgetLocks(uint8_t key) {
    for (Lock& lock : locks)
        if (lock.key != key) lock.known = {};
}

// `state` has the modifiers as they were before the key's event.
uint32_t modifiersAfter(guint state, uint8_t key) {
    uint32_t modifiers = modifiersOf(state);
    const struct {
        uint8_t left, right;
        uint32_t bit;
    } keys[] = {{0x37, 0x37, kCtrl}, {0x38, 0x3C, kShift}, {0x3A, 0x3D, kAlt}};
    for (const auto& k : keys)
        if (key == k.left || key == k.right)
            modifiers = isHeld(k.left) || isHeld(k.right) ? modifiers | k.bit : modifiers & ~k.bit;
    if (key == kCapsLockKey) modifiers = locks[0].isOn() ? modifiers | kCapsLock : modifiers & ~kCapsLock;
    return modifiers;
}

std::string typedText(const GdkEventKey* event) {
    guint symbol = event->keyval;
    if (event->state & GDK_CONTROL_MASK)
        gdk_keymap_translate_keyboard_state(keymap(), event->hardware_keycode,
                                            GdkModifierType(event->state & ~GDK_CONTROL_MASK), event->group,
                                            &symbol, nullptr, nullptr, nullptr);
    const gunichar sign = gdk_keyval_to_unicode(symbol);
    if (sign == 0 || g_unichar_iscntrl(sign)) return {};
    char text[6];
    return std::string(text, size_t(g_unichar_to_utf8(sign, text)));
}

// Whoever waits for a key to come up knows it by what it has typed, also when Shift has gone first.
void tellPress(Window* window, unsigned code, const KeyInput& input) {
    if (input.key == kNoKey && input.text.empty()) return;
    std::erase_if(window->heardKeys, [code](const HeardKey& heard) { return heard.code == code; });
    window->heardKeys.push_back({code, input.key, input.text});
    window->events->key(input);
}

// Of a press that the player has not heard, it does not hear the end either.
void tellRelease(Window* window, unsigned code, guint state) {
    const auto heard = std::ranges::find(window->heardKeys, code, &HeardKey::code);
    if (heard == window->heardKeys.end() || !window->events) return;
    const HeardKey key = *heard;
    window->heardKeys.erase(heard);
    window->events->key({key.key, modifiersAfter(state, key.key), key.text, false});
}

// What the display itself knows, by Linux event code. Nothing where it does not tell.
std::optional<std::bitset<kKeyCodes>> keysOfDisplay() {
    GdkDisplay* const display = gdk_display_get_default();
    if (!GDK_IS_X11_DISPLAY(display)) return {};
    char map[32] = {};
    XQueryKeymap(gdk_x11_display_get_xdisplay(display), map);
    std::bitset<kKeyCodes> down;
    for (size_t code = 0; code < down.size(); ++code) {
        const size_t hardware = code + 8;
        down[code] = map[hardware >> 3] >> (hardware & 7) & 1;
    }
    return down;
}

// A desktop may take the keyboard without a word, and the release with it. So the display is asked now and
// then while a key is down. It may be ahead of its events: one that was up at two looks is up.
Timer* heldKeysTimer = nullptr;

void lookAtHeldKeys(void*) {
    if (gtk_grab_get_current()) return;  // what a menu or dialog hears is told after it
    static std::bitset<kKeyCodes> wereUp;
    const auto down = keysOfDisplay();
    const std::bitset<kKeyCodes> missed = down ? keysDown() & ~*down : std::bitset<kKeyCodes>();
    for (size_t code = 0; code < missed.size(); ++code)
        if (missed[code] && wereUp[code]) heldKeys[code] = {};
    const bool anyIsOver = (missed & wereUp).any();
    wereUp = missed;
    if (keysDown().none()) stopTimer(std::exchange(heldKeysTimer, nullptr));
    if (!anyIsOver) return;
    for (Window* window : std::vector(openWindows()))
        if (std::ranges::count(openWindows(), window)) tellMissedReleases(window);
}

void watchHeldKeys() {
    constexpr double kLookMs = 150;
    if (!heldKeysTimer) heldKeysTimer = startTimer(kLookMs, kLookMs, lookAtHeldKeys, nullptr);
}

gboolean keyChanged(GtkWidget*, GdkEventKey* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    const unsigned code = event->hardware_keycode - 8u;
    if (code >= kKeyCodes) {  // an X input method hands over its words as presses of no key
        const ComposedKey word = composeKey(window, event, "");
        if (event->type == GDK_KEY_RELEASE && !word.isTaken) endAwaiting();
        if (!word.text.empty() && visit.events()) visit.events()->key({.text = word.text});
        return TRUE;
    }

    HeldKey& held = heldKeys[code];
    KeyInput input;
    input.down = event->type == GDK_KEY_PRESS;
    // Some displays give all repeats the time of the press, which an input method may hand back with it.
    const bool isHeard =
        std::ranges::find(window->heardKeys, code, &HeardKey::code) != window->heardKeys.end();
    input.repeat = input.down && held.down && (isHeard || int32_t(event->time - held.since) > 0);
    input.key = held.down ? held.key : keyOf(event->keyval, code);
    if (!input.repeat) held = {input.down, input.key, event->time};
    if (input.down) watchHeldKeys();
    followLocks(input, event->state);
    input.modifiers = modifiersAfter(event->state, input.key);

    const ComposedKey composed = composeKey(window, event, typedText(event));
    if (!composed.before.empty() && visit.events()) visit.events()->key({.text = composed.before});
    if (!input.down) {
        tellRelease(window, code, event->state);
    } else if (!composed.isTaken && visit.events()) {
        input.text = composed.text;
        tellPress(window, code, input);
    }
    forgetLocks(input.key);
    return TRUE;
}

}  // namespace

uint32_t modifiersOf(guint state) {
    return (state & GDK_CONTROL_MASK ? kCtrl : 0) | (state & GDK_SHIFT_MASK ? kShift : 0) |
           (state & GDK_LOCK_MASK ? kCapsLock : 0) | (state & GDK_MOD1_MASK ? kAlt : 0);
}

void connectKeys(Window* window) {
    g_signal_connect(window->frame, "key-press-event", G_CALLBACK(keyChanged), window);
    g_signal_connect(window->frame, "key-release-event", G_CALLBACK(keyChanged), window);
}

void askForHeldKeys(GtkWidget* window) {
    const auto down = keysOfDisplay().value_or(std::bitset<kKeyCodes>());  // else all count as up
    const guint32 now = down.any() ? gdk_x11_get_server_time(gtk_widget_get_window(window)) : 0;
    const auto state = GdkModifierType(gdk_keymap_get_modifier_state(keymap()));
    for (unsigned code = 0; code < std::size(heldKeys); ++code) {
        HeldKey& held = heldKeys[code];
        if (!down[code]) {
            held = {};
        } else if (!held.down) {
            guint symbol = 0;
            gdk_keymap_translate_keyboard_state(keymap(), code + 8, state, 0, &symbol, nullptr, nullptr,
                                                nullptr);
            held = {true, keyOf(symbol, code), now};
        }
    }
    if (down.any()) watchHeldKeys();
    for (Lock& lock : locks) lock.known = {};
}

void tellMissedReleases(Window* window) {
    Visit visit(window);
    const std::vector<HeardKey> heard = window->heardKeys;
    const guint state = gdk_keymap_get_modifier_state(keymap());
    for (const HeardKey& key : heard)
        if (!heldKeys[key.code].down) tellRelease(window, key.code, state);
}

std::bitset<kKeyCodes> keysDown() {
    std::bitset<kKeyCodes> down;
    for (size_t code = 0; code < down.size(); ++code) down[code] = heldKeys[code].down;
    return down;
}

KeysAhead::KeysAhead(const Window& window) : commandKeys_(window.events->commandKeys()) {
    for (unsigned code = 0; code < std::size(heldKeys); ++code)
        if (heldKeys[code].down) held_[code] = heldKeys[code].key;
}

std::string KeysAhead::follow(const GdkEventKey& event) {
    const unsigned code = event.hardware_keycode - 8u;
    const auto [held, isPress] = held_.try_emplace(code, keyOf(event.keyval, code));
    const uint8_t key = held->second;
    if (event.type == GDK_KEY_RELEASE) {
        held_.erase(held);
        commandKeys_.release(key);
        return {};
    }
    if (!isPress) return {};
    HeldKeys keys;
    for (const auto& [code, key] : held_) keys.set(key);
    const KeyInput input = {.key = key, .modifiers = modifiersOf(event.state), .text = typedText(&event)};
    const int command = commandKeys_.press(key, keys) ? findShortcut(input) : 0;
    if (!command) return {};
    commandKeys_.noteCommand(key);
    return findMenuItem(command >> 16, command & 0xFFFF)->shortcut;
}

void keyMap(uint8_t map[16]) {
    std::fill(map, map + 16, 0);
    auto set = [map](uint8_t key) { map[key >> 3] |= uint8_t(1 << (key & 7)); };
    for (const HeldKey& held : heldKeys)
        if (held.down && held.key != kNoKey && held.key != kCapsLockKey && held.key != kNumLockKey)
            set(held.key);
    for (const Lock& lock : locks)
        if (lock.isOn()) set(lock.key);
}

}  // namespace host
