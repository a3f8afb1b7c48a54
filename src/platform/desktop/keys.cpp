#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "platform/desktop/gtk_window.h"
#include "platform/host/input_method.h"
#include "platform/linux/keyboard.h"

namespace host {
namespace {

constexpr uint8_t kCapsLockKey = 0x39, kNumLockKey = 0x47;

struct HeldKey {
    bool down = false;
    uint8_t key = kNoKey;  // as it was when the key went down
    guint32 since = 0;
    std::string text = {};  // that it has typed
    bool inDoubt = false;   // a menu may have had its release
};

HeldKey heldKeys[128];  // by Linux event code

// The text that the input method hands over while it looks at a key press.
std::string committed;
bool lookingAtKey = false;
bool methodWanted = true;

struct KeypadKey {
    guint symbol;
    uint8_t key;
};

// What the keypad's keys stand for with Num Lock off.
constexpr KeypadKey kKeypad[] = {
    {GDK_KEY_KP_Home, 0x73},   {GDK_KEY_KP_Up, 0x7E},        {GDK_KEY_KP_Page_Up, 0x74},
    {GDK_KEY_KP_Left, 0x7B},   {GDK_KEY_KP_Right, 0x7C},     {GDK_KEY_KP_End, 0x77},
    {GDK_KEY_KP_Down, 0x7D},   {GDK_KEY_KP_Page_Down, 0x79}, {GDK_KEY_KP_Insert, 0x72},
    {GDK_KEY_KP_Delete, 0x75},
};

uint8_t keyOf(const GdkEventKey* event, unsigned code) {
    for (const KeypadKey& k : kKeypad)
        if (event->keyval == k.symbol) return k.key;
    return keyFromLinuxCode(code);
}

bool isHeld(uint8_t key) {
    return std::any_of(std::begin(heldKeys), std::end(heldKeys),
                       [key](const HeldKey& held) { return held.down && held.key == key; });
}

GdkKeymap* keymap() {
    return gdk_keymap_get_for_display(gdk_display_get_default());
}

// A key that locks changes its lock when it goes down. The toolkit hears of that only after the event.
struct Lock {
    uint8_t key;
    gboolean (*isOnForToolkit)(GdkKeymap*);
    std::optional<bool> chosen = {};  // by the last key event, if that was this key's

    bool isOn() const { return chosen ? *chosen : isOnForToolkit(keymap()); }
};
Lock locks[] = {{kCapsLockKey, gdk_keymap_get_caps_lock_state}, {kNumLockKey, gdk_keymap_get_num_lock_state}};

void followLocks(const KeyInput& input) {
    for (Lock& lock : locks) {
        if (input.key != lock.key) {
            lock.chosen = {};
        } else if (input.down && !input.repeat) {
            lock.chosen = !lock.isOn();
        }
    }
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

gboolean keyChanged(GtkWidget*, GdkEventKey* event, gpointer data) {
    Window* window = static_cast<Window*>(data);
    Visit visit(window);
    const unsigned code = event->hardware_keycode - 8u;
    if (code >= std::size(heldKeys)) return TRUE;

    HeldKey& held = heldKeys[code];
    KeyInput input;
    input.down = event->type == GDK_KEY_PRESS;
    input.repeat = input.down && held.down && held.since != event->time;
    input.key = held.down ? held.key : keyOf(event, code);
    const std::string typedBefore = std::exchange(held, {input.down, input.key, event->time}).text;
    followLocks(input);
    input.modifiers = modifiersAfter(event->state, input.key);

    committed.clear();
    lookingAtKey = true;
    const bool taken = methodWanted && gtk_im_context_filter_keypress(window->inputMethod, event);
    lookingAtKey = false;
    // Part of a character that is still being composed; or the method will hand the same event back later.
    if (taken && committed.empty()) return TRUE;
    input.text = taken ? committed : typedText(event);
    // Whoever waits for a key to come up knows it by that, also when Shift has gone first.
    if (input.down) {
        held.text = input.text;
    } else if (!typedBefore.empty()) {
        input.text = typedBefore;
    }
    if (input.key != kNoKey || !input.text.empty()) visit.events()->key(input);
    return TRUE;
}

void textCommitted(GtkIMContext*, const char* text, gpointer data) {
    if (lookingAtKey) {
        committed += text;
        return;
    }
    Visit visit(static_cast<Window*>(data));
    KeyInput input;
    input.text = text;
    if (visit.events()) visit.events()->key(input);
}

}  // namespace

uint32_t modifiersOf(guint state) {
    return (state & GDK_CONTROL_MASK ? kCtrl : 0) | (state & GDK_SHIFT_MASK ? kShift : 0) |
           (state & GDK_LOCK_MASK ? kCapsLock : 0) | (state & GDK_MOD1_MASK ? kAlt : 0);
}

void connectKeys(Window* window) {
    gtk_im_context_set_use_preedit(window->inputMethod, FALSE);
    g_signal_connect(window->inputMethod, "commit", G_CALLBACK(textCommitted), window);
    g_signal_connect(window->frame, "key-press-event", G_CALLBACK(keyChanged), window);
    g_signal_connect(window->frame, "key-release-event", G_CALLBACK(keyChanged), window);
}

bool hasInputMethod() {
    static GtkIMContext* const probe = gtk_im_multicontext_new();
    const char* id = gtk_im_multicontext_get_context_id(GTK_IM_MULTICONTEXT(probe));
    return id && std::string_view(id) != "gtk-im-context-simple" &&
           std::string_view(id) != "gtk-im-context-none";
}

void useInputMethod(bool on) {
    methodWanted = on;
    for (Window* window : openWindows())
        if (!on) gtk_im_context_reset(window->inputMethod);
}

bool usesInputMethod() {
    return methodWanted && hasInputMethod();
}

void forgetKeys() {
    std::fill(std::begin(heldKeys), std::end(heldKeys), HeldKey());
    for (Lock& lock : locks) lock.chosen = {};
}

void menuTakesKeys() {
    for (HeldKey& held : heldKeys) held.inDoubt = held.down;
}

void menuReturnsKeys(Window* window) {
    Visit visit(window);
    for (HeldKey& held : heldKeys) {
        if (!held.inDoubt || !visit.events()) continue;
        const HeldKey before = std::exchange(held, {});
        const guint state = gdk_keymap_get_modifier_state(keymap());
        visit.events()->key({before.key, modifiersAfter(state, before.key), before.text, false});
    }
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
