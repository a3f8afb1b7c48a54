/*
 * Splits a time value into calendar fields and puts such fields together again, in UTC or local
 * time. A setter splits the present value, replaces its NaN arguments with the parts found, and
 * recombines them through makeDay, makeTime and makeDate. The result goes through the constructor,
 * which applies the range limit; compose() returns the bare number instead. NaN passes through the
 * arithmetic, so one unusable field makes the whole result invalid. The getters share one cached
 * split.
 */
#include "vm2/classes/dates/date_time.h"

#include "foundation/calendar.h"
#include "foundation/clock.h"
#include "vm2/core/math_utils.h"

namespace ork2 {

using MathUtils::toInt;

namespace {

constexpr double kMsPerSecond = 1000;
constexpr double kFarthestTime = 8.64e15;

double toUtc(double time, DateTime::Zone zone) {
    return zone == DateTime::Zone::kUtc ? time : utcTime(time);
}

// Rounding down keeps times before 1970 in the right day: -1 ms is day -1, with 86399999 ms gone
// in it.
double dayOf(double time) {
    return std::floor(time / kMsPerDay);
}

double timeWithinDay(double time) {
    return time - dayOf(time) * kMsPerDay;
}

DateTime::Fields fieldsOf(double time) {
    const int ms = int(timeWithinDay(time));
    // With 3723004 ms the minutes are 3723004 / 60000 = 62, and 62 % 60 = 2.
    const auto part = [ms](double unit, int count) { return double(ms / int(unit) % count); };
    return {double(yearFromTime(time)),
            double(monthFromTime(time)),
            double(dateFromTime(time)),
            part(kMsPerHour, 24),
            part(kMsPerMinute, 60),
            part(kMsPerSecond, 60),
            part(1, 1000)};
}

// Fields from `first` to `last` that are NaN become those of `time`.
void fillIn(DateTime::Fields& fields, DateTime::Field first, DateTime::Field last, double time) {
    const DateTime::Fields present = fieldsOf(time);
    for (int field = first; field <= last; ++field) {
        if (isNaN(fields[field])) fields[field] = present[field];
    }
}

double wholeOrNaN(double value) {
    return std::isfinite(value) ? toInt(value) : makeNaN();
}

double makeTime(const DateTime::Fields& fields) {
    return wholeOrNaN(fields[DateTime::kHours]) * kMsPerHour +
           wholeOrNaN(fields[DateTime::kMinutes]) * kMsPerMinute +
           wholeOrNaN(fields[DateTime::kSeconds]) * kMsPerSecond +
           wholeOrNaN(fields[DateTime::kMilliseconds]);
}

double makeDay(const DateTime::Fields& fields, double yearGiven) {
    // Months beyond the year carry over: 14 is month 2 of the next year, -1 is month 11 of the
    // year before.
    const double months = wholeOrNaN(fields[DateTime::kMonth]), moreYears = std::floor(months / 12);
    const int32_t year = truncToInt(wholeOrNaN(yearGiven) + moreYears);
    const double month = months - moreYears * 12;
    // The negated test also catches a NaN month, for which both comparisons are false.
    if (year == INT32_MIN || !(month >= 0 && month < 12)) return makeNaN();
    return dayFromYear(year) + daysBeforeMonth(year, int(month)) + wholeOrNaN(fields[DateTime::kDate]) - 1;
}

double makeDate(double day, double time) {
    return wholeOrNaN(day) * kMsPerDay + wholeOrNaN(time);
}

}  // namespace

DateTime::DateTime(double time) {
    // NaN and infinities fail this comparison too, and time_ keeps its initial NaN.
    if (std::fabs(time) <= kFarthestTime) time_ = toInt(time) + 0.0;  // never -0
}

DateTime DateTime::now() {
    return DateTime(getTimeSince1970Ms());
}

double DateTime::compose(const Fields& fields, Zone zone) {
    const double year = fields[kYear] < 100 ? fields[kYear] + 1900 : fields[kYear];
    return toUtc(makeDate(makeDay(fields, year), makeTime(fields)), zone);
}

double DateTime::in(Zone zone) const {
    return zone == Zone::kUtc ? time_ : localTime(time_);
}

// Scripts ask for one part after the other, so those of the last date are kept.
const DateTime::Parts& DateTime::partsIn(Zone zone) const {
    // Shared by every DateTime, so a returned reference holds good only until a call with another
    // time or zone. The initial NaN equals nothing, which forces the first split.
    static struct {
        double time = makeNaN();
        Zone zone = Zone::kUtc;
        Parts parts;
    } last;
    if (time_ != last.time || zone != last.zone) {
        const double time = in(zone);
        last = {time_, zone, {fieldsOf(time), double(weekdayFromTime(time))}};
    }
    return last.parts;
}

double DateTime::get(Field field, Zone zone) const {
    return isValid() ? partsIn(zone).fields[field] : time_;
}

double DateTime::weekday(Zone zone) const {
    return isValid() ? partsIn(zone).weekday : time_;
}

double DateTime::getTimezoneOffset() const {
    return (time_ - in(Zone::kLocal)) / kMsPerMinute;
}

void DateTime::setDatePart(Fields fields, Zone zone) {
    if (!isValid() && isNaN(fields[kYear])) return;
    // An invalid date that is given a year starts from 0: missing month and day become January 1,
    // and the clock midnight.
    const double time = isValid() ? in(zone) : 0;
    // The year is used as given here; only compose() adds 1900.
    fillIn(fields, kYear, kDate, time);
    *this = DateTime(toUtc(makeDate(makeDay(fields, fields[kYear]), timeWithinDay(time)), zone));
}

void DateTime::setTimePart(Fields fields, Zone zone) {
    if (!isValid()) return;
    const double time = in(zone);
    // The day stays apart from the clock, so hour 25 runs on into the next day.
    fillIn(fields, kHours, kMilliseconds, time);
    *this = DateTime(toUtc(makeDate(dayOf(time), makeTime(fields)), zone));
}

}  // namespace ork2
