#pragma once

#include <cstdint>
#include <span>

#include "display/action_queue.h"
#include "player/movie/tag_reader.h"
#include "vm1/ork1_machine.h"

struct Ork1Instruction;
class Timeline;

// The blocks of one Try action that has run, as addresses in the code. Collected.
struct Ork1TryBlock {
    const uint8_t *tryStart = nullptr, *tryEnd = nullptr;
    const uint8_t *catchStart = nullptr, *catchEnd = nullptr;      // null: there is none
    const uint8_t *finallyStart = nullptr, *finallyEnd = nullptr;  // likewise
    uint32_t stackDepth = 0;                                       // when the Try ran
    int32_t catchRegister = -1;                                    // -1: catchName gets the value
    Ork1Atom catchName;
    bool inFinally = false;
    Ork1Machine::Unwind savedState = Ork1Machine::kNothing;  // when the finally block was entered
    Ork1ActionContext* owner = nullptr;                      // that entered it
    Ork1TryBlock* next = nullptr;                            // the enclosing one

    bool tries(const uint8_t* at) const { return at >= tryStart && at < tryEnd; }
    bool finishes(const uint8_t* at) const { return at >= finallyStart && at < finallyEnd; }
};

// What one action works with: the machine, the bytes around it, and the context it runs in.
//
// An action reads its operands, takes values from the operand stack and leaves results there. It continues
// the list elsewhere by setting `next`. Positions count from `data`.
//
// Some authors' tools hide code outside of the list that it belongs to, in tags that nobody knows, and let
// branches and wrong lengths lead there. So `next` may lie outside of the list, in front of it modulo 2^32.
// The action loop then takes all of the movie's data for the list. Nothing else is ever read.
class ActionFrame {
  public:
    explicit ActionFrame(Ork1Machine& machine) : machine(machine) {}

    ActionFrame* outer = nullptr;  // of the run that native code has interrupted, or null

    Ork1Machine& machine;
    Player& player = machine.player;
    Ork1ActionStack& stack = machine.operandStack;

    const uint8_t* data = nullptr;
    uint32_t position = 0;  // of the action
    uint32_t next = 0;      // of the one behind it
    uint32_t end = 0;       // no action may be read from here on
    const uint8_t* operands = nullptr;
    uint32_t operandLength = 0;  // for what fills its record; else see operandReader()

    ActionEntry* entry = nullptr;          // the list that runs
    Ork1ActionContext* context = nullptr;  // its level
    Timeline* target = nullptr;            // what SetTarget chose, else the list's clip
    int32_t version = 0;                   // of the movie whose code runs

    Ork1Atom* registers = nullptr;
    uint32_t registerCount = 0;
    Ork1Object* locals = nullptr;     // the activation, when variables are looked for there first
    Ork1Atom lookupName;              // that was read last, for a message about what is done with its value
    uint16_t obstaclesToReading = 0;  // see plain_members.h
    bool contextPushed = false;       // a script function runs next
    bool returned = false;
    bool listAborted = false;  // the list lost its code during a call

    const uint8_t* address() const { return data + position; }
    void setRegister(uint32_t number, Ork1Atom value) {  // nothing for one that does not exist
        if (number < registerCount) registers[number] = value;
    }
    void answer(int result) {  // of a comparison: 1, 0, or -1 for neither
        stack.push(result < 0 ? Ork1Atom::undefined() : Ork1Atom::boolean(result));
    }
    Ork1Atom popName() {  // an interned name, whatever lies on the stack
        const Ork1Atom value = stack.pop();
        return value.tag() == Ork1Atom::kName ? value : machine.toName(value);
    }
    bool inFunction() const {
        return version < 6 ? context->previous != nullptr : context->function != nullptr;
    }
    std::span<const uint8_t> surroundings() const;  // what code can reach: its movie's data, else its list
    // Operands of a fixed layout lie where that says, whatever length their record has.
    TagReader operandReader() const {
        const std::span<const uint8_t> all = surroundings();
        return {operands, 0, uint32_t(all.data() + all.size() - operands)};
    }
    void branch(int32_t offset);  // counted from `next`
    // The length of a block that begins at `next`, or as much of it as there is.
    uint32_t blockSize(uint32_t length) const;
    void damaged();  // operands or positions outside the data: the movie ends

    // After anything that may have changed the list's clip or the target.
    void followTarget() {
        Timeline* clip = entry->timeline;
        if (context->kind == Ork1ActionContext::kFrame && clip && clip != context->target &&
            context->activation) {
            setThis(clip);
        }
        target = context->targetOverridden ? context->targetOverride.get() : clip;
    }

  private:
    void setThis(Timeline* clip);
};

// Runs instructions until the code calls a function of a script, returns, throws, or comes to a place where
// blocks begin or end. The frame's position is where it goes on.
void interpret(ActionFrame& frame, Ork1Instruction* first);

// One function for each row of actions.def, in the file of its group: a missing one fails the link.
namespace actions {
#define ACTION(code, name, operands) void name(ActionFrame& frame);
#include "vm1/interp/actions.def"
}  // namespace actions
