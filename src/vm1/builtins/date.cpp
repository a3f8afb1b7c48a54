/*
 * Keeps a script date as one double of UTC milliseconds in the object's native data. Getters and
 * setters turn it into local time, unless the method number carries kUtc, and take it apart with
 * TimeOfDay and the calendar functions. A setter is a function from a Change to a new time; the
 * set template reads the arguments, calls it, converts back to UTC and stores what clipTime lets
 * through. For times outside the calendar, field getters give NaN and the text is "Invalid Date".
 */
#include <algorithm>
#include <cmath>

#include "foundation/calendar.h"
#include "foundation/clock.h"
#include "foundation/numbers.h"
#include "foundation/strings/char_buffer.h"
#include "player/movie/movie.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// Date: an object with a time, in milliseconds since 1970 UTC. Only setters keep to the times that are valid;
// the constructor takes any number, and what has no year in the calendar reads as no date at all.
namespace {

constexpr uint32_t kUtc = 128;  // added to a method's number: the same in UTC

// The limit is 100,000,000 days on either side of 1970. NaN fails the comparison as well and stays
// NaN. Fractions are cut off towards zero: 1.9 becomes 1 and -1.9 becomes -1.
double clipTime(double ms) {
    constexpr double kFarthest = 8.64e15;
    return std::fabs(ms) <= kFarthest ? truncateToInteger(ms) + 0.0 : makeNaN();  // -0 becomes 0
}

// The result lies between 0 and modulus - 1 for negative values too: -1 by 24 leaves -1, which
// becomes 23.
int remainder(double value, double modulus) {
    const int result = truncToInt(safeFmod(value, modulus));
    return result < 0 ? result + int(modulus) : result;
}

struct TimeOfDay {
    double hours, minutes, seconds, milliseconds;

    // Rounding down keeps times before 1970 in the right unit: at -1 ms the minute is floor(-1 /
    // 60000) = -1, hence 59, and the milliseconds are 999.
    static TimeOfDay of(double ms) {
        return {double(remainder(std::floor((ms + 0.5) / kMsPerHour), 24)),
                double(remainder(std::floor(ms / kMsPerMinute), 60)),
                double(remainder(std::floor(ms / 1000), 60)), double(remainder(ms, 1000))};
    }
    // Fields are not held to their ranges: 25 hours give 90000000 ms, which runs on into the next
    // day. Each is truncated by itself, so 1.5 hours count as 1.
    double total() const {
        return truncateToInteger(milliseconds) +
               (truncateToInteger(hours) * kMsPerHour + truncateToInteger(minutes) * kMsPerMinute +
                truncateToInteger(seconds) * 1000);
    }
};

// Number of a day; months and days beyond their end run on into the next ones.
double makeDay(double year, double month, double date) {
    // Month 14 of 2020 is month 2 of 2021, and month -1 is month 11 of 2019: floor(month / 12)
    // gives the 1 or -1 that is added to the year.
    month = truncateToInteger(month);
    int monthOfYear = truncToInt(safeFmod(month, 12));
    if (monthOfYear < 0) monthOfYear += 12;
    // Catches a month that is no number: truncToInt makes the smallest integer of it, which is
    // still negative after 12 is added.
    if (monthOfYear < 0 || monthOfYear > 11) return makeNaN();
    const int32_t wholeYear = truncToInt(truncateToInteger(year) + std::floor(month / 12));
    // Dates count from 1, hence the - 1; date 0 is the last day of the month before.
    return dayFromYear(wholeYear) + daysBeforeMonth(wholeYear, monthOfYear) + truncateToInteger(date) - 1;
}

int32_t versionOf(const Ork1NativeCall& call) {
    return call.clip ? getMovieVersion(call.clip->movie) : call.machine().version();
}

Ork1Atom textOf(const Ork1NativeCall& call, double time) {
    CharBuffer text;
    const double x = localTime(time);
    if (isCalendarTime(x)) {
        constexpr char kDays[] = "SunMonTueWedThuFriSat", kMonths[] = "JanFebMarAprMayJunJulAugSepOctNovDec";
        const TimeOfDay clock = TimeOfDay::of(x);
        // The offset is what localTime has added, in minutes. For -210 the sign is '-', 210 / 60
        // is 3 and 210 % 60 is 30, which makes GMT-0330.
        const int offset = truncToInt((x - time) / kMsPerMinute), minutes = std::abs(offset);
        // The names stand in one string, three letters each: weekday 2 starts at character 6,
        // "Tue".
        text.format("%3 %3 %d %2:%2:%2 GMT%c%2%2 %d", kDays + 3 * weekdayFromTime(x),
                    kMonths + 3 * monthFromTime(x), dateFromTime(x), int(clock.hours), int(clock.minutes),
                    int(clock.seconds), offset < 0 ? '-' : '+', minutes / 60, minutes % 60, yearFromTime(x));
    } else {
        text.assign("Invalid Date");
    }
    return call.machine().text(text.text(), versionOf(call));
}

// --- Arguments

// The numbers up to the first argument that is undefined. Reading them may run scripts.
struct Numbers {
    static constexpr uint32_t kMost = 7;

    explicit Numbers(const Ork1NativeCall& call) {
        // An undefined argument ends the list even if others follow it, and arguments past the
        // seventh are not read. value() gives the default for those left out.
        while (count < std::min(call.argumentCount, kMost) && !call.arguments[count].isUndefined()) {
            values[count] = call.machine().toNumber(call.arguments[count]);
            ++count;
        }
    }
    double value(uint32_t i, double otherwise) const { return i < count ? values[i] : otherwise; }

    double values[kMost] = {};
    uint32_t count = 0;
};

// --- Making

double timeOfFields(const Numbers& fields) {
    // Needs at least a year and a month, which the callers check. Years below 100 get 1900 added,
    // negative ones too: 70 is 1970 and -1 is 1899. The date defaults to 1 and the time of day to
    // midnight.
    const double year = fields.values[0];
    const TimeOfDay clock{fields.value(3, 0), fields.value(4, 0), fields.value(5, 0), fields.value(6, 0)};
    return makeDay(year < 100 ? year + 1900 : year, fields.values[1], fields.value(2, 1)) * kMsPerDay +
           clock.total();
}

void construct(Ork1NativeCall& call) {
    // Without `new` the arguments are ignored and the current time comes back as text.
    if (!call.construct) {
        call.result = textOf(call, getTimeSince1970Ms());
        return;
    }
    constexpr int32_t kWholeFrom = 8;
    // Read before the object is looked at, since scripts run by the conversion may change it.
    const Numbers numbers(call);
    Ork1Object* const object = call.constructed();
    // The data of another class stays: a native that has run this script may be working on it.
    if (!object || (object->behind().nativeData && object->kind != kDateObject)) return;
    double time;
    // Also the case when the first argument is undefined, whatever follows it.
    if (numbers.count == 0) {
        time = getTimeSince1970Ms();
        if (versionOf(call) >= kWholeFrom) time = roundHalfUp(time);
    } else {
        // A single number is a UTC time already; two or more are fields of local time.
        time = numbers.count == 1 ? numbers.values[0] : utcTime(timeOfFields(numbers));
    }
    object->setNativeData(new double(time),
                          [](Ork1Object*, void* data) { delete static_cast<double*>(data); });
    object->kind = kDateObject;
}

void makeUtc(Ork1NativeCall& call) {
    // The fields count as UTC, so utcTime is not applied. Fewer than two numbers leave the result
    // unset.
    const Numbers numbers(call);
    if (numbers.count >= 2) call.result = call.machine().number(timeOfFields(numbers));
}

// --- Reading

double* timeOf(Ork1NativeCall& call) {
    Ork1Object* object = call.thisObject();
    // Only the kind tells that nativeData points to a double, so it is checked before the cast.
    return object && object->kind == kDateObject ? static_cast<double*>(object->behind().nativeData)
                                                 : nullptr;
}

double year(double ms) {
    return yearFromTime(ms);
}
double yearSince1900(double ms) {
    return yearFromTime(ms) - 1900.0;
}
double month(double ms) {
    return monthFromTime(ms);
}
double date(double ms) {
    return dateFromTime(ms);
}
double weekday(double ms) {
    return weekdayFromTime(ms);
}
template <double TimeOfDay::*field>
double part(double ms) {
    return TimeOfDay::of(ms).*field;
}

template <double (*read)(double ms)>
void get(Ork1NativeCall& call) {
    const double* time = timeOf(call);
    if (!time) return;
    // Method 130 is 128 + 2: it has the bit and reads the month in UTC, while method 2 reads it in
    // local time.
    const double x = call.method & kUtc ? *time : localTime(*time);
    call.result = call.machine().number(isCalendarTime(x) ? read(x) : makeNaN());
}

void getTime(Ork1NativeCall& call) {
    if (const double* time = timeOf(call)) call.result = call.machine().number(*time);
}

void getTimezoneOffset(Ork1NativeCall& call) {
    if (const double* time = timeOf(call)) {
        // UTC minus local time, so a place two hours ahead of UTC gives -120.
        call.result = call.machine().number((*time - localTime(*time)) / kMsPerMinute);
    }
}

void toString(Ork1NativeCall& call) {
    if (const double* time = timeOf(call)) call.result = textOf(call, *time);
}

// --- Setting. Each function makes a new time of the old one and the arguments.

struct Change {
    double x;  // the old time; it has a year
    const Numbers& numbers;
    int32_t version;

    double given(uint32_t i, double otherwise = makeNaN()) const { return numbers.value(i, otherwise); }
    double onDay(double year, double month, double date) const {
        // The time of day is kept. Before 1970 the remainder is negative: x = -1 leaves -1. From
        // version 8 on a day is added, which gives 86399999, the last millisecond of the chosen
        // day; older movies keep -1 and land on the day before.
        double time = safeFmod(x, kMsPerDay);
        if (time < 0 && version >= 8) time += kMsPerDay;
        return time + makeDay(year, month, date) * kMsPerDay;
    }
    // Rounding down finds the start of the day before 1970 as well: x = -1 gives -86400000.
    double at(const TimeOfDay& clock) const { return std::floor(x / kMsPerDay) * kMsPerDay + clock.total(); }
};

double setFullYear(const Change& change) {
    return change.onDay(change.given(0), change.given(1, monthFromTime(change.x)),
                        change.given(2, dateFromTime(change.x)));
}

double setYear(const Change& change) {
    const double year = change.given(0);
    // Only 0 to 99 move into the 1900s; a negative year stays as it is, unlike in timeOfFields.
    return change.onDay(year >= 0 && year <= 99 ? year + 1900 : year,
                        change.given(1, monthFromTime(change.x)), change.given(2, dateFromTime(change.x)));
}

double setMonth(const Change& change) {
    // A month that is missing or no number counts as January.
    const double month = isNaN(change.given(0)) ? 0 : change.given(0);
    const int32_t year = yearFromTime(change.x);
    int date = dateFromTime(change.x);
    const int32_t whole = truncToInt(month);
    // From version 7 on the old date is held to the length of the new month: 31 January 2023 set
    // to month 1 gives 59 - 31 = 28 February. Older movies run on to 3 March. A date passed as the
    // second argument is not held back.
    if (change.version >= 7 && whole >= 0 && whole <= 11) {
        date = std::min(date, daysBeforeMonth(year, whole + 1) - daysBeforeMonth(year, whole));
    }
    return change.onDay(year, month, change.given(1, date));
}

double setDate(const Change& change) {
    return change.onDay(yearFromTime(change.x), monthFromTime(change.x), change.given(0));
}

double setHours(const Change& change) {
    const TimeOfDay old = TimeOfDay::of(change.x);
    return change.at({change.given(0), change.given(1, old.minutes), change.given(2, old.seconds),
                      change.given(3, old.milliseconds)});
}

double setMinutes(const Change& change) {  // what is no number counts as the smallest integer
    const TimeOfDay old = TimeOfDay::of(change.x);
    // The smallest integer taken as minutes is about -1.29e14 ms, inside the limit of clipTime, so
    // the date moves some 4000 years back instead of becoming invalid.
    return change.at({old.hours, double(truncToInt(change.given(0, old.minutes))),
                      double(truncToInt(change.given(1, old.seconds))),
                      double(truncToInt(change.given(2, old.milliseconds)))});
}

double setSeconds(const Change& change) {
    const TimeOfDay old = TimeOfDay::of(change.x);
    return change.at({old.hours, old.minutes, change.given(0), change.given(1, old.milliseconds)});
}

double setMilliseconds(const Change& change) {
    const TimeOfDay old = TimeOfDay::of(change.x);
    return change.at({old.hours, old.minutes, old.seconds, change.given(0)});
}

template <double (*makeTime)(const Change& change)>
void set(Ork1NativeCall& call) {
    // The arguments come first: converting them may run scripts that replace the object's time,
    // and a pointer fetched earlier could then be stale.
    const Numbers numbers(call);
    double* time = timeOf(call);
    if (!time) return;
    const bool isUtc = call.method & kUtc;
    double x = isUtc ? *time : localTime(*time);
    // A date without a valid time stays invalid whichever field is set; setTime, which ignores the
    // old time, can give it one again.
    x = isCalendarTime(x) ? makeTime({x, numbers, versionOf(call)}) : makeNaN();
    *time = clipTime(isUtc ? x : utcTime(x));
    call.result = call.machine().number(*time);
}

void setTime(Ork1NativeCall& call) {
    const Numbers numbers(call);
    double* time = timeOf(call);
    if (!time) return;
    *time = clipTime(numbers.value(0, makeNaN()));
    call.result = call.machine().number(*time);
}

// What a method without a name does: a setter that sets nothing.
void storeAgain(Ork1NativeCall& call) {
    // The time still passes through clipTime, so a constructed time beyond the limit turns into
    // NaN here.
    double* time = timeOf(call);
    if (!time) return;
    const double x = localTime(*time);
    *time = clipTime(call.method < kUtc ? utcTime(x) : x);
    call.result = call.machine().number(*time);
}

// clang-format off
constexpr Ork1NativeMethod kMethods[] = {
    {0, get<year>},                       {kUtc + 0, get<year>},
    {1, get<yearSince1900>},              {kUtc + 1, get<yearSince1900>},
    {2, get<month>},                      {kUtc + 2, get<month>},
    {3, get<date>},                       {kUtc + 3, get<date>},
    {4, get<weekday>},                    {kUtc + 4, get<weekday>},
    {5, get<part<&TimeOfDay::hours>>},    {kUtc + 5, get<part<&TimeOfDay::hours>>},
    {6, get<part<&TimeOfDay::minutes>>},  {kUtc + 6, get<part<&TimeOfDay::minutes>>},
    {7, get<part<&TimeOfDay::seconds>>},  {kUtc + 7, get<part<&TimeOfDay::seconds>>},
    {8, get<part<&TimeOfDay::milliseconds>>}, {kUtc + 8, get<part<&TimeOfDay::milliseconds>>},
    {9, set<setFullYear>},                {kUtc + 9, set<setFullYear>},
    {10, set<setMonth>},                  {kUtc + 10, set<setMonth>},
    {11, set<setDate>},                   {kUtc + 11, set<setDate>},
    {12, set<setHours>},                  {kUtc + 12, set<setHours>},
    {13, set<setMinutes>},                {kUtc + 13, set<setMinutes>},
    {14, set<setSeconds>},                {kUtc + 14, set<setSeconds>},
    {15, set<setMilliseconds>},           {kUtc + 15, set<setMilliseconds>},
    {16, getTime},
    {17, setTime},
    {18, getTimezoneOffset},
    {19, toString},                       {kUtc + 19, toString},
    {20, set<setYear>},                   {kUtc + 20, set<setYear>},
    {256, construct},
    {257, makeUtc},
};
// clang-format on

}  // namespace

const Ork1NativeClass dateClass{103, kMethods, storeAgain};
