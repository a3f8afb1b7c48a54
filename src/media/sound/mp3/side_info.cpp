/*
 * Unpacks what a frame says about its spectral lines. readSideInfo() checks the CRC and fills the
 * granules; for a channel of a granule, layOutBands() then lists the scale-factor bands in the
 * order of the coded lines, and readScaleFactors() gives them their factors from the main data.
 * The last step needs the band count of the one before. Factors stay in the Spectrum, where the
 * next granule may share them.
 */
#include <algorithm>
#include <array>

#include "media/sound/mp3/granule.h"
#include "media/sound/mp3/tables.h"

namespace mp3 {
namespace {

// The fields add up to these sizes. In MPEG-1 a granule takes 59 bits per channel, so stereo has 9
// + 3 + 2 * 4 + 4 * 59 = 256 bits, or 32 bytes.
size_t sideInfoSize(const Mp3FrameHeader& header) {
    if (header.version == Mp3FrameHeader::kMpeg1) return header.channels == 2 ? 32 : 17;
    return header.channels == 2 ? 17 : 9;
}

// Takes the highest bit first and goes on from a given value, so that separate pieces can be
// chained. From 0, the byte 0x01 moves up to 0x8000 in seven steps, and the eighth gives 0x8005.
uint16_t mpegCrc16(uint16_t crc, std::span<const uint8_t> bytes) {
    for (uint8_t byte : bytes) {
        crc ^= uint16_t(byte << 8);
        for (int bit = 0; bit < 8; ++bit) crc = uint16_t(crc << 1 ^ (crc & 0x8000 ? 0x8005 : 0));
    }
    return crc;
}

void readGranule(const Mp3FrameHeader& header, BitReader& bits, Granule& granule) {
    const bool mpeg1 = header.version == Mp3FrameHeader::kMpeg1;
    const BandEdges& edges = bandEdges(header.sampleRate);
    granule.bitCount = bits.read(12);
    granule.bigValues = bits.read(9);
    granule.globalGain = bits.read(8);
    granule.scalefacCompress = bits.read(mpeg1 ? 4 : 9);
    const bool switchesWindow = bits.read(1);
    // Both branches take 22 bits, so the fields after them lie at the same place.
    if (switchesWindow) {
        granule.blockType = bits.read(2);
        granule.mixed = bits.read(1);
        for (int& table : std::span(granule.tableSelect, 2)) table = bits.read(5);
        for (int& gain : granule.subblockGain) gain = bits.read(3);
        granule.regionStart[0] = granule.blockType != Granule::kShort ? edges.longs[8]
                                 : granule.mixed                      ? 36
                                                                      : 3 * edges.shorts[3];
        granule.regionStart[1] = kLines;
    } else {
        for (int& table : granule.tableSelect) table = bits.read(5);
        const int first = bits.read(4) + 1, second = bits.read(3) + 1;
        granule.regionStart[0] = edges.longs[first];
        // The sum can be as much as 24, but the last edge has the index 22.
        granule.regionStart[1] = edges.longs[std::min(first + second, 22)];
    }
    granule.preflag = mpeg1 && bits.read(1);
    granule.scalefacScale = bits.read(1);
    granule.count1Table = bits.read(1);

    // bigValues counts pairs of lines, and the spectrum has room for 288. A granule that breaks
    // the rules gets no bits; a scalefacCompress of 0 makes the size 0 in all four groups.
    if (granule.bigValues > kLines / 2 || (switchesWindow && granule.blockType == Granule::kNormal)) {
        granule.bigValues = granule.bitCount = granule.scalefacCompress = 0;
    }
}

// Scale factors come in four groups, each with one size in bits.
struct Groups {
    std::array<int, 4> bits;
    const uint8_t (*counts)[4];  // for long, short and mixed blocks
};

// A value of 11 gives the sizes 3, 3, 1 and 1. A long block then has 11 bands of 3 bits and 10 of
// 1, together 43 bits.
Groups groupsOfMpeg1(int compress) {
    static constexpr uint8_t kCounts[3][4] = {{6, 5, 5, 5}, {9, 9, 9, 9}, {8, 9, 9, 9}};
    constexpr int kLow[] = {0, 0, 0, 0, 3, 1, 1, 1, 2, 2, 2, 3, 3, 3, 4, 4};
    constexpr int kHigh[] = {0, 1, 2, 3, 0, 1, 2, 3, 1, 2, 3, 1, 2, 3, 2, 3};
    return {{kLow[compress], kLow[compress], kHigh[compress], kHigh[compress]}, kCounts};
}

Groups groupsOfMpeg2(int v, bool holdsPositions) {
    static constexpr uint8_t kCounts[6][3][4] = {
        {{6, 5, 5, 5}, {9, 9, 9, 9}, {6, 9, 9, 9}},       {{6, 5, 7, 3}, {9, 9, 12, 6}, {6, 9, 12, 6}},
        {{11, 10, 0, 0}, {18, 18, 0, 0}, {15, 18, 0, 0}}, {{7, 7, 7, 0}, {12, 12, 12, 0}, {6, 15, 12, 0}},
        {{6, 6, 6, 3}, {12, 9, 9, 6}, {6, 12, 9, 6}},     {{8, 8, 5, 0}, {15, 12, 9, 0}, {6, 18, 9, 0}}};
    // From `first` on the value is a number whose digits, in these bases, are the sizes.
    constexpr struct {
        int first;
        int bases[4];
    } kRanges[6] = {{0, {5, 5, 4, 4}}, {400, {5, 5, 4, 1}}, {500, {4, 3, 1, 1}},
                    {0, {5, 6, 6, 1}}, {180, {4, 4, 4, 1}}, {244, {4, 3, 1, 1}}};
    // The lowest bit is no part of the sizes here; it is the scale that joinStereo() gets.
    if (holdsPositions) v /= 2;
    int row = holdsPositions ? 5 : 2;
    while (v < kRanges[row].first) --row;
    Groups groups = {{}, kCounts[row]};
    v -= kRanges[row].first;
    // The last digit comes first. A value of 430 lies in the range from 400; the remaining 30
    // gives 0, 2, 2 and 1, so the sizes are 1, 2, 2 and 0.
    for (int i = 3; i >= 0; v /= kRanges[row].bases[i--]) groups.bits[i] = v % kRanges[row].bases[i];
    return groups;
}

}  // namespace

size_t sideInfoEnd(const Mp3FrameHeader& header) {
    return Mp3FrameHeader::kSize + (header.hasCrc ? 2 : 0) + sideInfoSize(header);
}

bool readSideInfo(const Mp3FrameHeader& header, const uint8_t* frame, size_t* reach, Granule (&out)[2][2]) {
    const size_t size = sideInfoSize(header);
    uint8_t bytes[32 + sizeof(uint64_t)] = {};
    std::memcpy(bytes, frame + sideInfoEnd(header) - size, size);
    // The CRC covers the header's last two bytes and the side information, but not itself. On a
    // mismatch nothing has been written to the results yet.
    if (header.hasCrc &&
        mpegCrc16(mpegCrc16(0xFFFF, {frame + 2, 2}), {bytes, size}) != (frame[4] << 8 | frame[5])) {
        return false;
    }
    const bool mpeg1 = header.version == Mp3FrameHeader::kMpeg1;
    BitReader bits{bytes};
    *reach = size_t(bits.read(mpeg1 ? 9 : 8));
    bits.read(!mpeg1 ? header.channels : header.channels == 2 ? 3 : 5);  // private
    for (int c = 0; mpeg1 && c < header.channels; ++c) out[1][c].sharedGroups = bits.read(4);
    for (int g = 0; g < header.samples / kLines; ++g) {
        for (int c = 0; c < header.channels; ++c) readGranule(header, bits, out[g][c]);
    }
    return true;
}

void layOutBands(const Mp3FrameHeader& header, const Granule& granule, Spectrum& spectrum) {
    const BandEdges& edges = bandEdges(header.sampleRate);
    int longBands = 22, firstShort = 13;
    if (granule.blockType == Granule::kShort) {
        longBands = !granule.mixed ? 0 : header.version == Mp3FrameHeader::kMpeg1 ? 8 : 6;
        firstShort = granule.mixed ? 3 : 0;
    }
    spectrum.bandCount = 0;
    int start = 0;
    auto add = [&](const uint16_t* row, int number, int window) {
        const int width = row[number + 1] - row[number];
        spectrum.bands[spectrum.bandCount++] = {uint16_t(start), uint16_t(width), uint8_t(number),
                                                uint8_t(window)};
        start += width;
    };
    for (int number = 0; number < longBands; ++number) add(edges.longs, number, Band::kLong);
    // A short band becomes three neighbours, one for each window. So a pure short block has 39
    // bands, and a mixed one of MPEG-1 has 8 + 30.
    for (int number = firstShort; number < 13; ++number) {
        for (int window = 0; window < 3; ++window) add(edges.shorts, number, window);
    }
}

void readScaleFactors(const Mp3FrameHeader& header, int channel, BitReader& bits, Granule& granule,
                      Spectrum& spectrum) {
    const bool mpeg1 = header.version == Mp3FrameHeader::kMpeg1, holdsPositions = channel && header.intensity;
    const Groups groups = mpeg1 ? groupsOfMpeg1(granule.scalefacCompress)
                                : groupsOfMpeg2(granule.scalefacCompress, holdsPositions);
    if (!mpeg1) granule.preflag = !holdsPositions && granule.scalefacCompress >= 500;
    const int kind = granule.blockType != Granule::kShort ? 0 : granule.mixed ? 2 : 1;
    int band = 0;
    for (int group = 0; group < 4; ++group) {
        const int size = groups.bits[group];
        // The highest of the four bits is for group 0. With a sharedGroups of 10, bands 0 to 5 and
        // 11 to 15 keep what the first granule left in the spectrum.
        const bool shared = kind == 0 && granule.sharedGroups & 8 >> group;
        for (int end = band + groups.counts[kind][group]; band < end; ++band) {
            if (!shared) spectrum.scaleFactors[band] = uint8_t(bits.read(size));
            // From this value on, joinStereo() takes a scale factor for no intensity position. In
            // MPEG-2 it has all bits set: 7 for a size of 3.
            spectrum.markers[band] = mpeg1 ? 7 : size ? uint8_t((1 << size) - 1) : Spectrum::kNoMarker;
        }
    }
    std::fill(spectrum.scaleFactors + band, spectrum.scaleFactors + spectrum.bandCount, 0);  // the top band's
}

}  // namespace mp3
