#pragma once

#include <cstddef>
#include <cstdint>

// Records of one size for the renderer's edges: taken by the ten thousand for a frame and given back
// together. One per player, script thread only, no lock. Slabs go back to the heap when no record is out.
class EdgeRecordAllocator {
  public:
    explicit EdgeRecordAllocator(size_t recordSize);
    ~EdgeRecordAllocator();
    EdgeRecordAllocator(const EdgeRecordAllocator&) = delete;
    EdgeRecordAllocator& operator=(const EdgeRecordAllocator&) = delete;

    // Not initialised; null when memory is exhausted.
    void* take() {
        if (!free_ && !addSlab()) return nullptr;
        Record* r = free_;
        free_ = r->next;
        ++out_;
        return r;
    }

    void give(void* record) {
        auto* r = static_cast<Record*>(record);
        r->next = free_;
        free_ = r;
        if (--out_ == 0) releaseSlabs();
    }

    size_t recordsOut() const { return out_; }

  private:
    struct Record {
        Record* next;
    };
    struct Slab;

    bool addSlab();
    void releaseSlabs();

    Record* free_ = nullptr;
    Slab* slabs_ = nullptr;
    size_t out_ = 0;
    const size_t recordSize_;
};
