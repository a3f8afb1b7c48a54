/*
 * Compresses and uncompresses a whole block of bytes with zlib, in either of two formats. Both
 * directions share run, which enlarges the output block, and runForAWhile, which feeds the input
 * in pieces and watches the time. The z_stream keeps its state between these calls, so a full
 * output block merely interrupts the work.
 */
#include "api/utils/compression.h"

#define ZLIB_CONST
#include <zlib.h>

#include <algorithm>

#include "foundation/patience.h"
#include "memory/plain_heap.h"

namespace ork2 {

namespace {

int windowBits(Compression format) {
    // zlib takes a negative window size to mean a raw stream, without header and checksum.
    return format == Compression::kZlib ? MAX_WBITS : -MAX_WBITS;
}

bool grow(ConvertedBytes& result, size_t room) {
    auto* larger = static_cast<uint8_t*>(std::realloc(result.data.get(), room));
    // A failed realloc leaves the old block alive and still owned by result.
    if (!larger) return false;
    (void)result.data.release();
    // The old pointer was released first because realloc has already disposed of it; resetting
    // directly would free it twice.
    result.data.reset(larger);
    return true;
}

using Step = int (*)(z_stream*, int);  // deflate or inflate

// Until there is no room. `left`: bytes behind those that the stream knows of.
int runForAWhile(z_stream& stream, Step step, size_t& left) {
    constexpr size_t kBetweenLooks = 1 << 20;  // at the clock
    for (;;) {
        if (!stream.avail_in) {
            stream.avail_in = uInt(std::min(left, kBetweenLooks));
            left -= stream.avail_in;
        }
        // Z_FINISH says that no input follows, so it must wait until the last piece has been
        // handed over.
        const int status = step(&stream, left ? Z_NO_FLUSH : Z_FINISH);
        // Running out of time returns Z_OK with room to spare, which run takes for bad data.
        if (status != Z_OK || !stream.avail_out || !left || patience::look()) return status;
    }
}

// The result doubles until it fits.
ConvertedBytes run(z_stream& stream, Step step, std::span<const uint8_t> bytes) {
    constexpr size_t kLeastRoom = 1024;
    size_t left = bytes.size();
    stream.next_in = bytes.data();
    ConvertedBytes result;
    while (result.size < kMaxPlainBlock) {
        // For 5000 bytes of input the room is 5000, then 10000, then 20000, up to kMaxPlainBlock.
        // Breaking off early, or reaching that limit with the stream unfinished, leaves the status
        // at its initial kNoMemory.
        const size_t room = std::min(std::max({kLeastRoom, bytes.size(), 2 * result.size}), kMaxPlainBlock);
        if (!grow(result, room)) break;
        // Set anew in each round, since realloc may have moved the block.
        stream.next_out = result.data.get() + result.size;
        stream.avail_out = uInt(room - result.size);
        const int status = runForAWhile(stream, step, left);
        result.size = room - stream.avail_out;
        if (status == Z_MEM_ERROR) break;
        // Output that ran full is no error, just a reason to grow. Z_BUF_ERROR with room left
        // means that input is missing: the stream was cut short.
        if ((status == Z_OK || status == Z_BUF_ERROR) && !stream.avail_out) continue;
        result.status = status == Z_STREAM_END ? ConvertedBytes::kDone : ConvertedBytes::kBadData;
        break;
    }
    return result;
}

}  // namespace

ConvertedBytes compressBytes(std::span<const uint8_t> bytes, Compression format) {
    constexpr int kMemoryLevel = 8;
    z_stream stream{};
    if (deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, windowBits(format), kMemoryLevel,
                     Z_DEFAULT_STRATEGY) != Z_OK)
        return {};
    ConvertedBytes result = run(stream, deflate, bytes);
    deflateEnd(&stream);
    return result;
}

ConvertedBytes uncompressBytes(std::span<const uint8_t> bytes, Compression format) {
    z_stream stream{};
    if (inflateInit2(&stream, windowBits(format)) != Z_OK) return {};
    ConvertedBytes result = run(stream, inflate, bytes);
    inflateEnd(&stream);
    return result;
}

}  // namespace ork2
