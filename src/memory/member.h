#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "memory/gc_object.h"

// Pointer field of a collected object. Assigning it is the barrier that fits T; when T is counted the field
// holds a counted reference and its destructor gives that back. T must be complete where the field is
// assigned.
template <class T>
class Member {
  public:
    Member() = default;
    Member(T* p) { *this = p; }
    Member(const Member& other) { *this = other.pointer_; }
    ~Member() {
        if constexpr (counts()) {
            if (pointer_) pointer_->decrementRef();
        }
    }

    [[gnu::always_inline]] Member& operator=(const Member& other) { return *this = other.pointer_; }
    [[gnu::always_inline]] Member& operator=(T* p) {
        if constexpr (counts()) {
            GC::writeBarrierRC(&pointer_, p);
        } else {
            GC::writeBarrier(&pointer_, p);
        }
        return *this;
    }

    [[gnu::always_inline]] Member& operator=(std::nullptr_t) {  // needs no barrier
        if constexpr (counts()) {
            if (pointer_) pointer_->decrementRef();
        }
        pointer_ = nullptr;
        return *this;
    }

    T* get() const { return pointer_; }
    operator T*() const { return pointer_; }
    T* operator->() const { return pointer_; }

  private:
    static constexpr bool counts() {
        static_assert(sizeof(T) > 0, "include the header of the field's class");
        return std::is_base_of_v<GCRefCounted, T>;
    }

    T* pointer_ = nullptr;
};

// Atom field of a collected block, for an atom class that converts from and to its 32-bit word:
// `Atom::fromWord(w)` and `atom.word()`. The two masks have a bit for each tag: whose payload is a
// GCRefCounted, and whose payload is any collected block (the counted ones included).
template <class Atom, uint32_t countedTags, uint32_t pointerTags>
class AtomMember {
  public:
    AtomMember() = default;
    AtomMember(Atom a) { *this = a; }
    AtomMember(const AtomMember& other) { *this = other.get(); }
    ~AtomMember() { release(stored_); }

    AtomMember& operator=(const AtomMember& other) { return *this = other.get(); }
    [[gnu::always_inline]] AtomMember& operator=(Atom a) {
        release(stored_);
        start(a);
        return *this;
    }
    // For a field that is known to hold nothing counted.
    [[gnu::always_inline]] void start(Atom a) {
        uint32_t w = a.word();
        if (has(countedTags, w)) payload<GCRefCounted>(w)->incrementRef();
        stored_ = w;
        if (GC::marking() && has(pointerTags, w)) [[unlikely]]
            GC::markStoredInto(&stored_, payload(w));
    }

    Atom get() const { return Atom::fromWord(stored_); }
    operator Atom() const { return get(); }

  private:
    [[gnu::always_inline]] static bool has(uint32_t tags, uint32_t w) {
        return (tags >> (w & 7) & 1) && w > 7;
    }
    [[gnu::always_inline]] static void release(uint32_t w) {
        if (has(countedTags, w)) payload<GCRefCounted>(w)->decrementRef();
    }

    uint32_t stored_ = 0;
};
