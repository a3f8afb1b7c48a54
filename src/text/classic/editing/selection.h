#pragma once

#include <cstdint>

#include "text/classic/text_content.h"

class TextField;

// The selection of a field: from its anchor, `selectionStart`, to the caret, `selectionEnd`, which may lie on
// either side of it.

enum SelectionOption : uint32_t {
    kNoScroll = 1,    // else the caret is scrolled into view
    kTakeFormat = 2,  // new text will look like that at the caret
    kEndsLine = 4,    // see TextField::caretEndsLine
};
void setSelection(TextField& field, int32_t start, int32_t end, uint32_t options = kTakeFormat);  // clamps
void takeWaitingFormat(TextField& field);  // see TextField::formatSource
TextRange selectedRange(const TextField& field);
TextPosition caretPosition(const TextField& field);

void restoreSelection(TextField& field, bool byTabKey);  // the focus has come back
void onFocusLost(TextField& field);

// --- Places that the caret goes to

struct CaretPlace {
    int32_t index;
    uint32_t side;  // kEndsLine or 0
};
CaretPlace caretPlaceAt(const TextField& field, TextPosition at);  // the nearest that there is

bool isSecondOfPair(const TextField& field, char16_t code);
// The caret never stands within what belongs together (text_units.h).
int32_t previousCharacter(const TextField& field, int32_t index);
int32_t nextCharacter(const TextField& field, int32_t index);
// For Backspace: letters lose their marks one by one, as they were typed; emoji go as a whole.
int32_t previousTyped(const TextField& field, int32_t index);
int32_t endOfTyped(const TextField& field, int32_t index);  // of an emoji around the index; else the index
int32_t previousWordStart(const TextField& field, int32_t index);
int32_t nextWordEnd(const TextField& field, int32_t index);
TextRange wordAround(const TextField& field, int32_t index);

// --- Keys. With `extend` the anchor stays. Nothing moves in a field that cannot be selected

void moveCaret(TextField& field, CaretPlace to, bool extend);
void moveLeft(TextField& field, bool word, bool extend);
void moveRight(TextField& field, bool word, bool extend);
void moveUp(TextField& field, bool word, bool extend);
void moveDown(TextField& field, bool word, bool extend);
void moveToLineStart(TextField& field, bool document, bool extend);
void moveToLineEnd(TextField& field, bool document, bool extend);
void pageUp(TextField& field, bool visibleOnly, bool extend);
void pageDown(TextField& field, bool visibleOnly, bool extend);
