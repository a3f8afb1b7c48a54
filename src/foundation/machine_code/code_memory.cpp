#include "foundation/machine_code/code_memory.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "foundation/machine_code/x64_assembler.h"
#include "memory/page_heap.h"

extern "C" void __register_frame(void*);
extern "C" void __deregister_frame(void*);

namespace {

constexpr size_t roundUp(size_t size, size_t multiple) {
    return (size + multiple - 1) / multiple * multiple;
}

// An .eh_frame section of one function that spans a whole region.
struct FrameDescription {
    // The common entry: the frame's address is rbp + 16, below it lie the return address and the caller's
    // rbp.
    uint8_t common[24] = {20, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0x78, 16, 0x0C, 6, 16, 0x90, 1, 0x86, 2};
    uint32_t length = 28;
    uint32_t backToCommon = sizeof common + sizeof length;
    const void* start = nullptr;
    size_t size = 0;
    uint8_t noInstructions[8] = {};
    uint32_t end = 0;
};

}  // namespace

class CodeMemory::Region {
  public:
    Region(PageHeap::CodeRegion memory, size_t size)
        : memory_(memory), frames_{.start = memory.run, .size = size} {
        __register_frame(&frames_);
    }
    ~Region() {
        __deregister_frame(&frames_);
        PageHeap::instance().releaseCodeRegion(memory_.run, frames_.size);
    }

    size_t room() const { return frames_.size - used_; }

    void* append(std::span<const uint8_t> code) {
        std::memcpy(memory_.write + used_, code.data(), code.size());
        void* start = memory_.run + used_;
        used_ += roundUp(code.size(), x64::Assembler::kAlignment);
        return start;
    }

    char* writable(const void* code) const {  // null when it lies elsewhere
        const size_t offset = size_t(static_cast<const char*>(code) - memory_.run);
        return offset < used_ ? memory_.write + offset : nullptr;
    }

  private:
    const PageHeap::CodeRegion memory_;
    FrameDescription frames_;
    size_t used_ = 0;
};

CodeMemory::CodeMemory(size_t regionSize, size_t limit) : regionSize_(regionSize), allowance_(limit) {}

CodeMemory::~CodeMemory() = default;

void* CodeMemory::place(std::span<const uint8_t> code) {
    if (regions_.empty() || regions_.back()->room() < code.size()) {
        PageHeap& heap = PageHeap::instance();
        const size_t size = roundUp(std::max(regionSize_, code.size()), heap.pageSize);
        if (size > allowance_) return nullptr;
        const PageHeap::CodeRegion memory = heap.reserveCodeRegion(size);
        if (!memory.run) return nullptr;
        allowance_ -= size;
        regions_.push_back(std::make_unique<Region>(memory, size));
    }
    return regions_.back()->append(code);
}

// The jump is shorter than what every function begins with, so no call can come back into it.
void CodeMemory::redirect(const void* code, const void* target) {
    uint8_t jump[] = {0x48, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xE0};  // mov rax, target; jmp rax
    std::memcpy(jump + 2, &target, sizeof target);
    for (const auto& region : regions_) {
        if (char* place = region->writable(code)) std::memcpy(place, jump, sizeof jump);
    }
}

bool CodeMemory::wantsNames() {
    static const bool wanted = std::getenv("ZINDO_PERF") != nullptr;
    return wanted;
}

void CodeMemory::name(const void* code, size_t size, std::string_view name) {
    static FILE* const map = std::fopen(("/tmp/perf-" + std::to_string(getpid()) + ".map").c_str(), "wx");
    if (!map) return;
    std::fprintf(map, "%zx %zx %.*s\n", reinterpret_cast<size_t>(code), size, static_cast<int>(name.size()),
                 name.data());
    std::fflush(map);
}
