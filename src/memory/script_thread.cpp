#include "memory/script_thread.h"

#include <pthread.h>
#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>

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
constexpr uint32_t kStackSize = 8 << 20;
#endif
constexpr uint32_t kKeptFree = 256 << 10;

uint32_t stack;  // lowest address; the first page has no access
uintptr_t top;   // 0 while no body runs
thread_local bool onScriptThread;

[[noreturn]] void fail(const char* what) {
    std::fprintf(stderr, "zindo: cannot start the script thread: %s\n", what);
    std::exit(1);
}

void makeStack() {
    if (stack) return;
    region::reserve();
    stack = region::takeAddresses(kStackSize / region::kPageSize);
    if (!stack || mprotect(reinterpret_cast<void*>(uintptr_t{stack} + region::kPageSize),
                           kStackSize - region::kPageSize, PROT_READ | PROT_WRITE)) {
        fail("no room for its stack");
    }
}

// The C library makes the heap of any thread but the first accessible page by page, with a system call for
// each. What has been accessible once stays so; it costs no memory until it is used.
void prepareHeap() {
    constexpr size_t kPiece = 120 << 10;  // larger ones get a mapping of their own
    void* pieces[32];                     // together about what an open window needs
    for (void*& piece : pieces) piece = std::malloc(kPiece);
    region::keepClearOf(pieces[0]);
    for (void* piece : pieces) std::free(piece);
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
        fail("no thread");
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

[[gnu::noinline]] void clearUnusedStack() {
    char words[16 << 10];  // more than the collector's frames take
    std::memset(words, 0, sizeof words);
    asm volatile("" ::"r"(words) : "memory");
}

}  // namespace script_thread
