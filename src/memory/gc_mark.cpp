#include <valgrind/memcheck.h>

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <vector>

#include "memory/gc_object.h"
#include "memory/gc_observer.h"
#include "memory/gc_scan.h"
#include "memory/gc_stress.h"
#include "memory/marked_last.h"
#include "memory/root_region.h"
#include "memory/script_thread.h"

namespace gc_scan {

bool underValgrind() {
    static const bool is = RUNNING_ON_VALGRIND;
    return is;
}

GC_READS_ALL const void* definedCopy(void* buffer, const void* start, size_t size) {
    auto* to = static_cast<volatile uint32_t*>(buffer);
    auto* from = static_cast<const uint32_t*>(start);
    for (size_t i = 0; i < size / 4; ++i) to[i] = from[i];
    (void)VALGRIND_MAKE_MEM_DEFINED(buffer, size);
    return buffer;
}

namespace {

// Its frame lies below everything that visitStack pushed.
__attribute__((noinline)) void visitFromHere(Range visit, void* context) {
    visit(__builtin_frame_address(0), reinterpret_cast<void*>(script_thread::stackTop()), context);
}

}  // namespace

GC_SPILLS_REGISTERS void visitStack(Range visit, void* context) {
    __builtin_unwind_init();
    visitFromHere(visit, context);
    asm volatile("" ::: "memory");  // no tail call: this frame must outlive the visit
}

}  // namespace gc_scan

namespace {

constexpr uint32_t kEverything = UINT32_MAX;

}  // namespace

MarkStack::~MarkStack() {
    std::free(entries_);
}

bool MarkStack::grow() {
    uint32_t wanted = std::min(limit, std::max(1024u, capacity_ * 2));
    void* larger = wanted > capacity_ ? std::realloc(entries_, wanted * sizeof(Entry)) : nullptr;
    if (!larger) return false;
    entries_ = static_cast<Entry*>(larger);
    capacity_ = wanted;
    return true;
}

void GC::collect() {
    assert(script_thread::isCurrent());
    if (busy()) return;
    if (inMarking_) finishMarking();  // what died since it began may be marked
    startMarking();
    finishMarking();
}

void GC::startMarking() {
    if (workHook) workHook->enter("[mark]");
    inMarking_ = true;
    signsOfUse_.beginMarking();
    ++markers_;
    GCMarkedLast::beginMarking(this);
    scanRoots();
    if (workHook) workHook->leave();
}

void GC::markStep(uint32_t bytes) {
    if (!inMarking_) startMarking();
    if (workHook) workHook->enter("[mark]");
    drain(bytes);
    if (workHook) workHook->leave();
    if (!markStack.count_ && !stackOverflowed_) finishMarking();
}

void GC::finishMarking() {
    finishing_ = true;
    if (workHook) workHook->enter("[mark]");
    drain(kEverything);
    script_thread::clearUnusedStack();  // the first look has left words there, also of what it only passed
    scanRootsAgain();
    drain(kEverything);
    while (GCMarkedLast::lookIntoReached(this)) drain(kEverything);
    GCMarkedLast::lookIntoOthers(this);
    drain(kEverything);
    if (stress_ && stress_->verify) stress_->verifyMarks(this, __builtin_frame_address(0));

    bornState_ = GCPage::kLive | GCPage::kMarked;
    // In this order: what keepAlive revives must not have been pruned.
    for (GCObserver* o = observers_; o; o = o->next_) o->keepAlive();
    drain(kEverything);
    for (GCObserver* o = observers_; o; o = o->next_) o->presweep();
    drain(kEverything);
    inMarking_ = false;
    --markers_;
    if (workHook) workHook->leave();

    sweep();
    bornState_ = GCPage::kLive;
    finishing_ = false;
    for (GCObserver* o = observers_; o; o = o->next_) o->postsweep();
}

void GC::scanRoots() {
    for (GCRootRegion* r = roots_; r; r = r->next_) scan(r->first_, r->last_);
    gc_scan::visitStack([this](const void* start, const void* end) { scan(start, end); });
}

// Roots have no barrier. Nor need records have one that a root points to: argument arrays and temporaries are
// filled through plain pointers.
void GC::scanRootsAgain() {
    std::vector<uint8_t*> states;
    std::vector<const char*> records;
    auto visit = [&](const void* start, const void* end) {
        gc_scan::eachTargetChecked(this, start, end, [&](GCPage* page, uint32_t index) {
            uint8_t& state = page->states[index];
            if (!(state & (GCPage::kMarked | GCPage::kQueued))) return mark(page, index);
            if (page->flags != kPointers || state & GCPage::kPinned) return;
            state |= GCPage::kPinned;
            states.push_back(&state);
            records.push_back(static_cast<const char*>(page->block(index)));
        });
    };
    for (GCRootRegion* r = roots_; r; r = r->next_) visit(r->first_, r->last_);
    gc_scan::visitStack(visit);
    for (uint8_t* state : states) *state &= ~GCPage::kPinned;
    for (const char* record : records) scan(record, record + blockSize(record));
}

GC_READS_ALL void GC::scan(const void* start, const void* end) {
    gc_scan::eachTargetChecked(this, start, end, [this](GCPage* page, uint32_t index) {
        if (!(page->states[index] & (GCPage::kMarked | GCPage::kQueued))) mark(page, index);
    });
}

// The block is live and neither marked nor queued.
inline void GC::mark(GCPage* page, uint32_t index) {
    uint8_t& state = page->states[index];
    if (page->flags & kPointers) {
        uint32_t start = page->start() + index * page->itemSize + page->skip;
        if (!markStack.push(start, page->itemSize - page->skip)) {
            state |= GCPage::kQueued;
            stackOverflowed_ = true;
            return;
        }
    }
    state |= GCPage::kMarked;
}

// Scans what is queued until that many bytes are done or nothing is left. A block is scanned whole, so that
// its owner may move pointers about inside it without barriers.
void GC::drain(uint32_t bytes) {
    // Blocks wait in a short line while the processor fetches them: most of marking is waiting for memory.
    constexpr uint32_t kLine = 8;
    MarkStack::Entry line[kLine];
    uint32_t first = 0, waiting = 0, done = 0;
    for (;;) {
        while (waiting < kLine && markStack.count_ && (done < bytes || bytes == kEverything)) {
            MarkStack::Entry next = markStack.entries_[--markStack.count_];
            __builtin_prefetch(fromWord(next.start));
            __builtin_prefetch(fromWord(next.start + next.size - 1));
            line[(first + waiting++) % kLine] = next;
            done += next.size;
        }
        if (waiting) {
            auto [start, size] = line[first++ % kLine];
            --waiting;
            scan(fromWord(start), fromWord(start + size));
        } else if (markStack.count_ || !stackOverflowed_) {
            return;
        } else {
            requeue();
        }
    }
}

void GC::requeue() {
    stackOverflowed_ = false;
    gc_scan::eachPage(this, [this](GCPage* page) {
        for (uint32_t i = 0; i < page->itemCount && !stackOverflowed_; ++i) {
            if (!(page->states[i] & GCPage::kQueued)) continue;
            page->states[i] &= ~GCPage::kQueued;
            mark(page, i);
        }
    });
}

bool GC::isMarked(const void* block) {
    return GCPage::of(block)->stateOf(block) & GCPage::kMarked;
}

void GC::markOrQueue(const void*, const void* block) {
    GCPage* page = GCPage::of(block);
    uint32_t index = page->indexOf(block);
    if (!(page->states[index] & (GCPage::kMarked | GCPage::kQueued))) mark(page, index);
}

void GC::markStored(const void* container, const void* value) {
    if (!inMarking_ || !isGCPointer(container) || !isMarked(container)) return;
    const void* block = findContainer(value);  // a pointer to a second base lies inside its block
    if (block && of(block) == this) markOrQueue(container, block);
}

void GC::markStoredInto(const void* slot, const void* value) {
    assert(script_thread::isCurrent());
    if (const void* container = findContainer(slot)) of(container)->markStored(container, value);
}
