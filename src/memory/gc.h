#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <type_traits>

#include "memory/gc_page.h"
#include "memory/signs_of_use.h"
#include "memory/word.h"
#include "memory/zero_count_table.h"

class GCFinalizable;
class GCObserver;
class GCRefCounted;
class GCRootRegion;
class GCWeakRef;
class GCWorkHook;
class ManagedObject;
class Player;
class PointerMap;
struct GCStress;
namespace ork2 {
class OrkCore;
}

// The memory that marking still has to scan.
class MarkStack {
  public:
    MarkStack() = default;
    ~MarkStack();
    MarkStack(const MarkStack&) = delete;
    MarkStack& operator=(const MarkStack&) = delete;

    uint32_t limit = 1 << 25;  // entries; what finds no room is found again by a walk through all pages

  private:
    friend class GC;
    struct Entry {
        uint32_t start, size;
    };

    bool push(uint32_t start, uint32_t size) {  // false when there is no memory for the entry
        if (count_ == capacity_ && !grow()) return false;
        entries_[count_++] = {start, size};
        return true;
    }
    bool grow();

    Entry* entries_ = nullptr;
    uint32_t count_ = 0, capacity_ = 0;
};

// The collector: one for each player, used by the script thread only.
//
// Objects are found from the script thread's stack and registers, from GCRootRegions, and from collected
// blocks with the pointer flag; every 4-byte word that is an address inside a block keeps that block (long
// texts are kept by less: gc_scan.h). Marking goes on in steps between allocations, therefore every store of
// a collected pointer into a collected block goes through a barrier: use Member<T> (member.h) for fields and
// gcNew<T> (gc_object.h) to make objects. Counted objects die sooner, when reapZeroCountTable finds them
// without a counted reference and unseen by stack and roots.
//
// Any allocation may collect. Finalizers run no script, store `this` nowhere, and treat collected neighbours
// as possibly finalized: readable, not callable.
//
// The environment variable ZINDO_GC turns on stress modes, see gc_stress.h.
class GC {
  public:
    enum Flags : uint32_t {
        kZeroed = 1,
        kPointers = 2,  // contains pointers: is scanned
        kFinalized = 4,
        kCounted = 8,
        kRecord = kZeroed | kPointers,
        kObject = kRecord | kFinalized,
        kCountedObject = kObject | kCounted,
    };

    explicit GC(Player* player = nullptr);
    ~GC();  // finalizes and frees everything that is left
    GC(const GC&) = delete;
    GC& operator=(const GC&) = delete;

    // --- Blocks

    // Null when there is no memory and the block is larger than 4 KiB; smaller ones live on a reserve then,
    // and a collector hears onReserveUsed. A finalized block must get its virtual table before the next
    // allocation.
    void* alloc(uint32_t size, uint32_t flags);
    // Null when the product does not fit 32 bits.
    void* calloc(uint32_t count, uint32_t size, uint32_t flags);

    // alloc for a size and flags known to the compiler: a few instructions.
    template <uint32_t size, uint32_t flags>
    void* allocFixed();

    // Frees at once, without finalizer. Null is ignored; while the collector sweeps nothing happens, because
    // the sweep frees what is dead itself.
    static void free(void* block);

    static uint32_t blockSize(const void* block) { return GCPage::of(block)->itemSize; }

    // --- Barriers: stores of collected pointers into collected blocks

    static bool marking() { return markers_ != 0; }

    template <class T>
    static void writeBarrier(GC* gc, const void* container, T** slot, std::type_identity_t<T>* value) {
        *slot = value;
        if (marking()) [[unlikely]]
            gc->markStored(container, value);
    }
    // Finds the container itself; a slot outside collected memory is stored plainly.
    template <class T>
    static void writeBarrier(T** slot, std::type_identity_t<T>* value) {
        *slot = value;
        if (marking()) [[unlikely]]
            markStoredInto(slot, value);
    }
    // For targets that derive from GCRefCounted: also releases the old value and counts the new one. Defined
    // in gc_object.h.
    template <class T>
    static void writeBarrierRC(GC* gc, const void* container, T** slot, std::type_identity_t<T>* value);
    template <class T>
    static void writeBarrierRC(T** slot, std::type_identity_t<T>* value);

    // The pieces of the barrier.
    static bool isMarked(const void* block);
    // Keeps a block through this collection, and all it points to.
    void markOrQueue(const void* container, const void* block);
    void markStored(const void* container, const void* value);  // what a barrier does while marking
    [[gnu::cold]] static void markStoredInto(const void* slot, const void* value);

    // --- Looking up addresses; 0 or false outside collected memory

    static GC* of(const void* block) { return GCPage::of(block)->gc; }
    static uint32_t getPageKind(const void* p);
    static bool isGCPointer(const void* p) { return getPageKind(p) != kNotCollected; }
    static void* findContainer(const void* p);  // the start of the block that holds the address

    // --- Weak references: one for each object, made on first request

    static GCWeakRef* getWeakRef(GCFinalizable* object);

    // --- Collecting

    void collect();  // a full collection with finalizers, at once
    // A step of marking, if there is work; the player also asks for one at the end of each play step.
    void step();
    static inline double secondsOfRest = 4;  // so long after a collection another one may be due by itself
    // Frees the counted objects that no counted reference, stack or root region names.
    void reapZeroCountTable();
    bool sweeping() const { return inSweep_; }
    uint32_t pagesInUse() const { return pageCount_; }

    // Sent to the observers.
    void text(const char* message);

    Player* const player;
    ork2::OrkCore* core = nullptr;  // the second script machine, or null
    GCWorkHook* workHook = nullptr;
    // The player stops its scripts and its movie. All collectors share the memory: first the one that holds
    // most is told, and any other that goes on to take half of the reserve.
    void (*onReserveUsed)(Player*) = nullptr;
    uint32_t startThreshold = 256;  // pages in use before marking starts

    ZeroCountTable zeroCounts;
    MarkStack markStack;

  private:
    friend class ManagedObject;
    friend class GCObserver;
    friend class GCRootRegion;
    friend class GCWeakRef;
    friend class ZeroCountTable;
    friend struct GCLayout;
    friend struct GCStress;

    // Kept for small blocks, whose callers do not test for null.
    static constexpr uint32_t kReservePages = (8 << 20) / region::kPageSize;
    static constexpr uint32_t kLists = 8 * size_classes::kCount;  // by flags and size class
    static constexpr uint32_t listOf(uint32_t sizeClass, uint32_t flags) {
        return (flags >> 1 & 7) * size_classes::kCount + sizeClass;
    }
    // No collection may start: one ends, or finalizers of a reap run.
    bool busy() const { return inSweep_ || inReap_ || finishing_; }

    // Allocation (gc_alloc.cpp)
    void* takeBlock(uint32_t list);  // the slow way, when the free list is empty
    void* takeLarge(uint32_t size, uint32_t flags);
    GCPage* pageWithRoom(uint32_t list);
    uint32_t takePages(uint32_t count, bool zeroed);  // 0 when only the reserve is left
    uint32_t takeReserve(uint32_t count, bool zeroed);
    void collectForRoom();
    void reportReserveUsed();
    GCPage* setUp(uint32_t address, uint32_t pages, uint32_t size, uint32_t flags, uint32_t list);
    void payForMarking();
    void freeSlowly(void* block);
    void forget(void* block, GCPage* page, uint8_t& state);  // other tables that name a block being freed
    void release(GCPage* page);

    // Marking (gc_mark.cpp)
    bool due() const;
    bool isLookDue() const;
    void startMarking();
    void markStep(uint32_t bytes);
    void finishMarking();
    void scanRoots();
    void scanRootsAgain();
    void drain(uint32_t bytes);
    void scan(const void* start, const void* end);
    void mark(GCPage* page, uint32_t index);
    void requeue();

    // Sweeping (gc_sweep.cpp)
    void sweep();
    void setSweeping(bool on);
    void clearDeadWeakRefs();
    void finalizeDead();
    void freeDead();
    uint32_t freeDeadOf(GCPage* page);  // answers how many blocks live
    void dropWeakRef(const void* target);

    uint32_t freeLists_[kLists] = {};    // first free block; each holds the address of the next
    GCPage* partialPages_[kLists] = {};  // pages whose free blocks are in no list yet
    uint8_t bornState_ = GCPage::kLive;  // of new blocks
    bool slowFree_ = false;              // sweeping, or a stress mode
    bool inMarking_ = false, finishing_ = false, inSweep_ = false, inReap_ = false;
    bool reserveUsed_ = false;
    bool stackOverflowed_ = false;  // blocks in the state "queued" are on no mark stack
    uint32_t pageCount_ = 0, pagesAfterSweep_ = 0;
    uint32_t unpaidBytes_ = 0;  // handed out since the last step of marking
    std::chrono::steady_clock::time_point sweptAt_;
    SignsOfUse signsOfUse_;

    GCRootRegion* roots_ = nullptr;
    GCObserver* observers_ = nullptr;
    std::unique_ptr<PointerMap> weakRefs_;  // object to GCWeakRef
    std::unique_ptr<GCStress> stress_;      // null outside the stress modes

    static inline uint32_t markers_ = 0;  // collectors that are marking
};

template <uint32_t size, uint32_t flags>
void* GC::allocFixed() {
    using namespace size_classes;
    static_assert(size <= kLargest);
    constexpr uint32_t c = classOf(size), item = kSizes[c], first = firstBlock(blocksPerPage(item));

    uint32_t& head = freeLists_[listOf(c, flags)];
    void* block = fromWord(head);
    if (!block) [[unlikely]] {
        block = takeBlock(listOf(c, flags));
        if (!block) return nullptr;
    } else {
        head = *static_cast<uint32_t*>(block);
        uint32_t offset =
            static_cast<uint32_t>(reinterpret_cast<uintptr_t>(block)) % region::kPageSize - first;
        GCPage::of(block)->states[offset / item] = bornState_;
    }
    if constexpr (flags & kZeroed) __builtin_memset(block, 0, item);
    return block;
}
