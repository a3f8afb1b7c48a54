#pragma once

#include <compare>
#include <cstdint>

// The clocks of the player, over the platform's (platform/host/clock.h), and the rules of the local time
// zone. Any thread may call them.

constexpr uint64_t kTicksPerSecond = 1000000;

uint64_t readMicroseconds();  // never runs backwards

// A moment of the same clock. It is no number: what can be asked is how many milliseconds lie between two,
// and that is right however long the computer has been on.
class Moment {
  public:
    Moment() = default;  // when the computer started: long ago
    static Moment now();

    friend int64_t operator-(Moment later, Moment earlier) {
        return later.milliseconds_ - earlier.milliseconds_;
    }
    Moment operator+(int64_t milliseconds) const { return Moment(milliseconds_ + milliseconds); }
    auto operator<=>(const Moment&) const = default;

    // For media messages, which tell time by wrapping numbers: only the difference of two has a meaning.
    int32_t timestamp() const { return int32_t(milliseconds_); }

  private:
    explicit Moment(int64_t milliseconds) : milliseconds_(milliseconds) {}

    int64_t milliseconds_ = 0;
};

inline int64_t millisecondsSince(Moment then) {
    return Moment::now() - then;
}

double getTimeSince1970Ms();  // wall clock, UTC

// What local time is ahead of UTC at the moment `utcMs`, in milliseconds, east positive: the zone's standard
// offset, and what daylight saving adds to it then.
double tzOffsetForTime(double utcMs);
double dstOffsetForTime(double utcMs);

void sleepMilliseconds(int ms);

int getCpuCount();  // 0 when unknown
