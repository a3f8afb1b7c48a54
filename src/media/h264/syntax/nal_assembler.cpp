#include "media/h264/syntax/nal_assembler.h"

#include <cstring>
#include <utility>

bool H264NalAssembler::feed(const uint8_t* data, size_t size, size_t& consumed) {
    if (complete) unit.clear();
    complete = false;
    const uint8_t *next = data, *end = data + size;
    while (next < end) {
        if (zeros == 0) {  // everything up to the next zero is plain
            auto zero = static_cast<const uint8_t*>(memchr(next, 0, size_t(end - next)));
            const uint8_t* stop = zero ? zero : end;
            if (inside && unit.size() < kMaxUnit) unit.insert(unit.end(), next, stop);
            next = stop;
            if (next == end) break;
        }
        uint8_t byte = *next++;
        if (zeros == 2 && byte == 1) {
            zeros = 0;
            bool wasInside = std::exchange(inside, true);
            if (!wasInside) continue;
            unit.resize(unit.size() >= 2 ? unit.size() - 2 : 0);  // the start code's zeros
            complete = true;
            consumed = size_t(next - data);
            return true;
        }
        if (zeros == 2 && byte == 3) {
            zeros = 0;
            continue;
        }
        if (inside && unit.size() < kMaxUnit) unit.push_back(byte);
        zeros = byte ? 0 : zeros < 2 ? zeros + 1 : 2;
    }
    consumed = size;
    return false;
}

std::vector<uint8_t> H264NalAssembler::takeUnit() {
    complete = false;
    return std::exchange(unit, {});
}

void H264NalAssembler::reset() {
    *this = {};
}
