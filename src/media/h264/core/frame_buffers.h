#pragma once

#include <deque>

#include "media/h264/core/records.h"

// Memory of a stream that has ended, for the next one. New memory costs a page fault for every 4 KiB, which
// is longer than most pictures take.
class H264MemoryPool {
  public:
    H264MemoryPool() = default;
    H264MemoryPool(H264MemoryPool&&) = default;
    ~H264MemoryPool();

    void put(uint8_t* block, size_t bytes);  // null is allowed
    uint8_t* take(size_t bytes);             // null: there is no such block; what others there are is freed

  private:
    void clear();

    std::vector<uint8_t*> blocks_;
    size_t blockBytes_ = 0;
};

// Sample planes and motion of a frame store. Buffers that fit the sequence are kept.

bool h264AllocateBuffers(H264FrameStore&, const H264SeqParamSet&, H264MemoryPool&);
void h264FreeBuffers(H264FrameStore&);
void h264FillGrey(H264FrameStore&);  // a picture without content or motion

// Buffers whose planes the caller may still show. They rest here while their stores go on with others.
class H264SpareBuffers {
  public:
    ~H264SpareBuffers();

    // Takes the store's buffer, and gives it the one that has rested for `count` exchanges, or none.
    void exchange(H264FrameStore&, size_t count);
    void moveTo(H264MemoryPool&);  // nobody shows them any more

  private:
    struct Spare {
        uint8_t* samples;
        size_t bytes;
        std::shared_ptr<const H264SeqParamSet> sps;
    };
    std::deque<Spare> ring_;
};
