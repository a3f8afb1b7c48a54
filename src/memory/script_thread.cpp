#include "memory/script_thread.h"

#include <link.h>
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <vector>

#include "memory/region.h"
#include "memory/sanitizers.h"

#ifdef ZINDO_ADDRESS_SANITIZER
// Locals must stay on the real stack: the collector looks for them there.
extern "C" const char* __asan_default_options() {
    return "detect_stack_use_after_return=0";
}
#endif

namespace {

#if defined(ZINDO_ADDRESS_SANITIZER) || defined(ZINDO_THREAD_SANITIZER)
constexpr uint32_t kStackSize = 64 << 20;
#else
constexpr uint32_t kStackSize = 9 << 20;  // 8 are for the longest literal of a script: a million elements
#endif
constexpr uint32_t kKeptFree = 256 << 10;

uint32_t stack;  // lowest address; the first page has no access
uintptr_t top;   // 0 while no body runs
thread_local bool onScriptThread;

[[noreturn]] void failToStart(const char* what) {
    std::fprintf(stderr, "zindo: cannot start the script thread: %s\n", what);
    std::exit(1);
}

void makeStack() {
    if (stack) return;
    region::reserve();
    stack = region::takeAddresses(kStackSize / region::kPageSize);
    if (!stack || mprotect(reinterpret_cast<void*>(uintptr_t{stack} + region::kPageSize),
                           kStackSize - region::kPageSize, PROT_READ | PROT_WRITE)) {
        failToStart("no room for its stack");
    }
}

int addModule(dl_phdr_info* module, size_t, void* places) {
    uintptr_t begin = UINTPTR_MAX, end = 0;
    for (const auto& part : std::span(module->dlpi_phdr, module->dlpi_phnum)) {
        if (part.p_type != PT_LOAD) continue;
        begin = std::min<uintptr_t>(begin, part.p_vaddr);
        end = std::max<uintptr_t>(end, part.p_vaddr + part.p_memsz);
    }
    if (begin < end) {
        static_cast<std::vector<region::Place>*>(places)->push_back({module->dlpi_addr + begin, end - begin});
    }
    return 0;
}

// The stack is full of return addresses, blocks hold addresses of functions, tables and objects in the heap.
void keepBlocksClear(const void* inHeap) {
    // A thread's heap is made of pieces of this size, at multiples of it. The next one mostly lies right
    // below.
    constexpr uintptr_t kHeapPiece = 64 << 20;
    const uintptr_t piece = reinterpret_cast<uintptr_t>(inHeap) / kHeapPiece * kHeapPiece;
    // The first thread's heap ends at the program break. It holds little but what was made before main.
    constexpr uintptr_t kFirstHeap = 4 << 20;
    std::vector<region::Place> places = {
        {piece - kHeapPiece, 2 * kHeapPiece},
        {reinterpret_cast<uintptr_t>(sbrk(0)) - kFirstHeap, kFirstHeap},
    };
    dl_iterate_phdr(addModule, &places);
    region::keepClearOf(places);
}

// In place of the small ones there: the system takes ten times as long for a thousand of those.
void takeLargePages(const void* start, size_t size) {
    constexpr int kCollapse = 25;  // MADV_COLLAPSE. Linux has it since 6.1, and the C library since later
    constexpr uintptr_t kLargePage = 2 << 20;
    const uintptr_t first = reinterpret_cast<uintptr_t>(start) / kLargePage * kLargePage;
    madvise(reinterpret_cast<void*>(first), size / kLargePage * kLargePage, kCollapse);
}

// The C library makes the heap of any thread but the first accessible page by page, with a system call for
// each. What has been accessible once stays so.
void prepareHeap() {
    constexpr size_t kPiece = 120 << 10;  // larger ones get a mapping of their own
    void* pieces[35];                     // together about what an open window needs
    for (void*& piece : pieces) piece = std::malloc(kPiece);
    // Stays, or they would go back to the system.
    [[maybe_unused]] static void* const behind = std::malloc(kPiece);
    takeLargePages(pieces[0], std::size(pieces) * kPiece);
    keepBlocksClear(pieces[0]);
    for (void* piece : pieces) std::free(piece);

    // What lies behind them goes back only when it is much. A page of text frees and takes its pictures in
    // each frame, and fresh memory costs more than painting them does.
    constexpr int kKept = 16 << 20;
    mallopt(M_TRIM_THRESHOLD, kKept);
    // The allocator would come to this one by itself, but for the line above.
    constexpr int kLargest = 32 << 20;
    mallopt(M_MMAP_THRESHOLD, kLargest);
}

void* enter(void* body) {
    prepareHeap();
    onScriptThread = true;
    top = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
    (*static_cast<const std::function<void()>*>(body))();
    top = 0;
    return nullptr;
}

}  // namespace

void runOnScriptThread(const std::function<void()>& body) {
    if (onScriptThread) return body();

    static std::mutex oneAtATime;
    std::lock_guard guard(oneAtATime);
    makeStack();
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstack(&attributes, reinterpret_cast<void*>(uintptr_t{stack} + region::kPageSize),
                          kStackSize - region::kPageSize);
    pthread_t thread;
    if (pthread_create(&thread, &attributes, enter, const_cast<std::function<void()>*>(&body))) {
        failToStart("no thread");
    }
    pthread_attr_destroy(&attributes);
    pthread_join(thread, nullptr);
}

namespace script_thread {

bool isCurrent() {
    return onScriptThread;
}

uintptr_t stackTop() {
    return top;
}

uintptr_t stackLimit() {
    return uintptr_t{stack} + region::kPageSize + kKeptFree;
}

// The address sanitizer would leave gaps around the array.
[[gnu::noinline]] __attribute__((no_sanitize("address"))) void clearUnusedStack() {
    char words[16 << 10];  // more than the collector's frames take
    std::memset(words, 0, sizeof words);
    asm volatile("" ::"r"(words) : "memory");
}

}  // namespace script_thread
