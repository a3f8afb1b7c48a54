#include "memory/edge_record_allocator.h"

#include <algorithm>
#include <new>

#include "memory/plain_heap.h"

struct EdgeRecordAllocator::Slab {
    static constexpr size_t kSize = 64 * 1024;
    static constexpr size_t kHeader = 16;  // keeps records aligned as malloc aligns them
    Slab* next;
};

EdgeRecordAllocator::EdgeRecordAllocator(size_t recordSize)
    : size((std::max(recordSize, sizeof(Record)) + 7) & ~size_t{7}) {}

EdgeRecordAllocator::~EdgeRecordAllocator() {
    releaseSlabs();
}

bool EdgeRecordAllocator::addSlab() {
    auto* memory = slabCount < kMostSlabs ? allocBytes(Slab::kSize) : nullptr;
    if (!memory) return false;
    slabs = new (memory) Slab{slabs};
    ++slabCount;
    // Linked from the end, so that records are taken in the order of their addresses.
    size_t count = (Slab::kSize - Slab::kHeader) / size;
    for (size_t i = count; i-- > 0;) {
        auto* r = reinterpret_cast<Record*>(memory + Slab::kHeader + i * size);
        r->next = freeRecords;
        freeRecords = r;
    }
    return true;
}

void EdgeRecordAllocator::releaseSlabs() {
    while (Slab* slab = slabs) {
        slabs = slab->next;
        ::operator delete[](slab);
    }
    freeRecords = nullptr;
    slabCount = 0;
}
