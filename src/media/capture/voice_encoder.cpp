/*
 * Encodes recorded 16-bit samples as Nellymoser or Speex behind one interface. Both encoders walk
 * the packet in whole codec blocks and append to the caller's payload: Nellymoser block by block,
 * Speex once all frames are in its bit buffer. The codec state lives as long as the object, so one
 * object serves one continuous recording.
 */
#include "media/capture/voice_encoder.h"

#include <speex/speex_preprocess.h>

#include <numeric>

#include "foundation/noise.h"
#include "media/sound/nellymoser.h"
#include "media/sound/speex.h"

namespace {

class NellymoserVoiceEncoder final : public VoiceEncoder {
  public:
    explicit NellymoserVoiceEncoder(std::unique_ptr<NellymoserEncoder> encoder)
        : encoder_(std::move(encoder)) {}

    bool encode(std::span<int16_t> packet, int, std::vector<uint8_t>& payload) override {
        for (size_t at = 0; at < packet.size(); at += kNellymoserBlockSamples) {
            uint8_t block[kNellymoserBlockBytes];
            // After a failure the blocks encoded so far remain in the payload.
            if (!encoder_->encodeBlock(&packet[at], block)) return false;
            payload.insert(payload.end(), block, std::end(block));
        }
        return true;
    }

  private:
    const std::unique_ptr<NellymoserEncoder> encoder_;
};

class SpeexVoiceEncoder final : public VoiceEncoder {
  public:
    SpeexVoiceEncoder() {
        // The controls take pointers to int. The filters may weaken noise by 30 decibels at most.
        int on = 1, decibels = -30;
        speex_encoder_ctl(encoder_, SPEEX_SET_VAD, &on);
        speex_preprocess_ctl(filters_, SPEEX_PREPROCESS_SET_DENOISE, &on);
        speex_preprocess_ctl(filters_, SPEEX_PREPROCESS_SET_DEREVERB, &on);
        speex_preprocess_ctl(filters_, SPEEX_PREPROCESS_SET_NOISE_SUPPRESS, &decibels);
        speex_bits_init(&bits_);
    }
    ~SpeexVoiceEncoder() override {
        speex_bits_destroy(&bits_);
        speex_preprocess_state_destroy(filters_);
        speex_encoder_destroy(encoder_);
    }

    bool encode(std::span<int16_t> packet, int quality, std::vector<uint8_t>& payload) override {
        speex_encoder_ctl(encoder_, SPEEX_SET_QUALITY, &quality);
        // Only the bits start afresh with each packet; encoder and filters carry their state over.
        speex_bits_reset(&bits_);
        for (size_t at = 0; at < packet.size(); at += kSpeexFrameSamples) {
            const std::span frame = packet.subspan(at, kSpeexFrameSamples);
            // The filters work in place and so change the caller's samples.
            speex_preprocess_run(filters_, frame.data());
            avoidDeadSilence(frame);
            speex_encode_int(encoder_, frame.data(), &bits_);
        }
        // Frames follow each other without padding; only the packet as a whole is rounded up to
        // bytes.
        const int size = speex_bits_nbytes(&bits_);
        payload.resize(payload.size() + size_t(size));
        speex_bits_write(&bits_, reinterpret_cast<char*>(&*(payload.end() - size)), size);
        return true;
    }

  private:
    // Replaces a frame whose mean square is below 3 with faint noise: samples of 1 and -1 give 1
    // and are replaced, samples of 2 and -2 give 4 and stay. The sum starts from 0.0 so that it
    // adds up as a double and cannot overflow an int.
    void avoidDeadSilence(std::span<int16_t> frame) {
        if (std::inner_product(frame.begin(), frame.end(), frame.begin(), 0.0) >= 3.0 * kSpeexFrameSamples)
            return;
        for (int16_t& sample : frame) sample = int16_t(randomInt(5, &random_) - 2);
    }

    void* const encoder_ = speex_encoder_init(speex_lib_get_mode(SPEEX_MODEID_WB));
    SpeexPreprocessState* const filters_ = speex_preprocess_state_init(kSpeexFrameSamples, 16000);
    SpeexBits bits_;
    RandomState random_;
};

}  // namespace

// Every codec other than Speex gets the Nellymoser encoder.
std::unique_ptr<VoiceEncoder> VoiceEncoder::create(SoundFormat format) {
    if (format.codec() == SoundFormat::kSpeex) return std::make_unique<SpeexVoiceEncoder>();
    std::unique_ptr<NellymoserEncoder> encoder = NellymoserEncoder::create();
    return encoder ? std::make_unique<NellymoserVoiceEncoder>(std::move(encoder)) : nullptr;
}
