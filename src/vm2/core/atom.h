// A value of the second machine in one 32-bit word: three tag bits, and above them the value itself or the
// address of a collected block.
//
// Every word below 4 is null, whatever its tag, so zeroed memory reads as null. Numbers that do not fit 29
// bits lie in a box; OrkCore makes those, and has all conversions.
#pragma once

#include <cstdint>

#include "memory/member.h"
#include "memory/word.h"

namespace ork2 {

class Namespace;
class ScriptObject;
class String;

// A type of its own, so that overloads and templates can tell it from the scripts' uint.
struct Atom {
    enum Tag : uint32_t { kObject = 1, kString, kNamespace, kUndefined, kBoolean, kInt, kDouble };
    static constexpr uint32_t kTagBits = 3, kTagMask = 7;
    static constexpr int32_t kMinInt = -(1 << 28), kMaxInt = (1 << 28) - 1;

    static constexpr Atom fromWord(uint32_t word) { return {word}; }
    static constexpr Atom null() { return {kObject}; }
    static constexpr Atom nullString() { return {kString}; }
    static constexpr Atom nullNamespace() { return {kNamespace}; }
    static constexpr Atom undefined() { return {kUndefined}; }
    static constexpr Atom fromBool(bool b) { return {uint32_t{b} << kTagBits | kBoolean}; }
    static constexpr bool fitsInt(int64_t i) { return i >= kMinInt && i <= kMaxInt; }
    static constexpr Atom fromSmallInt(int32_t i) { return {uint32_t(i) << kTagBits | kInt}; }  // fitsInt(i)
    // A null pointer gives the null of that type.
    static Atom fromObject(const ScriptObject* p) { return {toWord(p) | kObject}; }
    static Atom fromString(const String* p) { return {toWord(p) | kString}; }
    static Atom fromNamespace(const Namespace* p) { return {toWord(p) | kNamespace}; }
    static Atom fromBox(const double* p) { return {toWord(p) | kDouble}; }

    constexpr uint32_t word() const { return w; }
    constexpr Tag tag() const { return Tag(w & kTagMask); }

    constexpr bool isNull() const { return w < kUndefined; }
    constexpr bool isUndefined() const { return w == kUndefined; }
    constexpr bool isNullOrUndefined() const { return w <= kUndefined; }
    // These three are false for null.
    constexpr bool isObject() const { return tag() == kObject && w != kObject; }
    constexpr bool isString() const { return tag() == kString && w != kString; }
    constexpr bool isNamespace() const { return tag() == kNamespace && w != kNamespace; }
    constexpr bool isBoolean() const { return tag() == kBoolean; }
    constexpr bool isInt() const { return tag() == kInt; }
    constexpr bool isDouble() const { return tag() == kDouble; }
    constexpr bool isNumber() const { return tag() >= kInt; }
    constexpr bool isPointer() const {
        return isDouble() || (tag() < kUndefined && !isNull());
    }  // to a collected block

    // The caller knows the tag. Any null gives a null pointer.
    ScriptObject* object() const { return payload<ScriptObject>(w); }
    String* string() const { return payload<String>(w); }
    Namespace* ns() const { return payload<Namespace>(w); }
    constexpr bool boolValue() const { return w >> kTagBits; }
    constexpr int32_t intValue() const { return int32_t(w) >> kTagBits; }
    double doubleValue() const { return *payload<const double>(w); }
    double numberValue() const { return isInt() ? intValue() : doubleValue(); }

    constexpr bool operator==(const Atom&) const = default;  // the same word, not the scripts' ==

    uint32_t w;
};

constexpr uint32_t kCountedTags = 1 << Atom::kObject | 1 << Atom::kString | 1 << Atom::kNamespace;

// An atom inside a collected block: assigning keeps the counts and tells the collector.
using AtomField = AtomMember<Atom, kCountedTags, kCountedTags | 1 << Atom::kDouble>;

}  // namespace ork2
