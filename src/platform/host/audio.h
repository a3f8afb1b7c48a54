#pragma once

// Sound out. Main thread only, but for the pulls.
namespace host {

// Fills `frames` with the next `count` frames, all of them: unsigned 8-bit or signed 16-bit samples, channels
// side by side. Called on the output's own thread. `latencyMs`: how long until the first of them is heard.
typedef void (*AudioPull)(void* arg, void* frames, int count, double latencyMs);

// Several may be open. Never fails: on a machine that cannot play, the frames are asked for at the same pace
// and dropped, so movies keep their time.
struct AudioOutput;
AudioOutput* openAudioOutput(int rate, int channels, int bits, AudioPull pull, void* arg);

// No pull runs when this returns, so the caller must not hold a lock that the pull takes.
void closeAudioOutput(AudioOutput* output);

}  // namespace host
