#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/host/device_place.h"

// Sound out and in. Any thread; an output or an input is used by one at a time.
namespace host {

// Fills `frames` with the next `count` frames, all of them: unsigned 8-bit or signed 16-bit samples, channels
// side by side. Called on the output's own thread. `latencyMs`: how long until the first of them is heard.
// False: nothing plays. After some seconds of that the output closes its device and asks no more.
typedef bool (*AudioPull)(void* arg, void* frames, int count, double latencyMs);

// Several may be open. On a machine that cannot play, the frames are asked for at the same pace and dropped,
// so movies keep their time. Null: the system gives no more threads.
struct AudioOutput;
AudioOutput* openAudioOutput(int rate, int channels, int bits, AudioPull pull, void* arg);

void wakeAudioOutput(AudioOutput* output);  // something plays from now on

// No pull runs when this returns, so the caller must not hold a lock that the pull takes.
void closeAudioOutput(AudioOutput* output);

// The names of what can record; the desktop's default is the first. A sound server may take its time to tell:
// only who asks `afresh`, or as the very first, waits for that. All others get what was found last.
std::vector<std::string> audioInputs(bool afresh = false);

// 16-bit mono at that rate. Null: it cannot be had.
struct AudioInput;
AudioInput* openAudioInput(const DevicePlace& place, int rate);
void closeAudioInput(AudioInput* input);
// The count of samples read: 0 when none came in time, -1 when the device is gone.
int readAudioInput(AudioInput* input, int16_t* samples, int count, int waitMs);

}  // namespace host
