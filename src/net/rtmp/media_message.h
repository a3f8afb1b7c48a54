#pragma once

#include <cstdint>
#include <vector>

#include "foundation/big_endian.h"

// One message of a stream, from a file, a server, a peer or a device. Its payload is, by type:
//
//     sound   a SoundFormat byte, then the data; none at all means that the sound pauses or has ended
//     video   a VideoFormat byte, then the codec's data
//     data    AMF0 values, the first a handler's name; for kAmf3Data behind one zero byte
struct MediaMessage {
    enum Type : uint8_t { kAudio = 8, kVideo = 9, kAmf3Data = 15, kData = 18 };

    // How files store it: type, size of the payload, timestamp with its highest byte last, stream id.
    static constexpr uint32_t kHeaderSize = 11;
    uint32_t readHeader(BigEndianReader& header) {  // answers that size
        type = Type(header.readU8());
        const uint32_t size = header.readU24(), lowTime = header.readU24();
        timestamp = int32_t(uint32_t(header.readU8()) << 24 | lowTime);
        streamId = header.readU24();
        return size;
    }

    bool isData() const { return type == kData || type == kAmf3Data; }

    Type type = kAudio;
    int32_t timestamp = 0;  // milliseconds; they wrap, so compare two by their difference
    uint32_t streamId = 0;
    std::vector<uint8_t> payload;
};
