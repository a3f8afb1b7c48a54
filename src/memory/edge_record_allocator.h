#pragma once

#include <cstddef>
#include <cstdint>

// Records of one size for the renderer's edges: taken by the ten thousand for a frame and given back
// together. One per player, script thread only, no lock. When no list is out, slabs beyond the first 4 MiB go
// back to the heap.
class EdgeRecordAllocator {
  public:
    explicit EdgeRecordAllocator(size_t recordSize);
    ~EdgeRecordAllocator();
    EdgeRecordAllocator(const EdgeRecordAllocator&) = delete;
    EdgeRecordAllocator& operator=(const EdgeRecordAllocator&) = delete;

    // Not initialised; null when memory is exhausted. `beginsList`: it is not put into one that is there.
    void* take(bool beginsList = true) {
        if (!freeRecords_ && !findRecords()) return nullptr;
        Record* r = freeRecords_;
        freeRecords_ = r->next;
        __builtin_prefetch(freeRecords_, 1);  // nobody has touched it since the last picture
        out_ += isCounted_;
        listsOut_ += beginsList;
        return r;
    }

    void give(void* record) {
        static_cast<Record*>(record)->next = nullptr;
        giveList(record);
    }
    // Records of which each begins with the address of the next one, or null. They are not touched before
    // they are taken again.
    void giveList(void* first) {
        auto* r = static_cast<Record*>(first);
        r->nextList = lists_;
        lists_ = r;
        if (--listsOut_ <= 0 && slabCount_ > kSlabsKept) countLists();
    }

    bool isUsedUp() const { return !freeRecords_ && !lists_ && slabCount_ == kMostSlabs; }

  private:
    struct Record {
        Record *next, *nextList;
    };
    struct Slab;
    static constexpr uint32_t kSlabsKept = 64;
    // A script's drawings may have no end. More edges than these cannot be painted in any reasonable time.
    static constexpr uint32_t kMostSlabs = 4096;

    bool findRecords();
    bool addSlab();
    void countLists();
    void releaseSlabs();

    Record* freeRecords_ = nullptr;
    Record* lists_ = nullptr;  // that were given back since
    Slab* slabs_ = nullptr;
    uint32_t slabCount_ = 0;
    // How many are out. Those in lists still count as such, and where they have become the free records.
    size_t out_ = 0;
    bool isCounted_ = true;  // the free records do not
    // Tells when counting is worth while. Too low where a part of a list has been given back.
    int64_t listsOut_ = 0;
    const size_t size_;
};
