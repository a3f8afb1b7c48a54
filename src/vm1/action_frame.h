#pragma once

#include <cstdint>

#include "display/action_queue.h"
#include "vm1/ork1_machine.h"

class TimelineThread;

// What one action works with: the machine, the bytes around it, and the context it runs in.
//
// An action reads its operands at `operands` (bounded by `operandEnd`), takes values from the operand stack
// and leaves results there. It continues the list elsewhere by setting `next`. Positions count from `data`.
class ActionFrame {
  public:
    Ork1Machine& machine;
    Player& player;
    Ork1ActionStack& stack;

    const uint8_t* data = nullptr;
    uint32_t position = 0;  // of the action
    uint32_t next = 0;      // of the one behind it
    uint32_t end = 0;       // no action may be read from here on
    const uint8_t* operands = nullptr;
    uint32_t operandLength = 0;

    ActionEntry* entry = nullptr;          // the list that runs
    Ork1ActionContext* context = nullptr;  // its level
    TimelineThread* target = nullptr;      // what SetTarget chose, else the list's clip
    int32_t version = 0;                   // of the movie whose code runs

    Ork1Atom* registers = nullptr;
    uint32_t registerCount = 0;
    uint32_t skipCount = 0;  // actions to pass over
    uint8_t code = 0, previousCode = 0;
    bool contextPushed = false;  // a script function runs next
    bool returned = false;
    bool listAborted = false;  // the list lost its code during a call

    bool inFunction() const {
        return version < 6 ? context->previous != nullptr : context->function != nullptr;
    }
    void damaged();  // operands or positions outside the data: the movie ends
};

// One function for each row of actions.def, in the file of its group: a missing one fails the link.
namespace actions {
#define ACTION(code, name, operands) void name(ActionFrame& frame);
#include "vm1/actions.def"
}  // namespace actions
