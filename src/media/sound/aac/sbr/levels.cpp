/*
 * Turns coded levels into energies and noise shares for each subband. For each envelope and noise
 * floor, decodeRow updates the running steps of the channel, which then pass through halfOctaves
 * or, for the second channel of a coupled pair, through splitByBalance. The steps outlive the
 * frame, as the next one may be coded relative to them, so frames must come in order. Channel 0
 * has to be decoded first, since a balance splits the values already stored for it.
 */
#include "media/sound/aac/sbr/levels.h"

#include <algorithm>
#include <cmath>

namespace aac {
namespace {

constexpr int kHighestStep = 127;

// All levels are worked out in steps of 1.5 dB, which are half octaves of energy.
constexpr int kEnergyOffset = 12, kNoiseOffset = 12, kEvenBalance = 24;

float halfOctaves(int count) {
    constexpr int kReach = 140;  // far beyond all sound; sums of such energies still fit a float
    static const auto table = [] {
        std::array<float, 2 * kReach + 1> powers;
        for (int i = -kReach; i <= kReach; i++) powers[i + kReach] = float(std::exp2(i / 2.0));
        return powers;
    }();
    return table[std::clamp(count, -kReach, kReach) + kReach];
}

// `first` has the level of a coupled pair, and gets that of its left channel.
void splitByBalance(float& first, float& second, int balance) {
    // Balance 24 gives a ratio of 1 and leaves both at the coded level; 26 gives 0.5, so first
    // becomes 4/3 of it and second 2/3.
    const float ratio = halfOctaves(kEvenBalance - balance);
    first *= 2 / (1 + ratio);
    second = first * ratio;
}

}  // namespace

void LevelDecoder::decodeRow(const CodedLevels& coded, const BandEdges& edges, bool isBalance, Steps& steps) {
    const Steps before = steps;
    for (int band = 0, value = 0; band < edges.count(); band++) {
        // The level at the band's first subband counts, whatever bands the last row had.
        if (coded.inTime) value = before[std::min(edges[band], kSubbands - 1)];
        // In frequency the value carries over from band to band: 40, -2, +1 give 40, 38, 39.
        // Balances are coded in double steps.
        value = std::clamp(value + coded.values[band] * (isBalance ? 2 : 1), 0, kHighestStep);
        for (int k = edges[band]; k < edges[band + 1]; k++) steps[k] = uint8_t(value);
    }
}

void LevelDecoder::decode(const SbrFrameData& frame, const SbrBands& bands, int channelCount,
                          std::array<SbrLevels, 2>& levels) {
    for (int channel = 0; channel < channelCount; channel++) {
        const SbrChannelData& data = frame.channels[channel];
        const bool isBalance = frame.coupled && channel == 1;
        const auto dequantise = [&](const Steps& steps, int stepSize, SubbandValues& left, SubbandValues& own,
                                    auto valueOf) {
            for (int k = bands.first(); k < bands.end(); k++) {
                if (isBalance) {
                    splitByBalance(left[k], own[k], steps[k] * stepSize);
                } else {
                    own[k] = halfOctaves(valueOf(steps[k] * stepSize));
                }
            }
        };
        for (int i = 0; i < data.grid.count; i++) {
            decodeRow(data.envelopes[i], bands.ofEnvelope(data.grid.highResolution[i]), isBalance,
                      envelope_[channel]);
            dequantise(envelope_[channel], data.grid.coarseLevels ? 2 : 1, levels[0].energies[i],
                       levels[channel].energies[i], [](int level) { return kEnergyOffset + level; });
        }
        for (int i = 0; i < data.grid.noiseFloorCount(); i++) {
            decodeRow(data.noiseFloors[i], bands.noise, isBalance, noiseFloor_[channel]);
            // More steps mean less noise: 6 gives 12 - 2 * 6 = 0, a share of 1.
            dequantise(noiseFloor_[channel], 2, levels[0].noiseShares[i], levels[channel].noiseShares[i],
                       [](int level) { return kNoiseOffset - level; });
        }
    }
}

}  // namespace aac
