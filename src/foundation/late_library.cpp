/*
 * Binds functions of shared libraries when one of them is first called. `callLateFunction` saves
 * the argument registers and asks `findLateFunction`, which loads the library and fills the
 * records of all its functions, then jumps to the address found. If the library cannot be used,
 * its functions get a substitute that returns 0 or -1, and the reason waits for
 * `takeMissingLibraries`.
 */
#include "foundation/late_library.h"

#include <dlfcn.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Each function jumps through its record, which at first leads here (tools/late_library).
namespace {

struct LateLibrary;

struct LateFunction {
    // Atomic because one thread may call through the record while another fills it.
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
// Never emptied, so a library is reported once even after `takeMissingLibraries` has cleared the
// list.
std::set<std::string> known;          // for what follows, by name
std::vector<MissingLibrary> missing;  // the user has yet to hear of these

// Stands in for functions with other parameters: the caller finds the result in the return
// register and the arguments are ignored.
intptr_t answerNothing() {
    return 0;
}

intptr_t answerFailure() {
    return -1;
}

void reportMissing(const LateLibrary& library, const std::string& why) {
    const std::lock_guard guard(lock);
    if (known.insert(library.name).second) missing.push_back({why, false});
}

// ICU names its functions after its version, which each release of a system has another of: "u_strlen_72" is
// in "libicuuc.so.72". What the player calls is the same in all of them.
constexpr int kNewestNamedVersion = 99, kOldestNamedVersion = 60;

// "libicuuc.so.72" is cut to "libicuuc.so."; a name of digits alone gives 0, since npos + 1 wraps.
size_t lengthWithoutVersion(std::string_view name) {
    return name.find_last_not_of("0123456789") + 1;
}

std::string withVersion(std::string_view name, std::string_view version) {
    return std::string(name.substr(0, lengthWithoutVersion(name))).append(version);
}

bool namesFunctionsAfterVersion(const LateLibrary& library) {
    // The first function speaks for the whole library, so the range must not be empty.
    const std::string_view name = library.name, function = library.first->name;
    const std::string_view version = name.substr(lengthWithoutVersion(name));
    return !version.empty() && function.ends_with("_" + std::string(version));
}

// The library's functions in the order of their records. One that lacks any is another library.
using Addresses = std::vector<const void*>;

std::optional<Addresses> load(const char* name, std::span<const LateFunction> functions, auto nameOf) {
    void* const handle = dlopen(name, RTLD_LAZY | RTLD_LOCAL);
    if (!handle) return {};
    Addresses addresses;
    for (const LateFunction& function : functions) {
        // `nameOf` may return a pointer or a string; the temporary string serves both and lives
        // until `dlsym` returns.
        addresses.push_back(dlsym(handle, std::string(nameOf(function.name)).c_str()));
        if (!addresses.back()) return {};
    }
    return addresses;
}

std::optional<Addresses> load(const LateLibrary& library) {
    const std::span functions(library.first, library.end);
    std::optional<Addresses> found = load(library.name, functions, std::identity());
    if (found) return found;
    // Read before the search below, whose own calls would replace the message. The user thus hears
    // about the version that was named.
    const char* const error = dlerror();
    const std::string why = error ? error : library.name;
    if (namesFunctionsAfterVersion(library)) {
        // Newest first, and library and functions always take the same number: "u_strlen_74" is
        // sought only in "libicuuc.so.74".
        for (int number = kNewestNamedVersion; !found && number >= kOldestNamedVersion; --number) {
            const std::string version = std::to_string(number);
            found = load(withVersion(library.name, version).c_str(), functions,
                         [&](const char* function) { return withVersion(function, version); });
        }
    }
    if (!found) reportMissing(library, why);
    return found;
}

}  // namespace

std::vector<MissingLibrary> takeMissingLibraries() {
    const std::lock_guard guard(lock);
    return std::exchange(missing, {});
}

void reportMissingExtra(std::string name) {
    const std::lock_guard guard(lock);
    // Not checked against `known`, so the same name can be listed twice.
    missing.push_back({std::move(name), true});
}

// Only the assembly below refers to this function, hence the C name and `used`.
extern "C" [[gnu::used, gnu::visibility("hidden")]] const void* findLateFunction(LateFunction* called) {
    const LateLibrary& library = *called->library;
    const std::optional<Addresses> found = load(library);
    const auto without = reinterpret_cast<const void*>(library.answerWithout ? answerFailure : answerNothing);
    // One call settles the whole library, failure included: the records no longer lead here, so
    // loading is not tried again. Addresses and records have the same order, which lets `i` pair
    // them.
    for (size_t i = 0; LateFunction & function : std::span(library.first, library.end))
        function.address.store(found ? (*found)[i++] : without, std::memory_order_relaxed);
    // The assembly jumps there with the arguments restored, so the function returns straight to
    // the first caller. %rax is saved as well, because it carries the count of vector registers
    // for variadic functions. Seven pushes and 136 bytes make 192, which keeps the stack aligned
    // to 16 for the call; the registers %xmm0 to %xmm7 need 128 of the 136.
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
