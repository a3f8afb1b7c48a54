#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "foundation/big_endian.h"

// One message of a stream, from a file, a server, a peer or a device. Its payload is, by type:
//
//     sound   a SoundFormat byte, then the data; none at all means that the sound pauses or has ended
//     video   a VideoFormat byte, then the codec's data
//     data    AMF0 values, the first a handler's name
//     command AMF0 values: a name, a number, one value that is null but in "connect" and its answer,
//     arguments
//
// Where AMF3 may occur inside the values, one zero byte stands before them, and the type is another one.
struct MediaMessage {
    enum Type : uint8_t {
        // Between the two ends of a connection, with 4 bytes each but where noted
        kChunkSize = 1,
        kAbort = 2,            // of a lane's unfinished message
        kAcknowledgement = 3,  // of the bytes received so far
        kStreamEvent = 4,      // a StreamEvent (2), then its values (4 each)
        kWindowSize = 5,       // how many bytes may go unacknowledged
        kBandwidth = 6,        // the same as a wish, and its kind (1)

        kAudio = 8,
        kVideo = 9,
        kAmf3Data = 15,
        kAmf3SharedObject = 16,
        kAmf3Command = 17,
        kData = 18,
        kSharedObject = 19,
        kCommand = 20
    };
    enum StreamEvent : uint16_t {
        kBegin = 0,       // a stream's media begin,
        kEnd = 1,         // and end
        kBufferTime = 3,  // what a player wants to have in advance: stream, milliseconds
        kRecorded = 4,    // the stream is not live
        kPing = 6,
        kPingAnswer = 7,
    };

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
    bool isCommand() const { return type == kCommand || type == kAmf3Command; }
    bool isSharedObject() const { return type == kSharedObject || type == kAmf3SharedObject; }
    bool mayHoldAmf3() const {
        return type == kAmf3Data || type == kAmf3SharedObject || type == kAmf3Command;
    }
    std::span<const uint8_t> values() const {  // without the byte that may stand before them
        return std::span(payload).subspan(mayHoldAmf3() && !payload.empty() ? 1 : 0);
    }
    static Type withAmf3(Type plain) { return Type(plain - 3); }  // of values
    size_t weight() const { return payload.size() + 64; }         // in the limits of queues

    Type type = kAudio;
    int32_t timestamp = 0;  // milliseconds; they wrap, so compare two by their difference
    uint32_t streamId = 0;
    std::vector<uint8_t> payload;
};
