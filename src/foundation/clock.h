#pragma once

#include <cstdint>

// The clocks of the player, over the platform's (platform/host/clock.h), and the rules of the local time
// zone. Any thread may call them.

constexpr uint64_t kTicksPerSecond = 1000000;

uint64_t readMicroseconds();  // never runs backwards

// Milliseconds of the same clock in 31 bits: they wrap after 24.8 days, so compare two readings only by
// (now - then) & 0x7FFFFFFF. What must outlast that, or wait longer, uses readMicroseconds.
int32_t getMilliseconds();

double getTimeSince1970Ms();  // wall clock, UTC

// What local time is ahead of UTC at the moment `utcMs`, in milliseconds, east positive: the zone's standard
// offset, and what daylight saving adds to it then.
double tzOffsetForTime(double utcMs);
double dstOffsetForTime(double utcMs);

void sleepMilliseconds(int ms);

int getCpuCount();  // 0 when unknown
