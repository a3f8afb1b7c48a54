#pragma once

#include <cstddef>
#include <cstdint>

// Records of one size for the renderer's edges: taken by the ten thousand for a frame and given back
// together. One per player, script thread only, no lock. When no record is out, slabs beyond the first 4 MiB
// go back to the heap.
class EdgeRecordAllocator {
  public:
    explicit EdgeRecordAllocator(size_t recordSize);
    ~EdgeRecordAllocator();
    EdgeRecordAllocator(const EdgeRecordAllocator&) = delete;
    EdgeRecordAllocator& operator=(const EdgeRecordAllocator&) = delete;

    // Not initialised; null when memory is exhausted.
    void* take() {
        if (!freeRecords_ && !addSlab()) return nullptr;
        Record* r = freeRecords_;
        freeRecords_ = r->next;
        ++out_;
        return r;
    }

    void give(void* record) {
        auto* r = static_cast<Record*>(record);
        r->next = freeRecords_;
        freeRecords_ = r;
        if (--out_ == 0 && slabCount_ > kSlabsKept) releaseSlabs();
    }

    bool isUsedUp() const { return !freeRecords_ && slabCount_ == kMostSlabs; }

  private:
    struct Record {
        Record* next;
    };
    struct Slab;
    static constexpr uint32_t kSlabsKept = 64;
    // A script's drawings may have no end. More edges than these cannot be painted in any reasonable time.
    static constexpr uint32_t kMostSlabs = 4096;

    bool addSlab();
    void releaseSlabs();

    Record* freeRecords_ = nullptr;
    Slab* slabs_ = nullptr;
    uint32_t slabCount_ = 0;
    size_t out_ = 0;
    const size_t size_;
};
