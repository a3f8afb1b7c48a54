/*
 * Decodes Layer III data on demand into the format that the sound declares. Each request first
 * drains what is ready, and only then is the next frame decoded, as samples_ holds a single one.
 * If a frame's rate or channels differ from the declared ones, samples go through the resampler
 * instead of straight out. Skips gather in pendingSkip_, counted in output frames, and are settled
 * when sound is next asked for.
 */
#include "media/sound/mp3/mp3_audio_decoder.h"

#include <algorithm>
#include <utility>

void Mp3AudioDecoder::begin(const SoundBufferInfo& source, bool restart) {
    format_ = source.format;
    owesEnd_ = source.isLast;
    if (restart) {
        skipsDelay_ = true;
        rest_ = source.data;
        finder_ = Mp3FrameFinder();
        engine_.restart();
        resampler_.clear();
        pendingSkip_ = decodedRate_ = nextFrame_ = frameCount_ = 0;
        converts_ = false;
    } else {
        constexpr size_t kMostLeftOver = 8192;
        rest_ = rest_.last(std::min(rest_.size(), kMostLeftOver));
        // rest_ may point into joined_, which is about to be overwritten, so the bytes go by way
        // of the stack.
        uint8_t leftOver[kMostLeftOver];
        joined_.assign(leftOver, std::copy(rest_.begin(), rest_.end(), leftOver));
        joined_.insert(joined_.end(), source.data.begin(), source.data.end());
        rest_ = joined_;
    }
    pendingSkip_ += std::max(source.seekSamples, 0);
}

int32_t Mp3AudioDecoder::decode(void* output, int32_t frames) {
    if (!output) {
        pendingSkip_ += frames;
        return frames;
    }
    int32_t done = 0;
    do {
        done += drain(static_cast<int16_t*>(output) + done * format_.channels(), frames - done);
    } while (done < frames && decodeNextFrame());
    return done;
}

int32_t Mp3AudioDecoder::drain(int16_t* output, int32_t frames) {
    const int channels = format_.channels();
    if (converts_) {
        resampler_.skip(std::exchange(pendingSkip_, 0));
        return resampler_.pull(output, frames, channels);
    }
    // With 500 to skip and a fresh frame of 1152, 652 remain to be copied. If the skip takes all,
    // nothing is copied and decode fetches another frame.
    const int32_t skipped = int32_t(std::min<int64_t>(pendingSkip_, frameCount_ - nextFrame_));
    pendingSkip_ -= skipped;
    nextFrame_ += skipped;
    const int32_t count = std::min(frames, frameCount_ - nextFrame_);
    std::copy_n(samples_ + nextFrame_ * channels, count * channels, output);
    nextFrame_ += count;
    return count;
}

void Mp3AudioDecoder::takeFormat(const Mp3FrameHeader& header) {
    if (decodedRate_ && decodedRate_ != header.sampleRate) engine_.restart();
    decodedRate_ = header.sampleRate;
    // Once set, this holds until a restart, because the resampler may still have samples that must
    // come out first.
    converts_ |= header.sampleRate != format_.rate() || header.channels != format_.channels();
    if (!converts_) return;
    resampler_.setRates(format_.rate(), header.sampleRate);
    if (std::exchange(skipsDelay_, false) && header.sampleRate != format_.rate()) resampler_.skipDelay();
    // Handed over before needlessInput is asked, which must know of the skip.
    resampler_.skip(std::exchange(pendingSkip_, 0));
}

// Only when all that was decoded has been drained. False: the data has ended.
bool Mp3AudioDecoder::decodeNextFrame() {
    for (std::span<const uint8_t> frame; !(frame = finder_.next(rest_)).empty();) {
        const Mp3FrameHeader& header = finder_.header();
        if (header.layer != 3) continue;
        takeFormat(header);
        const int64_t needless = converts_ ? resampler_.needlessInput() : pendingSkip_;
        // A frame is passed over only if kSettlingFrames more needless ones follow it. Those are
        // decoded and thrown away, so that the engine has settled by the first sample heard.
        if (needless >= (Mp3Decoder::kSettlingFrames + 1) * header.samples) {
            engine_.passOver(header, frame);
            if (converts_) {
                resampler_.dropInput(header.samples);
            } else {
                pendingSkip_ -= header.samples;
            }
            continue;
        }
        engine_.decodeFrame(header, frame, samples_);
        nextFrame_ = 0;
        frameCount_ = header.samples;
        if (converts_) resampler_.push(samples_, header.samples, header.channels);
        return true;
    }
    // Only a change of rate has a delay to make up for, just as takeFormat skips it only then; the
    // zeros push out the last samples, once.
    if (!std::exchange(owesEnd_, false) || !converts_ || decodedRate_ == format_.rate()) return false;
    std::fill_n(samples_, Resampler::kDelay, 0);
    resampler_.push(samples_, Resampler::kDelay, 1);
    return true;
}
