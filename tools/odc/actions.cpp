/*
 * Encodes action records: an opcode, then, for those written by record(), a 16-bit length and the
 * operands. lastPush_ marks a Push at the end of the code that can still grow; other records and
 * jump targets clear it. Strings gather in a pool while code is written, so finish() comes after
 * the last push, when it can put the whole pool in front.
 */
#include "odc/actions.h"

#include <algorithm>
#include <cmath>

namespace odc {
namespace {

constexpr Action kActions[] = {
#define ACTION(code, name, operands) {Op::name, #name, operands},
#include "vm1/interp/actions.def"
};

constexpr size_t kMaxLength = 0xFFFF;

}  // namespace

const Action* findAction(std::string_view name) {
    const Action* found = std::find_if(std::begin(kActions), std::end(kActions),
                                       [name](const Action& a) { return a.name == name; });
    return found == std::end(kActions) ? nullptr : found;
}

Writer typedByte(PushType type, uint32_t byte) {
    Writer w;
    w.u8(type);
    w.u8(byte);
    return w;
}

Writer typedLiteral(std::string_view word) {
    if (word == "true" || word == "false") return typedByte(kBoolean, word == "true");
    Writer w;
    w.u8(word == "null" ? kNull : kUndefined);
    return w;
}

Writer typedNumber(double value) {
    Writer w;
    const bool negativeZero = value == 0 && std::signbit(value);
    // Whole numbers up to INT32_MAX in magnitude become integers. -0 would lose its sign, so it
    // stays a double, as do NaN, the infinities and -2147483648.
    if (value == std::trunc(value) && std::abs(value) <= INT32_MAX && !negativeZero) {
        w.u8(kInteger);
        w.u32(uint32_t(int32_t(value)));
    } else {
        w.u8(kDouble);
        w.f64HighFirst(value);
    }
    return w;
}

void ActionWriter::emit(Op op) {
    code_.u8(uint8_t(op));
    lastPush_ = 0;
}

void ActionWriter::record(Op op, const Bytes& operands) {
    if (operands.size() > kMaxLength) fail("this is too long for one action");
    emit(op);
    code_.u16(uint32_t(operands.size()));
    code_.append(operands);
}

void ActionWriter::raw(const Bytes& bytes) {
    code_.append(bytes);
    lastPush_ = 0;
}

// Neighbouring values share one Push.
void ActionWriter::push(const Writer& typedValue) {
    const size_t added = typedValue.bytes.size();
    // The length counts what follows its own two bytes. An integer pushed first takes 5 bytes
    // after opcode and length: size 8, lastPush_ 1. A boolean adds 2, so 8 - 1 - 2 + 2 = 7.
    const size_t length = lastPush_ == 0 ? 0 : code_.bytes.size() - lastPush_ - 2 + added;
    if (lastPush_ != 0 && length <= kMaxLength) {
        code_.append(typedValue.bytes);
        code_.patch16(lastPush_, uint32_t(length));
    } else {
        record(Op::Push, typedValue.bytes);
        lastPush_ = code_.bytes.size() - added - 2;
    }
}

// Texts go to the constant pool; those that find no room there are written in place.
void ActionWriter::pushString(const std::string& s) {
    auto found = poolIndex_.find(s);
    // A text costs its bytes and one more. One that doesn't fit leaves the pool open to shorter
    // ones later.
    if (found == poolIndex_.end() && poolBytes_ + s.size() + 1 <= kMaxLength) {
        found = poolIndex_.emplace(s, pool_.size()).first;
        pool_.push_back(s);
        poolBytes_ += s.size() + 1;
    }
    Writer w;
    if (found == poolIndex_.end()) {
        w.u8(kString);
        w.text(s);
    } else if (found->second < 256) {
        w = typedByte(kConstant8, uint32_t(found->second));
    } else {
        w.u8(kConstant16);
        w.u16(uint32_t(found->second));
    }
    push(w);
}

size_t ActionWriter::here() {
    lastPush_ = 0;  // whoever jumps here must not miss the first half of a Push
    return code_.bytes.size();
}

// Answers the place behind the record, from which offsets count; the two zero bytes before it are
// patched later. A record at 10 answers 15, so landing at 40 stores 25 at 13.
size_t ActionWriter::jump(Op op) {
    record(op, {0, 0});
    return here();
}

void ActionWriter::land(const std::vector<size_t>& jumps) {
    for (size_t jump : jumps) land(jump);
}

void ActionWriter::setOffset(size_t jump, size_t to) {
    const ptrdiff_t offset = ptrdiff_t(to) - ptrdiff_t(jump);
    // The cast changes any value outside -32768 to 32767.
    if (offset != int16_t(offset)) fail("this jump is longer than 32767 bytes");
    code_.patch16(jump - 2, uint32_t(offset));
}

void ActionWriter::setLength(size_t at, size_t start, const char* owner) {
    // here() also closes an open Push; otherwise a later value could join it and outgrow the
    // length written here.
    const size_t length = here() - start;
    if (length > kMaxLength) fail(std::string(owner) + " is longer than 65535 bytes");
    code_.patch16(at, uint32_t(length));
}

Bytes ActionWriter::finish() {
    Writer list;
    if (!pool_.empty()) {
        list.u8(uint8_t(Op::ConstantPool));
        // poolBytes_ started at 2, so it already includes the count.
        list.u16(uint32_t(poolBytes_));
        list.u16(uint32_t(pool_.size()));
        for (const std::string& s : pool_) list.text(s);
    }
    list.append(code_.bytes);
    list.u8(0);
    return std::move(list.bytes);
}

}  // namespace odc
