/*
 * Gives the input to two chunk readers, to one whole and to the other in pieces of three bytes,
 * and aborts when the sums over their messages differ.
 */
#include <cstdlib>

#include "net/rtmp/wire/chunk_reader.h"

// The bytes of a server. However they are cut, the same messages come out.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    uint64_t sums[2] = {};
    for (const bool isWhole : {true, false}) {
        ChunkReader reader;
        uint64_t& sum = sums[isWhole];
        const auto take = [&](const MediaMessage& message) {
            sum = sum * 31 + message.type + uint32_t(message.timestamp) + message.streamId +
                  message.payload.size();
            for (const uint8_t byte : message.payload) sum = sum * 31 + byte;
        };
        const size_t step = isWhole ? size : 3;
        // Empty input does not enter the loop, so a step of zero does no harm.
        for (size_t at = 0; at < size; at += step) {
            if (!reader.read({data + at, std::min(step, size - at)}, take)) break;
        }
    }
    // Messages taken before a refusal count as well, so both readers must refuse at the same
    // message.
    if (sums[0] != sums[1]) std::abort();
    return 0;
}
