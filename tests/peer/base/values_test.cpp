/*
 * Checks the basic values of the peer code: numbers and options on the wire, addresses as text,
 * sets of ranges and timers. Wire values and addresses are compared with literal texts in tables.
 * RangeSet runs against a plain bitset as its model, and the timers run on a clock that the test
 * moves by hand, so no test waits for real time.
 */
#include <gtest/gtest.h>

#include <bitset>

#include "tests/peer/virtual_network.h"

namespace peer::test {
namespace {

TEST(Wire, NumbersAndOptionsHaveTheirBytes) {
    const std::pair<uint64_t, const char*> numbers[] = {
        {0, "00"},       {127, "7f"},       {128, "8100"},
        {16383, "ff7f"}, {16384, "818000"}, {UINT64_MAX - 1, "81ffffffffffffffff7e"}};
    for (const auto& [value, text] : numbers) {
        EXPECT_EQ(toHex(Vlu(value)), text);
        EXPECT_EQ(WireReader(hex(text)).readVlu(), value);
    }
    // Nine groups of seven one bits and two more groups exceed 64 bits; the reader must stop at
    // the largest number rather than wrap.
    EXPECT_EQ(WireReader(hex("ffffffffffffffffff80 00")).readVlu(), UINT64_MAX);
    // The length counts the type as well as the value: two bytes for 0x2000 and one for the letter
    // make 3.
    EXPECT_EQ(toHex(option(0x2000, "a")), "03c00061");
    // The lone 00 is an option of length zero, without even a type, and is skipped.
    EXPECT_EQ(parseOptions(hex("010a 00 020061"))->size(), 2u);
    // In turn: a length that breaks off, a length beyond the data, a type cut off by its length,
    // and a length of 2^32 + 1, which would pass as 1 if it were narrowed to 32 bits.
    for (const char* broken : {"80", "0300", "0180", "9080808001 00"})
        EXPECT_FALSE(parseOptions(hex(broken))) << broken;
}

TEST(PeerAddress, ReadsAndWritesTexts) {
    const std::pair<const char*, const char*> cases[] = {
        {"10.1.2.3:80", "10.1.2.3:80"},
        {"[010.1.2.3] 80", "10.1.2.3:80"},
        {"[2001:DB8:0:0:1:0:0:1]:1935", "[2001:db8::1:0:0:1]:1935"},
        {"[1:0:0:0:0:0:0:0]:1", "[1::]:1"},
        {"[1:0:2:3:4:5:6:7]:1", "[1:0:2:3:4:5:6:7]:1"},
        {"[::ffff:a01:203]:1", "[::ffff:10.1.2.3]:1"},
        {"1.2.3:4", ""},
        {"1.2.3.256:4", ""},
        {"1.2.3.4.5:6", ""},
        {"1.2.3.4:65536", ""},
        {"[1::2::3]:4", ""},
    };
    // A text that can't be read becomes a default address, which is written as an empty string.
    for (const auto& [text, written] : cases)
        EXPECT_EQ(PeerAddress::fromText(text).value_or(PeerAddress()).toText(), written) << text;
}

TEST(RangeSet, AgreesWithASetOfBitsAtBothEndsOfTheNumbers) {
    std::mt19937 random(1);
    // The second base makes the last bit stand for UINT64_MAX, where computing end + 1 would wrap
    // to zero.
    for (const uint64_t base : {uint64_t(0), UINT64_MAX - 63}) {
        RangeSet set;
        std::bitset<64> bits;
        for (int step = 0; step < 3000; ++step) {
            // The end may lie one below the start, which is an empty range and must change
            // nothing.
            const int start = random() % 64, end = std::clamp(start + int(random() % 8) - 1, 0, 63);
            const bool adds = random() % 2;
            const size_t before = bits.count();
            for (int i = start; i <= end; ++i) bits[i] = adds;
            if (adds) {
                set.addRange(base + start, base + end);
            } else {
                ASSERT_EQ(set.removeRange(base + start, base + end), before - bits.count());
            }
            for (int i = 0; i < 64; ++i) ASSERT_EQ(set.containsValue(base + i), bits[i]);
            // A set bit whose lower neighbour is clear starts a range, so this also demands that
            // touching ranges are merged.
            ASSERT_EQ(set.rangeCount(), (bits & ~(bits << 1)).count());
        }
    }
}

TEST(PeerTimer, SkipsMissedPeriodsAndMayMoveOrDestroyItself) {
    struct : PeerClock {
        Milliseconds now() const override { return time; }
        Milliseconds time = 0;
    } clock;
    PeerTimerList list(clock);
    std::string fired;
    PeerTimer periodic(list, [&] { fired += 'p'; });
    PeerTimer moving(list, [&] { fired += 'm', moving.setDue(4700); });
    // The function still uses its captures after reset() has destroyed the timer, so it has to
    // stay alive until it returns.
    std::unique_ptr<PeerTimer> doomed =
        std::make_unique<PeerTimer>(list, [&] { doomed.reset(), fired += 'd'; });
    EXPECT_EQ(list.timeUntilNext(5000), 5000u);
    for (PeerTimer* timer : {&periodic, &moving, doomed.get()}) timer->schedule(1000, 1000);
    clock.time = 4500;
    while (list.fireNextDue()) continue;
    // At 4500 the periodic timer has missed 1000 to 4000, yet it fires once and is next due at
    // 5000. Timers due together fire in the order of their scheduling.
    EXPECT_EQ(fired, "pmd");
    EXPECT_EQ(periodic.due(), 5000u);
    EXPECT_EQ(list.timeUntilNext(5000), 200u);
}

}  // namespace
}  // namespace peer::test
