// Writes x86-64 instructions into growing buffers, for the compilers of scripts and shaders.
//
// The code refers to nothing by its own address: jumps and constants go through labels, which finish() turns
// into distances. So it runs wherever it is copied to (code_memory.h). Code that seldom runs is written into
// a section of its own, in between the rest, and ends up behind it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace x64 {

enum Reg : int8_t {
    kRax,
    kRcx,
    kRdx,
    kRbx,
    kRsp,
    kRbp,
    kRsi,
    kRdi,
    kR8,
    kR9,
    kR10,
    kR11,
    kR12,
    kR13,
    kR14,
    kR15,
    kNoReg = -1,
};

// xmm0 to xmm15 by number.
enum Xmm : int8_t { kXmm0, kXmm1, kXmm14 = 14, kXmm15 };

enum class Width : uint8_t { k32, k64 };

enum class Cond : uint8_t {
    kOverflow,
    kNoOverflow,
    kBelow,
    kAboveEqual,
    kEqual,
    kNotEqual,
    kBelowEqual,
    kAbove,
    kSign,
    kNoSign,
    kParity,
    kNoParity,
    kLess,
    kGreaterEqual,
    kLessEqual,
    kGreater,
};

constexpr Cond inverse(Cond cond) {
    return static_cast<Cond>(static_cast<uint8_t>(cond) ^ 1);
}

// The numbers are those of the instruction's encoding.
enum class Alu : uint8_t {
    kAdd = 0,
    kOr = 1,
    kAddCarry = 2,
    kSubBorrow = 3,
    kAnd = 4,
    kSub = 5,
    kXor = 6,
    kCmp = 7
};
enum class Shift : uint8_t { kLeft = 4, kRight = 5, kRightSigned = 7 };
enum class Rounding : uint8_t { kDown = 1, kUp = 2 };
enum class Unary : uint8_t {
    kNot = 2,
    kNeg = 3,
    kMulSigned = 5,
    kDiv = 6,
    kDivSigned = 7
};  // the last three: rdx:rax

// Prefix (or 0), escape byte (or 0) and opcode of the forms "register, register or memory".
using Opcode = uint32_t;
constexpr Opcode kMovzx8 = 0x0FB6, kMovzx16 = 0x0FB7, kMovsx8 = 0x0FBE, kMovsx16 = 0x0FBF, kMovsx32 = 0x63;
constexpr Opcode kMovsd = 0xF20F10, kMovsdStore = 0xF20F11, kMovss = 0xF30F10, kMovssStore = 0xF30F11,
                 kMovapd = 0x660F28, kAddsd = 0xF20F58, kMulsd = 0xF20F59, kSubsd = 0xF20F5C,
                 kDivsd = 0xF20F5E, kSqrtsd = 0xF20F51, kMinsd = 0xF20F5D, kMaxsd = 0xF20F5F,
                 kAndpd = 0x660F54, kXorpd = 0x660F57, kUcomisd = 0x660F2E, kCvtss2sd = 0xF30F5A,
                 kCvtsd2ss = 0xF20F5A;

// An instruction on whole vectors, which has an older form of two operands and one of three with AVX.
struct VectorOp {
    enum Prefix : uint8_t { kNone, k66, kF3, kF2 };
    enum Map : uint8_t { k0F = 1, k0F38, k0F3A };  // the older form here has only the first

    uint8_t opcode;
    Prefix prefix = kNone;
    Map map = k0F;
};

struct Label {
    int32_t id = -1;
    explicit operator bool() const { return id >= 0; }
};

// A register, or a place in memory.
struct Operand {
    enum Kind : uint8_t { kRegister, kMemory, kAtLabel };

    constexpr Operand(Reg reg) : kind(kRegister), base(reg) {}
    constexpr Operand(Xmm reg) : kind(kRegister), base(reg) {}
    constexpr Operand(Label label) : kind(kAtLabel), disp(label.id) {}  // not in forms with an immediate
    constexpr Operand(Reg base, int32_t disp, Reg index, uint8_t shift)
        : kind(kMemory), base(base), index(index), shift(shift), disp(disp) {}

    Kind kind;
    int8_t base = kNoReg, index = kNoReg;
    uint8_t shift = 0;
    int32_t disp = 0;
};

// [base + disp]; without a base, an address below 2 GiB.
constexpr Operand at(Reg base, int32_t disp = 0) {
    return {base, disp, kNoReg, 0};
}
// [base + (index << shift) + disp]
constexpr Operand at(Reg base, Reg index, uint8_t shift, int32_t disp = 0) {
    return {base, disp, index, shift};
}

class Assembler {
  public:
    enum Section : uint8_t { kMain, kAside, kCold, kData, kSectionCount };
    static constexpr uint32_t kAlignment = 32;  // where finished code is placed; align() counts on it

    Section section() const { return current_; }
    void setSection(Section section) { current_ = section; }
    void clear();  // for the next piece of code; the buffers stay

    // --- Labels

    Label newLabel();
    void bind(Label label);
    Label constant(uint64_t bits);                        // 16 bytes in the data section, the upper half zero
    Label distanceTable(std::span<const Label> targets);  // a 32-bit distance from the table to each target
    void align(uint32_t bytes);                           // of the main section, with no-ops

    // --- Integers

    void mov(Width w, Reg to, Operand from) { encode(0x8B, to, from, w); }
    void store(Width w, Operand to, Reg from) { encode(0x89, from, to, w); }
    void store16(Operand to, Reg from) { encode(0x660089, from, to); }
    void store8(Operand to, Reg from) { encode(0x88, from, to, Width::k32, from >= kRsp); }
    void movImm(Reg to, uint64_t value);  // leaves the flags alone
    void storeImm(Width w, Operand to, int32_t value);
    void extend(Opcode movxx, Width w, Reg to, Operand from);
    void lea(Width w, Reg to, Operand address) { encode(0x8D, to, address, w); }
    void alu(Alu op, Width w, Reg to, Operand from) { encode(static_cast<int>(op) << 3 | 3, to, from, w); }
    void aluImm(Alu op, Width w, Operand to, int32_t value);
    void test(Width w, Reg left, Operand right) { encode(0x85, left, right, w); }
    void testImm(Operand left, int32_t value);
    void imul(Width w, Reg to, Operand from) { encode(0x0FAF, to, from, w); }
    void imulImm(Width w, Reg to, Operand from, int32_t value);
    void unary(Unary op, Width w, Operand operand) { encode(0xF7, static_cast<int>(op), operand, w); }
    void shift(Shift op, Width w, Reg reg, uint8_t count);
    void shiftByCl(Shift op, Width w, Reg reg) { encode(0xD3, static_cast<int>(op), reg, w); }
    void signExtendRax(Width w);  // into rdx
    void set(Cond cond, Reg to);  // the low byte
    void cmov(Cond cond, Width w, Reg to, Operand from) {
        encode(0x0F40 | static_cast<int>(cond), to, from, w);
    }
    void exchange(Reg a, Reg b) { encode(0x87, a, b, Width::k64); }

    // --- Floating point

    void sse(Opcode op, Xmm reg, Operand other) { encode(op, reg, other); }
    void intToDouble(Width w, Xmm to, Operand from);
    void truncate(Width w, Reg to, Operand from) { encode(0xF20F2C, to, from, w); }
    void round(Rounding how, Xmm reg);  // SSE4.1
    void movBits(Xmm to, Reg from) { encode(0x660F6E, to, from, Width::k64); }
    void movBits(Reg to, Xmm from) { encode(0x660F7E, from, to, Width::k64); }

    // --- Vectors. An immediate follows its instruction, which must not refer to a label.

    void vector(VectorOp op, int reg, Operand other);  // 128 bits
    void wideVector(VectorOp op, int to, int left,
                    Operand right);  // 256 bits, AVX; `left` 0 where it has none
    void immediate(uint8_t value) { byte(value); }
    void zeroUpper();  // after AVX, before code without it

    // --- Control

    void jump(Label target);
    void jump(Cond cond, Label target);
    void jumpThrough(Operand target) { encode(0xFF, 4, target); }
    void call(Operand target) { encode(0xFF, 2, target); }
    void callHere(Label target);  // in this code, where call reads the address at a label
    void push(Reg reg) { encodeShort(0x50, reg); }
    void pop(Reg reg) { encodeShort(0x58, reg); }
    void leave() { single(0xC9); }
    void ret() { single(0xC3); }
    void trap() { single(0xCC); }

    // sub rsp with a size that is told later, by setReserved(what this answered, size).
    uint32_t reserveStack();
    void setReserved(uint32_t site, uint32_t bytes);

    // Any instruction of the form opcode, ModRM. `reg` is a register's number or the opcode's digit;
    // `forceRex` names spl to dil as bytes.
    void encode(Opcode op, int reg, Operand rm, Width w = Width::k32, bool forceRex = false);

    // --- The result

    size_t size() const;  // so far
    uint32_t instructionCount() const { return instructions_; }
    // Joins the sections. Every label that is referred to must be bound. Valid until clear().
    std::span<const uint8_t> finish();
    uint32_t offsetOf(Label label) const;  // after finish()

  private:
    struct Place {
        Section section;
        uint32_t offset;
    };
    // A 32-bit field that is to hold the distance to a label, counted from `bias` bytes behind the field's
    // start.
    struct Fixup {
        Place field;
        int32_t label, bias;
    };
    struct Constant {
        uint64_t bits;
        Label label;
    };

    Place here() const { return {current_, static_cast<uint32_t>(bytes_[current_].size())}; }
    void byte(int value) { bytes_[current_].push_back(static_cast<uint8_t>(value)); }
    void word(uint32_t value);
    void distanceTo(Label target, int32_t bias);
    void single(int opcode);
    void encodeShort(int opcode, Reg reg, Width w = Width::k32);
    void encodeOperand(int reg, const Operand& operand);
    void encodeAddress(int reg, const Operand& address);

    std::vector<uint8_t> bytes_[kSectionCount];
    uint32_t starts_[kSectionCount] = {};
    std::vector<Place> labels_;
    std::vector<Fixup> fixups_;
    std::vector<Constant> constants_;
    Section current_ = kMain;
    uint32_t instructions_ = 0;
};

// Writes into the cold section while it lives.
class ColdSection {
  public:
    explicit ColdSection(Assembler& assembler) : assembler_(assembler), before_(assembler.section()) {
        assembler.setSection(Assembler::kCold);
    }
    ~ColdSection() { assembler_.setSection(before_); }
    ColdSection(const ColdSection&) = delete;
    ColdSection& operator=(const ColdSection&) = delete;

  private:
    Assembler& assembler_;
    Assembler::Section before_;
};

}  // namespace x64
