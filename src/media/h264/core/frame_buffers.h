#pragma once

#include <deque>

#include "media/h264/core/records.h"

// Sample planes and motion of a frame store. Buffers that fit the sequence are kept.

bool h264AllocateBuffers(H264FrameStore&, const H264SeqParamSet&);
void h264FreeBuffers(H264FrameStore&);
void h264FillGrey(H264FrameStore&);  // a picture without content or motion

// Buffers whose planes the caller may still show. They rest here while their stores go on with others.
class H264SpareBuffers {
  public:
    ~H264SpareBuffers();

    // Takes the store's buffer, and gives it the one that has rested for `count` exchanges, or none.
    void exchange(H264FrameStore&, size_t count);

  private:
    struct Spare {
        uint8_t* samples;
        std::shared_ptr<const H264SeqParamSet> sps;
    };
    std::deque<Spare> ring;
};
