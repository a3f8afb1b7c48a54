/*
 * Scales the high band of a channel so that its energies match the coded ones. For each envelope
 * it measures what is there, derives gains for the copied signal, noise and sinusoids, limits
 * them, takes their roots and applies them slot by slot. Envelopes must run in order, since
 * smoothing looks back at the gains of earlier slots and the places in the noise and in the turn
 * of the sinusoids move on with each slot. The sinusoids of the last envelope and a transient at
 * the frame's end are kept for the next frame.
 */
#include "media/sound/aac/sbr/adjuster.h"

#include <algorithm>
#include <numeric>

namespace aac {
namespace {

using Gains = HighBandAdjuster::Gains;

// All that the gains of one envelope follow from. Everything is energy until the very end.
struct Envelope {
    // The references point into the bands and levels given to adjust, so an Envelope must not
    // outlive that call.
    const BandEdges& edges;
    const SubbandValues &wanted, &noiseShares;
    SubbandValues found;
    std::bitset<kSubbands> sinusoids;
    bool isTransient;  // no noise is added then
};

float sumOver(const SubbandValues& values, int first, int end) {
    return std::accumulate(&values[first], &values[end], 0.0f);
}

SubbandValues measure(const QmfFrame& high, int firstSlot, int endSlot, const BandEdges& edges,
                      bool bySubband) {
    SubbandValues energies = {};
    // The last group of four may reach beyond the high band; the averages below leave those extra
    // values out.
    for (int k = edges.front(); k < edges.back(); k += 4) {
        Float4 sum = {};
        for (int slot = firstSlot; slot < endSlot; slot++) sum += high[slot].at(k).energy();
        store4(&energies[k], sum / float(endSlot - firstSlot));
    }
    // Unless single subbands are asked for, each takes the mean of its band, which gives the whole
    // band one gain and keeps the differences within it.
    for (int band = 0; band < edges.count() && !bySubband; band++) {
        const int first = edges[band], end = edges[band + 1];
        std::fill(&energies[first], &energies[end], sumOver(energies, first, end) / float(end - first));
    }
    return energies;
}

// In a band with a sinusoid, that takes the share of the tones, and what is copied the share of the noise.
Gains idealGains(const Envelope& envelope) {
    Gains gains;
    for (int band = 0; band < envelope.edges.count(); band++) {
        const int first = envelope.edges[band], end = envelope.edges[band + 1];
        // The two shifts push out the subbands below and above the band. For 20 to 24, going down
        // by 20 and up by kSubbands - 4 leaves only bits 20 to 23.
        const bool hasSinusoid =
            (envelope.sinusoids >> size_t(first) << size_t(kSubbands - (end - first))).any();
        const float whole = envelope.wanted[first], share = envelope.noiseShares[first];
        // The two parts add up to the whole: 12 with a share of 0.5 gives 8 for the tones and 4
        // for the noise.
        const float tones = whole / (1 + share), noise = tones * share;
        // In a transient without a sinusoid the copied signal takes the whole energy, since no
        // noise will be added to make up the rest.
        const float copied = hasSinusoid ? noise : envelope.isTransient ? whole : tones;
        for (int k = first; k < end; k++) {
            // The 1 keeps the quotient finite in a silent subband.
            gains.copied[k] = copied / (1 + envelope.found[k]);
            gains.noise[k] = noise;
            gains.sinusoid[k] = envelope.sinusoids[k] ? tones : 0;
        }
    }
    return gains;
}

// No subband is raised much more than its limiter band as a whole; some of what that loses is given back to
// all.
void limitGains(const Envelope& envelope, int first, int end, float headroom, const Gains& ideal,
                Gains& gains) {
    // kTiny keeps the divisions below defined when a band has no energy. The boost is a ratio of
    // energies, at most about 2.5.
    constexpr float kTiny = 1e-12f, kHighestGain = 1e10f, kHighestBoost = 1.584893192f * 1.584893192f;
    const float wanted = kTiny + sumOver(envelope.wanted, first, end);
    const float highest =
        std::min(headroom * (wanted / (kTiny + sumOver(envelope.found, first, end))), kHighestGain);
    float reached = kTiny;
    for (int k = first; k < end; k++) {
        const bool isLimited = ideal.copied[k] > highest;
        gains.copied[k] = isLimited ? highest : ideal.copied[k];
        // Noise is cut in the same proportion as the copied signal: if a gain of 8 is held to 2, a
        // quarter of the noise remains.
        gains.noise[k] = isLimited ? ideal.noise[k] * (highest / ideal.copied[k]) : ideal.noise[k];
        // Counts noise only where applyGains will add it, so that the sum is the energy which
        // really comes out.
        const bool addsNoise = !envelope.isTransient && !envelope.sinusoids[k];
        reached += envelope.found[k] * gains.copied[k] + ideal.sinusoid[k] + (addsNoise ? gains.noise[k] : 0);
    }
    // If 10 was wanted and 5 is reached, all three gains double. The factor can also be below 1,
    // when the sum is too high.
    const float boost = std::min(wanted / reached, kHighestBoost);
    for (int k = first; k < end; k++) {
        gains.copied[k] *= boost;
        gains.noise[k] *= boost;
        gains.sinusoid[k] = ideal.sinusoid[k] * boost;
    }
}

Gains gainsOf(const Envelope& envelope, const SbrBands& bands, int limiterGains) {
    // These are ratios of energies. The last is so large that in practice only kHighestGain still
    // limits.
    constexpr float kHeadrooms[] = {0.70795f * 0.70795f, 1, 1.41254f * 1.41254f, 1e20f};
    const Gains ideal = idealGains(envelope);
    Gains gains;
    for (int band = 0; band < bands.limiter.count(); band++) {
        limitGains(envelope, bands.limiter[band], bands.limiter[band + 1], kHeadrooms[limiterGains], ideal,
                   gains);
    }
    // From here on the gains are amplitudes. A group that reaches past the high band meets zeros,
    // whose root is zero.
    for (SubbandValues* values : {&gains.copied, &gains.noise, &gains.sinusoid}) {
        for (int k = bands.first(); k < bands.end(); k += 4)
            store4(&(*values)[k], _mm_sqrt_ps(load4(&(*values)[k])));
    }
    return gains;
}

// The standard's noise, continued so that a slot's worth can be taken from anywhere.
const ComplexRow<kSbrNoiseLength + kSubbands>& noiseTable() {
    // The table goes on for kSubbands entries with its own beginning, so a run that starts near
    // the end needs no wrap within the slot.
    static const auto table = [] {
        ComplexRow<kSbrNoiseLength + kSubbands> values;
        for (size_t i = 0; i < std::size(values.re); i++) {
            values.re[i] = float(kSbrNoise[2 * (i % kSbrNoiseLength)]) / kSbrNoiseScale;
            values.im[i] = float(kSbrNoise[2 * (i % kSbrNoiseLength) + 1]) / kSbrNoiseScale;
        }
        return values;
    }();
    return table;
}

}  // namespace

void HighBandAdjuster::restart() {
    // The next envelope then fills the history with its own gains instead of using those of bands
    // that no longer exist.
    hasRecent_ = false;
    noiseIndex_ = 0;
}

void HighBandAdjuster::adjust(const SbrHeader& header, const SbrBands& bands, const SbrChannelData& data,
                              const SbrLevels& levels, QmfFrame& high) {
    const SbrGrid& grid = data.grid;
    for (int i = 0; i < grid.count; i++) {
        const int firstSlot = grid.borders[i], slotCount = grid.borders[i + 1] - firstSlot;
        const BandEdges& edges = bands.ofEnvelope(grid.highResolution[i]);
        // The first envelope also counts as transient when the previous frame had its transient at
        // its very end.
        const Envelope envelope = {
            edges,
            levels.energies[i],
            levels.noiseShares[grid.noiseFloorOf(i)],
            measure(high, firstSlot, firstSlot + slotCount, edges, header.measuresSubbands),
            placeSinusoids(data, bands, i),
            i == grid.transient || (i == 0 && startsWithTransient_)};
        const Gains gains = gainsOf(envelope, bands, header.limiterGains);
        // With nothing to look back on, the first envelope is smoothed against itself, which
        // leaves its gains as they are.
        if (!hasRecent_) remember(gains, kSmoothedSlots);

        // After kSmoothedSlots slots no older gains are within the window, so the plain ones do. A
        // transient is not smoothed, which keeps its attack sharp.
        const int smoothedCount =
            header.smoothsGains && !envelope.isTransient ? std::min(kSmoothedSlots, slotCount) : 0;
        for (int n = 0; n < smoothedCount; n++)
            applyGains(smoothed(gains, n), true, bands, high[firstSlot + n]);
        for (int n = smoothedCount; n < slotCount; n++)
            applyGains(gains, !envelope.isTransient, bands, high[firstSlot + n]);
        // The gains are stored as computed, not as smoothed, and only after the loop above has
        // used the older ones.
        remember(gains, slotCount);
    }
    // This still needs the old lastSinusoids_, as the last envelope may lie before the transient.
    lastSinusoids_ = placeSinusoids(data, bands, grid.count - 1);
    startsWithTransient_ = grid.transient == grid.count;
}

// Each stands in the middle of its band. One that is new waits for the frame's transient.
std::bitset<kSubbands> HighBandAdjuster::placeSinusoids(const SbrChannelData& data, const SbrBands& bands,
                                                        int envelope) const {
    std::bitset<kSubbands> subbands;
    for (int band = 0; band < bands.high.count() && data.sinusoids.any(); band++) {
        // A band from 20 to 24 has its sinusoid in subband 22.
        subbands[(bands.high[band] + bands.high[band + 1]) / 2] = data.sinusoids[band];
    }
    // Before the transient, only places that also held a sinusoid at the end of the last frame are
    // kept.
    return envelope >= data.grid.transient ? subbands : subbands & lastSinusoids_;
}

Gains HighBandAdjuster::smoothed(const Gains& gains, int slotsSince) const {
    // The weights add up to 1, so constant gains pass unchanged.
    constexpr float kWeights[kSmoothedSlots + 1] = {0.33333333f, 0.30150283f, 0.21816949f, 0.11516383f,
                                                    0.0318305f};
    // Sinusoids keep the level of their own envelope; only the other two gains are averaged.
    Gains mean = {.sinusoid = gains.sinusoid};
    for (int age = 0; age <= kSmoothedSlots; age++) {
        // In the second slot, where slotsSince is 1, ages 0 and 1 fall in this envelope and ages 2
        // to 4 take the first three of the history.
        const Gains& then = age <= slotsSince ? gains : recent_[age - slotsSince - 1];
        for (int k = 0; k < kSubbands; k++) {
            mean.copied[k] += kWeights[age] * then.copied[k];
            mean.noise[k] += kWeights[age] * then.noise[k];
        }
    }
    return mean;
}

void HighBandAdjuster::remember(const Gains& gains, int slotCount) {
    const int count = std::min(slotCount, kSmoothedSlots);
    // With a count of kSmoothedSlots the shift does nothing, and the fill then replaces the whole
    // history.
    std::shift_right(recent_.begin(), recent_.end(), count);
    std::fill_n(recent_.begin(), count, gains);
    hasRecent_ = true;
}

void HighBandAdjuster::applyGains(const Gains& gains, bool withNoise, const SbrBands& bands, QmfSlot& slot) {
    // A sinusoid turns by a quarter in each slot: forwards in even subbands, backwards in odd ones.
    constexpr float kCosines[] = {1, 0, -1, 0}, kSines[] = {0, 1, 0, -1};
    const int first = bands.first(), end = bands.end();
    // The signs follow the parity of the first subband, since the groups of four start there and
    // not at a multiple of four.
    const Float4 directions = first % 2 ? Float4{-1, 1, -1, 1} : Float4{1, -1, 1, -1};
    const Complex4 phase = {Float4{} + kCosines[sinusoidPhase_], directions * kSines[sinusoidPhase_]};
    const auto& noise = noiseTable();
    // The lowest subband of the high band takes the entry after noiseIndex_, and the others follow
    // in turn.
    const int noiseOffset = noiseIndex_ + 1 - first;
    for (int k = first; k < end; k += 4) {
        const Float4 sinusoid = load4(&gains.sinusoid[k]);
        // A subband with a sinusoid gets no noise, even if the rest of its group does.
        const Float4 noiseGain = withNoise ? (sinusoid == 0 ? load4(&gains.noise[k]) : Float4{}) : Float4{};
        slot.set(k, slot.at(k) * load4(&gains.copied[k]) + noise.at(noiseOffset + k) * noiseGain +
                        phase * sinusoid);
    }
    // The position moves on even in slots without noise, so the sequence depends only on the slots
    // passed.
    noiseIndex_ = (noiseIndex_ + end - first) % kSbrNoiseLength;
    sinusoidPhase_ = (sinusoidPhase_ + 1) % 4;
}

}  // namespace aac
