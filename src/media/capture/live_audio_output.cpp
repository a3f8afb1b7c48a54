/*
 * Queues live sound and hands it to the system's output, which calls pull for samples. Whole
 * buffers leave through finishBuffer, which also sets the stream's clock, so time follows what was
 * played and not what was queued. One lock guards the queue, the clock and the flags between
 * callers and the callback.
 */
#include "media/capture/live_audio_output.h"

#include <algorithm>

#include "foundation/clock.h"
#include "platform/host/audio.h"

LiveAudioOutput::LiveAudioOutput(int rate, int channels) : rate_(rate), channels_(channels) {
    const host::AudioPull onPull = [](void* self, void* frames, int count, double) {
        auto& output = *static_cast<LiveAudioOutput*>(self);
        return output.pull(static_cast<int16_t*>(frames), size_t(count) * output.channels_);
    };
    output_ = host::openAudioOutput(rate, channels, 16, onPull, this);
}

// The callback works on a bare pointer to this object, so the output is closed before the queue
// and the lock go.
LiveAudioOutput::~LiveAudioOutput() {
    host::closeAudioOutput(output_);
}

int32_t LiveAudioOutput::queueBuffer(std::vector<int16_t> samples, int32_t timestamp) {
    // Applies only when there is no output: the oldest buffers are then finished unheard until at
    // most this many milliseconds wait, and the clock and bufferDone go on.
    constexpr int32_t kMostUnheard = 500;
    const auto durationMs = int32_t(samples.size() / channels_ * 1000 / rate_);
    // Less than a whole millisecond is dropped, not queued.
    if (!durationMs) return 0;
    const std::lock_guard guard(lock_);
    buffers_.push_back({std::move(samples), durationMs, timestamp + durationMs});
    bufferedMs_ += durationMs;
    while (!output_ && bufferedMs_ > kMostUnheard) finishBuffer();  // nobody plays them, but time goes on
    host::wakeAudioOutput(output_);
    return durationMs;
}

int32_t LiveAudioOutput::bufferedMs() const {
    const std::lock_guard guard(lock_);
    return bufferedMs_;
}

void LiveAudioOutput::pause() {
    const std::lock_guard guard(lock_);
    paused_ = true;
}

void LiveAudioOutput::resume() {
    const std::lock_guard guard(lock_);
    paused_ = prebuffering_ = false;
    host::wakeAudioOutput(output_);
}

bool LiveAudioOutput::isPrebuffering() const {
    const std::lock_guard guard(lock_);
    return prebuffering_;
}

int32_t LiveAudioOutput::currentTime(bool advance) {
    const std::lock_guard guard(lock_);
    if (advance && !paused_ && momentAtBase_) {
        // If the last buffer ended at stream time 1020 and 5 ms have passed, this gives 1025.
        // While the first buffer after a gap plays there is no moment to count from, and the time
        // stands still.
        currentTime_ = timeBase_ + int32_t(millisecondsSince(*momentAtBase_));
    }
    return currentTime_;
}

bool LiveAudioOutput::pull(int16_t* samples, size_t count) {
    const std::lock_guard guard(lock_);
    // Taken before the loop, which may empty the queue: a call that plays the last samples still
    // counts as playing.
    const bool plays = !paused_ && !buffers_.empty();
    while (count && !paused_ && !buffers_.empty()) {
        const std::vector<int16_t>& from = buffers_.front().samples;
        const size_t taken = std::min(count, from.size() - played_);
        samples = std::copy_n(&from[played_], taken, samples);
        count -= taken;
        played_ += taken;
        if (played_ == from.size()) finishBuffer();
    }
    std::fill_n(samples, count, 0);
    return plays;
}

// The caller holds the lock, and there must be a buffer. Running dry sets prebuffering_ but does
// not pause; the owner has to do that before it queues more.
void LiveAudioOutput::finishBuffer() {
    bufferedMs_ -= buffers_.front().durationMs;
    timeBase_ = currentTime_ = buffers_.front().endTime;
    buffers_.pop_front();
    played_ = 0;
    prebuffering_ |= buffers_.empty();
    if (buffers_.empty()) {
        momentAtBase_.reset();
    } else {
        momentAtBase_ = Moment::now();
    }
    bufferDone.signal();
}
