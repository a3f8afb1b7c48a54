#include "foundation/machine_code/x64_assembler.h"

#include <algorithm>
#include <cassert>
#include <cstring>

namespace x64 {

namespace {

constexpr uint32_t kUnbound = UINT32_MAX;
constexpr uint32_t kConstantSize = 16;  // what the packed instructions read, and must find aligned
constexpr size_t kConstantsSearched = 32;
constexpr uint8_t kTrap = 0xCC;

constexpr bool fitsByte(int32_t value) {
    return value == static_cast<int8_t>(value);
}

void padTo(std::vector<uint8_t>& bytes, uint32_t multiple) {
    bytes.resize((bytes.size() + multiple - 1) / multiple * multiple, kTrap);
}

}  // namespace

void Assembler::clear() {
    constexpr size_t kUsualBytes = 1024, kUsualLabels = 64;
    for (auto& bytes : bytes_) {
        bytes.clear();
        bytes.reserve(kUsualBytes);
    }
    labels_.reserve(kUsualLabels);
    fixups_.reserve(kUsualLabels);
    labels_.clear();
    fixups_.clear();
    constants_.clear();
    current_ = kMain;
    instructions_ = 0;
}

// --- Labels

Label Assembler::newLabel() {
    labels_.push_back({kMain, kUnbound});
    return {static_cast<int32_t>(labels_.size() - 1)};
}

void Assembler::bind(Label label) {
    labels_[label.id] = here();
}

Label Assembler::constant(uint64_t bits) {
    for (const Constant& known :
         std::span(constants_).last(std::min(constants_.size(), kConstantsSearched))) {
        if (known.bits == bits) return known.label;
    }
    const Section before = current_;
    current_ = kData;
    padTo(bytes_[kData], kConstantSize);
    const Label label = newLabel();
    bind(label);
    for (uint64_t part : {bits, bits >> 32, uint64_t{0}, uint64_t{0}}) word(static_cast<uint32_t>(part));
    current_ = before;
    constants_.push_back({bits, label});
    return label;
}

Label Assembler::distanceTable(std::span<const Label> targets) {
    const Section before = current_;
    current_ = kData;
    const Label table = newLabel();
    bind(table);
    int32_t bias = 0;
    for (Label target : targets) {
        distanceTo(target, bias);
        bias -= sizeof(int32_t);
    }
    current_ = before;
    return table;
}

void Assembler::align(uint32_t bytes) {
    static constexpr uint8_t kNops[8][8] = {
        {0x90},
        {0x66, 0x90},
        {0x0F, 0x1F, 0x00},
        {0x0F, 0x1F, 0x40, 0x00},
        {0x0F, 0x1F, 0x44, 0x00, 0x00},
        {0x66, 0x0F, 0x1F, 0x44, 0x00, 0x00},
        {0x0F, 0x1F, 0x80, 0x00, 0x00, 0x00, 0x00},
        {0x0F, 0x1F, 0x84, 0x00, 0x00, 0x00, 0x00, 0x00},
    };
    std::vector<uint8_t>& code = bytes_[kMain];
    while (size_t missing = (bytes - code.size() % bytes) % bytes) {
        missing = std::min(missing, std::size(kNops));
        code.insert(code.end(), kNops[missing - 1], kNops[missing - 1] + missing);
    }
}

// --- Encoding

void Assembler::word(uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) byte(static_cast<int>(value >> shift & 0xFF));
}

void Assembler::distanceTo(Label target, int32_t bias) {
    fixups_.push_back({here(), target.id, bias});
    word(0);
}

void Assembler::single(int opcode) {
    ++instructions_;
    byte(opcode);
}

void Assembler::encodeShort(int opcode, Reg reg, Width w) {
    const int rex = (w == Width::k64) << 3 | (reg >= kR8);
    if (rex) byte(0x40 | rex);
    single(opcode | (reg & 7));
}

void Assembler::encode(Opcode op, int reg, Operand rm, Width w, bool forceRex) {
    if (op >> 16) byte(static_cast<int>(op >> 16));
    const int rex = (w == Width::k64) << 3 | (reg >= kR8) << 2 | (rm.index >= kR8) << 1 | (rm.base >= kR8);
    if (rex || forceRex) byte(0x40 | rex);
    if (op & 0xFF00) byte(static_cast<int>(op >> 8 & 0xFF));
    single(static_cast<int>(op & 0xFF));
    encodeOperand(reg, rm);
}

void Assembler::encodeOperand(int reg, const Operand& rm) {
    const int field = (reg & 7) << 3;
    switch (rm.kind) {
        case Operand::kRegister:
            return byte(0xC0 | field | (rm.base & 7));
        case Operand::kAtLabel:
            byte(field | kRbp);
            return distanceTo({rm.disp}, sizeof(int32_t));
        case Operand::kMemory:
            return encodeAddress(field, rm);
    }
}

// In the ModRM byte the number of rsp means "a SIB byte follows", that of rbp without displacement "no base".
void Assembler::encodeAddress(int field, const Operand& address) {
    const int index = (address.index == kNoReg ? kRsp : address.index & 7) << 3 | address.shift << 6;
    if (address.base == kNoReg) {
        byte(field | kRsp);
        byte(index | kRbp);
        return word(static_cast<uint32_t>(address.disp));
    }
    const int base = address.base & 7;
    const bool hasSib = address.index != kNoReg || base == kRsp;
    const int mode = address.disp == 0 && base != kRbp ? 0 : fitsByte(address.disp) ? 1 : 2;
    byte(mode << 6 | field | (hasSib ? int{kRsp} : base));
    if (hasSib) byte(index | base);
    if (mode == 1) byte(address.disp);
    if (mode == 2) word(static_cast<uint32_t>(address.disp));
}

// --- Instructions

void Assembler::movImm(Reg to, uint64_t value) {
    if (value > UINT32_MAX && static_cast<int64_t>(value) == static_cast<int32_t>(value)) {
        return storeImm(Width::k64, to, static_cast<int32_t>(value));
    }
    encodeShort(0xB8, to, value > UINT32_MAX ? Width::k64 : Width::k32);
    word(static_cast<uint32_t>(value));
    if (value > UINT32_MAX) word(static_cast<uint32_t>(value >> 32));
}

void Assembler::storeImm(Width w, Operand to, int32_t value) {
    encode(0xC7, 0, to, w);
    word(static_cast<uint32_t>(value));
}

void Assembler::extend(Opcode movxx, Width w, Reg to, Operand from) {
    const bool fromByteRegister = (movxx == kMovzx8 || movxx == kMovsx8) && from.kind == Operand::kRegister;
    encode(movxx, to, from, w, fromByteRegister && from.base >= kRsp);
}

void Assembler::aluImm(Alu op, Width w, Operand to, int32_t value) {
    encode(fitsByte(value) ? 0x83 : 0x81, static_cast<int>(op), to, w);
    fitsByte(value) ? byte(value) : word(static_cast<uint32_t>(value));
}

void Assembler::testImm(Operand left, int32_t value) {
    encode(0xF7, 0, left);
    word(static_cast<uint32_t>(value));
}

void Assembler::imulImm(Width w, Reg to, Operand from, int32_t value) {
    encode(fitsByte(value) ? 0x6B : 0x69, to, from, w);
    fitsByte(value) ? byte(value) : word(static_cast<uint32_t>(value));
}

void Assembler::shift(Shift op, Width w, Reg reg, uint8_t count) {
    encode(0xC1, static_cast<int>(op), reg, w);
    byte(count);
}

void Assembler::signExtendRax(Width w) {
    if (w == Width::k64) byte(0x48);
    single(0x99);
}

void Assembler::set(Cond cond, Reg to) {
    encode(0x0F90 | static_cast<int>(cond), 0, to, Width::k32, to >= kRsp);
}

// The conversion keeps the register's upper half; clearing it first spares the wait for whatever wrote it
// last.
void Assembler::intToDouble(Width w, Xmm to, Operand from) {
    sse(kXorpd, to, to);
    encode(0xF20F2A, to, from, w);
}

void Assembler::round(Rounding how, Xmm reg) {
    byte(0x66);
    if (reg & 8) byte(0x45);
    byte(0x0F);
    byte(0x3A);
    single(0x0B);
    byte(0xC0 | (reg & 7) << 3 | (reg & 7));
    byte(static_cast<int>(how));
}

void Assembler::vector(VectorOp op, int reg, Operand other) {
    assert(op.map == VectorOp::k0F);
    static constexpr Opcode kPrefixes[] = {0, 0x660000, 0xF30000, 0xF20000};
    encode(kPrefixes[op.prefix] | 0x0F00 | op.opcode, reg, other);
}

void Assembler::wideVector(VectorOp op, int to, int left, Operand right) {
    constexpr int kWide = 4;
    byte(0xC4);
    byte((to < kR8) << 7 | (right.index < kR8) << 6 | (right.base < kR8) << 5 | op.map);
    byte((~left & 15) << 3 | kWide | op.prefix);
    single(op.opcode);
    encodeOperand(to, right);
}

void Assembler::zeroUpper() {
    byte(0xC5);
    byte(0xF8);
    single(0x77);
}

void Assembler::jump(Label target) {
    single(0xE9);
    distanceTo(target, sizeof(int32_t));
}

void Assembler::callHere(Label target) {
    single(0xE8);
    distanceTo(target, sizeof(int32_t));
}

void Assembler::jump(Cond cond, Label target) {
    byte(0x0F);
    single(0x80 | static_cast<int>(cond));
    distanceTo(target, sizeof(int32_t));
}

uint32_t Assembler::reserveStack() {
    assert(current_ == kMain);
    encode(0x81, static_cast<int>(Alu::kSub), kRsp, Width::k64);
    const uint32_t site = here().offset;
    word(0);
    return site;
}

void Assembler::setReserved(uint32_t site, uint32_t bytes) {
    std::memcpy(&bytes_[kMain][site], &bytes, sizeof bytes);
}

// --- The result

size_t Assembler::size() const {
    return bytes_[kMain].size() + bytes_[kAside].size() + bytes_[kCold].size() + bytes_[kData].size();
}

std::span<const uint8_t> Assembler::finish() {
    std::vector<uint8_t>& code = bytes_[kMain];
    for (Section section : {kAside, kCold, kData}) {
        if (section == kData && !bytes_[kData].empty()) padTo(code, kConstantSize);
        starts_[section] = static_cast<uint32_t>(code.size());
        code.insert(code.end(), bytes_[section].begin(), bytes_[section].end());
    }
    for (const Fixup& fixup : fixups_) {
        const uint32_t field = starts_[fixup.field.section] + fixup.field.offset;
        const uint32_t distance = offsetOf({fixup.label}) - field - static_cast<uint32_t>(fixup.bias);
        std::memcpy(&code[field], &distance, sizeof distance);
    }
    return code;
}

uint32_t Assembler::offsetOf(Label label) const {
    const Place& place = labels_[label.id];
    assert(place.offset != kUnbound);
    return starts_[place.section] + place.offset;
}

}  // namespace x64
