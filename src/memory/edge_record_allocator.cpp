#include "memory/edge_record_allocator.h"

#include <algorithm>
#include <cassert>
#include <new>

#include "memory/plain_heap.h"
#include "memory/script_thread.h"

struct EdgeRecordAllocator::Slab {
    static constexpr size_t kSize = 64 * 1024;
    static constexpr size_t kHeader = 16;  // keeps records aligned as malloc aligns them
    Slab* next;
};

EdgeRecordAllocator::EdgeRecordAllocator(size_t recordSize)
    : size_((std::max(recordSize, sizeof(Record)) + 7) & ~size_t{7}) {}

EdgeRecordAllocator::~EdgeRecordAllocator() {
    assert(script_thread::isCurrent());
    releaseSlabs();
}

bool EdgeRecordAllocator::addSlab() {
    assert(script_thread::isCurrent());
    auto* memory = slabCount_ < kMostSlabs ? allocBytes(Slab::kSize) : nullptr;
    if (!memory) return false;
    slabs_ = new (memory) Slab{slabs_};
    ++slabCount_;
    // Linked from the end, so that records are taken in the order of their addresses.
    size_t count = (Slab::kSize - Slab::kHeader) / size_;
    for (size_t i = count; i-- > 0;) {
        auto* r = reinterpret_cast<Record*>(memory + Slab::kHeader + i * size_);
        r->next = freeRecords_;
        freeRecords_ = r;
    }
    return true;
}

void EdgeRecordAllocator::releaseSlabs() {
    while (Slab* slab = slabs_) {
        slabs_ = slab->next;
        ::operator delete[](slab);
    }
    freeRecords_ = nullptr;
    slabCount_ = 0;
}
