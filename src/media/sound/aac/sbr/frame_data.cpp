/*
 * Parses the SBR fields of one frame, for a single channel or a pair, and can rewrite the parsed
 * data as a substitute frame. The grid comes first, because it fixes how many envelopes and noise
 * floors follow; then come the directions, which choose the code for the levels read later.
 * Differences are stored as coded and not summed here. Reading past the end is noticed at the end
 * of the frame, when the count of bits left is negative.
 */
#include "media/sound/aac/sbr/frame_data.h"

#include <algorithm>
#include <bit>
#include <span>

#include "media/sound/aac/sbr/qmf.h"

namespace aac {
namespace {

constexpr int kSlotsPerStep = 2;  // in which borders are coded

// The code gives 1, 2, 4 or 8 envelopes, and 8 is refused before any border is written. Four
// envelopes get the borders 0, 8, 16, 24 and 32.
bool readEvenGrid(CodecBitReader& bits, SbrGrid& grid) {
    grid.count = 1 << bits.read(2);
    if (grid.count > kMostEnvelopes) return false;
    grid.highResolution.fill(bits.flag());
    for (int i = 0; i <= grid.count; i++) grid.borders[i] = i * kSlots / grid.count;
    grid.secondNoiseFloor = grid.count / 2;
    // A lone envelope has fine levels whatever the header says, so the step size must be taken
    // from the grid and not from the header.
    if (grid.count == 1) grid.coarseLevels = false;
    return true;
}

// An end that is free has its place coded, and further borders counted from it.
bool readFreeGrid(CodecBitReader& bits, bool freeStart, bool freeEnd, SbrGrid& grid) {
    const auto readIf = [&](bool present) { return present ? int(bits.read(2)) : 0; };
    const int start = kSlotsPerStep * readIf(freeStart), end = kSlots + kSlotsPerStep * readIf(freeEnd);
    const int fromStart = readIf(freeStart), fromEnd = readIf(freeEnd);
    // Up to 3 + 3 + 1 = 7 envelopes can be coded, so the check has to come before anything is
    // stored in the arrays.
    const int count = grid.count = fromStart + fromEnd + 1;
    if (count > kMostEnvelopes) return false;
    const auto readLength = [&] { return 2 * kSlotsPerStep * int(bits.read(2) + 1); };
    grid.borders[0] = start;
    grid.borders[count] = end;
    for (int i = 0; i < fromStart; i++) grid.borders[i + 1] = grid.borders[i] + readLength();
    // These lengths run backwards from the last border. With 2 and 34 at the ends, a length of 8
    // from the start and one of 4 from the end, the borders are 2, 10, 30, 34.
    for (int i = count; i > count - fromEnd; i--) grid.borders[i - 1] = grid.borders[i] - readLength();

    // The pointer goes from 0 to count, so three envelopes take 2 bits and four take 3.
    const int pointer = int(bits.read(unsigned(std::bit_width(unsigned(count)))));
    // If only the end is free, the flags come from the last envelope to the first.
    for (int i = 0; i < count; i++) grid.highResolution[freeStart ? i : count - 1 - i] = bits.flag();
    if (freeEnd) {
        // Here the pointer counts back from the end: with 3 envelopes, 1 gives 3, which is the
        // next frame's first, and 2 gives envelope 2.
        if (pointer > 0) grid.transient = count + 1 - pointer;
        grid.secondNoiseFloor = pointer > 1 ? grid.transient : count - 1;
    } else {
        // Here it counts from the start: 2 gives envelope 1, while 0 and 1 leave no transient.
        if (pointer > 1) grid.transient = pointer - 1;
        grid.secondNoiseFloor = pointer > 1 ? grid.transient : pointer == 1 ? count - 1 : 1;
    }
    // The coded lengths are positive, so only the envelope where the two chains meet can be empty
    // or reversed. This check is what makes the borders ascend.
    return pointer <= count && grid.borders[fromStart] < grid.borders[fromStart + 1];
}

bool readGrid(CodecBitReader& bits, const SbrHeader& header, SbrGrid& grid) {
    grid = {.coarseLevels = header.coarseLevels};
    const bool freeStart = bits.flag(), freeEnd = bits.flag();
    return freeStart || freeEnd ? readFreeGrid(bits, freeStart, freeEnd, grid) : readEvenGrid(bits, grid);
}

struct LevelCode {
    PrefixCode inTime, inFrequency;
    unsigned firstBits;
};

enum class LevelKind { kFine, kCoarse, kNoise };

const LevelCode& levelCode(LevelKind kind, bool isBalance) {
    const auto code = [](CodeWords inTime, CodeWords inFrequency, unsigned firstBits) {
        return LevelCode{PrefixCode(inTime), PrefixCode(inFrequency), firstBits};
    };
    // The rows follow the order of LevelKind. Noise shares the coarse words for differences in
    // frequency.
    static const LevelCode codes[][2] = {{code(kFineLevelTimeWords, kFineLevelFrequencyWords, 7),
                                          code(kFineBalanceTimeWords, kFineBalanceFrequencyWords, 6)},
                                         {code(kCoarseLevelTimeWords, kCoarseLevelFrequencyWords, 6),
                                          code(kCoarseBalanceTimeWords, kCoarseBalanceFrequencyWords, 5)},
                                         {code(kNoiseLevelTimeWords, kCoarseLevelFrequencyWords, 5),
                                          code(kNoiseBalanceTimeWords, kCoarseBalanceFrequencyWords, 5)}};
    return codes[int(kind)][isBalance];
}

// The fields of one channel, which a pair has in an order of its own.
struct ChannelReader {
    void readDirections() {
        for (int i = 0; i < data.grid.count; i++) data.envelopes[i].inTime = bits.flag();
        for (int i = 0; i < data.grid.noiseFloorCount(); i++) data.noiseFloors[i].inTime = bits.flag();
    }
    void readInverseFiltering() {
        for (int i = 0; i < bands.noise.count(); i++) data.inverseFiltering[i] = uint8_t(bits.read(2));
    }
    void readEnvelopes() {
        for (int i = 0; i < data.grid.count; i++) {
            readLevels(data.grid.coarseLevels ? LevelKind::kCoarse : LevelKind::kFine,
                       bands.ofEnvelope(data.grid.highResolution[i]).count(), data.envelopes[i]);
        }
    }
    void readNoiseFloors() {
        for (int i = 0; i < data.grid.noiseFloorCount(); i++)
            readLevels(LevelKind::kNoise, bands.noise.count(), data.noiseFloors[i]);
    }
    void readSinusoids() {
        if (!bits.flag()) return;
        for (int i = 0; i < bands.high.count(); i++) data.sinusoids[i] = bits.flag();
    }
    // In time even the first value is a difference; else it is a plain number of firstBits bits.
    // readDirections must have run before, as inTime picks the code.
    void readLevels(LevelKind kind, int count, CodedLevels& levels) {
        const LevelCode& code = levelCode(kind, isBalance);
        const PrefixCode& differences = levels.inTime ? code.inTime : code.inFrequency;
        levels.values[0] = int8_t(levels.inTime ? differences.read(bits) : int(bits.read(code.firstBits)));
        for (int i = 1; i < count; i++) levels.values[i] = int8_t(differences.read(bits));
    }

    CodecBitReader& bits;
    const SbrBands& bands;
    SbrChannelData& data;
    bool isBalance;
};

// Of extensions only the first can be found: each takes what is left.
std::optional<CodecBitReader> readExtendedData(CodecBitReader& bits) {
    constexpr uint32_t kParametricStereo = 2;
    if (!bits.flag()) return std::nullopt;
    size_t size = bits.read(4);
    // The size is in bytes, and 15 means that 8 more bits are added to it: 15 and then 20 make 35.
    if (size == 15) size += bits.read(8);
    const size_t start = bits.bitPosition();
    bits.skip(8 * size);
    // A size that is too large leaves bits overdrawn, for which readSbrFrame then refuses the
    // frame.
    if (!size || bits.bitsLeft() < 0) return std::nullopt;
    CodecBitReader extension(bits.data(), bits.bitPosition());
    extension.skip(start);
    return extension.read(2) == kParametricStereo ? std::optional(extension) : std::nullopt;
}

}  // namespace

bool readSbrFrame(CodecBitReader& bits, const SbrHeader& header, const SbrBands& bands, int channelCount,
                  SbrFrameData& frame, std::optional<CodecBitReader>& parametricStereo) {
    if (bits.flag()) bits.skip(size_t(4 * channelCount));  // reserved
    frame = {};
    frame.coupled = channelCount == 2 && bits.flag();
    auto& [left, right] = frame.channels;
    ChannelReader both[] = {{bits, bands, left, false}, {bits, bands, right, frame.coupled}};
    const std::span<ChannelReader> all(both, size_t(channelCount)),
        independent = all.first(frame.coupled ? 1 : all.size());

    for (ChannelReader& channel : independent) {
        if (!readGrid(bits, header, channel.data.grid)) return false;
    }
    // This must precede the directions, whose number depends on the grid.
    if (frame.coupled) right.grid = left.grid;
    for (ChannelReader& channel : all) channel.readDirections();
    for (ChannelReader& channel : independent) channel.readInverseFiltering();
    // A coupled pair has its levels channel by channel; otherwise the envelopes of all channels
    // come before the noise floors.
    if (frame.coupled) {
        right.inverseFiltering = left.inverseFiltering;
        for (ChannelReader& channel : all) {
            channel.readEnvelopes();
            channel.readNoiseFloors();
        }
    } else {
        for (ChannelReader& channel : all) channel.readEnvelopes();
        for (ChannelReader& channel : all) channel.readNoiseFloors();
    }
    for (ChannelReader& channel : all) channel.readSinusoids();

    parametricStereo = readExtendedData(bits);
    // Up to 7 bits may be left as padding. On false the frame may be partly filled.
    return bits.bitsLeft() >= 0 && bits.bitsLeft() < 8 && !(parametricStereo && channelCount == 2);
}

void SbrFrameData::conceal() {
    for (size_t i = 0; i < channels.size(); i++) {
        SbrChannelData& data = channels[i];
        // If the last frame ended at 36, this one starts at 4. Borders that are still all zero
        // would give -32, hence the maximum.
        const int start = std::max(data.grid.borders[data.grid.count] - kSlots, 0);
        data.grid = {
            .borders = {start, kSlots}, .highResolution = {true}, .coarseLevels = data.grid.coarseLevels};
        // Differences of zero in time repeat the last levels, which keeps the noise floor and the
        // balance of a coupled pair.
        data.envelopes[0] = data.noiseFloors[0] = {.inTime = true};
        // One coarse step or two fine ones make the 3 dB.
        if (!coupled || i == 0) data.envelopes[0].values.fill(data.grid.coarseLevels ? -1 : -2);
        data.sinusoids.reset();
    }
}

}  // namespace aac
