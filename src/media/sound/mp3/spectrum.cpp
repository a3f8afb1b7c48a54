/*
 * Takes the spectra from decoded numbers to lines that the filter banks can use, all in place: the
 * lines are scaled, the stereo pair is joined, short blocks are sorted and neighbouring subbands
 * are mixed. Bands that start at lineCount or above are passed over as empty, so a step that
 * spreads sound upwards must raise lineCount.
 */
#include <algorithm>
#include <array>
#include <numbers>

#include "media/sound/lanes.h"
#include "media/sound/mp3/granule.h"

namespace mp3 {
namespace {

// 2^(-i/4)
constexpr auto kQuarterPowers = [] {
    // Index 6 gives 0.7071 / 2, or 0.354. The highest, 127, shifts by 31, as far as 32 bits allow.
    constexpr double kFirst[] = {1, 0.84089641525371454, 0.70710678118654752, 0.59460355750136053};
    std::array<float, 128> powers = {};
    for (size_t i = 0; i < powers.size(); ++i) powers[i] = float(kFirst[i % 4] / double(1u << i / 4));
    return powers;
}();

// The left channel's share at the intensity positions of MPEG-1: t / (1 + t) with t = tan(position * pi /
// 12).
constexpr float kLeftShares[7] = {0, 0.211324865f, 0.366025404f, 0.5f, 0.633974596f, 0.788675135f, 1};

// Of the coefficients c = -0.6, -0.535, -0.33, -0.185, -0.095, -0.041, -0.0142 and -0.0037: 1 and c, divided
// by the root of 1 + c^2.
constexpr float kStraight[8] = {0.8574929257f, 0.8817419973f, 0.9496286491f, 0.9833145925f,
                                0.9955178161f, 0.9991605582f, 0.9998991952f, 0.9999931551f};
constexpr float kCrossed[8] = {-0.5144957554f, -0.4717319686f, -0.3133774542f, -0.1819131996f,
                               -0.0945741925f, -0.0409655829f, -0.0141985686f, -0.0036999747f};

Float4 reversed(Float4 values) {
    return _mm_shuffle_ps(values, values, 0x1B);
}

struct Shares {
    float left, right;
};

// In MPEG-1 the two shares sum to 1. In MPEG-2 one side stays whole and the other is weakened:
// position 3 with scale 1 takes index 4, so the left gets 0.5 and the right 1.
Shares sharesAt(const Mp3FrameHeader& header, int position, int scale) {
    if (header.version == Mp3FrameHeader::kMpeg1) return {kLeftShares[position], kLeftShares[6 - position]};
    const float weaker = kQuarterPowers[(position + 1) / 2 << scale];
    return position % 2 ? Shares{weaker, 1} : Shares{1, weaker};
}

void splitMidSide(float* left, float* right, int count) {
    constexpr float kFactor = std::numbers::sqrt2_v<float> / 2;
    for (int i = 0; i < count; ++i) {
        const float mid = left[i], side = right[i];
        left[i] = (mid + side) * kFactor;
        right[i] = (mid - side) * kFactor;
    }
}

}  // namespace

// Goes from the top band down and marks those where the right channel is empty, there and further
// up in the same window. If the highest sounding band of a long block is 9, the marks are on 10 to
// 21. With at most 39 bands, 64 bits suffice.
uint64_t findIntensityBands(const Spectrum& right) {
    uint64_t found = 0;
    int sounding = 0;  // a bit for each window that has lines further up
    for (int i = right.bandCount - 1; i >= 0; --i) {
        const Band& band = right.bands[i];
        // A long band belongs to all three windows, so in a mixed block a sound in any window
        // above rules it out.
        const int windows = band.window == Band::kLong ? 7 : 1 << band.window;
        const float* lines = right.lines + band.start;
        if (std::any_of(lines, lines + band.width, [](float line) { return line != 0; })) sounding |= windows;
        if (!(sounding & windows)) found |= uint64_t(1) << i;
    }
    return found;
}

// The gain is counted in quarter powers of two. A globalGain of 180, a scale factor of 3 and a
// scalefacScale of 0 make 30 + 6 = 36 quarters in a long block without preflag: 2^-9, or 64 at the
// scale of the samples. A negative count turns huge in the cast to size_t, so like one of 128 or
// more it silences the band.
void requantize(const Granule& granule, Spectrum& spectrum) {
    constexpr uint8_t kPreemphasis[22] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 3, 3, 3, 2, 0};
    for (int i = 0; i < spectrum.bandCount && spectrum.bands[i].start < spectrum.lineCount; ++i) {
        const Band band = spectrum.bands[i];
        int scaleFactor = spectrum.scaleFactors[i], quarters = 210 - granule.globalGain;
        if (band.window != Band::kLong) {
            quarters += 8 * granule.subblockGain[band.window];
        } else if (granule.preflag) {
            scaleFactor += kPreemphasis[band.number];
        }
        quarters += scaleFactor * (2 << granule.scalefacScale);
        // The scale of 16-bit samples comes in here.
        const float gain = size_t(quarters) < kQuarterPowers.size() ? 32768 * kQuarterPowers[quarters] : 0;
        for (float& line : std::span(spectrum.lines + band.start, band.width)) line *= gain;
    }
}

void joinStereo(const Mp3FrameHeader& header, uint64_t intensityBands, int intensityScale, Spectrum& left,
                Spectrum& right) {
    // Each channel can receive lines from the other, so both must reach as far as the longer.
    const int count = left.lineCount = right.lineCount = std::max(left.lineCount, right.lineCount);
    if (!intensityBands) {
        if (header.midSide) splitMidSide(left.lines, right.lines, count);
        return;
    }
    const int topBands = right.bands[right.bandCount - 1].window == Band::kLong ? 1 : 3;
    for (int i = 0; i < right.bandCount && right.bands[i].start < count; ++i) {
        const Band band = right.bands[i];
        float *const l = left.lines + band.start, *const r = right.lines + band.start;
        // It borrows that of the band below, which in a short block lies three entries back, in
        // the same window.
        const int source = i < right.bandCount - topBands ? i : i - topBands;  // the top band has no position
        const int position = right.scaleFactors[source];
        if (intensityBands >> i & 1 && position < right.markers[source]) {
            const Shares shares = sharesAt(header, position, intensityScale);
            for (int k = 0; k < band.width; ++k) {
                r[k] = l[k] * shares.right;
                l[k] *= shares.left;
            }
        } else if (header.midSide) {
            splitMidSide(l, r, band.width);
        }
    }
}

// From window after window to the three windows' lines side by side.
void reorderShortBands(Spectrum& spectrum) {
    // The loop changes lineCount, but its test needs the old one.
    const int count = spectrum.lineCount;
    for (const Band& band : spectrum.usedBands()) {
        if (band.window != 0 || band.start >= count) continue;
        float* const lines = spectrum.lines + band.start;
        float copy[kLines];
        std::copy_n(lines, 3 * band.width, copy);
        for (int window = 0; window < 3; ++window) {
            for (int k = 0; k < band.width; ++k) lines[3 * k + window] = copy[window * band.width + k];
        }
        spectrum.lineCount = band.start + 3 * band.width;
    }
}

void reduceAliasing(Spectrum& spectrum, int subbands) {
    const int used = (spectrum.lineCount + kSubbandLines - 1) / kSubbandLines;
    const int boundaries = std::min(used, subbands - 1);
    for (int boundary = 1; boundary <= boundaries; ++boundary) {
        float* const at = spectrum.lines + boundary * kSubbandLines;
        for (int i = 0; i < 8; i += 4) {
            // Lines pair up by their distance from the boundary, hence the reversal.
            const Float4 below = reversed(load4(at - 4 - i)), above = load4(at + i);
            const Float4 straight = load4(kStraight + i), crossed = load4(kCrossed + i);
            store4(at - 4 - i, reversed(below * straight - above * crossed));
            store4(at + i, above * straight + below * crossed);
        }
        spectrum.lineCount = std::max(spectrum.lineCount, boundary * kSubbandLines + 8);
    }
}

}  // namespace mp3
