/*
 * Runs the actions that push literal values, drop, double or swap the top of the stack, store
 * registers and choose the constant pool. Operands are read straight from the bytes of the action,
 * and what they give goes to the stack of the frame. ConstantPool leaves its pool in the context,
 * where Push later looks up its indices, so it has to run first for those to be found.
 */
#include <cstring>

#include "player/core/player.h"
#include "player/movie/movie_thread.h"
#include "vm1/action_codes.h"
#include "vm1/action_frame.h"
#include "vm1/constant_pools.h"

namespace {

// Reads the operands of an action; a value that does not fit ends the reading.
class Operands {
  public:
    explicit Operands(const ActionFrame& frame)
        : at_(frame.operands), end_(frame.operands + frame.operandLength) {}

    // The readers below check nothing themselves, so this comes before them. text() is the
    // exception: it searches for its own end.
    bool has(uint32_t bytes) const { return uint32_t(end_ - at_) >= bytes; }
    uint32_t bytesLeft() const { return uint32_t(end_ - at_); }
    uint8_t byte() { return *at_++; }
    uint32_t word() {
        at_ += 2;
        return at_[-2] | at_[-1] << 8;
    }
    uint32_t longWord() {
        uint32_t value;
        // Copied, as operands need not be aligned for a uint32_t.
        std::memcpy(&value, at_, sizeof value);
        at_ += sizeof value;
        return value;
    }
    const char* text() {  // null: it does not end
        const auto* end = static_cast<const uint8_t*>(std::memchr(at_, 0, size_t(end_ - at_)));
        if (!end) return nullptr;
        const char* text = reinterpret_cast<const char*>(at_);
        at_ = end + 1;
        return text;
    }

  private:
    const uint8_t *at_, *end_;
};

// No pool, or an index past its end, gives undefined and the action goes on.
Ork1Atom constant(ActionFrame& frame, uint32_t index) {
    Ork1ConstantPool* pool = frame.context->constantPool;
    return pool && index < pool->count ? pool->atoms()[index] : Ork1Atom::undefined();
}

enum PushType : uint8_t {
    kText = 0,
    kFloat = 1,
    kNull = 2,
    kUndefined = 3,
    kRegister = 4,
    kBoolean = 5,
    kDouble = 6,
    kInteger = 7,
    kConstant8 = 8,
    kConstant16 = 9,
};
// The least bytes that each PushType needs, by its number. A text has 1, for its closing zero.
constexpr uint8_t kValueSizes[] = {1, 4, 0, 0, 1, 1, 8, 4, 1, 2};

// A new pool from the operands; a text that is cut off ends it.
Ork1ConstantPool* readPool(ActionFrame& frame, Operands operands) {
    const uint32_t announced = operands.has(2) ? operands.word() : 0;
    // If 500 texts are announced and 20 bytes are left, there is room for 20, so the count in the
    // data cannot ask for memory at will.
    const uint32_t room = std::min(announced, operands.bytesLeft());  // each text has at least its end
    auto* pool = gcNew<Ork1ConstantPool>(frame.player.gc, room * sizeof(Ork1Atom));
    if (!pool) return nullptr;
    for (; pool->count < room; ++pool->count) {
        const char* text = operands.text();
        if (!text) break;
        const Ork1Atom name = frame.machine.makeName(text, frame.version);
        pool->atoms()[pool->count] = name;
        // The atom is stored directly, so a collector that is marking has to be told of the name.
        if (GC::marking()) GC::markStoredInto(&pool->atoms()[pool->count], name.text());
    }
    return pool;
}

}  // namespace

namespace actions {

// One action may carry many values, each a type byte and its operand. They are pushed as they are
// read, so those ahead of a damaged one stay on the stack.
void Push(ActionFrame& frame) {
    Operands operands(frame);
    while (operands.has(1)) {
        const uint8_t type = operands.byte();
        // The type is tested first, because it is the index into kValueSizes.
        if (type > kConstant16 || !operands.has(kValueSizes[type])) return;
        Ork1Atom value;
        switch (type) {
            case kConstant8:
                value = constant(frame, operands.byte());
                break;
            case kConstant16:
                value = constant(frame, operands.word());
                break;
            case kRegister:
                // A register that does not exist pushes the same as kUndefined does.
                if (const Ork1Atom* slot = frame.registerAt(operands.byte())) value = *slot;
                break;
            case kInteger:
                value = frame.machine.integer(int32_t(operands.longWord()));
                break;
            case kText: {
                const char* text = operands.text();
                if (!text) return frame.damaged();
                value = frame.machine.text(text, frame.version);
                break;
            }
            case kFloat: {
                const uint32_t bits = operands.longWord();
                float number;
                std::memcpy(&number, &bits, sizeof number);
                value = frame.machine.number(number);
                break;
            }
            case kDouble: {
                // The high half comes first: 1.0 is the word 0x3FF00000 and then 0. It is read in
                // a statement of its own, which fixes the order of the two reads.
                const uint64_t high = operands.longWord();
                const uint64_t bits = high << 32 | operands.longWord();
                double number;
                std::memcpy(&number, &bits, sizeof number);
                value = frame.machine.number(number);
                break;
            }
            case kBoolean:
                value = Ork1Atom::boolean(operands.byte());
                break;
            case kNull:
                value = Ork1Atom::null();
                break;
            default:
                break;
        }
        frame.stack.push(value);
    }
}

void Pop(ActionFrame& frame) {
    frame.stack.pop();
}

void PushDuplicate(ActionFrame& frame) {
    // top() needs at least one value, hence the test.
    frame.stack.push(frame.stack.isEmpty() ? Ork1Atom::undefined() : frame.stack.top());
}

void StackSwap(ActionFrame& frame) {
    // On a stack with x alone, second is undefined, and the stack ends as x with undefined above
    // it.
    const Ork1Atom first = frame.stack.pop(), second = frame.stack.pop();
    frame.stack.push(first);
    frame.stack.push(second);
}

void StoreRegister(ActionFrame& frame) {
    // Without such a register nothing is taken over, and a Pop that follows runs by itself.
    if (!frame.operandLength || !frame.registerAt(*frame.operands)) return;
    // The value normally stays on the stack. A Pop right behind is done here as well, and the next
    // line steps over its one byte.
    const bool popFollows = frame.next < frame.end && frame.data[frame.next] == action_code::Pop;
    frame.next += popFollows;
    const Ork1Atom value = popFollows              ? frame.stack.pop()
                           : frame.stack.isEmpty() ? Ork1Atom::undefined()
                                                   : frame.stack.top();
    frame.setRegister(*frame.operands, value);
}

// Code that runs again finds its pool with the movie.
void ConstantPool(ActionFrame& frame) {
    MovieThread* movie = frame.entry->timeline ? frame.entry->timeline->movie.get() : nullptr;
    // Code outside the bytes of the movie has no offset to be found by, so its pool is read anew
    // each time.
    if (!movie || !movie->containsAddress(frame.operands)) {
        frame.context->constantPool = readPool(frame, Operands(frame));
        return;
    }
    const uint32_t place = uint32_t(frame.operands - movie->bytes->data());
    if (!movie->constantPools) movie->constantPools = gcNew<Ork1ConstantPools>(frame.player.gc, 0);
    Ork1ConstantPool* pool = movie->constantPools ? movie->constantPools->find(place) : nullptr;
    if (!pool) {
        // If there is no memory for the list of pools, the pool still serves this run and is just
        // not kept.
        pool = readPool(frame, Operands(frame));
        if (pool && movie->constantPools) movie->constantPools->add(place, pool);
    }
    // Null if reading failed; constant() then gives undefined.
    frame.context->constantPool = pool;
}

void StrictMode(ActionFrame&) {}

}  // namespace actions
