#include "foundation/calendar.h"

int daysBeforeMonth(int32_t year, int month) {
    constexpr uint16_t kDays[2][13] = {{0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365},
                                       {0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366}};
    return kDays[isLeapYear(year)][month];
}

double dayFromYear(int32_t year) {
    const double y = year;
    return 365 * (y - 1970) + std::floor((y - 1969) / 4) - std::floor((y - 1901) / 100) +
           std::floor((y - 1601) / 400);
}

int32_t yearFromTime(double ms) {
    constexpr double kDaysPerYear = 365.2425;
    const double day = std::floor(ms / msPerDay);
    auto year = int32_t(std::floor(day / kDaysPerYear)) + 1970;  // right, or one beside it
    while (dayFromYear(year) > day) --year;
    while (dayFromYear(year + 1) <= day) ++year;
    return year;
}

static int dayOfYear(double ms, int32_t year) {
    return int(std::floor(ms / msPerDay) - dayFromYear(year));
}

int monthFromTime(double ms) {
    const int32_t year = yearFromTime(ms);
    const int day = dayOfYear(ms, year);
    int month = 0;
    while (day >= daysBeforeMonth(year, month + 1)) ++month;
    return month;
}

int dateFromTime(double ms) {
    const int32_t year = yearFromTime(ms);
    return dayOfYear(ms, year) - daysBeforeMonth(year, monthFromTime(ms)) + 1;
}

int weekdayFromTime(double ms) {
    constexpr int kFirst = 4;  // 1970 began on a Thursday
    const int day = int(std::fmod(std::floor(ms / msPerDay) + kFirst, 7));
    return day < 0 ? day + 7 : day;
}
