/*
 * Runs the ring buffer beside a plain vector through 300 rounds of random appends and consumes and
 * compares the two after each; the fixed seed makes every run the same.
 */
#include "net/io/byte_ring_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

TEST(ByteRingBuffer, KeepsTheOrderWhileItWrapsAndGrows) {
    std::mt19937 random(1);
    ByteRingBuffer ring;
    std::vector<uint8_t> expected;
    for (int round = 0; round < 300; ++round) {
        std::vector<uint8_t> bytes(random() % 5000);
        std::ranges::generate(bytes, std::ref(random));
        ASSERT_TRUE(ring.append(bytes));
        expected.insert(expected.end(), bytes.begin(), bytes.end());
        const size_t count = random() % 4800;
        // Taking more than is held must fail and leave the bytes there, so the vector is cut only
        // if the count fits.
        ASSERT_EQ(ring.consume(count), count <= expected.size());
        if (count <= expected.size()) expected.erase(expected.begin(), expected.begin() + ptrdiff_t(count));
        const auto [first, second] = ring.readableSpans();
        ASSERT_EQ(first.size() + second.size(), expected.size());
        ASSERT_TRUE(std::equal(first.begin(), first.end(), expected.begin()));
        ASSERT_TRUE(std::equal(second.rbegin(), second.rend(), expected.rbegin()));
    }
}
