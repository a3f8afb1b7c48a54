/*
 * Gathers one unit across as many feed calls as it takes, since the zero count, the inside flag
 * and the partial unit persist between them. After feed returns true, takeUnit has to come before
 * the next feed, which clears a finished unit.
 */
#include "media/h264/syntax/nal_assembler.h"

#include <cstring>
#include <utility>

bool H264NalAssembler::feed(const uint8_t* data, size_t size, size_t& consumed) {
    if (complete_) unit_.clear();
    complete_ = false;
    const uint8_t *next = data, *end = data + size;
    while (next < end) {
        if (zeros_ == 0) {  // everything up to the next zero is plain
            auto zero = static_cast<const uint8_t*>(memchr(next, 0, size_t(end - next)));
            const uint8_t* stop = zero ? zero : end;
            if (inside_ && unit_.size() < kMaxUnit) unit_.insert(unit_.end(), next, stop);
            next = stop;
            if (next == end) break;
        }
        uint8_t byte = *next++;
        if (zeros_ == 2 && byte == 1) {
            zeros_ = 0;
            bool wasInside = std::exchange(inside_, true);
            if (!wasInside) continue;
            // Both zeros were stored before the 1 revealed them as a start code. Of 00 00 00 01,
            // the first zero stays at the unit's end.
            unit_.resize(unit_.size() >= 2 ? unit_.size() - 2 : 0);  // the start code's zeros
            complete_ = true;
            consumed = size_t(next - data);
            return true;
        }
        if (zeros_ == 2 && byte == 3) {
            zeros_ = 0;
            continue;
        }
        if (inside_ && unit_.size() < kMaxUnit) unit_.push_back(byte);
        zeros_ = byte ? 0 : zeros_ < 2 ? zeros_ + 1 : 2;
    }
    consumed = size;
    return false;
}

std::vector<uint8_t> H264NalAssembler::takeUnit() {
    complete_ = false;
    return std::exchange(unit_, {});
}

void H264NalAssembler::reset() {
    *this = {};
}
