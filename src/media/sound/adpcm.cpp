/*
 * Decodes blocks of adaptive differences into 16-bit samples, interleaved by channel. begin()
 * takes the code size from the first two bits; from then on the bit position and the frame's place
 * in its block tell what comes next, and readFrame() either loads start values or applies a code
 * to each channel. The source bytes are not copied, so they must outlive the decoding.
 */
#include "media/sound/adpcm.h"

#include <algorithm>
#include <cassert>

namespace {

// The header is a 16-bit sample and a 6-bit step index.
constexpr int kBlockFrames = 4096, kHeaderBits = 22;

constexpr int16_t kSteps[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

// By the size of a code, less 2, and its magnitude.
constexpr int8_t kIndexChanges[4][16] = {{-1, 2},
                                         {-1, -1, 2, 4},
                                         {-1, -1, -1, -1, 2, 4, 6, 8},
                                         {-1, -1, -1, -1, -1, -1, -1, -1, 1, 2, 4, 6, 8, 10, 13, 16}};

}  // namespace

void AdpcmAudioDecoder::begin(const SoundBufferInfo& source, bool) {
    data_ = source.data;
    position_ = 0;
    channelCount_ = source.format.channels();
    frameInBlock_ = 0;
    if (!data_.empty()) codeBits_ = int(readBits(2)) + 2;
}

uint32_t AdpcmAudioDecoder::readBits(int count) {
    assert(count <= 16 && size_t(count) <= bitsLeft());
    const size_t end = (position_ + count + 7) / 8;
    uint32_t bits = 0;
    // Gathers whole bytes, whose tail is then shifted out: 4 bits at position 6 take two bytes,
    // shifted right by 16 - 10 = 6. Even 16 bits span at most three bytes, so nothing overflows.
    for (size_t at = position_ / 8; at < end; ++at) bits = bits << 8 | data_[at];
    position_ += count;
    return bits >> (end * 8 - position_) & ((1u << count) - 1);
}

void AdpcmAudioDecoder::applyCode(Channel& channel, uint32_t code) const {
    const uint32_t signBit = 1u << (codeBits_ - 1);
    int32_t step = kSteps[channel.stepIndex], difference = 0;
    // The magnitude's bits add the step, its half and so on, and what is then left of the step is
    // added too. With 4-bit codes, code 5 at step 16 gives 16 + 4 + 2 = 22, and the step index
    // rises by 4.
    for (uint32_t mask = signBit >> 1; mask; mask >>= 1, step >>= 1) difference += code & mask ? step : 0;
    difference += step;
    channel.predictor =
        std::clamp(channel.predictor + (code & signBit ? -difference : difference), -32768, 32767);
    channel.stepIndex = std::clamp(channel.stepIndex + kIndexChanges[codeBits_ - 2][code & ~signBit], 0, 88);
}

bool AdpcmAudioDecoder::readFrame() {
    // Checked for all channels at once, so that no frame is split and readBits() finds its bits.
    if (bitsLeft() < size_t(channelCount_ * (frameInBlock_ ? codeBits_ : kHeaderBits))) return false;
    for (Channel& channel : std::span(channels_, channelCount_)) {
        if (frameInBlock_) {
            applyCode(channel, readBits(codeBits_));
        } else {
            channel.predictor = int16_t(readBits(16));
            channel.stepIndex = int32_t(readBits(6));
        }
    }
    frameInBlock_ = (frameInBlock_ + 1) % kBlockFrames;
    return true;
}

// As many whole blocks as `frames` holds, without decoding them; their frames.
int32_t AdpcmAudioDecoder::skipBlocks(int32_t frames) {
    const size_t blockBits = size_t(codeBits_ * (kBlockFrames - 1) + kHeaderBits) * channelCount_;
    const size_t blocks = std::min(size_t(frames / kBlockFrames), bitsLeft() / blockBits);
    position_ += blocks * blockBits;
    return int32_t(blocks) * kBlockFrames;
}

int32_t AdpcmAudioDecoder::decode(void* output, int32_t frames) {
    auto* samples = static_cast<int16_t*>(output);
    int32_t done = 0;
    for (; done < frames; ++done) {
        // Only a block's start needs nothing before it. Given enough data, a skip of 10000 from
        // there jumps 8192 frames and decodes the other 1808 to reach the right state.
        if (!samples && !frameInBlock_) done += skipBlocks(frames - done);
        if (done == frames || !readFrame()) break;
        for (int c = 0; samples && c < channelCount_; ++c) *samples++ = int16_t(channels_[c].predictor);
    }
    return done;
}
