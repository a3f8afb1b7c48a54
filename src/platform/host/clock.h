#pragma once

#include <cstdint>

// Time, for any thread.
namespace host {

// A steady clock that every process of this machine shares; it never runs backwards.
uint64_t microseconds();

// Milliseconds since the start of 1970, UTC. The user may set this clock at any time.
double wallClockMs();

void sleepMs(int ms);

// Stores 1 into `flag` once, `ms` from now, also while the main thread is busy. After `stopAlarm` the flag is
// never touched again; every alarm must be stopped, whether it went off or not.
struct Alarm;
Alarm* startAlarm(int ms, int32_t* flag);
void stopAlarm(Alarm* alarm);

}  // namespace host
