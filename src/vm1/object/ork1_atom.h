#pragma once

#include <cstdint>

#include "memory/member.h"

class ClipHandle;
class Ork1Object;
class Ork1String;

// A value of the first script machine: one 32-bit word whose low three bits are the tag, the rest an integer,
// the address of a collected block, or which of the special values it is.
//
// Plain: copying counts nothing and passes no barrier. Fields of collected blocks are an AtomMember1. Numbers
// that are whole and fit 29 bits are always integers; makeNumber() and makeInteger() see to it, so two equal
// small numbers are the same word.
class Ork1Atom {
  public:
    enum Tag : uint32_t {
        kInteger = 0,
        kDouble = 1,
        kSpecial = 2,
        kClip = 3,  // names a clip through its ClipHandle
        kString = 4,
        kName = 5,  // an interned string: a member's or variable's name
        kObject = 6,
        kNamedValue = 7  // see Ork1NamedValue
    };
    // What scripts tell apart. For special values the low five bits decide.
    enum Type : uint32_t { kUndefined = 2, kNull = 10, kBoolean = 18 };

    static constexpr int32_t kMaxInteger = 0x0FFFFFFF, kMinInteger = -0x10000000;

    constexpr Ork1Atom() = default;  // undefined
    static constexpr Ork1Atom fromWord(uint32_t word) { return Ork1Atom(word); }
    static constexpr Ork1Atom undefined() { return Ork1Atom(2); }
    static constexpr Ork1Atom null() { return Ork1Atom(10); }
    static constexpr Ork1Atom boolean(bool value) { return Ork1Atom(value ? 50 : 18); }
    static constexpr Ork1Atom smallInteger(int32_t value) { return Ork1Atom(uint32_t(value) << 3); }
    static constexpr bool isSmall(int64_t value) { return value >= kMinInteger && value <= kMaxInteger; }

    static Ork1Atom string(const Ork1String* s) { return tagged(s, kString); }
    static Ork1Atom name(const Ork1String* s) { return tagged(s, kName); }
    static Ork1Atom clip(const ClipHandle* handle) { return tagged(handle, kClip); }
    // As it is. Values for scripts come from Ork1Machine::objectAtom(), which turns a clip's object into the
    // clip's reference and checks the access.
    static Ork1Atom rawObject(const Ork1Object* object) { return tagged(object, kObject); }

    static Ork1Atom makeNumber(GC* gc, double value);
    static Ork1Atom makeInteger(GC* gc, int64_t value) {
        return isSmall(value) ? smallInteger(int32_t(value)) : makeDouble(gc, double(value));
    }

    constexpr uint32_t word() const { return word_; }
    constexpr Tag tag() const { return static_cast<Tag>(word_ & 7); }
    constexpr bool operator==(const Ork1Atom&) const = default;  // the same value, not an equal one

    Ork1Atom plain() const;  // looks through a named value; all that follows does so too
    uint32_t type() const;   // a Tag or a Type

    bool isUndefined() const { return plain().word_ == 2; }
    bool isNull() const { return plain().word_ == 10; }
    bool isNumber() const { return plain().tag() <= kDouble; }
    bool isText() const { return (plain().tag() & ~1u) == kString; }  // a string or a name
    bool isObject() const { return plain().tag() == kObject; }
    bool isClip() const { return plain().tag() == kClip; }
    bool isNonEmptyName() const;  // in ork1_string.h

    // Only for values of that type.
    int32_t integer() const { return int32_t(plain().word_) >> 3; }
    double number() const;  // of an integer or a double
    bool isTrue() const { return plain().word_ >> 5 & 1; }
    Ork1String* text() const { return payload<Ork1String>(plain().word_); }
    Ork1Object* object() const { return payload<Ork1Object>(plain().word_); }
    ClipHandle* clipHandle() const { return payload<ClipHandle>(plain().word_); }

  private:
    explicit constexpr Ork1Atom(uint32_t word) : word_(word) {}
    static Ork1Atom tagged(const void* p, Tag tag) { return Ork1Atom(toWord(p) | tag); }
    static Ork1Atom makeDouble(GC* gc, double value);

    uint32_t word_ = 2;
};

// Objects and named values are counted; every tag but integers and special values names a collected block.
using AtomMember1 = AtomMember<Ork1Atom, 1 << Ork1Atom::kObject | 1 << Ork1Atom::kNamedValue,
                               0xFF & ~(1 << Ork1Atom::kInteger | 1 << Ork1Atom::kSpecial)>;

// The value of a clip's variable that text fields show: it carries the variable's name, so that every store
// can tell the fields. Never nested.
class Ork1NamedValue final : public GCRefCounted {
  public:
    AtomMember1 name = Ork1Atom::undefined();
    AtomMember1 value = Ork1Atom::undefined();
};

// Stores into an array of atoms that is a collected block of its own: its atoms are not counted, but marked.
inline void storeAtom(Ork1Atom* slot, Ork1Atom value) {
    *slot = value;
    if (GC::marking()) [[unlikely]]
        GC::markStoredInto(slot, payload(value.word()));
}

[[gnu::always_inline]] inline Ork1Atom Ork1Atom::plain() const {
    if (tag() == kNamedValue) [[unlikely]]
        return payload<Ork1NamedValue>(word_)->value.get();
    return *this;
}

inline uint32_t Ork1Atom::type() const {
    uint32_t word = plain().word_;
    return (word & 7) == kSpecial ? word & 31 : word & 7;
}

inline double Ork1Atom::number() const {
    Ork1Atom value = plain();
    if (value.tag() == kInteger) return int32_t(value.word_) >> 3;
    double result;
    __builtin_memcpy(&result, payload(value.word_), sizeof result);
    return result;
}

inline Ork1Atom Ork1Atom::makeDouble(GC* gc, double value) {
    void* cell = gc->allocFixed<sizeof value, 0>();
    if (!cell) return undefined();
    __builtin_memcpy(cell, &value, sizeof value);
    return tagged(cell, kDouble);
}

inline Ork1Atom Ork1Atom::makeNumber(GC* gc, double value) {
    if (value >= kMinInteger && value <= kMaxInteger) {
        int32_t whole = int32_t(value);
        if (whole == value) return smallInteger(whole);  // -0 becomes 0
    }
    return makeDouble(gc, value);
}
