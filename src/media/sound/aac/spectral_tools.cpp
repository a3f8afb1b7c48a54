/*
 * Works on the dequantised lines in place, band by band or, for temporal noise shaping, along a
 * filter's range. Mid and side become left and right, bands without coded lines get noise or a
 * scaled copy of the left channel, and a recursive filter shapes the result. The order matters:
 * intensity copies left lines that must already be joined and filled, but not yet shaped.
 */
#include "media/sound/aac/spectral_tools.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "media/sound/lanes.h"

namespace aac {
namespace {

float quarterOctaves(int count) {
    return std::exp2(float(count) / 4);
}

// Of the direct form: output[n] = input[n] - the sum of weights[i] * output[n - 1 - i].
std::array<float, TnsFilter::kHighestOrder> weightsOf(const TnsFilter& filter) {
    std::array<float, TnsFilter::kHighestOrder> weights = {};
    for (int m = 0; m < filter.order; m++) {
        // Each weight needs its mirror from the order before, hence the copy. Reflections of 0.5
        // and 0.2 give 0.5 at first, then 0.5 + 0.2 * 0.5 = 0.6 and 0.2.
        const auto before = weights;
        for (int i = 0; i < m; i++) weights[i] += filter.reflections[m] * before[m - 1 - i];
        weights[m] = filter.reflections[m];
    }
    return weights;
}

}  // namespace

void applyMidSide(const ChannelElement& pair) {
    if (pair.midSide == ChannelElement::MidSide::kNone) return;
    ChannelStream &left = *pair.streams[0], &right = *pair.streams[1];
    left.info.forEachBand([&](BandPlace place) {
        // For noise and intensity bands the mark means something else: shared noise or a flipped
        // sign.
        const bool isCoded =
            left.sections[place.section].codebook < kNoise && right.sections[place.section].codebook < kNoise;
        if (!isCoded || !pair.isMidSide(place.section)) return;
        for (int i = place.first; i < place.first + place.width; i += 4) {
            const Float4 mid = load4(left.lines + i), side = load4(right.lines + i);
            store4(left.lines + i, mid + side);
            store4(right.lines + i, mid - side);
        }
    });
}

void NoiseSubstitution::apply(const ChannelElement& element) {
    const auto isNoise = [&](int channel, BandPlace place) {
        return element.streams[channel]->sections[place.section].codebook == kNoise;
    };
    // A band that is noise in both channels and marked as mid and side has the same noise in both.
    const auto isShared = [&](BandPlace place) {
        return element.isMidSide(place.section) && isNoise(0, place) && isNoise(1, place);
    };
    for (int channel = 0; channel < element.channelCount(); channel++) {
        element.streams[channel]->info.forEachBand([&](BandPlace place) {
            if (!isNoise(channel, place)) return;
            if (!isShared(place)) return fill(*element.streams[channel], place);
            if (channel == 1) return;
            // A temporary copy starts from the same register, so both channels get the same noise,
            // each at its own energy, and state_ advances just once.
            NoiseSubstitution(*this).fill(*element.streams[1], place);
            fill(*element.streams[0], place);
        });
    }
}

void NoiseSubstitution::fill(ChannelStream& stream, BandPlace place) {
    constexpr uint32_t kMantissa = 0x7FFFFF, kTap = 1 << 11, kFeedback[] = {0x2CA2B6, 0x50B779};
    constexpr float kMean = 1.4998753f, kEvenness = 0.9996728f;  // of what the register runs through
    const int energy = std::clamp<int>(stream.sections[place.section].value, 0, UINT8_MAX);
    // Values spread evenly over a width of 1 have a variance of 1/12, so the band's squares sum to
    // about 2^(energy / 2): for 12 lines and an energy of 0, to 1.
    const float scale = kEvenness * std::sqrt(12.0f / float(place.width)) * quarterOctaves(energy);
    uint32_t state = state_;
    for (float& line : std::span(stream.lines + place.first, size_t(place.width))) {
        // Shift and feedback touch only the mantissa, so the float stays between 1 and 2.
        state = (state & ~kMantissa) | (state & kMantissa) >> 1;
        state ^= kFeedback[(state & kTap) != 0];
        line = (std::bit_cast<float>(state) - kMean) * scale;
    }
    state_ = state;
}

void applyIntensity(const ChannelElement& pair) {
    constexpr int kFurthestPosition = 100;
    const ChannelStream& left = *pair.streams[0];
    ChannelStream& right = *pair.streams[1];
    right.info.forEachBand([&](BandPlace place) {
        const Section& section = right.sections[place.section];
        if (!section.isIntensity()) return;
        // A position of 4 halves the left channel, one of -4 doubles it.
        const float size =
            quarterOctaves(-std::clamp<int>(section.value, -kFurthestPosition, kFurthestPosition));
        // Codebook and mark each flip the sign, so both together cancel out.
        const float scale =
            (section.codebook == kIntensityInverted) != pair.marked[place.section] ? -size : size;
        for (int i = place.first; i < place.first + place.width; i += 4)
            store4(right.lines + i, load4(left.lines + i) * scale);
    });
}

void applyTemporalNoiseShaping(ChannelStream& stream) {
    for (const TnsFilter& filter : std::span(stream.filters).first(size_t(stream.filterCount))) {
        if (filter.first == filter.end) continue;
        const auto weights = weightsOf(filter);
        const int step = filter.downwards ? -1 : 1;
        float* const lines = stream.lines + (filter.downwards ? filter.end - 1 : filter.first);
        // The filter is recursive and works in place: the lines already passed hold the outputs it
        // needs. At the start these are fewer than its order, so n = 1 uses a single weight.
        for (int n = 0; n < filter.end - filter.first; n++) {
            float value = lines[n * step];
            // The newest output comes last, so that the next line need not wait for all of this.
            for (int i = std::min(n, filter.order); i > 0; i--)
                value -= weights[i - 1] * lines[(n - i) * step];
            lines[n * step] = value;
        }
    }
}

}  // namespace aac
