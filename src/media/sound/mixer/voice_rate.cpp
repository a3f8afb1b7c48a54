/*
 * Wraps a decoder whose rate the mixer lacks in one that resamples its output. Frame counts and
 * decoder both take their target rate from mixedFormat, so they agree. A pull empties the
 * resampler first and decodes more voice only when that runs dry; a skip is merely booked there
 * and reaches the voice at the next refill.
 */
#include "media/sound/mixer/voice_rate.h"

#include <algorithm>
#include <utility>

#include "foundation/numbers.h"
#include "media/sound/resampler.h"

namespace {

int mixedRate(SoundFormat format) {
    return 44100 >> mixedFormat(format).rateShift();
}

class ResamplingDecoder final : public AudioDecoder {
  public:
    ResamplingDecoder(std::unique_ptr<AudioDecoder> voice, SoundFormat format) : voice_(std::move(voice)) {
        resampler_.setRates(mixedRate(format), format.rate());
    }

    // A sound that may play in a loop is heard from its first to its last frame; a stream just goes on.
    void begin(const SoundBufferInfo& source, bool restart) override {
        voice_->begin(source, restart);
        owesEnd_ = restart;
        if (!restart) return;
        resampler_.clear();
        resampler_.skipDelay();
    }

    int32_t decode(void* output, int32_t frames) override {
        if (!output) {
            resampler_.skip(frames);
            return frames;
        }
        for (int32_t done = 0;;) {
            done += resampler_.pull(static_cast<int16_t*>(output) + done, frames - done, 1);
            if (done == frames || !refill()) return done;
        }
    }

  private:
    bool refill() {
        // What a skip has made needless is passed over in the voice itself, and the resampler is
        // told how much really went.
        resampler_.dropInput(voice_->decode(nullptr, saturateToInt32(resampler_.needlessInput())));
        int16_t samples[Resampler::kMaxInput];
        int32_t count = voice_->decode(samples, Resampler::kMaxInput);
        // The resampler lags by kDelay inputs, so that many zeros, pushed once, bring out the tail
        // of the sound.
        if (!count && std::exchange(owesEnd_, false)) {
            count = Resampler::kDelay;
            std::fill_n(samples, count, 0);
        }
        resampler_.push(samples, count, 1);
        return count > 0;
    }

    const std::unique_ptr<AudioDecoder> voice_;
    Resampler resampler_;
    bool owesEnd_ = false;
};

}  // namespace

SoundFormat mixedFormat(SoundFormat format) {
    // 8000 Hz gives field 1, thus shift 2 and 11025 Hz; 16000 Hz gives field 2 and 22050 Hz.
    const int field = format.rate() == 8000 ? 1 : format.rate() == 16000 ? 2 : 3 - format.rateShift();
    return {uint8_t((format.word & 0xF3) | field << 2)};
}

int32_t mixedFrames(SoundFormat format, int32_t frames) {
    // 100 frames at 8000 Hz make 137.8 at 11025 Hz, so 138.
    return saturateToInt32((int64_t(frames) * mixedRate(format) + format.rate() - 1) / format.rate());
}

std::unique_ptr<AudioDecoder> createMixedDecoder(SoundFormat format) {
    std::unique_ptr<AudioDecoder> decoder = createAudioDecoder(format);
    if (!decoder || mixedRate(format) == format.rate()) return decoder;
    return std::make_unique<ResamplingDecoder>(std::move(decoder), format);
}
