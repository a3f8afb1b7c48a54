#pragma once

#include <cstdint>

#include "memory/member.h"

// A value of the first script machine: one 32-bit word whose low three bits are the tag, the rest an integer,
// the address of a collected block, or which of the special values it is.
//
// Plain: copying counts nothing and passes no barrier. Fields of collected blocks are an AtomMember1.
class Ork1Atom {
  public:
    enum Tag : uint32_t {
        kInteger = 0,
        kDouble = 1,
        kSpecial = 2,
        kClip = 3,
        kString = 4,
        kName = 5,
        kObject = 6,
        kNamedValue = 7
    };

    constexpr Ork1Atom() = default;  // undefined
    static constexpr Ork1Atom fromWord(uint32_t word) { return Ork1Atom(word); }
    static constexpr Ork1Atom undefined() { return Ork1Atom(2); }
    static constexpr Ork1Atom null() { return Ork1Atom(10); }
    static constexpr Ork1Atom boolean(bool value) { return Ork1Atom(value ? 50 : 18); }

    constexpr uint32_t word() const { return word_; }
    constexpr Tag tag() const { return static_cast<Tag>(word_ & 7); }
    constexpr bool isUndefined() const { return word_ == 2; }
    constexpr bool operator==(const Ork1Atom&) const = default;  // the same value, not an equal one

  private:
    explicit constexpr Ork1Atom(uint32_t word) : word_(word) {}

    uint32_t word_ = 2;
};

// Objects and named values are counted; every tag but integers and special values names a collected block.
using AtomMember1 = AtomMember<Ork1Atom, 1 << Ork1Atom::kObject | 1 << Ork1Atom::kNamedValue,
                               0xFF & ~(1 << Ork1Atom::kInteger | 1 << Ork1Atom::kSpecial)>;
