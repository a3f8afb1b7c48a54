#pragma once

#include <cstdint>
#include <vector>

// One message of a live stream. The payload of sound is its format byte and then the data; none at all means
// that the sound pauses or has ended.
struct MediaMessage {
    enum Type : uint8_t { kAudio = 8 };

    Type type = kAudio;
    int32_t timestamp = 0;  // milliseconds
    std::vector<uint8_t> payload;
};
