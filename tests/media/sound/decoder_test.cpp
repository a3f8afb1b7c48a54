/*
 * Checks the decoders behind createAudioDecoder() one format at a time, chosen by the format byte
 * of a sound. ADPCM is compared with samples worked out by hand, while Nellymoser and Speex are
 * encoded first and must come back similar to the original. decode() is the common path: it begins
 * a decoder, optionally passes over some sound, and reads until nothing more comes. The last test
 * checks how a declared sample count is limited by the size of the data.
 */
#include "media/sound/decoder.h"

#include <gtest/gtest.h>

#include "media/sound/nellymoser.h"
#include "media/sound/speex.h"
#include "tests/media/sound/sounds.h"

namespace {

// Asks in pieces of an odd size, and for more than there is.
Samples decode(uint8_t format, const Bytes& data, int skip = 0) {
    const auto decoder = createAudioDecoder({format});
    decoder->begin({.format = {format}, .data = data}, true);
    // A null buffer passes over sound without storing it. It is done in two parts so that the
    // second starts in the middle of the data, and skip must therefore be 0 or more than 7.
    if (skip) decoder->decode(nullptr, 7);
    if (skip) decoder->decode(nullptr, skip - 7);
    Samples all;
    // The count is in frames, so stereo needs twice the room.
    int16_t piece[2 * 333];
    while (int count = decoder->decode(piece, 333)) {
        all.insert(all.end(), piece, piece + count * SoundFormat{format}.channels());
    }
    return all;
}

Bytes packBits(std::initializer_list<std::pair<int, int>> fields) {
    Bytes bytes;
    int used = 0;
    for (auto [value, count] : fields) {
        // The count has already been lowered inside the loop, so the highest bit of a field goes
        // first. A negative value is written in two's complement, and the last byte is filled up
        // with zeros.
        for (; count--; ++used) {
            if (used % 8 == 0) bytes.push_back(0);
            bytes.back() |= uint8_t((value >> count & 1) << (7 - used % 8));
        }
    }
    return bytes;
}

TEST(Decoders, AdpcmFollowsItsCodes) {
    // The top bits 10 mean codes of 4 bits, then come the first sample 100 and the step index 20,
    // whose step is 50. The code 7 adds 50 + 25 + 12 + 6 = 93, which gives 193.
    EXPECT_EQ(decode(0x1E, {0x80, 0x19, 0x14, 0x77, 0x08, 0xF1, 0x94, 0xC7}),
              (Samples{100, 193, 392, 420, 394, 39, 192, 54, 433, -26, 899}));
    // 5 bits, stereo: the least code downward still moves; the greatest upward is clipped.
    EXPECT_EQ(decode(0x1F, packBits({{3, 2}, {0, 16}, {40, 6}, {32000, 16}, {63, 6}, {16, 5}, {15, 5}})),
              (Samples{0, 32000, -(337 >> 4), 32767}));
    // 2 bits: the step index stops at 0.
    EXPECT_EQ(decode(0x1E, packBits({{0, 2}, {-5, 16}, {0, 6}, {0, 2}, {0, 2}, {1, 2}, {3, 2}})),
              (Samples{-5, -2, 1, 11, -2}));
}

TEST(Decoders, PassingOverAdpcmKeepsInStep) {
    std::minstd_rand random(3);
    for (int size = 0; size < 4; ++size) {
        for (uint8_t format : {0x1E, 0x1F}) {
            Bytes data(20000);
            for (uint8_t& byte : data) byte = uint8_t(random());
            // The top two bits choose the size of the codes, 2 to 5 bits, so every size is tried.
            data[0] = uint8_t(size << 6);
            const Samples all = decode(format, data);
            for (int skip : {4096, 10000, 100000}) {
                // Passing over more than there is must leave nothing, hence the smaller of the
                // two.
                const long dropped = std::min(long(all.size()), long(skip) * SoundFormat{format}.channels());
                EXPECT_TRUE(decode(format, data, skip) == Samples(all.begin() + dropped, all.end()));
            }
        }
    }
}

TEST(Decoders, NellymoserComesBack) {
    const Samples voice = tone(20 * kNellymoserBlockSamples, 0.031);
    const auto encoder = NellymoserEncoder::create();
    ASSERT_TRUE(encoder);
    // The 9 bytes at the end are less than a block and must add no sound.
    Bytes data(20 * kNellymoserBlockBytes + 9);
    for (int i = 0; i < 20; ++i) {
        ASSERT_TRUE(
            encoder->encodeBlock(&voice[i * kNellymoserBlockSamples], &data[i * kNellymoserBlockBytes]));
    }
    const Samples heard = decode(0x52, data);
    EXPECT_EQ(heard.size(), voice.size());
    EXPECT_GT(likeness(voice, heard, 128), 0.98);
    EXPECT_NEAR(*std::ranges::max_element(heard), 10000, 2000);
    EXPECT_EQ(decode(0x52, data, 1000).size(), voice.size() - 1000);
}

TEST(Decoders, SpeexPacketsInARowAreOneSound) {
    for (int quality : {3, 6, 10}) {
        for (int framesInPacket : {1, 2, 3}) {
            Samples voice = tone(24 * kSpeexFrameSamples, 0.02);
            void* encoder = speex_encoder_init(speex_lib_get_mode(SPEEX_MODEID_WB));
            speex_encoder_ctl(encoder, SPEEX_SET_QUALITY, &quality);
            SpeexBits bits;
            speex_bits_init(&bits);
            Bytes data;
            for (int i = 0; i < 24; ++i) {
                speex_encode_int(encoder, &voice[i * kSpeexFrameSamples], &bits);
                // Frames gather in the same bits until the packet is full. 24 divides by 1, 2 and
                // 3, so none are left over.
                if ((i + 1) % framesInPacket) continue;
                char packet[1024];
                data.insert(data.end(), packet, packet + speex_bits_write(&bits, packet, sizeof packet));
                speex_bits_reset(&bits);
            }
            speex_bits_destroy(&bits);
            speex_encoder_destroy(encoder);

            const Samples heard = decode(0xB2, data);
            EXPECT_EQ(heard.size(), voice.size()) << quality << " " << framesInPacket;
            double best = 0;
            for (int delay = 200; delay < 250; ++delay) best = std::max(best, likeness(voice, heard, delay));
            EXPECT_GT(best, 0.9) << quality << " " << framesInPacket;
        }
    }
}

TEST(Decoders, ADeclaredCountIsLoweredToWhatTheDataHolds) {
    const Bytes data(4000, 0x80);
    const struct {
        uint8_t format;
        int32_t declared, kept;
    } cases[] = {{0x0F, 2000, 1000},   {0x0F, 500, 500},     {0x30, 9999, 4000}, {0x1F, 9999, 4000},
                 {0x42, 99999, 16000}, {0x6E, 99999, 16000}, {0x2E, 9999, 0},    {0xB2, 99999, 99999}};
    // 4000 bytes of 16-bit stereo hold 1000 frames, so 2000 is lowered while 500 stays. Nellymoser
    // is counted as 4 samples to a byte, and a count for Speex (0xB2) is kept as declared.
    for (const auto& c : cases) {
        SoundBufferInfo sound{.format = {c.format}, .sampleCount = c.declared, .data = data};
        sound.computeSampleCount();
        EXPECT_EQ(sound.sampleCount, c.kept) << int(c.format);
    }
    EXPECT_FALSE(createAudioDecoder({0x7E}));
}

}  // namespace
