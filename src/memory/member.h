#pragma once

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
    Member(const Member& other) { *this = other.p_; }
    ~Member() {
        if constexpr (counts()) {
            if (p_) p_->decrementRef();
        }
    }

    Member& operator=(const Member& other) { return *this = other.p_; }
    Member& operator=(T* p) {
        if constexpr (counts()) {
            GC::writeBarrierRC(&p_, p);
        } else {
            GC::writeBarrier(&p_, p);
        }
        return *this;
    }

    T* get() const { return p_; }
    operator T*() const { return p_; }
    T* operator->() const { return p_; }

  private:
    static constexpr bool counts() {
        static_assert(sizeof(T) > 0, "include the header of the field's class");
        return std::is_base_of_v<GCRefCounted, T>;
    }

    T* p_ = nullptr;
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
    ~AtomMember() { release(word_); }

    AtomMember& operator=(const AtomMember& other) { return *this = other.get(); }
    AtomMember& operator=(Atom a) {
        uint32_t w = a.word();
        release(word_);
        if (has(countedTags, w)) payload<GCRefCounted>(w)->incrementRef();
        word_ = w;
        if (GC::marking() && has(pointerTags, w)) [[unlikely]]
            GC::markStoredInto(&word_, payload(w));
        return *this;
    }

    Atom get() const { return Atom::fromWord(word_); }
    operator Atom() const { return get(); }

  private:
    static bool has(uint32_t tags, uint32_t w) { return (tags >> (w & 7) & 1) && w > 7; }
    static void release(uint32_t w) {
        if (has(countedTags, w)) payload<GCRefCounted>(w)->decrementRef();
    }

    uint32_t word_ = 0;
};
