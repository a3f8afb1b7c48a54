#include "media/sound/mixer/script_sound.h"

#include <algorithm>
#include <utility>

#include "media/sound/mixer/voice_rate.h"

// --- SoundData

SoundData::SoundData() = default;

SoundData::SoundData(std::shared_ptr<const SoundDefinition> embedded)
    : definition(std::move(embedded)),
      blocks_{definition->sound},
      frames_(definition->sound.sampleCount),
      isComplete_(true) {}

void SoundData::append(std::span<const uint8_t> piece) {
    unframed_.insert(unframed_.end(), piece.begin(), piece.end());
    takeFrames(true);
}

void SoundData::finish() {
    if (!std::exchange(isComplete_, true)) takeFrames(false);
}

void SoundData::takeFrames(bool mayGrow) {
    constexpr size_t kBlockBytes = 16384;  // the audio thread copies a block at a time
    std::span<const uint8_t> rest = unframed_, frame;
    do {
        std::vector<uint8_t> block;
        while (block.size() < kBlockBytes && !(frame = finder_.next(rest, mayGrow)).empty()) {
            const Mp3FrameHeader& header = finder_.header();
            if (header.layer != 3) continue;
            block.insert(block.end(), frame.begin(), frame.end());
            frames_ += double(header.samples) * kMixRate / header.sampleRate;
        }
        if (!block.empty())
            blocks_.push_back({.format = kStereo44k, .data = bytes_.emplace_back(std::move(block))});
    } while (!frame.empty());
    unframed_.erase(unframed_.begin(), unframed_.end() - ptrdiff_t(rest.size()));
}

// --- SoundDataSource

std::unique_ptr<SoundDataSource> SoundDataSource::make(std::shared_ptr<SoundData> data, int64_t start44,
                                                       int32_t plays, Pace pace) {
    auto source = std::make_unique<SoundDataSource>();
    source->decoder_ = createMixedDecoder(data->format());
    if (!source->decoder_) return nullptr;
    source->position_ = source->start_ = std::min<int64_t>(start44 >> data->format().rateShift(), INT32_MAX);
    source->data_ = std::move(data);
    source->pace_ = pace;
    source->playsLeft_ = plays;
    if (source->data_->isComplete()) source->rewind();  // a long way in is not the audio thread's to go
    return source;
}

void SoundDataSource::rewind() {
    position_ = start_;
    if (start_ >= data_->frames()) return;
    decoder_->begin(data_->blocks_[0], true);
    decoder_->decode(nullptr, int32_t(start_));
    nextBlock_ = 1;
}

int32_t SoundDataSource::decodeWhatIsThere(uint8_t* output, int32_t frames) {
    frames = int32_t(std::clamp<int64_t>(data_->frames() - position_, 0, frames));
    if (!frames) return 0;
    if (!nextBlock_) rewind();
    int32_t done = 0;
    for (;;) {
        done += decoder_->decode(output + done * data_->format().frameBytes(), frames - done);
        if (done == frames || nextBlock_ == data_->blocks_.size()) break;
        decoder_->begin(data_->blocks_[nextBlock_++], false);
    }
    position_ += done;
    return done;
}

int32_t SoundDataSource::decode(void* output, int32_t frames) {
    if (hasEnded || (pace_ == kBuffered && data_->isBuffering())) return 0;
    int32_t done = 0;
    for (;;) {
        done += decodeWhatIsThere(static_cast<uint8_t*>(output) + done * data_->format().frameBytes(),
                                  frames - done);
        if (done == frames) break;
        if (!data_->isComplete()) {
            if (pace_ == kBuffered) data_->startBuffering();
            break;
        }
        // A round that gave nothing would give nothing again.
        hasEnded = playsLeft_-- <= 1 || position_ == start_;
        if (hasEnded) break;
        framesInRound = position_ - start_;
        rewind();
    }
    return done;
}

// --- DynamicSource

int32_t DynamicSource::decode(void* output, int32_t frames) {
    const auto count = ptrdiff_t(std::min(samples.size(), 2 * size_t(frames)));
    std::copy_n(samples.begin(), count, static_cast<int16_t*>(output));
    samples.erase(samples.begin(), samples.begin() + count);
    hasEnded = isFinished && samples.empty();
    return int32_t(count / 2);
}

// --- SoundExtractor

SoundExtractor::SoundExtractor(const std::shared_ptr<SoundData>& data, int64_t start44)
    : toSkip_(2 * size_t(start44 % (1 << data->format().rateShift()))) {
    channel_.sound.format = data->format();
    channel_.source = SoundDataSource::make(data, start44, 1, SoundDataSource::kAtOnce);
}

std::span<const int16_t> SoundExtractor::next(int32_t mostFrames) {
    if (rest_.empty() && channel_.source) {
        channel_.mixedInBuffer = 0;
        produceFrames(channel_, buffer_);
        rest_ =
            std::span(buffer_).first(2 * size_t(channel_.mixedInBuffer) << channel_.sound.format.rateShift());
        if (!rest_.empty()) rest_ = rest_.subspan(std::exchange(toSkip_, 0));
    }
    const std::span<const int16_t> part = rest_.first(std::min(rest_.size(), 2 * size_t(mostFrames)));
    rest_ = rest_.subspan(part.size());
    return part;
}
