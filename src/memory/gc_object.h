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
    virtual void finalize() { this->~ManagedObject(); }  // the collector's call: the object is dead

    // Runs before the destructor, so that weak references are empty when it starts. During a sweep nothing
    // happens, as with GC::free. It stands here because a finalizer may delete a neighbour that has been
    // finalized before: such an object is nothing but a ManagedObject any more (which must not be abstract
    // therefore).
    static void operator delete(ManagedObject* p, std::destroying_delete_t);
};

class GCFinalizable : public ManagedObject {
  public:
    GCFinalizable() = default;
    GCFinalizable(const GCFinalizable&) = delete;
    GCFinalizable& operator=(const GCFinalizable&) = delete;

    static constexpr uint32_t gcFlags = GC::kObject;

    static void* operator new(size_t size, GC* gc, uint32_t extraFlags = 0) noexcept {
        return gc->alloc(static_cast<uint32_t>(size), GC::kObject | extraFlags);
    }
};

// Counted references are those that Member<T>, AtomMember and writeBarrierRC keep. The count word: low byte
// count plus one (1 is none, 255 permanent), bits 8 to 27 index in the zero-count table, bit 29 holds
// nothing, bit 30 permanent, bit 31 in the table; 0 when the object is dead.
class GCRefCounted : public GCFinalizable {
  public:
    static constexpr uint32_t gcFlags = GC::kCountedObject;
    static constexpr uint32_t kPermanent = 0x40000000, kInTable = 0x80000000;
    // It has no counted reference to give back and no plain memory: when it dies it is not finalized.
    static constexpr uint32_t kHoldsNothing = 0x20000000;
    static constexpr uint32_t kCountMask = 0xFF, kMostCounted = 254;

    GCRefCounted() : refs_(1) { GC::of(this)->zeroCounts.add(this, true); }
    ~GCRefCounted() override {
        if (refs_ & kInTable) GC::of(this)->zeroCounts.remove(this);
        refs_ = 0;
    }

    static void* operator new(size_t size, GC* gc, uint32_t extraFlags = 0) noexcept {
        return gc->alloc(static_cast<uint32_t>(size), GC::kCountedObject | extraFlags);
    }

    // An object that is stored somewhere stays in the table until the next reap: most are stored at once, and
    // many come back soon.
    [[gnu::always_inline]] void incrementRef() {
        const uint32_t count = refs_ & kCountMask;
        if (count - 1 < kMostCounted - 1) [[likely]] {
            ++refs_;
        } else if (count == kMostCounted) {
            refs_ |= kPermanent | kCountMask;
        }
    }
    [[gnu::always_inline]] void decrementRef() {
        if ((refs_ & kCountMask) - 2 >= kMostCounted - 1) return;  // nobody counts, or it is permanent
        if ((--refs_ & (kInTable | kCountMask)) == 1) becomeUnreferenced();
    }
    uint32_t countWord() const { return refs_; }

  private:
    friend class GC;
    friend class ZeroCountTable;

    bool isUnreferenced() const { return (refs_ & kCountMask) == 1; }
    void becomeUnreferenced();

    uint32_t refs_;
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
        return uint32_t{GC::kRecord};
    }();
    void* block;
    if constexpr (sizeof(T) <= size_classes::kLargest) {
        block = extraBytes ? gc->alloc(sizeof(T) + extraBytes, flags) : gc->allocFixed<sizeof(T), flags>();
    } else {
        block = gc->alloc(sizeof(T) + extraBytes, flags);
    }
    if (!block) return nullptr;
    if constexpr (std::is_aggregate_v<T>) {
        return ::new (block) T{std::forward<Arguments>(arguments)...};
    } else {
        return ::new (block) T(std::forward<Arguments>(arguments)...);
    }
}

// Keeps a block alive until the end of the scope, for code that only has an address outside it.
class GCKeep {
  public:
    explicit GCKeep(const void* p) : block_(p) {}
    ~GCKeep() { asm volatile("" ::"r"(block_) : "memory"); }
    GCKeep(const GCKeep&) = delete;
    GCKeep& operator=(const GCKeep&) = delete;

  private:
    const void* block_;
};

inline void ZeroCountTable::add(GCRefCounted* object, bool born) {
    if (count_ >= openSize_) [[unlikely]]
        return addSlowly(object, born);
    put(object, count_++);
}

inline void ZeroCountTable::put(GCRefCounted* object, uint32_t index) {
    entries_[index] = toWord(object);
    object->refs_ = (object->refs_ & GCRefCounted::kHoldsNothing) | GCRefCounted::kInTable | index << 8 | 1;
}

inline void ZeroCountTable::leave(GCRefCounted* object) {
    object->refs_ &= GCRefCounted::kPermanent | GCRefCounted::kHoldsNothing | GCRefCounted::kCountMask;
}

inline void ZeroCountTable::remove(GCRefCounted* object) {
    uint32_t index = object->refs_ >> 8 & 0xFFFFF;
    leave(object);
    entries_[index] = 0;
    while (count_ > floor_ && !entries_[count_ - 1]) --count_;
}

template <class T>
void GC::writeBarrierRC(GC* gc, const void* container, T** slot, std::type_identity_t<T>* value) {
    static_assert(std::is_base_of_v<GCRefCounted, T>);
    if (*slot) (*slot)->decrementRef();
    if (value) value->incrementRef();
    writeBarrier(gc, container, slot, value);
}

template <class T>
[[gnu::always_inline]] inline void GC::writeBarrierRC(T** slot, std::type_identity_t<T>* value) {
    static_assert(std::is_base_of_v<GCRefCounted, T>);
    if (*slot) (*slot)->decrementRef();
    if (value) value->incrementRef();
    writeBarrier(slot, value);
}
