#include "foundation/clock.h"

#include <unistd.h>

#include <cmath>
#include <ctime>
#include <thread>

#include "platform/host/clock.h"

uint64_t readMicroseconds() {
    return host::microseconds();
}

int32_t getMilliseconds() {
    return int32_t(host::microseconds() / 1000 & 0x7FFFFFFF);
}

double getTimeSince1970Ms() {
    return host::wallClockMs();
}

namespace {

struct ZoneOffsets {
    double standard = 0, daylightSaving = 0;  // ms, east positive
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

// Scripts ask several times for the same date, and no zone changes within a quarter of an hour.
const ZoneOffsets& offsetsForTime(double utcMs) {
    constexpr double quarterMs = 15 * 60 * 1000;
    constexpr double farthest = 1e16;  // beyond every date that scripts know
    thread_local double known = NAN;
    thread_local ZoneOffsets offsets;
    double quarter = std::floor(utcMs / quarterMs);
    if (quarter != known) {
        known = quarter;
        offsets =
            std::fabs(utcMs) <= farthest ? offsetsAt(time_t(quarter * quarterMs / 1000)) : ZoneOffsets();
    }
    return offsets;
}

}  // namespace

double tzOffsetForTime(double utcMs) {
    return offsetsForTime(utcMs).standard;
}

double dstOffsetForTime(double utcMs) {
    return offsetsForTime(utcMs).daylightSaving;
}

void sleepMilliseconds(int ms) {
    host::sleepMs(ms);
}

void yieldThread() {
    std::this_thread::yield();
}

int getCpuCount() {
    long count = sysconf(_SC_NPROCESSORS_ONLN);
    return count > 0 ? int(count) : 0;
}
