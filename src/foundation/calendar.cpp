#include "foundation/calendar.h"

#include <algorithm>

#include "foundation/clock.h"

int daysBeforeMonth(int32_t year, int month) {
    constexpr uint16_t kDays[2][13] = {{0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334, 365},
                                       {0, 31, 60, 91, 121, 152, 182, 213, 244, 274, 305, 335, 366}};
    return kDays[isLeapYear(year)][month];
}

namespace {

// The calendar repeats every 400 years. Counted from the first of March, a leap day is the last of its year.
constexpr int64_t kDaysPerEra = 146097;
constexpr int64_t kMarchOfYear0 = -719468;  // as a day counted from 1970

int64_t floorDivide(int64_t a, int64_t b) {
    return a / b - (a % b < 0);
}

// std::floor is a call, and dates ask for little else.
int64_t dayOf(double ms) {
    const double days = ms / kMsPerDay;
    const auto whole = int64_t(days);
    return whole - (double(whole) > days);
}

struct CalendarDate {
    int32_t year;
    int month, date;
};

CalendarDate dateOfDay(int64_t daysSince1970) {
    const int64_t day = daysSince1970 - kMarchOfYear0;
    const int64_t era = floorDivide(day, kDaysPerEra);
    const auto dayOfEra = uint32_t(day - era * kDaysPerEra);
    const uint32_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const uint32_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const uint32_t monthsSinceMarch = (5 * dayOfYear + 2) / 153;  // five months have 153 days
    const int month = int(monthsSinceMarch + 2) % 12;
    return {int32_t(era * 400 + yearOfEra + (month < 2)), month,
            int(dayOfYear - (153 * monthsSinceMarch + 2) / 5) + 1};
}

// Year, month and date are asked for one after the other, so the last answer is kept.
CalendarDate calendarDate(double ms) {
    thread_local struct {
        int64_t day = 0;
        CalendarDate date = {1970, 0, 1};
    } last;
    const int64_t day = dayOf(ms);
    if (day != last.day) last = {day, dateOfDay(day)};
    return last.date;
}

}  // namespace

double dayFromYear(int32_t year) {
    const int64_t y = year;
    return double(365 * (y - 1970) + floorDivide(y - 1969, 4) - floorDivide(y - 1901, 100) +
                  floorDivide(y - 1601, 400));
}

int32_t yearFromTime(double ms) {
    return calendarDate(ms).year;
}

int monthFromTime(double ms) {
    return calendarDate(ms).month;
}

int dateFromTime(double ms) {
    return calendarDate(ms).date;
}

int weekdayFromTime(double ms) {
    constexpr int kFirst = 4;  // 1970 began on a Thursday
    const int day = int((dayOf(ms) + kFirst) % 7);
    return day < 0 ? day + 7 : day;
}

double localTime(double utcMs) {
    return utcMs + tzOffsetForTime(utcMs) + dstOffsetForTime(utcMs);
}

// Near a change of the zone's standard time it counts on which side the moment itself lies.
double utcTime(double localMs) {
    const double nearby = localMs - tzOffsetForTime(localMs), standard = localMs - tzOffsetForTime(nearby);
    const double saving = dstOffsetForTime(standard), moment = standard - saving;
    return dstOffsetForTime(moment) == saving ? moment : std::max(standard, moment);
}
