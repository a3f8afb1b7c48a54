/*
 * Turns keys and menu commands into changes of a field's text, selection and caret. onKey sorts a
 * key into special key, word or single character; special keys are looked up in tables, and most
 * lead on to doEditCommand, while caret keys call their movement directly. Typing and pasting
 * first ask allowsInput, then insert, and every change of the text ends in endEdit, which scrolls,
 * stores and announces. Functions that answer with bool mostly say whether the command or key was
 * used, not whether the text has changed.
 */
#include "text/classic/editing/edit_commands.h"

#include <algorithm>
#include <span>
#include <string>

#include "foundation/key_event.h"
#include "player/calls/api_text.h"
#include "player/core/devices.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/bound_variables.h"
#include "text/classic/editing/clipboard_text.h"
#include "text/classic/editing/selection.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "text/classic/text_insertion.h"

namespace {

// --- Changes by the user

void endEdit(TextField& field, bool textChanged) {
    // The caret is brought into view even if nothing was changed or the text was refused. The text
    // is stored before the change is announced, so that listeners do not meet the old one.
    scrollToCaret(field);
    if (!textChanged) return;
    storeTypedText(field);
    field.announceChange();
}

std::string asLinesOf(const TextField& field, std::string text) {
    // In a field of one line the parts are joined without a space: "a\nb" becomes "ab".
    if (!field.hasFlag(TextField::kMultiline)) std::erase(text, '\n');
    return text;
}

// A listener of the second script machine may refuse the text, or change the field.
bool allowsInput(TextField& field, const std::string& utf8) {
    DisplayObject* object = field.ork2Field();
    if (!object) return true;
    const bool allowed = api_calls::allowsTextInput(*object, utf8);
    // The script that was just asked may have altered the text or made the field read-only, so the
    // layout is renewed and the field asked again before anything is inserted.
    validateLayout(field);
    return allowed && field.isEditable();
}

bool insertTyped(TextField& field, const std::string& utf8) {
    return insertBytes(field, utf8ToBytes(utf8, field.movieVersion()), TextSource::kUser);
}

void typeText(TextField& field, const std::string& utf8) {
    endEdit(field, allowsInput(field, utf8) && insertTyped(field, utf8));
}

void typeChar(TextField& field, uint32_t character) {
    std::u16string units(1, static_cast<char16_t>(character));
    // Characters above 0xFFFF need two units. 0xD7C0 is 0xD800 less 0x40, which takes off the
    // 0x10000 that the pair does not store: 0x1F600 gives 0xD83D and 0xDE00.
    if (character > 0xFFFF)
        units = {static_cast<char16_t>(0xD7C0 + (character >> 10)),
                 static_cast<char16_t>(0xDC00 + (character & 0x3FF))};
    typeText(field, codesToBytes(units, kFirstWithUnicode));
}

void erase(TextField& field, int32_t from, int32_t to) {
    endEdit(field, deleteRange(field, from, to));
}

bool hasSelection(const TextField& field) {
    return field.selectionStart != field.selectionEnd;
}

// Without a selection: from the caret to `index`.
void eraseSelectionOr(TextField& field, int32_t index) {
    // The caret's end comes first, so the range can run backwards: Backspace with the caret at 5
    // asks for 5 to 4. deleteRange has to take its ends in either order.
    erase(field, field.selectionEnd, hasSelection(field) ? field.selectionStart : index);
}

// --- The clipboard

bool mayCopy(const TextField& field) {
    return hasSelection(field) && !field.hasFlag(TextField::kPassword);
}

DisplayObject* richTextField(const TextField& field) {
    return field.hasFlag(TextField::kUseRichTextClipboard) ? field.ork2Field() : nullptr;
}

// The answer matters to kCut, which erases only what has really been copied; in a password field
// it therefore erases nothing.
bool copySelection(const TextField& field) {
    if (!mayCopy(field)) return false;
    const TextRange range = selectedRange(field);
    DisplayObject* object = richTextField(field);
    const std::string plain =
        bytesToUtf8(getText(field, range.begin, range.end, u'\n'), field.movieVersion());
    setClipboardText(plain, object ? api_calls::copyRichText(*object) : std::nullopt);
    return true;
}

bool pasteRichText(TextField& field) {
    DisplayObject* object = richTextField(field);
    const auto richText = object ? getClipboardRichText() : std::nullopt;
    // False also when there is no rich text or no object for it, and the caller then inserts the
    // plain text.
    return richText && api_calls::pasteRichText(*object, *richText);
}

void paste(TextField& field) {
    const std::string text = asLinesOf(field, getClipboardText());
    // Rich text is tried only beside a plain text that is not empty, and it is the plain text that
    // the listener gets to judge.
    if (!text.empty())
        endEdit(field, allowsInput(field, text) && (pasteRichText(field) || insertTyped(field, text)));
}

// --- Commands

bool doChange(TextField& field, int command) {
    // Expects an editable field, which doEditCommand has checked. A known command counts as used
    // even where it does nothing, like kNewLine in a field of one line.
    const TextRange selected = selectedRange(field);
    switch (command) {
        case kTypeSpace:
            typeText(field, " ");
            break;
        case kNewLine:
            if (field.hasFlag(TextField::kMultiline)) typeText(field, "\n");
            break;
        case kClear:
            erase(field, selected.begin, selected.end);
            break;
        case kToggleInsert:
            // Kept in the devices too, from where the next field to gain the focus takes it.
            field.overwriteMode = field.player.devices.overwritesText = !field.player.devices.overwritesText;
            field.changed = true;
            break;
        case kCut:
            if (copySelection(field)) erase(field, selected.begin, selected.end);
            break;
        case kPaste:
            paste(field);
            break;
        case kDelete:
            eraseSelectionOr(field, nextCharacter(field, field.selectionEnd));
            break;
        case kBackspace:
            eraseSelectionOr(field, previousTyped(field, field.selectionEnd));
            break;
        case kDeleteNextWord:
            // Goes from the start of the selection to the end of the word after it, so selected
            // text is erased along with the word.
            erase(field, selected.begin, nextWordEnd(field, selected.end));
            break;
        case kDeletePreviousWord:
            erase(field, previousWordStart(field, selected.begin), selected.end);
            break;
        default:
            return false;
    }
    return true;
}

void selectAll(TextField& field) {
    if (field.hasFlag(TextField::kNoSelect)) return;
    setSelection(field, 0, field.textLength());
    setHScroll(field, 0);
}

void moveToParagraphEnd(TextField& field, bool, bool extend) {
    const int32_t end = field.getParagraphEnd(field.selectionEnd, field.movieVersion());
    // A negative end means that there is no such paragraph, and the caret stays.
    if (end >= 0) moveCaret(field, {end, 0}, extend);
}

// Towards the start it is the anchor that moves when the selection is extended.
void moveAnchor(TextField& field, int32_t index, bool extend) {
    setSelection(field, index, extend ? field.selectionEnd : index);
    scrollToCaret(field);
}

void moveToParagraphStart(TextField& field, bool, bool extend) {
    const int32_t start = field.getFirstCharInParagraph(field.selectionStart);
    if (start >= 0) moveAnchor(field, start, extend);
}

void moveToTextStart(TextField& field, bool, bool extend) {
    moveAnchor(field, 0, extend);
}

using Movement = void (*)(TextField& field, bool far, bool extend);

// From kMoveLeft on, one for each pair of commands.
constexpr struct {
    // The position in this table is the command's number, so an entry put in between would shift
    // the meaning of those after it.
    Movement move;
    bool far;
} kMovements[] = {
    {moveLeft, false},
    {moveRight, false},
    {moveUp, false},
    {moveDown, false},
    {moveLeft, true},
    {moveRight, true},
    {moveToLineStart, false},
    {moveToLineEnd, false},
    {pageUp, false},
    {pageDown, false},
    {moveToParagraphEnd, false},
    {moveToParagraphStart, false},
    {moveToTextStart, true},
    {moveToLineEnd, true},
};

// --- Keys

// What holds in every version, and on every desktop.
constexpr TextKeyBinding kEditKeys[] = {
    {KeyEvent::kSpace, 0, kTypeSpace},    {KeyEvent::kEnter, 0, kNewLine},
    {KeyEvent::kClearCommand, 0, kClear}, {KeyEvent::kInsert, 0, kToggleInsert},
    {KeyEvent::kCutCommand, 0, kCut},     {KeyEvent::kCopyCommand, 0, kCopy},
    {KeyEvent::kPasteCommand, 0, kPaste}, {KeyEvent::kSelectAllCommand, 0, kSelectAll},
    {KeyEvent::kDelete, 0, kDelete},      {KeyEvent::kBackspace, 0, kBackspace},
};

constexpr struct {
    uint8_t key;
    Movement move;
    bool isEverywhere;  // else the desktop says what it does in newer movies
} kMovingKeys[] = {
    {KeyEvent::kLeft, moveLeft, true},
    {KeyEvent::kRight, moveRight, true},
    {KeyEvent::kUp, moveUp, true},
    {KeyEvent::kDown, moveDown, true},
    {KeyEvent::kPageUp, pageUp, true},
    {KeyEvent::kPageDown, pageDown, true},
    {KeyEvent::kHome, moveToLineStart, false},
    {KeyEvent::kEnd, moveToLineEnd, false},
};

bool runBinding(TextField& field, std::span<const TextKeyBinding> bindings, uint32_t key, uint8_t modifiers) {
    // Modifiers must match exactly, and the first match decides, even if its command then answers
    // false.
    for (const TextKeyBinding& binding : bindings)
        if (binding.key == key && binding.modifiers == modifiers) return doEditCommand(field, binding.action);
    return false;
}

// Movies before version 10 have fixed keys; Ctrl makes the caret go further.
bool onSpecialKey(TextField& field, const KeyEvent& event) {
    const bool isFixed = field.movieVersion() < 10;
    const uint8_t modifiers = (event.shift ? TextKeyBinding::kShift : 0) |
                              (event.controlOrCommand ? TextKeyBinding::kCtrl : 0) |
                              (event.option ? TextKeyBinding::kAlt : 0);
    // Relies on kShift being the lowest of the modifier bits: anything above it means that Ctrl or
    // Alt is held, and then the desktop's bindings alone decide.
    if (!isFixed && modifiers > TextKeyBinding::kShift)
        return runBinding(field, field.player.textKeyBindings(), event.key, modifiers);
    for (const auto& each : kMovingKeys) {
        if (each.key != event.key) continue;
        if (!isFixed && !each.isEverywhere)
            return runBinding(field, field.player.textKeyBindings(), event.key, modifiers);
        each.move(field, event.controlOrCommand, event.shift);
        return true;
    }
    // Passes 0 instead of the modifiers held, so Shift and Backspace together still work as
    // Backspace.
    return runBinding(field, kEditKeys, event.key, 0);
}

}  // namespace

bool doEditCommand(TextField& field, int command) {
    if (command >= kMoveLeft) {
        // Commands come in pairs, first moving and then extending the selection. kMoveLeft + 5
        // gives index 5: entry 2, moveUp, with remainder 1, so it extends. Such commands must be
        // numbered above all others.
        const auto index = static_cast<size_t>(command - kMoveLeft);
        if (index / 2 >= std::size(kMovements)) return false;
        kMovements[index / 2].move(field, kMovements[index / 2].far, index % 2);
        return true;
    }
    if (command == kCopy) return copySelection(field);
    if (command == kSelectAll) selectAll(field);
    // Moving, copying and selecting also work in a field that is read-only; the rest needs an
    // editable one. kNoCommand does nothing but counts as used.
    return command == kNoCommand || command == kSelectAll || (field.isEditable() && doChange(field, command));
}

bool onKey(TextField& field, const KeyEvent& event) {
    field.player.restartCaretBlink();
    if (event.isSpecialKey) return onSpecialKey(field, event);
    if (!event.word.empty()) {
        if (field.isEditable()) typeText(field, asLinesOf(field, std::string(event.word)));
        // A word is used up even by a read-only field, whereas a single character is then left to
        // others.
        return true;
    }
    constexpr uint32_t kDeleteCharacter = 0x7F;
    const bool isShortcut = event.command || event.option;  // of the desktop or a script, not text
    if (!field.isEditable() || isShortcut || event.key < ' ' || event.key == kDeleteCharacter) return false;
    typeChar(field, event.key);
    return true;
}

uint32_t getEditCommandState(const TextField& field) {
    if (field.hasFlag(TextField::kNoSelect)) return 0;
    uint32_t state = kMaySelectAll;
    if (mayCopy(field)) state |= kMayCopy;
    if (!field.isEditable()) return state;
    // A password field offers neither copying nor cutting, but its selection can still be cleared.
    if (mayCopy(field)) state |= kMayCut;
    if (hasSelection(field)) state |= kMayClear;
    if (clipboardHasText()) state |= kMayPaste;
    return state;
}
