/*
 * Writes streams of two pictures whose macroblocks are spread over slice groups by the map types 0
 * to 6, and compares the decoder's frame sums with computed ones. addSlice() writes one group of
 * one picture: picture 0 is all I_PCM, picture 1 skips all but the second macroblock of a group.
 * The test derives the expected samples from the same map string, so its rule for coded
 * macroblocks must stay equal to the one in addSlice().
 */
#include <gtest/gtest.h>

#include "tests/media/h264/bit_writer.h"
#include "tests/media/h264/md5.h"
#include "tests/media/h264/stream_reader.h"

// Pictures in slice groups, written here from I_PCM and skipped macroblocks: their frames are known without
// another decoder.

namespace {

constexpr int kSide = 4, kCount = kSide * kSide;  // in macroblocks

// Different for all 32 macroblocks and within 8 bits: 20 to 95 in picture 0, 120 to 195 in picture
// 1.
uint8_t sampleOf(int picture, int address) {
    return uint8_t(20 + picture * 100 + address * 5);
}

void addPcm(BitWriter& bits, uint32_t type, uint8_t sample) {
    bits.ue(type);
    while (bits.size() % 8) bits.u(1, 0);
    // 256 luma samples and 64 for each chroma plane.
    for (int i = 0; i < 384; i++) bits.u(8, sample);
}

struct GroupCase {
    const char* name;
    uint32_t type, groups;
    void (*parameters)(BitWriter&);
    const char* map;  // the group of each macroblock
};

void changing(BitWriter& bits, uint32_t direction) {
    bits.u(1, direction).ue(0);
}

// The maps read in rows of four. Run lengths are coded less one, so 2 and 1 mean three macroblocks
// of group 0, then two of group 1. In the foreground case both rectangles claim macroblock 5, and
// the lower group keeps it.
const GroupCase kCases[] = {
    {"interleaved", 0, 2, [](BitWriter& bits) { bits.ue(2).ue(1); }, "0001100011000110"},
    {"dispersed", 1, 3, [](BitWriter&) {}, "0120120101201201"},
    {"foreground", 2, 3, [](BitWriter& bits) { bits.ue(5).ue(10).ue(0).ue(5); }, "1122100220022222"},
    {"box out", 3, 2, [](BitWriter& bits) { changing(bits, 0); }, "1111100010011111"},
    {"raster scan", 4, 2, [](BitWriter& bits) { changing(bits, 0); }, "0000011111111111"},
    {"wipe", 5, 2, [](BitWriter& bits) { changing(bits, 1); }, "1110111011101100"},
    {"explicit", 6, 2,
     [](BitWriter& bits) {
         bits.ue(kCount - 1);
         for (int i = 0; i < kCount; i++) bits.u(1, i % 3 == 1);
     },
     "0100100100100100"},
};
// changing() writes a change rate of one macroblock, so the cycle number in the slice header is
// the size of group 0. Values from 0 to 16 need the 5 bits that addSlice() spends on it.
constexpr uint32_t kUnitsInGroup0 = 5;

void addSlice(std::vector<uint8_t>& stream, const GroupCase& test, char group, int picture) {
    std::string map = test.map;
    BitWriter bits;
    bits.ue(uint32_t(map.find(group))).ue(picture ? 5 : 7).ue(0).u(4, uint32_t(picture));
    if (picture) {
        bits.u(3, 0);  // no more references, no reordering, no marking
    } else {
        bits.ue(0).u(2, 0);
    }
    bits.se(0);
    if (test.type >= 3 && test.type <= 5) bits.u(5, kUnitsInGroup0);
    uint32_t skipped = 0;
    for (int address = 0, nth = 0; address < kCount; address++) {
        if (map[size_t(address)] != group) continue;
        bool isCoded = !picture || nth++ == 1;
        if (!isCoded) {
            skipped++;
            continue;
        }
        // In a P slice the number of skipped macroblocks precedes a coded one even when it is 0; a
        // run at the end is written only if there is one.
        if (picture) bits.ue(skipped);
        skipped = 0;
        addPcm(bits, picture ? 30 : 25, sampleOf(picture, address));
    }
    if (skipped) bits.ue(skipped);
    addUnit(stream, picture ? 0x61 : 0x65, bits.end());
}

std::string frameSum(const std::vector<uint8_t>& samples) {
    Md5 sum;
    // Spreads one value over 16 x 16 luma and 8 x 8 chroma samples, plane by plane and row by row,
    // the order in which the stream reader sums a frame.
    for (int size : {16, 8, 8}) {
        for (int y = 0; y < kSide * size; y++) {
            for (int x = 0; x < kSide * size; x++) sum.add(&samples[size_t(y / size * kSide + x / size)], 1);
        }
    }
    return sum.hex();
}

TEST(H264SliceGroups, EveryMapPutsMacroblocksWhereTheyBelong) {
    for (const GroupCase& test : kCases) {
        SCOPED_TRACE(test.name);
        std::vector<uint8_t> stream;
        BitWriter sps, pps;
        // Sets four bits for frame_num and order count type 2, which puts no counts in the slice
        // header; addSlice() relies on both.
        sps.u(8, 66).u(8, 0).u(8, 30).ue(0).ue(0).ue(2).ue(1).u(1, 0).ue(kSide - 1).ue(kSide - 1);
        addUnit(stream, 0x67, sps.u(4, 0b1100).end());
        pps.ue(0).ue(0).u(2, 0).ue(test.groups - 1).ue(test.type);
        test.parameters(pps);
        addUnit(stream, 0x68, pps.ue(0).ue(0).u(3, 0).se(0).se(0).se(0).u(3, 0).end());

        std::vector<uint8_t> samples(kCount);
        std::vector<std::string> expected;
        for (int picture = 0; picture < 2; picture++) {
            std::vector<int> seen(test.groups);
            for (int address = 0; address < kCount; address++) {
                int group = test.map[address] - '0';
                // A skipped macroblock copies picture 0, so samples keeps its old value there.
                if (!picture || seen[size_t(group)]++ == 1)
                    samples[size_t(address)] = sampleOf(picture, address);
            }
            expected.push_back(frameSum(samples));
            // The last group first: the slices of a picture may come in any order.
            for (uint32_t group = test.groups; group--;) addSlice(stream, test, char('0' + group), picture);
        }
        for (const auto threading : {H264Decoder::Threading::kNone, H264Decoder::Threading::kPictures}) {
            StreamResult result = decodeStream(stream, {threading, 2});
            EXPECT_EQ(result.frameSums, expected) << "threading " << int(threading);
            EXPECT_EQ(result.damaged, 0u);
        }
    }
}

}  // namespace
