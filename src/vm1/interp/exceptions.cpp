/*
 * Carries throws and returns through try, catch and finally blocks. The open blocks hang on the
 * action context as a list, innermost first, and unwindState says whether the code is throwing,
 * returning or neither. A thrown value waits on thrownValues, a return's result on top of the
 * operand stack. throwValue merely records the throw; the jump is made by the next call of unwind,
 * which drops finished blocks and sets the frame's position.
 */
#include <memory>

#include "display/display_list.h"
#include "player/core/messages.h"
#include "player/core/player.h"
#include "vm1/author_text.h"
#include "vm1/interp/action_frame.h"

namespace {

// The context must have an open block. The list moves on before the block is freed, so callers
// must not touch the block afterwards.
void dropTryBlock(Ork1ActionContext& context) {
    Ork1TryBlock* block = context.tryBlocks;
    GC::writeBarrier(GC::of(&context), &context, &context.tryBlocks, block->next);
    GC::free(block);
}

void enterCatch(ActionFrame& frame, Ork1TryBlock& block) {
    Ork1Machine& machine = frame.machine;
    Ork1ActionContext& context = *frame.context;
    frame.position = uint32_t(block.catchStart - frame.data);
    const Ork1Atom thrown = machine.thrownValues.pop();
    // When no object can be made, the catch block still runs, but the thrown value reaches neither
    // a scope nor a register.
    if (Ork1Object* scope = machine.newObject()) {
        if (block.catchRegister < 0) {
            scope->putMember(block.catchName, thrown);
        } else {
            frame.setRegister(uint32_t(block.catchRegister), thrown);
        }
        context.scopeChain =
            Ork1ScopeNode::create(scope, context.scopeChain, block.catchStart, block.catchEnd);
    }
    machine.unwindState = Ork1Machine::kNothing;
    machine.operandStack.truncate(block.stackDepth);
    if (!block.finallyStart) return dropTryBlock(context);
    // Its finally block runs after the catch block, even when that throws.
    block.tryStart = block.catchStart;
    block.tryEnd = block.catchEnd;
    // Without a catch start, a throw from the catch block makes unwind choose the finally block
    // and not this catch again.
    block.catchStart = block.catchEnd = nullptr;
}

void enterFinally(ActionFrame& frame, Ork1TryBlock& block) {
    Ork1Machine& machine = frame.machine;
    const bool returns = machine.unwindState == Ork1Machine::kReturning;
    // The result lies above what the try block left, so it is taken off before the cut and put
    // back after it: with a depth of 3, the finally block starts with 4 values.
    const Ork1Atom result = returns ? machine.operandStack.pop() : Ork1Atom::undefined();
    frame.position = uint32_t(block.finallyStart - frame.data);
    machine.operandStack.truncate(block.stackDepth);
    if (returns) machine.operandStack.push(result);
    block.inFinally = true;
    block.savedState = machine.unwindState;
    GC::writeBarrier(GC::of(frame.context), &block, &block.owner, frame.context);
    machine.unwindState = Ork1Machine::kNothing;
}

}  // namespace

// Before each action while blocks are open or something is thrown: leaves blocks that are over, and moves the
// position into the catch or finally block that comes next. False: this code ends.
bool Ork1Machine::unwind(ActionFrame& frame) {
    Ork1ActionContext& context = *frame.context;
    while (Ork1TryBlock* block = context.tryBlocks) {
        if (!block->inFinally) {
            if (unwindState != kNothing || block->tries(frame.address())) break;
        } else if (unwindState == kReturning) {
            break;
        } else if (unwindState == kThrowing) {  // in the finally block itself: the older error is forgotten
            if (block->savedState == kThrowing) {
                const Ork1Atom value = thrownValues.pop();
                thrownValues.pop();
                thrownValues.push(value);
            }
        } else if (!block->finishes(frame.address())) {
            unwindState = block->savedState;
        } else {
            break;
        }
        dropTryBlock(context);
    }
    if (unwindState == kNothing) return true;
    if (unwindState == kReturning) {
        // A return that leaves a finally block replaces what that block was to go on with.
        while (Ork1TryBlock* block = context.tryBlocks) {
            if (block->finallyStart && !block->inFinally) break;
            if (block->inFinally) {
                if (block->savedState == kThrowing) thrownValues.pop();
                // If the finally block was itself entered by a return, the older result lies just
                // above its depth and is cut away here.
                const Ork1Atom result = operandStack.pop();
                operandStack.truncate(block->stackDepth);
                operandStack.push(result);
            }
            dropTryBlock(context);
        }
        if (!context.tryBlocks) {
            unwindState = kNothing;
            frame.returned = true;
            return false;
        }
    }
    Ork1TryBlock* block = context.tryBlocks;
    // An uncaught value stays on thrownValues and the state stays kThrowing, for the code outside
    // this frame.
    if (!block) return false;
    if (block->catchStart && unwindState == kThrowing) {
        enterCatch(frame, *block);
    } else if (!block->inFinally && block->finallyStart) {
        enterFinally(frame, *block);
    }
    return true;
}

// A pending throw or return gives way to the new one, and its value is removed so that it is not
// taken for the new one later.
void Ork1Machine::throwValue(Ork1Atom value) {
    if (unwindState == kThrowing) thrownValues.pop();
    if (unwindState == kReturning) operandStack.pop();
    thrownValues.push(value);
    unwindState = kThrowing;
}

void Ork1Machine::reportUncaughtException() {
    unwindState = kNothing;
    const Ork1Atom value = thrownValues.pop();
    const OwnedText text = authorText(*this, value);
    if (text) player.logMessage(Player::kError, Message::kUncaughtException, text.get());
}
