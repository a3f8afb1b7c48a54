#include "platform/shell/standalone_player.h"

// What keys do in text fields on this desktop, beside what they do everywhere.

namespace {

constexpr uint8_t kShift = TextKeyBinding::kShift, kCtrl = TextKeyBinding::kCtrl;

constexpr TextKeyBinding kBindings[] = {
    {KeyEvent::cutCommand, kCtrl, 6},
    {KeyEvent::copyCommand, kCtrl, 5},
    {KeyEvent::pasteCommand, kCtrl, 7},
    {KeyEvent::selectAllCommand, kCtrl, 8},
    {KeyEvent::home, 0, 25},
    {KeyEvent::home, kShift, 26},
    {KeyEvent::home, kCtrl, 37},
    {KeyEvent::home, kCtrl | kShift, 38},
    {KeyEvent::end, 0, 27},
    {KeyEvent::end, kShift, 28},
    {KeyEvent::end, kCtrl, 39},
    {KeyEvent::end, kCtrl | kShift, 40},
    {KeyEvent::del, kCtrl, 11},
    {KeyEvent::backspace, kCtrl, 12},
    {KeyEvent::left, kCtrl, 21},
    {KeyEvent::left, kCtrl | kShift, 22},
    {KeyEvent::right, kCtrl, 23},
    {KeyEvent::right, kCtrl | kShift, 24},
    {KeyEvent::up, kCtrl, 35},
    {KeyEvent::up, kCtrl | kShift, 36},
    {KeyEvent::down, kCtrl, 33},
    {KeyEvent::down, kCtrl | kShift, 34},
};

}  // namespace

std::span<const TextKeyBinding> StandalonePlayer::textKeyBindings() const {
    return kBindings;
}
