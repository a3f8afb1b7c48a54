/*
 * Lists which key, with which of Shift and Ctrl, stands for which edit command in a text field.
 * StandalonePlayer hands the table out as a constant span, and nothing here changes it.
 */
#include "platform/shell/standalone_player.h"
#include "text/classic/editing/edit_commands.h"

// What keys do in text fields on this desktop, beside what they do everywhere.

namespace {

constexpr uint8_t kShift = TextKeyBinding::kShift, kCtrl = TextKeyBinding::kCtrl;

// Each movement has a twin that extends the selection.
constexpr uint8_t selecting(EditCommand movement) {
    // Relies on the order of EditCommand: the selecting twin must directly follow its movement, so
    // a command put between the two would break these bindings.
    return movement + 1;
}

// Each combination of modifiers has a row of its own: Home has four, for line or text, moving or
// selecting. The deletions by word have no twin with Shift.
constexpr TextKeyBinding kBindings[] = {
    {KeyEvent::kCutCommand, kCtrl, kCut},
    {KeyEvent::kCopyCommand, kCtrl, kCopy},
    {KeyEvent::kPasteCommand, kCtrl, kPaste},
    {KeyEvent::kSelectAllCommand, kCtrl, kSelectAll},
    {KeyEvent::kHome, 0, kLineStart},
    {KeyEvent::kHome, kShift, selecting(kLineStart)},
    {KeyEvent::kHome, kCtrl, kTextStart},
    {KeyEvent::kHome, kCtrl | kShift, selecting(kTextStart)},
    {KeyEvent::kEnd, 0, kLineEnd},
    {KeyEvent::kEnd, kShift, selecting(kLineEnd)},
    {KeyEvent::kEnd, kCtrl, kTextEnd},
    {KeyEvent::kEnd, kCtrl | kShift, selecting(kTextEnd)},
    {KeyEvent::kDelete, kCtrl, kDeleteNextWord},
    {KeyEvent::kBackspace, kCtrl, kDeletePreviousWord},
    {KeyEvent::kLeft, kCtrl, kWordLeft},
    {KeyEvent::kLeft, kCtrl | kShift, selecting(kWordLeft)},
    {KeyEvent::kRight, kCtrl, kWordRight},
    {KeyEvent::kRight, kCtrl | kShift, selecting(kWordRight)},
    {KeyEvent::kUp, kCtrl, kParagraphStart},
    {KeyEvent::kUp, kCtrl | kShift, selecting(kParagraphStart)},
    {KeyEvent::kDown, kCtrl, kParagraphEnd},
    {KeyEvent::kDown, kCtrl | kShift, selecting(kParagraphEnd)},
};

}  // namespace

// The table has static storage, so the span stays valid after the call.
std::span<const TextKeyBinding> StandalonePlayer::textKeyBindings() const {
    return kBindings;
}
