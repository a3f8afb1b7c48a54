// KOB files: parsed, linked, verified and run for a moment, half of them compiled. Most mutations keep every
// length as it is, because the parser refuses nearly all others.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <numeric>
#include <random>
#include <thread>

#include "memory/script_thread.h"
#include "tests/vm2/support/test_machine.h"
#include "vm2/core/domain.h"
#include "vm2/core/pool.h"
#include "vm2/exec/exception.h"
#include "vm2/kob/parser.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

using namespace ork2;

void run(std::span<const uint8_t> kob) {
    TestMachine machine({.enabled = std::accumulate(kob.begin(), kob.end(), 0) % 2 != 0});
    machine.core().compileInitializers = true;
    const std::jthread limit([&attention = machine.core().attention](const std::stop_token& stop) {
        std::mutex mutex;
        std::unique_lock lock(mutex);
        std::condition_variable_any().wait_for(lock, stop, std::chrono::milliseconds(50),
                                               [] { return false; });
        attention |= OrkCore::kInterruptDue;
    });
    machine.load(kob);
}

// The code of the file's methods; none when it is broken.
std::vector<std::span<uint8_t>> findCode(std::span<uint8_t> kob) {
    std::vector<std::span<uint8_t>> found;
    static auto* const machine = new TestMachine;
    OrkCore& core = machine->core();
    tryScript(core, Catch::kSwallow, [&] {
        ConstantPool* pool =
            parseKobFile(machine->toplevel(), gcNew<Domain>(core.gc, 0, core.builtinDomain), kob);
        for (MethodInfo* method : pool->methods) {
            const MethodBody& body = static_cast<BytecodeMethod*>(method)->body;
            if (body.codeLength) found.push_back(kob.subspan(body.codePos, body.codeLength));
        }
    });
    return found;
}

void mutateCode(std::span<uint8_t> code, std::span<const uint8_t> donor, std::minstd_rand& random) {
    const size_t at = random() % code.size(), from = random() % donor.size();
    switch (random() % 4) {
        case 0:
            code[at] = uint8_t(random());
            break;
        case 1:
            code[at] += uint8_t(random() % 9 - 4);  // a neighbouring opcode, register or constant
            break;
        default:
            std::memmove(&code[at], &donor[from],
                         std::min({size_t{1} + random() % 6, code.size() - at, donor.size() - from}));
    }
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    std::minstd_rand random(seed);
    const std::span<uint8_t> file(data, size);
    const std::vector<std::span<uint8_t>> code = findCode(file);
    if (code.empty() || random() % 16 == 0) return LLVMFuzzerMutate(data, size, maxSize);
    const std::span<uint8_t> target = random() % 3 ? code[random() % code.size()] : file;
    mutateCode(target, random() % 2 ? target : code[random() % code.size()], random);
    return size;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    run({data, size});
    return 0;
}

// The whole fuzzer runs on the script thread: starting that takes longer than most inputs do.
extern "C" int __real_main(int argc, char** argv);
extern "C" int __wrap_main(int argc, char** argv) {
    int status = 0;
    runOnScriptThread([&] { status = __real_main(argc, argv); });
    return status;
}
