#include <sys/mman.h>
#include <cassert>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>
#include <vector>

#include "memory/counting_record.h"
#include "memory/gc_layout.h"
#include "memory/gc_observer.h"
#include "memory/gc_scan.h"
#include "memory/gc_stress.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"
#include "memory/usual_finalizer.h"

namespace {

constexpr int32_t kPrefetched = 8;  // entries that a reap looks ahead, at both ends of the table too
constexpr size_t kTableBytes = (size_t{ZeroCountTable::kCapacity} + 2 * kPrefetched) * sizeof(uint32_t);

// Which end of the table a reap begins with. What dies before the objects that it names takes these along in
// the same pass: a list grows at its head, where the newest is, but an Array is older than what it holds.
bool newestFirst = false;

// Blocks that the stack and the roots point to, through plain records (argument arrays, temporaries) too:
// their atoms are not counted. The marks go with this object.
class Pins {
  public:
    explicit Pins(const GC* gc) : gc_(gc) {}
    ~Pins() {
        for (uint8_t* state : pinned_) *state &= ~GCPage::kPinned;
    }

    // That the next reap would have again: a large array that code is at work on takes as long as a
    // collection. In objects that can be made meanwhile.
    uint64_t work() const {
        constexpr uint64_t kObjectsPerPin = 4, kBytesPerObject = 32;
        return kObjectsPerPin * pinned_.size() + bytesScanned_ / kBytesPerObject;
    }

    void scan(const void* start, const void* end) {
        collect(start, end);
        while (!records_.empty()) {
            auto [from, to] = records_.back();
            records_.pop_back();
            collect(from, to);
        }
    }

  private:
    struct Record {
        const void *start, *end;
    };

    void collect(const void* start, const void* end) {
        bytesScanned_ +=
            static_cast<uint64_t>(static_cast<const char*>(end) - static_cast<const char*>(start));
        gc_scan::eachTargetChecked(gc_, start, end, [this](GCPage* page, uint32_t index) {
            uint8_t& state = page->states[index];
            const bool isRecord = page->flags == GC::kPointers && !(state & counting_record::kState),
                       canDie = !page->flags || page->flags & GC::kCounted;
            if (!(isRecord || canDie) || state & GCPage::kPinned) return;
            state |= GCPage::kPinned;
            pinned_.push_back(&state);
            if (isRecord) {
                char* block = static_cast<char*>(page->block(index));
                records_.push_back({block, block + page->itemSize});
            }
        });
    }

    const GC* gc_;
    std::vector<uint8_t*> pinned_;
    std::vector<Record> records_;
    uint64_t bytesScanned_ = 0;
};

}  // namespace

void GC::reapZeroCountTable() {
    assert(script_thread::isCurrent());
    signsOfUse_.beforeReap(zeroCounts.count_);
    if (busy() || !zeroCounts.count_) return;
    if (workHook) workHook->enter("[reap]");
    inReap_ = true;
    zeroCounts.openSize_ = 0;
    zeroCounts.floor_ = UINT32_MAX;
    std::vector<uint32_t> dead;  // kept to be searched for, in a stress mode
    uint64_t work = 0;
    {
        Pins pins(this);
        for (GCRootRegion* r = roots_; r; r = r->next_) pins.scan(r->first_, r->last_);
        gc_scan::visitStack([&](const void* start, const void* end) { pins.scan(start, end); });
        work = pins.work();

        const auto objectOf = [](uint32_t entry) { return fromWord<GCRefCounted>(entry & ~7u); };
        const auto giveSlowly = [this, &dead](GCRefCounted* object) {
            stress_ && stress_->reap ? dead.push_back(toWord(object)) : free(object);
        };
        uint32_t referenced = 0;
        // Answers whether the object stays in the table.
        const auto reap = [&, isSlow = slowFree_ ](uint32_t entry) __attribute__((always_inline)) {
            GCRefCounted* const object = objectOf(entry);
            if (!object->isUnreferenced()) {
                ZeroCountTable::leave(object);
                ++referenced;
                return false;
            }
            GCPage* const page = GCPage::of(object);
            uint8_t& state = page->stateOf(object);
            if (state & GCPage::kPinned || entry & ZeroCountTable::kBornInReap) return true;
            const bool holdsNothing = object->refs_ & GCRefCounted::kHoldsNothing;
            object->refs_ = 1;
            if (state & GCPage::kWeak) dropWeakRef(object);
            if (!holdsNothing) UsualFinalizer::finalize(*object);
            if (isSlow || !page->reciprocal || state & GCPage::kWeak) {
                giveSlowly(object);
            } else {
                // As free() does with a small block that no table names any more: its state is at hand.
                state = 0;
                uint32_t& head = freeLists_[page->list];
                *fromWord<uint32_t>(toWord(object)) = head;
                head = toWord(object);
            }
            return false;
        };

        // The object may have been stored since it came here, by a finalizer too.
        uint32_t* const entries = zeroCounts.entries_;
        const auto moveTo = [&](uint32_t entry, uint32_t index) {
            GCRefCounted* const object = objectOf(entry);
            const uint32_t count = object->refs_ & (GCRefCounted::kPermanent | GCRefCounted::kCountMask);
            zeroCounts.put(object, index);
            object->refs_ = (object->refs_ & ~GCRefCounted::kCountMask) | count;
        };

        // Finalizers release counts: objects that fall to zero meanwhile are stacked above the others and go
        // first. So the blocks of a list or a tree become free, and are used again, one after the other.
        const uint32_t before = zeroCounts.count_;
        uint32_t fallen = 0, keptAbove = before;
        const int32_t step = newestFirst ? -1 : 1, end = newestFirst ? -1 : static_cast<int32_t>(before);
        for (int32_t i = newestFirst ? static_cast<int32_t>(before) - 1 : 0; i != end; i += step) {
            __builtin_prefetch(objectOf(entries[i + kPrefetched * step]));
            if (const uint32_t entry = std::exchange(entries[i], 0); entry && reap(entry)) entries[i] = entry;
            while (zeroCounts.count_ > keptAbove) {
                const uint32_t top = --zeroCounts.count_, entry = entries[top];
                ++fallen;
                if (!entry || !reap(entry)) continue;
                // It changes places with the lowest that is still to be seen.
                zeroCounts.count_ = top + 1;
                if (const uint32_t other = entries[top] = entries[keptAbove]; other && top > keptAbove) {
                    moveTo(other, top);
                    entries[top] |= other & ZeroCountTable::kBornInReap;
                }
                moveTo(entry, keptAbove++);
            }
        }
        uint32_t kept = 0;
        for (uint32_t i = 0; i < keptAbove; ++i)
            if (entries[i]) moveTo(entries[i], kept++);
        zeroCounts.count_ = kept;
        signsOfUse_.afterReap(kept);
        if (std::min(referenced, fallen) > before / 4) newestFirst = !newestFirst;
    }
    if (!dead.empty()) stress_->findReferences(this, dead.data(), static_cast<uint32_t>(dead.size()));
    for (uint32_t object : dead) free(fromWord(object));

    zeroCounts.floor_ = 0;
    zeroCounts.crowded_ = false;
    inReap_ = false;
    setSweeping(false);
    if (zeroCounts.openSize_) {
        zeroCounts.openSize_ =
            static_cast<uint32_t>(std::min(zeroCounts.openSize_ + work, uint64_t{ZeroCountTable::kCapacity}));
    }
    if (workHook) workHook->leave();
}

// --- The table. Its memory is supplied as it is touched.

ZeroCountTable::ZeroCountTable(GC* gc) : gc_(gc) {
    void* memory = mmap(nullptr, kTableBytes, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    entries_ = static_cast<uint32_t*>(memory) + kPrefetched;
}

ZeroCountTable::~ZeroCountTable() {
    munmap(entries_ - kPrefetched, kTableBytes);
}

// Most objects that become unreferenced do so in a reap.
void ZeroCountTable::addSlowly(GCRefCounted* object, bool born) {
    if (!born && !gc_->slowFree_ && count_ < kCapacity) [[likely]]
        return put(object, count_++);
    const auto addInUnusualTimes = [=, this] [[gnu::noinline]] {
        if (gc_->inSweep_) return;
        if (gc_->stress_) gc_->stress_->unreferenced(born);
        if (count_ == kCapacity) {
            if (gc_->inReap_ || crowded_) return;
            tidy();
            crowded_ = count_ > kCapacity - kCapacity / 8;
            if (count_ == kCapacity) return;
        }
        put(object, count_);
        if (gc_->inReap_ && born) entries_[count_] |= kBornInReap;
        ++count_;
    };
    addInUnusualTimes();
}

void ZeroCountTable::tidy() {
    uint32_t kept = 0;
    for (uint32_t i = 0; i < count_; ++i) {
        auto* const object = fromWord<GCRefCounted>(entries_[i]);
        if (!object) continue;
        object->isUnreferenced() ? put(object, kept++) : leave(object);
    }
    count_ = kept;
}

// Stands here so that adding becomes a part of it.
[[gnu::flatten]] void GCRefCounted::becomeUnreferenced() {
    GC::of(this)->zeroCounts.add(this);
}
