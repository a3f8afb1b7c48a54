#pragma once

#include <cmath>
#include <cstdint>

// The calendar of scripts' dates: milliseconds since 1970, days without leap seconds, and the Gregorian rules
// in both directions for all time.

constexpr double kMsPerMinute = 60000;
constexpr double kMsPerHour = 3600000;
constexpr double kMsPerDay = 86400000;

// The functions below that take a time need one whose year fits 32 bits. Scripts can make any number a time.
inline bool isCalendarTime(double ms) {
    return std::fabs(ms) < 6.77e19;  // false for NaN
}

constexpr bool isLeapYear(int32_t year) {
    return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0);
}
int daysBeforeMonth(int32_t year, int month);  // month 12: the days of the year
double dayFromYear(int32_t year);              // number of its first day, counted from 1970

int32_t yearFromTime(double ms);
int monthFromTime(double ms);    // 0 to 11
int dateFromTime(double ms);     // from 1
int weekdayFromTime(double ms);  // Sunday is 0

// From UTC to the time that the user's zone had then, and back. An hour that daylight saving leaves out comes
// after the change, else a day that begins with it would be another.
double localTime(double utcMs);
double utcTime(double localMs);
