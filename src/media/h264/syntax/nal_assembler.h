#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "media/h264/core/state.h"

// Splits a byte stream at its start codes and removes emulation prevention bytes. A unit is complete when the
// next start code has been seen, so a stream ends with one.

class H264NalAssembler {
  public:
    // Units grow with the input up to this size; the rest of a longer one is dropped.
    static constexpr size_t kMaxUnit = size_t(1) << 27;

    // Consumes bytes up to the end of one unit; true when it is complete.
    bool feed(const uint8_t* data, size_t size, size_t& consumed);

    std::vector<uint8_t> takeUnit();  // the completed unit, its header byte first
    void reset();
    void transfer(H264StateStream& state) {
        state.plain(zeros_, inside_, complete_);
        state.list(unit_);
    }

  private:
    std::vector<uint8_t> unit_;
    unsigned zeros_ = 0;  // zero bytes seen in a row, at most 2
    bool inside_ = false, complete_ = false;
};
