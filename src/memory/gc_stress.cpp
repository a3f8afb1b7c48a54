#include "memory/gc_stress.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "memory/gc_object.h"
#include "memory/pointer_trace.h"
#include "memory/script_thread.h"

namespace {

constexpr uint32_t kUsualReap = 16;
constexpr uint32_t kSmallStep = 64;
constexpr uint32_t kShortestRound = 100;
constexpr size_t kFewBytes = 4 << 20;  // so many more to scan double the time between collections

void endProgram(const char* message) {
    std::fprintf(stderr, "zindo: %s\n", message);
    std::abort();
}

// What stands above the lower half of 64 bits that name no block of ours. No block lies at such addresses.
constexpr struct {
    uint32_t lowest, highest;
} kUpperHalves[] = {
    {0x5000, 0x7FFF},          // a pointer into the plain heap
    {0x3F000000, 0x43FFFFFF},  // a double like Math.LOG10E or a date
    {0xFFFD0000, 0xFFFEFFFF},  // a whole number within 2^48, as a Value of vm2/ has it
};

// The lower half of a number or of a pointer into the plain heap can look like an address of ours. The
// collector then keeps a block too many, which no barrier could know of.
GC_READS_ALL bool reallyNames(const void* container, const void* target) {
    if (!container) return true;
    auto* words = static_cast<const uint32_t*>(container);
    const uint32_t count = GC::blockSize(container) / 4, size = GC::blockSize(target);
    for (uint32_t i = 0; i < count; ++i) {
        if (words[i] - toWord(target) >= size) continue;
        const uint32_t upper = i % 2 == 0 && i + 1 < count ? words[i + 1] : 0;
        const auto isAbove = [upper](auto half) { return upper >= half.lowest && upper <= half.highest; };
        if (std::ranges::none_of(kUpperHalves, isAbove)) return true;
    }
    return false;
}

void tell(const char* what, const void* container, const void* target) {
    char message[200];
    std::snprintf(message, sizeof message,
                  "%s: block %p of %u bytes, flags %u, named by block %p of %u bytes, flags %u", what, target,
                  GC::blockSize(target), GCPage::of(target)->flags, container,
                  container ? GC::blockSize(container) : 0, container ? GCPage::of(container)->flags : 0);
    GCStress::report(message);
}

}  // namespace

void (*GCStress::report)(const char*) = endProgram;

GCStress::GCStress(const char* modes) {
    std::string_view rest = modes;
    while (!rest.empty()) {
        std::string_view mode = rest.substr(0, rest.find(','));
        rest.remove_prefix(std::min(rest.size(), mode.size() + 1));
        size_t equals = mode.find('=');
        uint32_t number = equals == mode.npos ? 0 : std::strtoul(mode.data() + equals + 1, nullptr, 10);
        std::string_view name = mode.substr(0, equals);
        if (name == "every" && number) {
            every = number;
            nextCollection_ = number;
        } else if (name == "small") {
            small = true;
        } else if (name == "verify") {
            verify = true;
        } else if (name == "reap") {
            reap = number ? number : kUsualReap;
        } else if (name == "poison") {
            poison = true;
        } else {
            std::fprintf(stderr, "zindo: ZINDO_GC knows no \"%.*s\"\n", int(mode.size()), mode.data());
        }
    }
}

void GCStress::beforeAllocation(GC* gc) {
    if (gc->busy()) return;
    ++allocations_;
    if (every && allocations_ >= nextCollection_) {
        const size_t scanned = gc->pageCount_ * size_t{region::kPageSize} + script_thread::stackTop() -
                               reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
        nextCollection_ = allocations_ + every * (1 + scanned / kFewBytes);
        gc->collect();
    }
    if (small) {
        // Each round lasts a while, however little there is to mark: in that time barriers are missed.
        if (!gc->inMarking_) {
            gc->startMarking();
            roundEnd_ = allocations_ + kShortestRound;
        }
        if (allocations_ < roundEnd_) {
            gc->drain(kSmallStep);
        } else {
            gc->markStep(kSmallStep);
        }
    }
    if (reapDue_) {
        reapDue_ = false;
        gc->reapZeroCountTable();
    }
}

// The reap waits for the next allocation: within a barrier the old value is released and still stored.
// Objects that are stored and released before they have seen a reap count as born only.
void GCStress::unreferenced(bool born) {
    constexpr uint32_t kBirthsPerRelease = 16;
    const bool isRelease = !born || ++births_ % kBirthsPerRelease == 0;
    if (reap && isRelease && ++releases_ % reap == 0) reapDue_ = true;
}

void GCStress::verifyMarks(GC* gc, const void* stack) {
    PointerTrace trace(gc);
    if (!trace) endProgram("no memory for a check of the collector");
    auto check = [](const void* container, const void* target) {
        if (GC::isMarked(target)) return true;
        if (reallyNames(container, target)) tell("missing barrier", container, target);
        return false;
    };
    eachRoot(gc, [&](const void* start, const void* end) { trace.from(start, end, check); });
    trace.from(stack, reinterpret_cast<void*>(script_thread::stackTop()), check);
}

// Only from the roots: the stack keeps dead frames, and records that died with them may name anything.
void GCStress::findReferences(GC* gc, const uint32_t* dead, uint32_t count) {
    std::vector<uint32_t> sorted(dead, dead + count);
    std::sort(sorted.begin(), sorted.end());
    auto check = [&](const void* container, const void* target) {
        if (!std::binary_search(sorted.begin(), sorted.end(), toWord(target))) return true;
        if (container && reallyNames(container, target)) tell("uncounted reference", container, target);
        return false;
    };
    PointerTrace trace(gc);
    if (!trace) endProgram("no memory for a check of the collector");
    eachRoot(gc, [&](const void* start, const void* end) { trace.from(start, end, check); });
}
