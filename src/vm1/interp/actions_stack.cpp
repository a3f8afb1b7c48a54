/*
 * Moves values between the operands, the registers and the stack, and sets up the pool of
 * constants. ConstantPool puts a pool into the frame's context, and Push draws its constants from
 * there, so what a constant means depends on the pool chosen last.
 */
#include "player/movie/tags.h"
#include "vm1/interp/action_frame.h"
#include "vm1/interp/action_records.h"
#include "vm1/object/code_cache.h"

namespace {

// A new pool from the operands; a text that is cut off ends it.
Ork1ConstantPool* readPool(ActionFrame& frame) {
    TagReader operands(frame.operands, 0, frame.operandLength);
    const uint32_t announced = operands.remaining() >= 2 ? operands.readU16() : 0;
    // The announced count is not relied on: 500 texts announced with 10 bytes left reserve room
    // for 10.
    const uint32_t room = std::min(announced, operands.remaining());  // each text has at least its end
    auto* pool = gcNew<Ork1ConstantPool>(frame.player.gc, room * sizeof(Ork1Atom));
    if (!pool) return nullptr;
    // The count rises after an atom is stored, so a pool that ends early covers just the filled
    // slots.
    for (; pool->count < room; ++pool->count) {
        const char* text = operands.readString();
        if (!text) break;
        storeAtom(&pool->atoms()[pool->count], frame.machine.makeName(text, frame.version));
    }
    return pool;
}

}  // namespace

namespace actions {

void Push(ActionFrame& frame) {
    PushedValues values(frame.machine, frame.operands, frame.operandLength, frame.context->constantPool,
                        frame.version);
    // Values are pushed in the order of the operands, the last one ending on top. Those pushed
    // before an endless text stay on the stack.
    for (PushedValues::Kind kind; (kind = values.next()) != PushedValues::kEnd;) {
        if (kind == PushedValues::kEndlessText) return frame.damaged();
        if (kind == PushedValues::kConstant) {
            frame.stack.push(values.constant);
        } else {
            // A register number beyond the frame's registers reads as undefined.
            const bool exists = values.registerNumber < frame.registerCount;
            frame.stack.push(exists ? frame.registers[values.registerNumber] : Ork1Atom::undefined());
        }
    }
}

void Pop(ActionFrame& frame) {
    frame.stack.pop();
}

void PushDuplicate(ActionFrame& frame) {
    // On an empty stack one undefined value is pushed.
    frame.stack.push(frame.stack.isEmpty() ? Ork1Atom::undefined() : frame.stack.top());
}

void StackSwap(ActionFrame& frame) {
    // The former top is pushed back first and so ends up beneath.
    const Ork1Atom first = frame.stack.pop(), second = frame.stack.pop();
    frame.stack.push(first);
    frame.stack.push(second);
}

void StoreRegister(ActionFrame& frame) {
    // The value is copied from the top and stays on the stack.
    frame.setRegister(frame.operandReader().readU8(),
                      frame.stack.isEmpty() ? Ork1Atom::undefined() : frame.stack.top());
}

// Code that runs again reads no text anew.
void ConstantPool(ActionFrame& frame) {
    // Pools are kept by the address of their operands. If a new one can't be allocated, the
    // context gets null and nothing is cached.
    Ork1CodeCache& cache = *frame.entry->decoded;
    Ork1ConstantPool* pool = cache.findPool(frame.operands);
    if (!pool && (pool = readPool(frame))) cache.addPool(frame.operands, pool);
    frame.context->constantPool = pool;
}

// The action is accepted and has no effect.
void StrictMode(ActionFrame&) {}

}  // namespace actions
