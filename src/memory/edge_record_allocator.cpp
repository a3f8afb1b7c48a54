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

bool EdgeRecordAllocator::findRecords() {
    if (!lists_) return addSlab();
    freeRecords_ = lists_;
    lists_ = lists_->nextList;
    __builtin_prefetch(lists_, 1);
    isCounted_ = false;
    return true;
}

bool EdgeRecordAllocator::addSlab() {
    assert(script_thread::isCurrent());
    auto* memory = slabCount_ < kMostSlabs ? allocBytes(Slab::kSize) : nullptr;
    if (!memory) return false;
    slabs_ = new (memory) Slab{slabs_};
    ++slabCount_;
    isCounted_ = true;
    // Linked from the end, so that records are taken in the order of their addresses.
    size_t count = (Slab::kSize - Slab::kHeader) / size_;
    for (size_t i = count; i-- > 0;) {
        auto* r = reinterpret_cast<Record*>(memory + Slab::kHeader + i * size_);
        r->next = freeRecords_;
        freeRecords_ = r;
    }
    return true;
}

// Makes one list of all that are free, and gives the memory back when that is all there are.
void EdgeRecordAllocator::countLists() {
    if (!isCounted_) {
        for (const Record* r = freeRecords_; r; r = r->next) --out_;
        isCounted_ = true;
    }
    while (Record* list = lists_) {
        lists_ = list->nextList;
        while (Record* r = list) {
            list = r->next;
            r->next = freeRecords_;
            freeRecords_ = r;
            --out_;
        }
    }
    if (out_ != 0) return;
    releaseSlabs();
    listsOut_ = 0;
}

void EdgeRecordAllocator::releaseSlabs() {
    while (Slab* slab = slabs_) {
        slabs_ = slab->next;
        ::operator delete[](slab);
    }
    freeRecords_ = nullptr;
    slabCount_ = 0;
}
