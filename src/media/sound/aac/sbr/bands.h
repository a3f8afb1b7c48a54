#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/bit_reader.h"

namespace aac {

struct SbrHeader {
    // What the bands follow from. A change of these starts the decoder anew.
    struct Range {
        bool operator==(const Range&) const = default;

        int start = 0, stop = 0, crossover = 0;
        int scale = 2;
        bool alterScale = true;
        int noiseBands = 2;
    };

    static SbrHeader read(CodecBitReader& bits);

    bool coarseLevels = true;  // steps of 3 dB in place of 1.5
    Range range;
    int limiterBands = 2, limiterGains = 2;
    bool measuresSubbands = true;  // each by itself, not the bands as wholes
    bool smoothsGains = false;
};

// Edges of bands, in subbands: one more than there are bands.
struct BandEdges : std::vector<int> {
    using vector::vector;

    int count() const { return int(size()) - 1; }
};

// How the high band is divided, and from where in the low band it is copied.
struct SbrBands {
    static constexpr int kMostBands = 48, kMostNoiseBands = 5;

    struct Patch {
        int source, target, width;
    };

    // None if the header is impossible at that rate, which is the one of the output.
    static std::optional<SbrBands> derive(const SbrHeader& header, int32_t rate);

    int first() const { return high.front(); }  // at most 32
    int end() const { return high.back(); }
    const BandEdges& ofEnvelope(bool highResolution) const { return highResolution ? high : low; }

    BandEdges high, low, noise, limiter;
    std::vector<Patch> patches;  // ascending, without gaps from first() on; they may end before end()
};

}  // namespace aac
