#pragma once

#include <cassert>
#include <cstdint>

// Addresses as 32-bit words. Everything that scripts and atoms name lies below 2 GiB (see region.h), so its
// address fits a word; these are the only casts between the two.

// One word of a scripted object's fields. A Number takes two slots in a row, read and written with memcpy:
// no 8-byte alignment is promised.
using Slot = uint32_t;

inline uint32_t toWord(const volatile void* p) {
    auto address = reinterpret_cast<uintptr_t>(p);
    assert(address < 0x80000000 && "an address of the plain heap cannot be kept in a word");
    return static_cast<uint32_t>(address);
}

template <class T = void>
T* fromWord(uint32_t w) {
    return reinterpret_cast<T*>(static_cast<uintptr_t>(w));
}

// The block an atom points to, without its three tag bits.
template <class T = void>
T* payload(uint32_t atom) {
    return fromWord<T>(atom & ~7u);
}

// A reference that the collector does not see. Whoever holds one clears it when the object dies.
template <class T>
class HiddenRef {
  public:
    HiddenRef() = default;
    explicit HiddenRef(T* p) { set(p); }

    T* get() const { return fromWord<T>(hidden_ ^ kHide); }
    void set(T* p) { hidden_ = toWord(p) ^ kHide; }
    explicit operator bool() const { return hidden_ != kHide; }
    bool operator==(const HiddenRef&) const = default;

  private:
    static constexpr uint32_t kHide = 0x80000000;
    uint32_t hidden_ = kHide;
};
