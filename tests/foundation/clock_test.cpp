#include "foundation/clock.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <thread>

#include "foundation/calendar.h"
#include "foundation/key_event.h"
#include "platform/headless/headless.h"
#include "platform/headless/state.h"

namespace {

TEST(Clock, MomentsLieRightlyApartHoweverLongTheComputerIsOn) {
    for (const int bits : {31, 32}) {
        const uint64_t wrap = (uint64_t(1) << bits) * 1000;
        host::moveClock(wrap - readMicroseconds() % wrap - 5000);
        const Moment before = Moment::now();
        host::step(20);
        const Moment after = Moment::now();
        EXPECT_EQ(after - before, 20);
        EXPECT_EQ(before - after, -20);
        EXPECT_TRUE(before < after && before + 20 == after);
        EXPECT_EQ(uint32_t(after.timestamp()) - uint32_t(before.timestamp()), 20u);
    }
}

TEST(Clock, OffsetsOfTimeZones) {
    constexpr double hour = 3600000, january = 1.5e12 + 15e9, july = 1.5e12;
    struct Case {
        const char* zone;
        double ms, standard, daylightSaving;  // hours
    };
    const Case cases[] = {
        {"UTC", july, 0, 0},
        {"Europe/Berlin", january, 1, 0},
        {"Europe/Berlin", july, 1, 1},
        {"America/New_York", july, -5, 1},
        {"Asia/Kolkata", july, 5.5, 0},
        {"Australia/Lord_Howe", january, 10.5, 0.5},
        {"Australia/Lord_Howe", july, 10.5, 0},
        {"Europe/Dublin", january, 1, -1},  // its winter is the exception
        {"Europe/Dublin", july, 1, 0},
        {"Asia/Gaza", 1269640800000, 2, 0},  // its summer of 2010 began at a minute past midnight
        {"Asia/Gaza", 1269640860000, 2, 1},
        {"Europe/Moscow", 1.25e12, 3, 1},
        {"Europe/Moscow", 1.35e12, 4, 0},
        {"Europe/Berlin", NAN, 0, 0},
        {"Europe/Berlin", -INFINITY, 0, 0},
        {"Europe/Berlin", 1e300, 0, 0},
    };
    for (const Case& c : cases) {
        setenv("TZ", c.zone, 1);
        tzset();
        std::jthread([&] {  // a new thread keeps no answers for the last zone
            EXPECT_EQ(tzOffsetForTime(c.ms), c.standard * hour) << c.zone << " " << c.ms;
            EXPECT_EQ(dstOffsetForTime(c.ms), c.daylightSaving * hour) << c.zone << " " << c.ms;
        });
    }
    // Berlin's summer of 2021 began at 01:00 UTC on 28 March.
    constexpr double change = 1616893200000;
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    EXPECT_EQ(dstOffsetForTime(change - 1), 0);
    EXPECT_EQ(dstOffsetForTime(change), hour);
    unsetenv("TZ");
    tzset();
}

TEST(Clock, HoursThatDaylightSavingLeavesOutComeAfterTheChange) {
    constexpr double hour = 3600000;
    struct Case {
        const char* zone;
        double standard, moment;  // ms, and hours from there
    };
    const Case cases[] = {
        {"Africa/Cairo", 1776981600000, 0},  // a midnight that does not exist
        {"Africa/Cairo", 1776978000000, 0},  {"Africa/Cairo", 1776985200000, -1},
        {"Europe/Dublin", 1774744200000, 1},  // 01:30 on the day that ends the special winter time
        {"Europe/Dublin", 1774740600000, 1}, {"Europe/Dublin", 1774747800000, 0},
    };
    for (const Case& c : cases) {
        setenv("TZ", c.zone, 1);
        tzset();
        std::jthread([&] {
            EXPECT_EQ(utcTime(c.standard + tzOffsetForTime(c.standard)) - c.standard, c.moment * hour)
                << c.zone << " " << c.standard;
        });
    }
    unsetenv("TZ");
    tzset();
}

TEST(KeyEvent, ScriptKeyCodes) {
    struct Case {
        uint32_t key;
        bool isSpecial;
        int32_t known, code;
    };
    const Case cases[] = {
        {KeyEvent::kLeft, true, -1, 37},
        {KeyEvent::kPageDown, true, -1, 34},
        {KeyEvent::kF1, true, -1, 112},
        {KeyEvent::kF15, true, -1, 126},
        {KeyEvent::kClear, true, -1, 144},
        {'a', false, -1, 'A'},
        {'1', false, -1, '1'},
        {0xE4, false, -1, 0xC4},
        {0xF7, false, -1, 0xF7},
        {KeyEvent::kEnter, false, -1, 13},
        {';', false, 186, 186},
    };
    for (const Case& c : cases) {
        KeyEvent event;
        event.key = c.key;
        event.isSpecialKey = c.isSpecial;
        event.knownScriptKeyCode = c.known;
        EXPECT_EQ(event.scriptKeyCode(9), c.code) << c.key;
    }
}

}  // namespace
