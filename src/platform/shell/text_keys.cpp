#include "platform/shell/standalone_player.h"

// What keys do in text fields on this desktop, beside what they do everywhere.

namespace {

constexpr uint8_t kShift = TextKeyBinding::kShift, kCtrl = TextKeyBinding::kCtrl;

constexpr TextKeyBinding kBindings[] = {
    {KeyEvent::kCutCommand, kCtrl, 6},
    {KeyEvent::kCopyCommand, kCtrl, 5},
    {KeyEvent::kPasteCommand, kCtrl, 7},
    {KeyEvent::kSelectAllCommand, kCtrl, 8},
    {KeyEvent::kHome, 0, 25},
    {KeyEvent::kHome, kShift, 26},
    {KeyEvent::kHome, kCtrl, 37},
    {KeyEvent::kHome, kCtrl | kShift, 38},
    {KeyEvent::kEnd, 0, 27},
    {KeyEvent::kEnd, kShift, 28},
    {KeyEvent::kEnd, kCtrl, 39},
    {KeyEvent::kEnd, kCtrl | kShift, 40},
    {KeyEvent::kDelete, kCtrl, 11},
    {KeyEvent::kBackspace, kCtrl, 12},
    {KeyEvent::kLeft, kCtrl, 21},
    {KeyEvent::kLeft, kCtrl | kShift, 22},
    {KeyEvent::kRight, kCtrl, 23},
    {KeyEvent::kRight, kCtrl | kShift, 24},
    {KeyEvent::kUp, kCtrl, 35},
    {KeyEvent::kUp, kCtrl | kShift, 36},
    {KeyEvent::kDown, kCtrl, 33},
    {KeyEvent::kDown, kCtrl | kShift, 34},
};

}  // namespace

std::span<const TextKeyBinding> StandalonePlayer::textKeyBindings() const {
    return kBindings;
}
