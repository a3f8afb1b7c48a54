/*
 * Checks the bit reader against codes written out as strings of 0 and 1, and the search for the
 * stop bit that gives a payload's length. pack turns such a string into bytes, highest bit first,
 * with zeros in the unused end.
 */
#include "media/h264/bits.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

std::vector<uint8_t> pack(const std::string& bits) {
    std::vector<uint8_t> bytes((bits.size() + 7) / 8);
    for (size_t i = 0; i < bits.size(); i++) bytes[i / 8] |= (bits[i] - '0') << (7 - i % 8);
    return bytes;
}

TEST(H264BitReader, ReadsCodesOfEveryLengthAndStopsAtTheEnd) {
    const std::string zeros(16, '0');
    struct {
        std::string bits;
        uint32_t ue;
        int32_t se;
    } cases[] = {
        {"1", 0, 0},
        {"010", 1, 1},
        {"011", 2, -1},
        {"00100", 3, 2},
        {"00111", 6, -3},
        {zeros + "1" + std::string(16, '1'), 131070, -65535},
        {std::string(31, '0') + "1" + std::string(31, '1'), 4294967294u, -2147483647},
    };
    // The zeros in front make each code start at several places within a byte.
    for (unsigned lead : {0u, 3u, 7u, 13u}) {
        for (auto& [bits, ue, se] : cases) {
            auto data = pack(std::string(lead, '0') + bits + "1");
            H264BitReader reader(data.data(), lead + bits.size() + 1);
            reader.skip(lead);
            // The copy reads the same code as a signed one: code number 3 means 2, and 6 means -3.
            H264BitReader twin = reader;
            EXPECT_EQ(reader.ue(), ue);
            EXPECT_EQ(twin.se(), se);
            EXPECT_EQ(reader.bitsLeft(), 1);
            EXPECT_EQ(reader.read(32), 0x80000000u);  // the stop bit, then zeros
            EXPECT_LT(reader.bitsLeft(), 0);
        }
    }
}

TEST(H264BitReader, FindsTheStopBit) {
    const uint8_t data[] = {0x55, 0x28, 0, 0};
    // 0x28 is 00101000, so the last 1 is the fifth bit after the first eight, and it is counted
    // too.
    EXPECT_EQ(h264PayloadBits(data, 4), 13u);
    EXPECT_EQ(h264PayloadBits(data + 2, 2), 0u);
}

}  // namespace
