/*
 * Walks the messages of one SEI unit and stores what they say in the state. For each message the
 * type and size are read, a copy of the reader goes to the matching parser, and the main reader
 * then skips exactly the stated size. Picture timing can be parsed only with the sequence set in
 * force, which a buffering period message earlier in the same unit can replace.
 */
#include "media/h264/syntax/sei.h"

#include <algorithm>

namespace {

// Payload types and sizes: bytes that are added up until one is not 255.
bool readLongNumber(H264BitReader& bits, uint32_t& value) {
    // Bytes 255, 255 and 10 give 520. The byte starts at 255 only to enter the loop.
    value = 0;
    for (uint32_t byte = 255; byte == 255; value += byte) {
        if (bits.bitsLeft() < 8) return false;
        byte = bits.read(8);
    }
    return true;
}

void readClockTimestamp(H264BitReader& bits, uint32_t timeOffsetLength) {
    bits.read(2 + 1 + 5);  // ct_type, nuit_field_based_flag, counting_type
    bool full = bits.flag();
    bits.read(1 + 1 + 8);  // discontinuity_flag, cnt_dropped_flag, n_frames
    if (full) {
        bits.read(6 + 6 + 5);
    } else if (bits.flag()) {
        bits.read(6);
        if (bits.flag()) {
            bits.read(6);
            if (bits.flag()) bits.read(5);
        }
    }
    bits.read(timeOffsetLength);
}

void readPictureTiming(H264BitReader& bits, const H264SeqParamSet* sps, H264SeiState& state) {
    // Values 9 to 15 have no entry and so count zero timestamps, which marks the structure as not
    // valid. The 4-bit read keeps the index inside the table.
    static constexpr uint8_t kTimestamps[16] = {1, 1, 1, 2, 2, 3, 3, 2, 3};
    // The VUI tells which fields exist and how long they are, so without it the message cannot be
    // parsed.
    if (!sps || !sps->vuiPresent) return;
    const H264VuiParams& vui = sps->vui;
    const H264HrdParams* hrd = vui.nalHrdPresent ? &vui.nalHrd : vui.vclHrdPresent ? &vui.vclHrd : nullptr;
    if (hrd) {
        bits.read(hrd->cpbRemovalDelayLengthMinus1 + 1);
        bits.read(hrd->dpbOutputDelayLengthMinus1 + 1);
    }
    if (!vui.picStructPresent) return;
    state.picStruct = bits.read(4);
    unsigned timestamps = kTimestamps[state.picStruct];
    state.picStructValid = timestamps != 0;
    for (unsigned i = 0; i < timestamps; i++) {
        if (bits.flag()) readClockTimestamp(bits, hrd ? hrd->timeOffsetLength : 0);
    }
}

void storeUserData(H264BitReader bits, uint32_t size, H264SeiState& state) {
    if (state.payloads.size() >= H264SeiState::kMaxPayloads) return;
    H264SeiPayload& payload = state.payloads.emplace_back();
    payload.length = std::min(size, H264SeiPayload::kMaxLength);
    for (uint32_t i = 0; i < payload.length; i++) payload.bytes[i] = uint8_t(bits.read(8));
}

enum PayloadType : uint32_t {
    kBufferingPeriod = 0,
    kPictureTiming = 1,
    kRegisteredData = 4,
    kUnregisteredData = 5
};

}  // namespace

void h264ParseSei(H264BitReader bits, const H264SeqParamSets& sets, const H264SeqParamSet* active,
                  H264SeiState& state) {
    while (bits.bitsLeft() > 16) {
        uint32_t type, size;
        if (!readLongNumber(bits, type) || !readLongNumber(bits, size) || !size) return;
        uint32_t left = uint32_t(std::max<int64_t>(bits.bitsLeft(), 0) / 8);
        // User data cut short is still kept: a stated size of 40 with 25 bytes left becomes 25.
        // Other types end the parse, as their fields would be incomplete.
        if (size > left) {
            if (type != kRegisteredData && type != kUnregisteredData) return;
            size = left;
        }
        // Working on a copy means a payload parser may stop early or read too far without shifting
        // the start of the next message.
        H264BitReader body = bits;
        switch (type) {
            case kBufferingPeriod:
                if (uint32_t id = body.ue(); id < 32) {
                    state.bufferingSpsId = int(id);
                    if (sets[id]) active = sets[id].get();
                }
                break;
            case kPictureTiming:
                readPictureTiming(body, active, state);
                break;
            case kRegisteredData:  // behind the country code
                if (size >= 3) {
                    body.skip(24);
                    storeUserData(body, size - 3, state);
                }
                break;
            case kUnregisteredData:
                storeUserData(body, size, state);
                break;
        }
        bits.skip(size_t(size) * 8);
    }
}
