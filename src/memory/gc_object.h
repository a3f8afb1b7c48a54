#pragma once

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

#include "memory/gc.h"

// The bases of collected objects, and how to make them:
//
//     auto* p = gcNew<Thing>(gc, 0, arguments);      // null when there is no memory
//
// A class with a destructor derives GCFinalizable, one that scripts count derives GCRefCounted; both must be
// the first base. Anything else is a plain record: zeroed, scanned for pointers, freed without destructor.
// `delete` destroys and frees an object at once; only its sole owner may do that.

class ManagedObject {
  public:
    virtual ~ManagedObject() = default;
    virtual void finalize() = 0;  // the collector's call: the object is dead
};

class GCFinalizable : public ManagedObject {
  public:
    GCFinalizable() = default;
    GCFinalizable(const GCFinalizable&) = delete;
    GCFinalizable& operator=(const GCFinalizable&) = delete;

    static constexpr uint32_t gcFlags = GC::object;

    void finalize() override { this->~GCFinalizable(); }

    static void* operator new(size_t size, GC* gc, uint32_t extraFlags = 0) noexcept {
        return gc->alloc(static_cast<uint32_t>(size), GC::object | extraFlags);
    }
    // Runs before the destructor, so that weak references are empty when it starts.
    static void operator delete(GCFinalizable* p, std::destroying_delete_t);
};

// Counted references are those that Member<T>, AtomMember and writeBarrierRC keep. The count word: low byte
// count plus one (1 is none), bits 8 to 27 index in the zero-count table, bit 30 permanent, bit 31 in the
// table; 0 when the object is dead.
class GCRefCounted : public GCFinalizable {
  public:
    static constexpr uint32_t gcFlags = GC::countedObject;
    static constexpr uint32_t kPermanent = 0x40000000, kInTable = 0x80000000;

    GCRefCounted() : countWord_(1) { GC::of(this)->zeroCounts.add(this); }
    ~GCRefCounted() override {
        if (countWord_ & kInTable) GC::of(this)->zeroCounts.remove(this);
        countWord_ = 0;
    }

    static void* operator new(size_t size, GC* gc, uint32_t extraFlags = 0) noexcept {
        return gc->alloc(static_cast<uint32_t>(size), GC::countedObject | extraFlags);
    }

    void incrementRef() {
        if (countWord_ - 1 < 253) {
            ++countWord_;
        } else {
            incrementSpecial();
        }
    }
    void decrementRef() {
        if ((countWord_ & kPermanent) || (countWord_ & 0xFF) <= 1) return;
        if ((--countWord_ & 0xFF) == 1) GC::of(this)->zeroCounts.add(this);
    }
    uint32_t countWord() const { return countWord_; }

  private:
    friend class GC;
    friend class ZeroCountTable;

    void incrementSpecial() {
        if (countWord_ == 0 || (countWord_ & kPermanent)) return;
        if ((++countWord_ & 0xFF) == 0xFF) {
            countWord_ |= kPermanent;
        } else if (countWord_ & kInTable) {
            GC::of(this)->zeroCounts.remove(this);
        }
    }

    uint32_t countWord_;
};

// Null from the moment its target is found dead or destroyed. One for each object, so references compare by
// identity.
class GCWeakRef final : public GCFinalizable {
  public:
    ~GCWeakRef() override;
    GCFinalizable* get() const { return target_.get(); }

  private:
    friend class GC;
    explicit GCWeakRef(GCFinalizable* target) : target_(target) {}
    HiddenRef<GCFinalizable> target_;
};

template <class T, class... Arguments>
T* gcNew(GC* gc, uint32_t extraBytes, Arguments&&... arguments) {
    static_assert(alignof(T) <= 8);
    constexpr uint32_t flags = [] {
        if constexpr (std::is_base_of_v<GCFinalizable, T>) return T::gcFlags;
        return uint32_t{GC::record};
    }();
    void* block;
    if constexpr (sizeof(T) <= size_classes::kLargest) {
        block = extraBytes ? gc->alloc(sizeof(T) + extraBytes, flags) : gc->allocFixed<sizeof(T), flags>();
    } else {
        block = gc->alloc(sizeof(T) + extraBytes, flags);
    }
    return block ? ::new (block) T(std::forward<Arguments>(arguments)...) : nullptr;
}

// Keeps a block alive until the end of the scope, for code that only has an address outside it.
class GCKeep {
  public:
    explicit GCKeep(const void* p) : p_(p) {}
    ~GCKeep() { asm volatile("" ::"r"(p_) : "memory"); }
    GCKeep(const GCKeep&) = delete;
    GCKeep& operator=(const GCKeep&) = delete;

  private:
    const void* p_;
};

inline void ZeroCountTable::add(GCRefCounted* object) {
    if (count_ >= open_) [[unlikely]]
        return addSlowly(object);
    entries_[count_] = toWord(object);
    object->countWord_ = GCRefCounted::kInTable | count_++ << 8 | 1;
}

inline void ZeroCountTable::remove(GCRefCounted* object) {
    uint32_t index = object->countWord_ >> 8 & 0xFFFFF;
    object->countWord_ &= GCRefCounted::kPermanent | 0xFF;
    entries_[index] = 0;
    while (count_ && !entries_[count_ - 1]) --count_;
}

template <class T>
void GC::writeBarrierRC(GC* gc, const void* container, T** slot, std::type_identity_t<T>* value) {
    static_assert(std::is_base_of_v<GCRefCounted, T>);
    if (*slot) (*slot)->decrementRef();
    if (value) value->incrementRef();
    writeBarrier(gc, container, slot, value);
}

template <class T>
void GC::writeBarrierRC(T** slot, std::type_identity_t<T>* value) {
    static_assert(std::is_base_of_v<GCRefCounted, T>);
    if (*slot) (*slot)->decrementRef();
    if (value) value->incrementRef();
    writeBarrier(slot, value);
}
