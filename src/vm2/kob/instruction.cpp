/*
 * Decodes one instruction at a time from raw code bytes. The opcode's operand letters drive a
 * small reader that yields zero past the end yet keeps counting, so an overrun shows up afterwards
 * as an end position beyond the code. Decoding rejects nothing itself: it reports trouble through
 * `cutOff` and `tooLarge`.
 */
#include "vm2/kob/instruction.h"

namespace ork2 {

namespace {

constexpr uint32_t kBranchOffsetSize = 3;

// Answers zeros beyond the end.
class OperandReader {
  public:
    OperandReader(std::span<const uint8_t> code, uint32_t position) : code_(code), position_(position) {}

    uint32_t position() const { return position_; }

    uint32_t u8() { return position_++ < code_.size() ? code_[position_ - 1] : 0; }

    // Puts the three bytes in bits 8 to 31 so that the shift back extends the sign: FE FF FF gives
    // 0xFFFFFE00, then -2.
    int32_t s24() {
        uint32_t bits = 0;
        for (uint32_t i = 1; i <= kBranchOffsetSize; ++i) bits |= u8() << 8 * i;
        return static_cast<int32_t>(bits) >> 8;
    }

    uint32_t u32() {
        uint32_t value = 0;
        for (int shift = 0; shift < 32; shift += 7) {
            const uint32_t byte = u8();
            value |= (byte & 0x7F) << shift;
            if (byte < 0x80) break;
        }
        return value;
    }

  private:
    std::span<const uint8_t> code_;
    uint32_t position_;
};

}  // namespace

Instruction Instruction::decode(std::span<const uint8_t> code, uint32_t offset) {
    Instruction decoded{.op = static_cast<Op>(code[offset]), .offset = offset, .end = offset + 1};
    const char* operands = opcodeInfo(decoded.op).operands;
    if (!operands || !*operands) return decoded;

    OperandReader reader(code, decoded.end);
    for (const char* letter = operands; *letter; ++letter) {
        uint32_t& operand = letter == operands ? decoded.first : decoded.second;
        switch (*letter) {
            case 'b':
                operand = reader.u8();
                break;
            case 'j':
                operand = static_cast<uint32_t>(reader.s24());
                break;
            case 'h':
                operand = reader.u32();
                break;
            default:
                // Only these are held to 30 bits; an 'h' operand may fill all 32.
                operand = reader.u32();
                decoded.tooLarge |= operand >> 30 != 0;
        }
    }
    decoded.end = reader.position();
    decoded.cutOff = decoded.end > code.size();
    return decoded;
}

int64_t Instruction::caseTarget(std::span<const uint8_t> code, uint32_t index) const {
    // Cases count from the opcode itself, not from `end`.
    return int64_t{offset} + OperandReader(code, end + index * kBranchOffsetSize).s24();
}

uint64_t Instruction::next() const {
    // Summed in 64 bits so that a huge `second` cannot wrap. With `second` 2 there are three
    // cases, nine bytes.
    return end + (op == Op::kLookupSwitch ? (uint64_t{second} + 1) * kBranchOffsetSize : 0);
}

}  // namespace ork2
