/*
 * Runs the actions that open With and Try blocks, throw values and link classes. With and Try do
 * not run their bodies: they read the sizes from the operands and leave a record in the frame's
 * context, a scope node or a try block, that holds where the parts lie behind frame.next. The
 * class actions work on the prototype property of constructors taken from the stack. Objects
 * stored while the collector is marking must be reported to it, through a write barrier or
 * markStoredInto.
 */
#include "display/display_list.h"
#include "player/calls/debug.h"
#include "player/core/player.h"
#include "vm1/interp/action_frame.h"

namespace actions {

void With(ActionFrame& frame) {
    Ork1Atom value = frame.stack.pop();
    TagReader operands = frame.operandReader();
    const uint32_t length = frame.blockSize(operands.readU16());
    if (operands.truncated) return frame.damaged();
    Ork1Object* object = frame.machine.toObject(&value);
    Ork1ScopeNode* chain = frame.context->scopeChain;
    // The body begins right behind this action. The node carries both ends of it, while frame.next
    // stays put so that the body runs next.
    const uint8_t* const start = frame.data + frame.next;
    Ork1ScopeNode* node =
        object && chain ? Ork1ScopeNode::create(object, chain, start, start + length) : chain;
    // Without an object, node is the old chain; without a chain, both are null. Either way they
    // are equal, and frame.next steps over the body.
    if (node == chain) {  // nothing to look into: the block does not run
        debug_calls::fault(frame.player, debug_calls::Fault::kWithNothing);
        frame.next += length;
    } else {
        frame.context->scopeChain = node;
    }
}

void Try(ActionFrame& frame) {
    enum Flag : uint8_t { kHasCatch = 1, kHasFinally = 2, kCatchInRegister = 4 };
    TagReader operands = frame.operandReader();
    const uint8_t flags = operands.readU8();
    uint32_t trySize = operands.readU16(), catchSize = operands.readU16(), finallySize = operands.readU16();
    const bool namesCatch = !(flags & kCatchInRegister);
    // The operands hold either a name or a register number for the caught value, and the flag
    // tells which. Reading the wrong one would take the wrong bytes.
    const char* const name = namesCatch ? operands.readString() : nullptr;
    const uint8_t catchRegister = namesCatch ? 0 : operands.readU8();
    if (operands.truncated) return frame.damaged();
    // The sizes are in the operands even for parts that the flags deny, so they are dropped only
    // after reading.
    if (!(flags & kHasCatch)) catchSize = 0;
    if (!(flags & kHasFinally)) finallySize = 0;
    trySize = frame.blockSize(trySize);
    // The parts lie one behind the other, so each limit is applied to the running sum. With sizes
    // 10, 20 and 30, if blockSize cuts the total of 60 to 45, the finally part keeps 45 - 10 - 20
    // = 15.
    catchSize = frame.blockSize(trySize + catchSize) - trySize;
    finallySize = frame.blockSize(trySize + catchSize + finallySize) - trySize - catchSize;
    // With no catch and an empty finally there is nothing to register, and the try body runs as
    // ordinary actions. A catch of size 0 still counts.
    if (!(flags & kHasCatch) && !finallySize) return;

    GC* gc = frame.player.gc;
    auto* block = gcNew<Ork1TryBlock>(gc, 0);
    if (!block) return;
    block->tryStart = frame.data + frame.next;
    block->tryEnd = block->tryStart + trySize;
    if (flags & kHasCatch) {
        block->catchStart = block->tryEnd;
        block->catchEnd = block->tryEnd + catchSize;
    }
    if (finallySize) {
        block->finallyStart = block->tryEnd + catchSize;
        block->finallyEnd = block->finallyStart + finallySize;
    }
    // Counted from the current floor, not from the bottom of the slots.
    block->stackDepth = frame.stack.count();
    if (flags & kCatchInRegister) {
        block->catchRegister = catchRegister;
    } else {
        block->catchName = frame.machine.makeName(name, frame.version);
        // The name was stored without a write barrier, so a marking in progress has to be told
        // about its text.
        if (GC::marking()) GC::markStoredInto(&block->catchName, block->catchName.text());
    }
    // The block gets its successor before it becomes the head, so the list stays whole and the
    // innermost block comes first.
    GC::writeBarrier(gc, block, &block->next, frame.context->tryBlocks);
    GC::writeBarrier(gc, frame.context, &frame.context->tryBlocks, block);
}

void Throw(ActionFrame& frame) {
    frame.machine.throwValue(frame.stack.pop());
    debug_calls::fault(frame.player, debug_calls::Fault::kThrown);
}

// --- Classes

void CastOp(ActionFrame& frame) {
    // The value lies on top here and the constructor below it, the reverse of InstanceOf.
    const Ork1Atom value = frame.stack.pop(), constructor = frame.stack.pop();
    frame.stack.push(frame.machine.instanceOf(value, constructor) ? value : Ork1Atom::null());
}

void Extends(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    // The superclass lies on top. Both are popped before any check, and nothing is pushed.
    Ork1Atom above = frame.stack.pop(), below = frame.stack.pop();
    Ork1Object* superclass = machine.toObject(&above);
    Ork1Object* subclass = machine.toObject(&below);
    Ork1Object* prototype = machine.newObject();
    if (!superclass || !subclass || !prototype) return;
    // The new prototype inherits from the superclass's prototype, not from the superclass itself.
    // If there is no such property, it keeps the proto that newObject gave it.
    if (Ork1Property* from = superclass->findProperty(machine.names.prototype)) {
        prototype->setProto(from->value);
    }
    prototype->putMember(machine.names.hiddenConstructor, machine.objectAtom(superclass),
                         kDontEnumerate | kHiddenTo5);
    subclass->putMember(machine.names.prototype, Ork1Atom::rawObject(prototype),
                        kDontEnumerate | kDontDelete);
}

void ImplementsOp(ActionFrame& frame) {
    Ork1Machine& machine = frame.machine;
    // From the top down lie the class, the number of interfaces and the interfaces themselves.
    Ork1Atom value = frame.stack.pop();
    const int32_t wanted = frame.machine.toInt32(frame.stack.pop());
    // Anything that is no object, or has no prototype property, yields undefined.
    auto prototypeOf = [&machine](Ork1Atom constructor) {
        Ork1Object* object = machine.toObject(&constructor);
        Ork1Property* record = object ? object->findProperty(machine.names.prototype) : nullptr;
        return record ? record->value.get().plain() : Ork1Atom::undefined();
    };
    const Ork1Atom prototype = prototypeOf(value);
    if (wanted <= 0 || !prototype.isObject()) return;

    // The number comes from the script and may exceed what is there: 5 wanted with 2 on the stack
    // gives 2.
    const uint32_t count = std::min(uint32_t(wanted), frame.stack.count());
    // The list is collector memory because popped values are no longer held by the stack, and
    // looking up the next prototype may need more memory.
    auto* faces = static_cast<Ork1Atom*>(frame.player.gc->calloc(count, sizeof(Ork1Atom), GC::kRecord));
    if (!faces) return;
    for (uint32_t i = 0; i < count; ++i) {
        faces[i] = prototypeOf(frame.stack.pop());
        if (GC::marking()) GC::markStoredInto(&faces[i], payload(faces[i].word()));
    }
    prototype.object()->setInterfaces(faces, count);
    GC::free(faces);
}

}  // namespace actions
