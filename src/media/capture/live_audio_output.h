#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <vector>

#include "foundation/clock.h"
#include "foundation/platform_thread.h"

namespace host {
struct AudioOutput;
}

// An output of its own for live sound, beside the mixer: a queue of buffers of 16-bit samples. It begins
// paused, and is silent while it is paused or has nothing. Any thread.
class LiveAudioOutput {
  public:
    LiveAudioOutput(int rate, int channels);
    ~LiveAudioOutput();

    // `timestamp`: the stream's time at the first sample. Answers the milliseconds queued.
    int32_t queueBuffer(std::vector<int16_t> samples, int32_t timestamp);
    int32_t bufferedMs() const;

    void pause();
    void resume();
    bool isPrebuffering() const;  // not resumed since it began, or since it last ran dry

    int32_t currentTime(bool advance);  // of the stream, as it is heard; without `advance` the last answer

    PlatformEvent bufferDone;

  private:
    struct Buffer {
        std::vector<int16_t> samples;
        int32_t durationMs, endTime;
    };

    bool pull(int16_t* samples, size_t count);
    void finishBuffer();

    const int rate_, channels_;
    mutable std::mutex lock_;
    std::deque<Buffer> buffers_;
    size_t played_ = 0;  // samples of the first
    int32_t bufferedMs_ = 0;
    bool paused_ = true, prebuffering_ = true;
    int32_t currentTime_ = 0;
    int32_t timeBase_ = 0;                // of the stream, when the last buffer ended
    std::optional<Moment> momentAtBase_;  // none after a gap
    host::AudioOutput* output_;
};
