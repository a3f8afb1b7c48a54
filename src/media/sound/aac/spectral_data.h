#pragma once

#include "media/sound/aac/channel_stream.h"

// The coded lines of a channel. They are dequantised as they are read: a value n in a band with the scale
// factor s stands for n^(4/3) * 2^((s - 100) / 4).

namespace aac {

constexpr int kScaleFactors = 256;

// By the stream's sections. False for an escape that is too long.
bool readLines(CodecBitReader& bits, ChannelStream& stream);

// Amounts by which a few quantised values of a long window are larger than coded.
struct Pulses {
    struct Pulse {
        int line, amount;
    };

    int count = 0;
    Pulse each[4];
};
void addPulses(const Pulses& pulses, ChannelStream& stream);

}  // namespace aac
