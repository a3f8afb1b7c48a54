#pragma once

#include <cstdint>
#include <string>

struct KeyEvent;
class DisplayObject;
class TextField;

// What keys and the Edit menu do in the field that has the focus. A change of the text by them goes into the
// field's variable, and its listeners hear of it.

// The numbers are those of Player::textKeyBindings(). Each movement has its twin that extends the selection
// right behind it.
enum EditCommand : uint8_t {
    kNoCommand = 0,
    kTypeSpace = 1,
    kNewLine = 2,
    kClear = 3,
    kToggleInsert = 4,
    kCopy = 5,
    kCut = 6,
    kPaste = 7,
    kSelectAll = 8,
    kDelete = 9,
    kBackspace = 10,
    kDeleteNextWord = 11,
    kDeletePreviousWord = 12,
    kMoveLeft = 13,
    kMoveRight = 15,
    kMoveUp = 17,
    kMoveDown = 19,
    kWordLeft = 21,
    kWordRight = 23,
    kLineStart = 25,
    kLineEnd = 27,
    kPageUp = 29,
    kPageDown = 31,
    kParagraphEnd = 33,
    kParagraphStart = 35,
    kTextStart = 37,
    kTextEnd = 39,
};

// False: the field has no use for it.
bool doEditCommand(TextField& field, int command);
bool onKey(TextField& field, const KeyEvent& event);

enum EditCommandState : uint32_t {
    kMayCut = 0x02,
    kMayCopy = 0x04,
    kMayPaste = 0x08,
    kMayClear = 0x10,
    kMaySelectAll = 0x20,
};
uint32_t getEditCommandState(const TextField& field);
