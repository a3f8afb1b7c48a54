// What running code keeps in its frames and hands to the late-bound routines: an atom that needs no box.
//
// 64 bits: a double as it is, and in the space of its NaNs an atom or a whole number.
//   up to 0xFFF8 0...0          a double
//   0xFFF9 0000 xxxxxxxx        an atom that is no number
//   0xFFFC 0...0 and above      kZero plus a whole number within 2^49 either way
// So whole numbers order like their bits, their low half is their ToInt32, and sums and most products of ints
// stay whole. One number may come as either kind; scripts cannot tell. The collector finds an atom in the low
// half.
//
// A NaN with chosen bits would read as a pointer, if not at once then after arithmetic has made it quiet. So
// every double that comes from memory goes through loaded(), which leaves one NaN only. Arithmetic on such
// clean doubles gives clean doubles.
#pragma once

#include <bit>
#include <cstdint>

#include "vm2/core/atom.h"

namespace ork2 {

class OrkCore;

class Value {
  public:
    static constexpr uint64_t kAtomBase = 0xFFF9'0000'0000'0000;
    static constexpr uint64_t kLeastInteger = 0xFFFC'0000'0000'0000;
    static constexpr uint64_t kZero = 0xFFFE'0000'0000'0000;
    static constexpr uint64_t kNaN = 0x7FF8'0000'0000'0000;
    static constexpr int64_t kIntegerLimit = kZero - kLeastInteger;

    Value() = default;

    static constexpr Value fromBits(uint64_t bits) { return Value(bits); }
    static constexpr Value integer(int64_t n) { return Value(kZero + static_cast<uint64_t>(n)); }  // must fit
    static constexpr bool fits(int64_t n) { return n >= -kIntegerLimit && n < kIntegerLimit; }
    static constexpr Value number(double clean) { return Value(std::bit_cast<uint64_t>(clean)); }
    static constexpr Value loaded(double any) { return any == any ? number(any) : Value(kNaN); }
    static constexpr Value plain(Atom noNumber) { return Value(kAtomBase | noNumber.w); }
    static constexpr Value undefined() { return plain(Atom::undefined()); }
    static constexpr Value null() { return plain(Atom::null()); }
    static constexpr Value boolean(bool b) { return plain(Atom::fromBool(b)); }
    static Value of(const ScriptObject* object) { return plain(Atom::fromObject(object)); }
    static Value of(const String* string) { return plain(Atom::fromString(string)); }
    static Value of(Atom atom) {
        if (atom.isInt()) return integer(atom.intValue());
        return atom.isDouble() ? loaded(atom.doubleValue()) : plain(atom);
    }

    constexpr bool isDouble() const { return bits_ < kAtomBase; }
    constexpr bool isInteger() const { return bits_ >= kLeastInteger; }
    constexpr bool isPlain() const { return bits_ >> 48 == kAtomBase >> 48; }
    constexpr bool isNumber() const { return !isPlain(); }
    constexpr bool isNullOrUndefined() const { return bits_ - kAtomBase <= Atom::undefined().w; }
    bool isObject() const { return isPlain() && atom().isObject(); }  // not null
    bool isString() const { return isPlain() && atom().isString(); }  // not null
    static constexpr bool areIntegers(Value a, Value b) { return (a.bits_ & b.bits_) >= kLeastInteger; }

    constexpr uint64_t bits() const { return bits_; }
    constexpr uint32_t word() const { return static_cast<uint32_t>(bits_); }
    constexpr int32_t asInt() const { return static_cast<int32_t>(bits_); }
    constexpr int64_t asInteger() const { return static_cast<int64_t>(bits_ - kZero); }
    constexpr double asDouble() const { return std::bit_cast<double>(bits_); }
    constexpr double asNumber() const { return isDouble() ? asDouble() : static_cast<double>(asInteger()); }
    constexpr Atom atom() const { return Atom::fromWord(word()); }  // of a plain value
    ScriptObject* object() const { return atom().object(); }
    String* string() const { return atom().string(); }

    // What intToAtom and doubleToAtom give for a number.
    Atom toAtom(OrkCore& core) const {
        if (isPlain()) return atom();
        if (bits_ - (kZero - kSmallLimit) < 2 * kSmallLimit) return Atom::fromSmallInt(asInt());
        return boxed(core);
    }

    constexpr bool operator==(const Value&) const = default;  // the same bits

    static constexpr uint64_t kSmallLimit = 1 << 28;  // of the whole numbers that an atom holds by itself

  private:
    constexpr explicit Value(uint64_t bits) : bits_(bits) {}
    Atom boxed(OrkCore& core) const;

    uint64_t bits_;
};

}  // namespace ork2
