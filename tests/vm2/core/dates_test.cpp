/*
 * Fixed moments are converted to local time in zones whose offset from Greenwich has changed over
 * the years, and then back again. Each case sets the process's time zone before a new thread does
 * the conversion.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <thread>

#include "vm2/classes/dates/date_time.h"

namespace ork2 {
namespace {

TEST(DateTime, OldDatesKeepTheirHoursWhereStandardTimeHasChangedSince) {
    struct Case {
        const char* zone;
        double time;
        // Minutes west are negative in the east: noon in Greenwich with -180 is 15 o'clock.
        int hour, minutesWest;
    };
    const Case cases[] = {
        {"Asia/Amman", 1546344000000, 14, -120},  // noon in Greenwich; since 2022 summer time all year
        {"Asia/Amman", 1561982400000, 15, -180},    {"Europe/Moscow", 1246449600000, 16, -240},
        {"Europe/Moscow", 1341144000000, 16, -240}, {"Europe/Moscow", 1767268800000, 15, -180},
    };
    for (const Case& c : cases) {
        setenv("TZ", c.zone, 1);
        tzset();
        // The temporary thread is joined at the end of this statement, so the captured references
        // stay valid and the next zone is set only after it has finished.
        std::jthread([&] {  // which knows no offsets yet
            const DateTime date(c.time);
            EXPECT_EQ(date.get(DateTime::kHours, DateTime::Zone::kLocal), c.hour) << c.zone << " " << c.time;
            EXPECT_EQ(date.getTimezoneOffset(), c.minutesWest) << c.zone << " " << c.time;
            DateTime again = date;
            again.setTimePart({0, 0, 0, double(c.hour), 0, 0, 0}, DateTime::Zone::kLocal);
            EXPECT_EQ(again.time(), c.time) << c.zone;
        });
    }
    unsetenv("TZ");
    tzset();
}

}  // namespace
}  // namespace ork2
