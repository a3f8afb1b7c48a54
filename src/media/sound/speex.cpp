/*
 * Turns packed Speex frames into 16-bit samples. begin() sets the data, readFrame() decodes one
 * frame into samples_, and decode() hands those out, reading another frame whenever position_
 * reaches the end. What a call leaves over waits in samples_ for the next one.
 */
#include "media/sound/speex.h"

#include <algorithm>
#include <cstring>

SpeexAudioDecoder::SpeexAudioDecoder() : state_(speex_decoder_init(speex_lib_get_mode(SPEEX_MODEID_WB))) {
    int enhance = 1;
    speex_decoder_ctl(state_, SPEEX_SET_ENH, &enhance);
}

SpeexAudioDecoder::~SpeexAudioDecoder() {
    speex_decoder_destroy(state_);
}

void SpeexAudioDecoder::begin(const SoundBufferInfo& source, bool) {
    data_ = source.data;
    bitPosition_ = 0;
}

// The library gets a copy of as much as a frame can take: sounds are larger than its reader likes.
bool SpeexAudioDecoder::readFrame() {
    constexpr size_t kShortestFrame = 50;  // bits
    if (!state_ || data_.size() * 8 < bitPosition_ + kShortestFrame) return false;
    char window[256] = {};
    const size_t first = bitPosition_ / 8, count = std::min(data_.size() - first, sizeof window - 1);
    std::memcpy(window, &data_[first], count);
    SpeexBits bits;
    speex_bits_set_bit_buffer(&bits, window, int(count));
    speex_bits_advance(&bits, int(bitPosition_ % 8));
    // A frame that fails or runs past its bits ends the sound: with data_ empty, further reads
    // fail until begin().
    if (speex_decode_int(state_, &bits, samples_) != 0 || speex_bits_remaining(&bits) < 0) {
        data_ = {};
        return false;
    }
    // A packet is filled up to a whole byte with a 0 and then ones.
    const int spare = speex_bits_remaining(&bits) % 8;
    // With 5 bits to the next whole byte, the filling is 01111, or 15.
    if (spare >= 4 && speex_bits_peek_unsigned(&bits, spare) == (1u << (spare - 1)) - 1) {
        speex_bits_advance(&bits, spare);
    }
    // The bits left are counted back from the window's end: 10 + 255 bytes with 1500 bits left
    // give position 620.
    bitPosition_ = (first + count) * 8 - size_t(speex_bits_remaining(&bits));
    position_ = 0;
    return true;
}

int32_t SpeexAudioDecoder::decode(void* output, int32_t frames) {
    int32_t done = 0;
    while (done < frames && (position_ < kSpeexFrameSamples || readFrame())) {
        const int32_t count = std::min(frames - done, kSpeexFrameSamples - position_);
        // Without an output the frames are still decoded, but passed over.
        if (output) std::copy_n(samples_ + position_, count, static_cast<int16_t*>(output) + done);
        position_ += count;
        done += count;
    }
    return done;
}

int32_t SpeexAudioDecoder::decodeFrame(int16_t* output, int32_t frames) {
    // Null bits make the library conceal a lost frame from its state.
    speex_decode_int(state_, nullptr, samples_);
    position_ = std::min(frames, kSpeexFrameSamples);
    std::copy_n(samples_, position_, output);
    return position_;
}
