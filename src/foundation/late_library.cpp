// Shared libraries that the program loads when it first calls one of their functions, because loading them
// costs more time than all else that a small movie needs. zindo_late_libraries in CMake makes such functions.
// Each jumps through its record, which at first leads here. They are for libraries that the player cannot do
// without; what may be missing is opened where it is used, like libavcodec.
#include <dlfcn.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>

namespace {

struct LateFunction {
    std::atomic<void*> address;
    const char *name, *library;
};

}  // namespace

extern "C" [[gnu::used, gnu::visibility("hidden")]] void* findLateFunction(LateFunction* function) {
    void* const library = dlopen(function->library, RTLD_LAZY | RTLD_LOCAL);
    void* const address = library ? dlsym(library, function->name) : nullptr;
    if (!address) {  // as the system's loader does it
        std::fprintf(stderr, "zindo: %s\n", dlerror());
        std::_Exit(127);
    }
    function->address.store(address, std::memory_order_relaxed);
    return address;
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
