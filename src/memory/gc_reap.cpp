#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <vector>

#include "memory/gc_layout.h"
#include "memory/gc_scan.h"
#include "memory/gc_stress.h"
#include "memory/root_region.h"

namespace {

constexpr size_t kTableBytes = (size_t{ZeroCountTable::kCapacity} + 1) * sizeof(uint32_t);

// Blocks that the stack and the roots point to, through plain records (argument arrays, temporaries) too:
// their atoms are not counted. The marks go with this object.
class Pins {
  public:
    explicit Pins(const GC* gc) : gc(gc) {}
    ~Pins() {
        for (uint8_t* state : pinned) *state &= ~GCPage::pinned;
    }

    // That the next reap would have again: a large array that code is at work on takes as long as a
    // collection. In objects that can be made meanwhile.
    uint64_t work() const {
        constexpr uint64_t kObjectsPerPin = 4, kBytesPerObject = 32;
        return kObjectsPerPin * pinned.size() + bytesScanned / kBytesPerObject;
    }

    void scan(const void* start, const void* end) {
        collect(start, end);
        while (!records.empty()) {
            auto [from, to] = records.back();
            records.pop_back();
            collect(from, to);
        }
    }

  private:
    struct Record {
        const void *start, *end;
    };

    void collect(const void* start, const void* end) {
        bytesScanned +=
            static_cast<uint64_t>(static_cast<const char*>(end) - static_cast<const char*>(start));
        gc_scan::eachTargetChecked(gc, start, end, [this](GCPage* page, uint32_t index) {
            bool isRecord = page->flags == GC::pointers;
            uint8_t& state = page->states[index];
            if (!(isRecord || page->flags & GC::counted) || state & GCPage::pinned) return;
            state |= GCPage::pinned;
            pinned.push_back(&state);
            if (isRecord) {
                char* block = static_cast<char*>(page->block(index));
                records.push_back({block, block + page->itemSize});
            }
        });
    }

    const GC* gc;
    std::vector<uint8_t*> pinned;
    std::vector<Record> records;
    uint64_t bytesScanned = 0;
};

}  // namespace

void GC::reapZeroCountTable() {
    if (busy() || !zeroCounts.count) return;
    if (workHook) workHook->enter("[reap]");
    inReap = true;
    zeroCounts.openSize = 0;
    zeroCounts.floor = UINT32_MAX;
    std::vector<uint32_t> dead;  // kept to be searched for, in a stress mode
    uint64_t work = 0;
    {
        Pins pins(this);
        for (GCRootRegion* r = roots; r; r = r->next) pins.scan(r->first, r->last);
        gc_scan::visitStack([&](const void* start, const void* end) { pins.scan(start, end); });
        work = pins.work();

        // Finalizers release counts: objects that fall to zero meanwhile are appended and handled here too.
        uint32_t kept = 0;
        for (uint32_t i = 0; i < zeroCounts.count; ++i) {
            uint32_t entry = zeroCounts.entries[i];
            if (!entry) continue;
            auto* object = fromWord<GCRefCounted>(entry & ~7u);
            zeroCounts.entries[i] = 0;
            uint8_t& state = GCPage::of(object)->stateOf(object);
            if (state & GCPage::pinned || entry & ZeroCountTable::kBornInReap) {
                zeroCounts.put(object, kept++);
                continue;
            }
            const bool holdsNothing = object->refs & GCLayout::kHoldsNothing;
            object->refs = 1;
            if (state & GCPage::weak) dropWeakRef(object);
            if (!holdsNothing) object->finalize();
            if (stress && stress->reap) {
                dead.push_back(toWord(object));
            } else if (GCPage* page = GCPage::of(object);
                       slowFree || !page->reciprocal || state & GCPage::weak) {
                free(object);
            } else {
                // The same for a small block that no table names any more: its state is at hand.
                state = 0;
                uint32_t& head = freeLists[page->list];
                *fromWord<uint32_t>(toWord(object)) = head;
                head = toWord(object);
            }
        }
        zeroCounts.count = kept;
    }
    if (!dead.empty()) stress->findReferences(this, dead.data(), static_cast<uint32_t>(dead.size()));
    for (uint32_t object : dead) free(fromWord(object));

    zeroCounts.floor = 0;
    zeroCounts.crowded = false;
    inReap = false;
    setSweeping(false);
    if (zeroCounts.openSize) {
        zeroCounts.openSize =
            static_cast<uint32_t>(std::min(zeroCounts.openSize + work, uint64_t{ZeroCountTable::kCapacity}));
    }
    if (workHook) workHook->leave();
}

// --- The table. Its memory is supplied as it is touched.

ZeroCountTable::ZeroCountTable(GC* gc) : gc(gc) {
    void* memory = mmap(nullptr, kTableBytes, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    entries = static_cast<uint32_t*>(memory);
}

ZeroCountTable::~ZeroCountTable() {
    munmap(entries, kTableBytes);
}

void ZeroCountTable::put(GCRefCounted* object, uint32_t index) {
    entries[index] = toWord(object);
    object->refs = GCRefCounted::kInTable | index << 8 | 1;
}

void ZeroCountTable::addSlowly(GCRefCounted* object, bool born) {
    if (gc->inSweep) return;
    if (gc->stress && !born) gc->stress->released();
    if (count == kCapacity) {
        if (gc->inReap || crowded) return;
        closeHoles();
        crowded = count > kCapacity - kCapacity / 8;
        if (count == kCapacity) return;
    }
    put(object, count);
    if (gc->inReap && born) entries[count] |= kBornInReap;
    ++count;
}

void ZeroCountTable::closeHoles() {
    uint32_t kept = 0;
    for (uint32_t i = 0; i < count; ++i) {
        if (entries[i]) put(fromWord<GCRefCounted>(entries[i]), kept++);
    }
    count = kept;
}
