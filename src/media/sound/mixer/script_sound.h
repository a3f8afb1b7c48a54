// Sounds that scripts of the second machine play: embedded ones, MP3 files while they arrive, and samples
// that a script makes up. Whoever touches one that a channel plays holds the sound lock.
#pragma once

#include <deque>
#include <vector>

#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/mix_pass.h"
#include "media/sound/mp3/frame_header.h"

// What a Sound object has of its sound so far.
class SoundData {
  public:
    SoundData();  // an MP3 file, to be appended
    explicit SoundData(std::shared_ptr<const SoundDefinition> embedded);

    void append(std::span<const uint8_t> piece);
    void finish();

    SoundFormat format() const { return blocks_.empty() ? kStereo44k : blocks_[0].format; }
    int64_t frames() const { return int64_t(frames_); }  // at the format's rate
    double durationMs() const { return frames_ * (1 << format().rateShift()) * 1000 / kMixRate; }
    bool isComplete() const { return isComplete_; }

    // Channels wait from now until `bufferTimeMs` more are there.
    void startBuffering() { resumeAtMs_ = durationMs() + bufferTimeMs; }
    bool isBuffering() const { return !isComplete_ && durationMs() < resumeAtMs_; }

    const std::shared_ptr<const SoundDefinition> definition;  // or null
    double bufferTimeMs = 0;

    static constexpr SoundFormat kStereo44k{0x2F};

  private:
    friend class SoundDataSource;

    void takeFrames(bool mayGrow);

    std::vector<SoundBufferInfo> blocks_;
    std::deque<std::vector<uint8_t>> bytes_;  // of the blocks of a file: whole frames
    std::vector<uint8_t> unframed_;
    Mp3FrameFinder finder_;
    double frames_ = 0, resumeAtMs_ = 0;
    bool isComplete_ = false;
};

// Goes through a sound from `start44` to its end, `plays` times.
class SoundDataSource final : public SampleSource {
  public:
    enum Pace { kBuffered, kAtOnce };
    // Null: the format has no decoder.
    static std::unique_ptr<SoundDataSource> make(std::shared_ptr<SoundData> data, int64_t start44,
                                                 int32_t plays, Pace pace);

    int32_t decode(void* output, int32_t frames) override;

  private:
    void rewind();
    int32_t decodeWhatIsThere(uint8_t* output, int32_t frames);

    std::shared_ptr<SoundData> data_;
    std::unique_ptr<AudioDecoder> decoder_;
    Pace pace_ = kBuffered;
    int64_t start_ = 0, position_ = 0;
    int32_t playsLeft_ = 1;
    size_t nextBlock_ = 0;
};

// Stereo frames at 44100 Hz that a script supplies ahead of the mixer.
class DynamicSource final : public SampleSource {
  public:
    int32_t decode(void* output, int32_t frames) override;

    std::deque<int16_t> samples;
    bool isFinished = false;  // no more will come
};

// Reads a sound as the mixer would give it: stereo at 44100 Hz.
class SoundExtractor {
  public:
    SoundExtractor(const std::shared_ptr<SoundData>& data, int64_t start44);

    std::span<const int16_t> next(int32_t mostFrames);  // empty: no more is there

  private:
    SoundChannel channel_;
    MixBuffer buffer_;
    std::span<const int16_t> rest_;
    size_t toSkip_;  // samples between a frame of the sound and the start
};
