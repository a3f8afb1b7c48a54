// Sounds that scripts play: embedded ones of the second machine, MP3 files of both while they arrive, and
// samples that a script makes up. Whoever touches one that a channel plays holds the sound lock.
#pragma once

#include <deque>
#include <vector>

#include "media/sound/mixer/channel.h"
#include "media/sound/mixer/mix_pass.h"
#include "media/sound/mp3/frame_header.h"

// What a Sound object has of its sound so far. A file whose length nobody knows may have no end. So of that,
// what was heard long ago goes, and whoever asks for it gets the oldest that is left; and its sender waits
// when it is far ahead of the listeners.
class SoundData {
  public:
    SoundData();  // an MP3 file, to be appended
    explicit SoundData(std::shared_ptr<const SoundDefinition> embedded);

    void append(std::span<const uint8_t> piece);
    void finish();
    bool makeRoom();  // false: there is none before more has been heard

    SoundFormat format() const { return blocks_.empty() ? kStereo44k : blocks_[0].sound.format; }
    int64_t frames() const { return int64_t(frames_); }  // at the format's rate
    double framePeriodMs() const { return frames_ ? finder_.header().durationMs() : 0; }  // of an MP3 file
    double durationMs() const { return frames_ * (1 << format().rateShift()) * 1000 / kMixRate; }
    bool isComplete() const { return isComplete_; }
    // No more than a tag can hold lies before or between frames. What is empty may have no end.
    bool isNoSound() const { return withoutFrame_ > 300 << 20; }

    // Channels wait from now until `bufferTimeMs` more are there.
    void startBuffering() { resumeAtMs_ = durationMs() + bufferTimeMs; }
    bool isBuffering() const { return !isComplete_ && durationMs() < resumeAtMs_; }

    const std::shared_ptr<const SoundDefinition> definition;  // or null
    double bufferTimeMs = 0;
    bool hasKnownLength = false;                // of a file
    double keptFrames = 2.0 * 3600 * kMixRate;  // behind the last listener, for those that go back
    size_t mostBytes = 512 << 20;

    static constexpr SoundFormat kStereo44k{0x2F};

  private:
    friend class SoundDataSource;

    struct Block {
        SoundBufferInfo sound;
        std::shared_ptr<const std::vector<uint8_t>> bytes;  // of a file: whole frames
        double end = 0;                                     // in frames since the sound's start
    };

    void takeFrames(bool mayGrow);
    void forgetHeard();
    size_t blockCount() const { return blocksGone_ + blocks_.size(); }

    std::deque<Block> blocks_;
    size_t blocksGone_ = 0;  // before these
    double framesGone_ = 0;
    size_t byteCount_ = 0;                                  // of the file, in the blocks that are left
    std::vector<std::weak_ptr<const size_t>> heardBlocks_;  // a count for each channel, while it loads
    std::vector<uint8_t> unframed_;
    size_t withoutFrame_ = 0;  // bytes, since the last one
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
    void beginBlock(bool restart);
    int32_t decodeWhatIsThere(uint8_t* output, int32_t frames);

    std::shared_ptr<SoundData> data_;
    std::unique_ptr<AudioDecoder> decoder_;
    Pace pace_ = kBuffered;
    int64_t start_ = 0, position_ = 0;
    int32_t playsLeft_ = 1;
    const std::shared_ptr<size_t> nextBlock_ = std::make_shared<size_t>(0);  // counted from the sound's start
    std::shared_ptr<const std::vector<uint8_t>> bytes_;                      // that the decoder reads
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
    size_t toSkip_;  // samples that come before the start
};
