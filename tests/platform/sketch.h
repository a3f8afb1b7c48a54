/*
 * Turns host events into lines of text in heard, and into paint on a pixel buffer of its own that
 * is then copied to the window. A key goes through the command keys first, and only one that
 * chooses no menu item can add to typed. Shortcuts and real menu choices meet in menuChosen. The
 * public fields steer the answers while the program runs: writes switches between writing and
 * playing, and work and command are run by mouse events and menu choices.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "platform/host/canvas.h"
#include "platform/host/clock.h"
#include "platform/host/loop.h"
#include "platform/host/menu.h"
#include "platform/host/window.h"

// A small program on the platform layer, the same for the tests without a display and for those on one: a
// window in which the mouse paints red squares and typed text stands in the top left corner. It notes what it
// hears.
class Sketch : public host::WindowEvents {
  public:
    Sketch(int width, int height)
        : pixels_(size_t(width) * height, 0xFFFFFFFF), width_(width), height_(height) {
        host::setMenuBar({{129,
                           "File",
                           {{1, 0, "Open...", "Ctrl+O"},
                            {2, 0, "Close", "Ctrl+W"},
                            {6, 0, "Select All", "Ctrl+A"},
                            {8, 7, "Quit", "Ctrl+Q"}}}});
        window = host::openWindow(this, "Sketch", width, height);
        host::fill(window, {0, 0, width, height}, 0xFFFFFF);
    }

    ~Sketch() { close(); }

    // Forgets the window, so the destructor does nothing more after closeRequested has closed it.
    void close() {
        if (window) host::closeWindow(window);
        window = nullptr;
    }

    void key(const host::KeyInput& input) override {
        char line[64];
        // Caps Lock going down without modifiers is heard as "down 39 0000 on"; other keys end
        // with their text instead of a state.
        snprintf(line, sizeof line, "%s %02X %04X ",
                 input.repeat ? "repeat"
                 : input.down ? "down"
                              : "up",
                 input.key, input.modifiers);
        host::sleepMs(msForKey);
        heard.push_back(line + (isLock(input.key) ? lockState(input.key) : input.text));
        // The low 16 bits of the shortcut are the item, so Ctrl+Q is heard as "chosen 8" after the
        // line for the key itself.
        if (runsCommand(input)) return menuChosen(0, host::findShortcut(input) & 0xFFFF, 0);
        if (!input.down || input.text.empty()) return;
        typed += input.text;
        // The whole strip is made white and all the text drawn anew, which also wipes red squares
        // from it.
        paint({0, 0, width_, 24}, 0xFFFFFFFF, true);
    }

    host::CommandKeys commandKeys() const override {
        host::CommandKeys now = commandKeys_;
        now.mayPlay = !writes;
        return now;
    }

    // Hands out a pointer to typed, which stays owned here. The box runs from the caret to the
    // right edge: with x at 10 and a width of 200 it is 190 wide.
    std::optional<host::WritingPlace> writingPlace() const override {
        if (!writes) return {};
        return host::WritingPlace{&typed, caret, isSecret, {caret.x, caret.y, width_ - caret.x, caret.h}};
    }

    void mouse(const host::MouseInput& input) override {
        if (input.kind != host::MouseInput::kMove || host::buttons()) {
            constexpr const char* kKinds[] = {"drag", "press", "release", "wheel", "leave"};
            heard.push_back(std::string(kKinds[input.kind]) + " " + std::to_string(input.x) + "," +
                            std::to_string(input.y) + " " + std::to_string(input.button + input.wheel));
        }
        // The square is centred on the mouse: at 20,30 it covers 16 to 23 across and 26 to 33
        // down.
        if (host::buttons() & 1) paint({input.x - 4, input.y - 4, 8, 8}, 0xFFFF0000, false);
        // The copy keeps the function alive while it runs, even if it assigns to work.
        if (const auto now = work) now(input);  // which may set another
    }

    void resized(int w, int h, bool) override {
        heard.push_back("resized " + std::to_string(w) + "x" + std::to_string(h));
    }
    void activated(bool on) override { heard.push_back(on ? "active" : "inactive"); }
    void seen(bool on) override { heard.push_back(on ? "seen" : "minimised"); }
    void screenFilled(bool on) override { heard.push_back(on ? "fills the screen" : "leaves the screen"); }
    void closeRequested() override {
        heard.push_back("close");
        close();
    }
    void menuOpening(int menu) override { heard.push_back("opening " + std::to_string(menu)); }
    void menuChosen(int, int item, int) override {
        heard.push_back("chosen " + std::to_string(item));
        if (item == 8) host::quit();
        if (command) command();
    }

    bool hasHeard(const std::string& line) const {
        return std::find(heard.begin(), heard.end(), line) != heard.end();
    }

    host::Window* window;
    std::vector<std::string> heard;
    std::string typed;
    bool writes = true, isSecret = false;
    host::Box caret = {10, 30, 0, 20};
    std::function<void(const host::MouseInput&)> work;  // what a mouse event sets off
    std::function<void()> command;                      // and a choice from the menus
    int msForKey = 0;                                   // that each key takes

  private:
    // Key releases must come through here as well, or held_ and commandKeys_ would take the key as
    // still down. Repeats choose nothing.
    bool runsCommand(const host::KeyInput& input) {
        held_.set(input.key, input.down);
        if (!input.down) commandKeys_.release(input.key);
        if (!input.down || input.repeat) return false;
        // Brings mayPlay in line with the present value of writes before the key is judged.
        commandKeys_ = commandKeys();
        if (!commandKeys_.press(input.key, held_) || !host::findShortcut(input)) return false;
        commandKeys_.noteCommand(input.key);
        return true;
    }
    static bool isLock(uint8_t key) {
        constexpr uint8_t kCapsLockKey = 0x39, kNumLockKey = 0x47;
        return key == kCapsLockKey || key == kNumLockKey;
    }
    static std::string lockState(uint8_t key) {
        uint8_t keys[16];
        host::keyMap(keys);
        // One bit for each key: 0x39 is bit 1 of byte 7.
        return keys[key >> 3] >> (key & 7) & 1 ? "on" : "off";
    }
    void paint(host::Box box, uint32_t color, bool withText) {
        const host::Pixels picture = {pixels_.data(), width_, height_, width_ * 4, false};
        host::Canvas* canvas = host::openCanvas(picture);
        host::fillBox(canvas, box, color);
        if (withText) {
            // The second byte of a UTF-8 pair is merged into the first: C3 A9 gives (C3 & 3) << 6
            // | 29, which is E9.
            std::u16string text;
            for (unsigned char c : typed)  // letters up to U+00FF
                if (c < 0xC0 && c >= 0x80)
                    text.back() = char16_t((text.back() & 3) << 6 | (c & 0x3F));
                else
                    text += c;
            const host::TextLine line =
                host::layoutText(host::findFont("Helvetica"), 16, 0, text.data(), int(text.size()));
            host::drawGlyphs(canvas, line.glyphs.data(), int(line.glyphs.size()), 16, 0xFF000000, 4, 16);
        }
        host::closeCanvas(canvas);
        host::draw(window, picture, box, box);
    }

    std::vector<uint32_t> pixels_;
    host::HeldKeys held_;
    host::CommandKeys commandKeys_{host::HeldKeys(0xFFFF)};  // a game needs no more than the first letters
    int width_, height_;
};
