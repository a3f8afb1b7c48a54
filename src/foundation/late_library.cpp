#include "foundation/late_library.h"

#include <dlfcn.h>

#include <atomic>
#include <mutex>
#include <set>
#include <span>
#include <utility>

// Each function jumps through its record, which at first leads here (tools/late_library).
namespace {

struct LateLibrary;

struct LateFunction {
    std::atomic<const void*> address;
    const char* name;
    const LateLibrary* library;
};

struct LateLibrary {
    const char* name;
    LateFunction *first, *end;
    intptr_t answerWithout;  // 0 or -1
};

std::mutex lock;
std::set<std::string> known;          // for what follows, by name
std::vector<MissingLibrary> missing;  // the user has yet to hear of these

intptr_t answerNothing() {
    return 0;
}

intptr_t answerFailure() {
    return -1;
}

void reportMissing(const LateLibrary& library) {
    const char* const why = dlerror();
    const std::lock_guard guard(lock);
    if (known.insert(library.name).second) missing.push_back({why ? why : library.name, false});
}

// One that lacks a function is another one.
void* load(const LateLibrary& library) {
    void* const handle = dlopen(library.name, RTLD_LAZY | RTLD_LOCAL);
    for (const LateFunction& function : std::span(library.first, library.end))
        if (!handle || !dlsym(handle, function.name)) return nullptr;
    return handle;
}

}  // namespace

std::vector<MissingLibrary> takeMissingLibraries() {
    const std::lock_guard guard(lock);
    return std::exchange(missing, {});
}

void reportMissingExtra(std::string name) {
    const std::lock_guard guard(lock);
    missing.push_back({std::move(name), true});
}

extern "C" [[gnu::used, gnu::visibility("hidden")]] const void* findLateFunction(LateFunction* called) {
    const LateLibrary& library = *called->library;
    void* const handle = load(library);
    if (!handle) reportMissing(library);
    const auto without = reinterpret_cast<const void*>(library.answerWithout ? answerFailure : answerNothing);
    for (LateFunction& function : std::span(library.first, library.end))
        function.address.store(handle ? dlsym(handle, function.name) : without, std::memory_order_relaxed);
    return called->address.load(std::memory_order_relaxed);
}

// r11 holds the record; all registers that may hold arguments must survive.
asm(R"(
    .text
    .globl callLateFunction
    .hidden callLateFunction
    .type callLateFunction, @function
callLateFunction:
    .cfi_startproc
    push %rbp
    .cfi_def_cfa_offset 16
    .cfi_offset %rbp, -16
    mov %rsp, %rbp
    .cfi_def_cfa_register %rbp
    push %rax
    push %rdi
    push %rsi
    push %rdx
    push %rcx
    push %r8
    push %r9
    sub $136, %rsp
    movups %xmm0, (%rsp)
    movups %xmm1, 16(%rsp)
    movups %xmm2, 32(%rsp)
    movups %xmm3, 48(%rsp)
    movups %xmm4, 64(%rsp)
    movups %xmm5, 80(%rsp)
    movups %xmm6, 96(%rsp)
    movups %xmm7, 112(%rsp)
    mov %r11, %rdi
    call findLateFunction
    mov %rax, %r11
    movups (%rsp), %xmm0
    movups 16(%rsp), %xmm1
    movups 32(%rsp), %xmm2
    movups 48(%rsp), %xmm3
    movups 64(%rsp), %xmm4
    movups 80(%rsp), %xmm5
    movups 96(%rsp), %xmm6
    movups 112(%rsp), %xmm7
    add $136, %rsp
    pop %r9
    pop %r8
    pop %rcx
    pop %rdx
    pop %rsi
    pop %rdi
    pop %rax
    pop %rbp
    .cfi_def_cfa %rsp, 8
    jmp *%r11
    .cfi_endproc
    .size callLateFunction, . - callLateFunction
)");
