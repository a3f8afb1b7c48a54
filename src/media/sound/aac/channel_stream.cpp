/*
 * Parses one channel of a frame in the order of the bitstream, where each part depends on those
 * before it. The window information fixes the bands and groups, the codebooks then say which kind
 * of value each band has, and the scale factors fill those values in. Pulses and noise shaping
 * filters follow, and the spectral lines come last. Damage is reported by a false return, which
 * readChannelStream() turns into kMalformed.
 */
#include "media/sound/aac/channel_stream.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "media/sound/aac/spectral_data.h"

namespace aac {
namespace {

bool readPrediction(CodecBitReader& bits, int mostBands, IcsInfo& info) {
    constexpr int kLastResetGroup = 30;
    if (bits.flag()) {
        info.predictorResetGroup = int(bits.read(5));
        // Five bits can also hold 0 and 31, which name no group.
        if (info.predictorResetGroup < 1 || info.predictorResetGroup > kLastResetGroup) return false;
    }
    for (int band = 0; band < std::min(info.bandCount, mostBands); band++)
        info.predictedBands |= uint64_t(bits.flag()) << band;
    return true;
}

// Long-term prediction belongs to an object type that is not decoded.
void skipLongTermPrediction(CodecBitReader& bits, int bandCount) {
    constexpr int kLagAndGainBits = 14, kMostBands = 40;
    if (bits.flag()) bits.skip(size_t(kLagAndGainBits + std::min(bandCount, kMostBands)));
}

bool readCodebooks(CodecBitReader& bits, bool allowsIntensity, ChannelStream& stream) {
    const IcsInfo& info = stream.info;
    // A length with all bits set is continued by the next one: for long windows, 40 bands are
    // coded as 31 and then 9, and 31 bands as 31 and then 0.
    const unsigned lengthBits = info.isShort() ? 3 : 5, goesOn = (1u << lengthBits) - 1;
    // The array suffices: short windows have at most 8 groups of 15 bands, which makes 120, and a
    // long one has a single group of at most 63.
    Section* next = stream.sections.data();
    for (int group = 0; group < info.groupCount; group++) {
        for (const Section* const end = next + info.bandCount; next < end;) {
            const Section section = {Codebook(bits.read(4)), 0};
            if (section.codebook == kReserved || (section.isIntensity() && !allowsIntensity)) return false;
            for (uint32_t length = goesOn; length == goesOn;) {
                length = bits.read(lengthBits);
                // A section may not reach into the next group. One of length 0 is let through but
                // moves nothing on, so it is the check for spent input that ends a run of them.
                if (length > end - next || bits.bitsLeft() < 0) return false;
                next = std::fill_n(next, length, section);
            }
        }
    }
    return true;
}

bool readScaleFactors(CodecBitReader& shared, int globalGain, ChannelStream& stream) {
    constexpr int kNoiseOffset = 90, kFirstNoiseBits = 9;
    static const PrefixCode kDifferences(kScaleFactorWords);
    CodecBitReader bits = shared;
    // Three running values, each moved on only by bands of its own kind. From a global gain of
    // 100, differences of 2 and -3 give the factors 102 and 99, even if a noise band lies between
    // them. A silent band takes no bits and keeps the value 0.
    int factor = globalGain, energy = globalGain - kNoiseOffset, position = 0;
    bool hadNoise = false, inRange = true;
    for (Section& section :
         std::span(stream.sections).first(size_t(stream.info.groupCount * stream.info.bandCount))) {
        if (section.hasLines()) {
            section.value = int16_t(factor += kDifferences.read(bits));
            inRange &= factor >= 0 && factor < kScaleFactors;
        } else if (section.isIntensity()) {
            section.value = int16_t(position += kDifferences.read(bits));
        } else if (section.codebook == kNoise) {
            // The first noise band has a plain 9-bit number around 256 in place of a prefix code:
            // 300 raises the energy by 44.
            energy += hadNoise ? kDifferences.read(bits)
                               : int(bits.read(kFirstNoiseBits)) - (1 << (kFirstNoiseBits - 1));
            section.value = int16_t(energy);
            hadNoise = true;
        }
    }
    shared = bits;
    return inRange;
}

bool readPulses(CodecBitReader& bits, const IcsInfo& info, Pulses& pulses) {
    if (info.isShort()) return false;
    pulses.count = int(bits.read(2)) + 1;
    const int band = int(bits.read(6));
    if (band >= info.layout->count()) return false;
    int line = info.layout->edges[band];
    for (int i = 0; i < pulses.count; i++) {
        line += int(bits.read(5));
        pulses.each[i] = {line, int(bits.read(4))};
    }
    // The offsets are never negative, so the last pulse is the highest and its check covers the
    // others.
    return line < kFrameLength;
}

float reflectionCoefficient(int value, unsigned resolution) {
    // The half step keeps the quotient inside -1 to 1, and so the coefficient too. With 3 bits the
    // values run from -4 to 3, and the quotients from -4 / 4.5 to 3 / 3.5.
    const float steps = float(1 << (resolution - 1)) + (value < 0 ? 0.5f : -0.5f);
    return std::sin(float(value) / steps * std::numbers::pi_v<float> / 2);
}

// The filters of a window follow each other from its top band down.
void readTnsWindow(CodecBitReader& bits, int window, int highestOrder, ChannelStream& stream) {
    const IcsInfo& info = stream.info;
    const int filters = int(bits.read(info.isShort() ? 1 : 2));
    if (!filters) return;
    const unsigned resolution = 3 + bits.flag();
    const auto lineOf = [&](int band) {
        return window * kShortLength +
               info.layout->edges[std::min({band, info.layout->mostShaped, info.bandCount})];
    };
    for (int i = 0, top = info.layout->count(); i < filters; i++) {
        const int end = lineOf(top);
        top = std::max(top - int(bits.read(info.isShort() ? 4 : 6)), 0);
        const int order = int(bits.read(info.isShort() ? 3 : 5));
        // A filter without coefficients is not stored, but it has already moved `top` down for the
        // next one.
        if (!order) continue;
        TnsFilter& filter = stream.filters[stream.filterCount++];
        // Values in braces are evaluated from left to right, so the direction flag is read here,
        // ahead of the flag on the next line.
        filter = {lineOf(top), end, std::min(order, highestOrder), bool(bits.flag()), {}};
        // That flag saves a bit on each value but leaves the scale alone: at a resolution of 4,
        // values of 3 bits are still divided by 7.5 or 8.5.
        const unsigned valueBits = resolution - bits.flag();
        // All coded values are read, even those beyond the highest order, or the rest of the frame
        // would be read from the wrong place.
        for (int m = 0; m < order; m++) {
            const int value = bits.readSigned(valueBits);
            if (m < filter.order) filter.reflections[m] = reflectionCoefficient(value, resolution);
        }
    }
}

void readTns(CodecBitReader& bits, bool isMain, ChannelStream& stream) {
    constexpr int kHighestShortOrder = 7, kHighestPlainOrder = 12;
    if (!stream.info.isShort())
        return readTnsWindow(bits, 0, isMain ? TnsFilter::kHighestOrder : kHighestPlainOrder, stream);
    for (int window = 0; window < kShortWindows; window++)
        readTnsWindow(bits, window, kHighestShortOrder, stream);
}

}  // namespace

bool readIcsInfo(CodecBitReader& bits, const StreamFormat& format, bool forPair, IcsInfo& info) {
    if (bits.flag()) return false;  // reserved
    // This also puts the other fields back to their defaults, on which the grouping and the
    // prediction bits below build.
    info = {WindowSequence(bits.read(2)), WindowShape(bits.flag())};
    info.layout = info.isShort() ? &format.tables.shortBands : &format.tables.longBands;
    info.bandCount = int(bits.read(info.isShort() ? 4 : 6));
    if (info.bandCount > info.layout->count()) return false;
    if (info.isShort()) {
        for (int window = 1; window < kShortWindows; window++) {
            // A set bit joins the window to the group before it, a clear one opens a new group: 1,
            // 1, 0, 1, 1, 1, 0 gives groups of 3, 4 and 1 windows.
            if (!bits.flag()) info.groupCount++;
            info.groupLengths[info.groupCount - 1]++;
        }
    } else if (bits.flag()) {
        if (format.isMain) return readPrediction(bits, format.tables.predictedBands, info);
        skipLongTermPrediction(bits, info.bandCount);
        if (forPair) skipLongTermPrediction(bits, info.bandCount);
    }
    return true;
}

AacResult readChannelStream(CodecBitReader& bits, const StreamFormat& format, const IcsInfo* common,
                            bool isSecondOfPair, ChannelStream& stream) {
    const int globalGain = int(bits.read(8));
    if (common) {
        stream.info = *common;
    } else if (!readIcsInfo(bits, format, false, stream.info)) {
        return AacResult::kMalformed;
    }
    if (!readCodebooks(bits, isSecondOfPair, stream) || !readScaleFactors(bits, globalGain, stream))
        return AacResult::kMalformed;

    Pulses pulses;
    if (bits.flag() && !readPulses(bits, stream.info, pulses)) return AacResult::kMalformed;
    // readTnsWindow() only appends. At most 3 filters come from a long window, or one from each of
    // 8 short ones, so the array holds them.
    stream.filterCount = 0;
    if (bits.flag()) readTns(bits, format.isMain, stream);
    if (bits.flag()) return AacResult::kUnsupported;  // gain control

    if (!readLines(bits, stream)) return AacResult::kMalformed;
    // Pulses are coded ahead of the lines but can only be added once those have been read.
    addPulses(pulses, stream);
    return AacResult::kOk;
}

}  // namespace aac
