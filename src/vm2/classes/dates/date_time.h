#pragma once

#include <array>
#include <string>
#include <string_view>

#include "foundation/numbers.h"

namespace ork2 {

// The value of a Date: whole milliseconds since 1970 in UTC, at most 8.64e15 either way, or NaN.
class DateTime {
  public:
    enum class Zone { kLocal, kUtc };
    enum Field { kYear, kMonth, kDate, kHours, kMinutes, kSeconds, kMilliseconds, kFieldCount };
    using Fields = std::array<double, kFieldCount>;

    // Scripts of the core library pass these numbers.
    enum class Form { kFull, kDate, kTime, kLocale, kLocaleDate, kLocaleTime, kUtc };

    DateTime() = default;
    explicit DateTime(double time);  // what lies beyond the limits is NaN
    static DateTime now();

    // Neither is limited. Years below 100 count from 1900; a text that is no date gives NaN.
    static double compose(const Fields& fields, Zone zone);
    static double parse(std::u16string_view text);

    double time() const { return time_; }
    bool isValid() const { return !isNaN(time_); }

    // NaN for an invalid date.
    double get(Field field, Zone zone) const;
    double weekday(Zone zone) const;   // Sunday is 0
    double getTimezoneOffset() const;  // minutes, west positive

    // Each takes its own fields; one that is NaN keeps its value. A year makes an invalid date valid.
    void setDatePart(Fields fields, Zone zone);
    void setTimePart(Fields fields, Zone zone);

    std::string format(Form form) const;

  private:
    struct Parts {
        Fields fields = {};
        double weekday = 0;
    };

    double in(Zone zone) const;
    const Parts& partsIn(Zone zone) const;  // of a valid date

    double time_ = makeNaN();
};

}  // namespace ork2
