/*
 * Cuts arriving MP3 bytes into blocks of whole frames, decodes sounds from a given start for the
 * mixer, and reads them out piece by piece. `append` and `finish` put blocks at the back of a
 * deque that the sources share, while `makeRoom` drops old ones at its front. Block numbers
 * therefore count from the sound's start, and `blocksGone_` turns them into places in the deque. A
 * source goes from block to block in `decodeWhatIsThere`; `decode` adds the repeated plays and the
 * waiting for data.
 */
#include "media/sound/mixer/script_sound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "media/sound/mixer/voice_rate.h"

// --- SoundData

SoundData::SoundData() = default;

SoundData::SoundData(std::shared_ptr<const SoundDefinition> embedded)
    : definition(std::move(embedded)),
      blocks_{
          Block{.sound = definition->sound, .bytes = nullptr, .end = double(definition->sound.sampleCount)}},
      frames_(definition->sound.sampleCount),
      isComplete_(true) {}

void SoundData::append(std::span<const uint8_t> piece) {
    const double before = frames_;
    unframed_.insert(unframed_.end(), piece.begin(), piece.end());
    takeFrames(true);
    withoutFrame_ = frames_ > before ? 0 : withoutFrame_ + piece.size();
}

void SoundData::finish() {
    // The flag is set before its old value is tested, so a second call, or one for an embedded
    // sound, does nothing.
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
            // The length is in frames of the mixer's rate and keeps its fraction: 1152 samples at
            // 48000 Hz make 1058.4.
            frames_ += double(header.samples) * kMixRate / header.sampleRate;
        }
        // Only a finder without a further frame leaves the block empty, so this goes to the loop's
        // condition and ends it.
        if (block.empty()) continue;
        const auto bytes = std::make_shared<const std::vector<uint8_t>>(std::move(block));
        // `data` is a view into `bytes`, so the block has to hold both.
        blocks_.push_back({.sound = {.format = kStereo44k, .data = *bytes}, .bytes = bytes, .end = frames_});
        byteCount_ += bytes->size();
    } while (!frame.empty());
    // `rest` is a view of the tail of `unframed_`, so the used bytes go only after the last frame
    // has been copied.
    unframed_.erase(unframed_.begin(), unframed_.end() - ptrdiff_t(rest.size()));
}

bool SoundData::makeRoom() {
    if (hasKnownLength) return true;
    forgetHeard();
    return byteCount_ < mostBytes;
}

// Drops blocks that the slowest registered source has left more than `keptFrames` behind. A source
// that has not begun counts 0 and so keeps everything, and without sources nothing goes either.
void SoundData::forgetHeard() {
    std::erase_if(heardBlocks_, [](const auto& each) { return each.expired(); });
    size_t heard = heardBlocks_.empty() ? 0 : SIZE_MAX;
    for (const auto& each : heardBlocks_) {
        if (const auto count = each.lock()) heard = std::min(heard, *count);
    }
    if (heard <= blocksGone_) return;
    // The end of the block that the slowest source began last: with `heard` 5 and 2 blocks gone it
    // is `blocks_[2]`. The loop stops there at the latest if `keptFrames` is not negative, so the
    // deque does not run empty.
    const double heardFrames = blocks_[heard - blocksGone_ - 1].end;
    while (heardFrames - blocks_.front().end > keptFrames) {
        framesGone_ = blocks_.front().end;
        byteCount_ -= blocks_.front().bytes->size();
        ++blocksGone_;
        blocks_.pop_front();
    }
}

// --- SoundDataSource

std::unique_ptr<SoundDataSource> SoundDataSource::make(std::shared_ptr<SoundData> data, int64_t start44,
                                                       int32_t plays, Pace pace) {
    auto source = std::make_unique<SoundDataSource>();
    source->decoder_ = createMixedDecoder(data->format());
    if (!source->decoder_) return nullptr;
    // The start arrives at 44100 Hz and is kept at the format's rate: a shift of 1 turns 44100
    // into 22050.
    source->position_ = source->start_ = std::min<int64_t>(start44 >> data->format().rateShift(), INT32_MAX);
    if (pace == kBuffered && !data->isComplete()) data->heardBlocks_.push_back(source->nextBlock_);
    source->data_ = std::move(data);
    source->pace_ = pace;
    source->playsLeft_ = plays;
    if (source->data_->isComplete()) source->rewind();  // a long way in is not the audio thread's to go
    return source;
}

// Begins shortly before the start, for the beginning may be hours away. The samples stay the same if the
// decoder also gets the MP3 frames from which the first one takes data, the 255 before it at most, and begins
// at a whole sample of the mixer: MP3 frames end at fifths of one.
void SoundDataSource::rewind() {
    constexpr int64_t kLead = 10 * kMixRate;
    position_ = start_;
    if (start_ >= data_->frames()) return;
    const auto& blocks = data_->blocks_;
    // The first block that ends no earlier than ten seconds before the start.
    auto first = std::ranges::lower_bound(blocks, double(start_ - kLead), {}, &SoundData::Block::end);
    const auto begin = [&] { return first == blocks.begin() ? data_->framesGone_ : std::prev(first)->end; };
    while (first != blocks.begin() && std::abs(std::remainder(begin(), 1)) > 0.1) --first;
    *nextBlock_ = data_->blocksGone_ + size_t(first - blocks.begin());
    beginBlock(true);
    // Decodes up to the start without output. The difference is negative when the start itself is
    // already gone, and then nothing is skipped.
    decoder_->decode(nullptr, int32_t(std::max<int64_t>(start_ - std::llround(begin()), 0)));
}

void SoundDataSource::beginBlock(bool restart) {
    *nextBlock_ = std::max(*nextBlock_, data_->blocksGone_);
    // The maximum above takes a source whose next block has been dropped to the oldest one left;
    // without it this index would wrap around.
    const SoundData::Block& block = data_->blocks_[*nextBlock_ - data_->blocksGone_];
    ++*nextBlock_;
    SoundBufferInfo sound = block.sound;
    sound.isLast = data_->isComplete() && *nextBlock_ == data_->blockCount();
    decoder_->begin(sound, restart);
    bytes_ = block.bytes;  // only now may the last ones go
}

int32_t SoundDataSource::decodeWhatIsThere(uint8_t* output, int32_t frames) {
    frames = int32_t(std::clamp<int64_t>(data_->frames() - position_, 0, frames));
    if (!frames) return 0;
    // A source made while the file was loading has not begun any block yet.
    if (!*nextBlock_) rewind();
    int32_t done = 0;
    for (;;) {
        done += decoder_->decode(output + done * data_->format().frameBytes(), frames - done);
        // The decoder gives less than asked when its block is used up, so the next one follows
        // without a restart.
        if (done == frames || *nextBlock_ == data_->blockCount()) break;
        beginBlock(false);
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
            // Running dry once sets a mark that lies `bufferTimeMs` further on, so playing does
            // not resume with every small piece.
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
    // Two samples make one frame, and what is missing is left to the caller to see from the
    // returned count.
    std::copy_n(samples.begin(), count, static_cast<int16_t*>(output));
    samples.erase(samples.begin(), samples.begin() + count);
    hasEnded = isFinished && samples.empty();
    return int32_t(count / 2);
}

// --- SoundExtractor

// Raising the rate looks back, and does so buffer by buffer. Whoever reads piece by piece gets the samples
// that one reading gives, because each begins with a buffer of that one, and not with the first that it
// needs.
SoundExtractor::SoundExtractor(const std::shared_ptr<SoundData>& data, int64_t start44) {
    const bool looksBack = data->format().rateShift();
    // A start at 2.5 buffers begins at buffer 1, and `toSkip_` then covers 1.5 buffers.
    const int64_t from44 =
        looksBack ? std::max<int64_t>(start44 / kFramesPerBuffer - 1, 0) * kFramesPerBuffer : start44;
    toSkip_ = 2 * size_t(start44 - from44);
    channel_.sound.format = data->format();
    channel_.source = SoundDataSource::make(data, from44, 1, SoundDataSource::kAtOnce);
}

std::span<const int16_t> SoundExtractor::next(int32_t mostFrames) {
    while (rest_.empty() && channel_.source) {
        channel_.mixedInBuffer = 0;
        produceFrames(channel_, buffer_);
        // `mixedInBuffer` counts at the format's rate: 1000 frames with a shift of 1 are 4000
        // samples here. The view lies in `buffer_`, so a returned part holds only until a later
        // call fills that again.
        rest_ =
            std::span(buffer_).first(2 * size_t(channel_.mixedInBuffer) << channel_.sound.format.rateShift());
        if (rest_.empty()) break;
        // The skip may use up a whole buffer, and then the loop fetches another.
        const size_t skipped = std::min(toSkip_, rest_.size());
        rest_ = rest_.subspan(skipped);
        toSkip_ -= skipped;
    }
    const std::span<const int16_t> part = rest_.first(std::min(rest_.size(), 2 * size_t(mostFrames)));
    rest_ = rest_.subspan(part.size());
    return part;
}
