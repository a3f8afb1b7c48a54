#include "foundation/clock.h"

#include <unistd.h>

#include <cmath>
#include <ctime>

#include "platform/host/clock.h"

uint64_t readMicroseconds() {
    return host::microseconds();
}

Moment Moment::now() {
    return Moment(int64_t(host::microseconds() / 1000));
}

double getTimeSince1970Ms() {
    return host::wallClockMs();
}

namespace {

struct ZoneOffsets {
    double standard = 0, daylightSaving = 0;  // ms, east positive

    bool operator==(const ZoneOffsets&) const = default;
};

ZoneOffsets offsetsAt(time_t utc) {
    ZoneOffsets offsets;
    tm local;
    if (!localtime_r(&utc, &local)) {
        return offsets;
    }
    // Read as standard time, the UTC clock face lies the standard offset away. Daylight saving is what is
    // left: not always an hour, and in Ireland it is winter time that is flagged.
    double gap = 0;
    if (local.tm_isdst > 0) {
        tm face;
        gmtime_r(&utc, &face);
        face.tm_isdst = 0;
        gap = double(local.tm_gmtoff) - double(utc - mktime(&face));
    }
    offsets.daylightSaving = gap * 1000;
    offsets.standard = double(local.tm_gmtoff) * 1000 - offsets.daylightSaving;
    return offsets;
}

// The offsets at the starts of periods of one length; the last answers are kept, for the library is slow.
template <int64_t seconds, size_t kept>
ZoneOffsets offsetsAtStartOf(int64_t period) {
    thread_local struct {
        int64_t period = INT64_MIN;
        ZoneOffsets offsets;
    } known[kept];
    auto& entry = known[uint64_t(period) % kept];
    if (entry.period != period) entry = {period, offsetsAt(time_t(period * seconds))};
    return entry.offsets;
}

enum class Wanted { kBoth, kStandard };

// No zone changes and changes back within a fortnight, and none changes inside a minute.
ZoneOffsets offsetsForTime(double utcMs, Wanted wanted) {
    constexpr int64_t kMinute = 60, kFortnight = 14 * 24 * 3600;
    constexpr double kFarthest = 1e16;  // beyond every date that scripts know
    thread_local struct {  // the last fortnight without a change: dates that are read together are near
        double start = 0, end = 0;
        ZoneOffsets offsets;
    } last;
    if (utcMs >= last.start && utcMs < last.end) return last.offsets;
    if (!(std::fabs(utcMs) <= kFarthest)) return {};
    const auto fortnight = int64_t(std::floor(utcMs / (kFortnight * 1000)));
    const ZoneOffsets first = offsetsAtStartOf<kFortnight, 64>(fortnight);
    const ZoneOffsets next = offsetsAtStartOf<kFortnight, 64>(fortnight + 1);
    if (first == next) {
        last = {double(fortnight * kFortnight) * 1000, double((fortnight + 1) * kFortnight) * 1000, first};
        return first;
    }
    if (wanted == Wanted::kStandard && first.standard == next.standard) return first;
    return offsetsAtStartOf<kMinute, 4>(int64_t(std::floor(utcMs / (kMinute * 1000))));
}

}  // namespace

double tzOffsetForTime(double utcMs) {
    return offsetsForTime(utcMs, Wanted::kStandard).standard;
}

double dstOffsetForTime(double utcMs) {
    return offsetsForTime(utcMs, Wanted::kBoth).daylightSaving;
}

void sleepMilliseconds(int ms) {
    host::sleepMs(ms);
}

int getCpuCount() {
    long count = sysconf(_SC_NPROCESSORS_ONLN);
    return count > 0 ? int(count) : 0;
}
