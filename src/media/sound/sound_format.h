#pragma once

#include <cstdint>

// The byte by which movies and media messages say how a sound is stored.
struct SoundFormat {
    enum Codec : uint8_t {
        kRaw = 0,
        kAdpcm = 1,
        kMp3 = 2,
        kRawLittleEndian = 3,
        kNellymoser16k = 4,
        kNellymoser8k = 5,
        kNellymoser = 6,
        kAac = 10,
        kSpeex = 11,
    };

    constexpr Codec codec() const { return Codec(word >> 4); }
    constexpr bool isRaw() const { return codec() == kRaw || codec() == kRawLittleEndian; }
    constexpr bool isNellymoser() const { return codec() >= kNellymoser16k && codec() <= kNellymoser; }

    // Doublings that lead from the rate field to 44100 Hz; 5512 * 8 counts as that.
    constexpr int rateShift() const { return codec() == kAac ? 0 : 3 - (word >> 2 & 3); }
    // AAC and three voice codecs have a rate of their own, whatever the field says.
    constexpr int rate() const {
        if (codec() == kAac) return 44100;
        if (codec() == kNellymoser8k) return 8000;
        return codec() == kNellymoser16k || codec() == kSpeex ? 16000 : 44100 >> rateShift();
    }

    // Of what the decoder delivers: only raw sounds can have 8 bits, voice is mono and AAC stereo.
    constexpr int channels() const {
        return codec() == kAac || (word & 1 && !isNellymoser() && codec() != kSpeex) ? 2 : 1;
    }
    constexpr int sampleBytes() const { return isRaw() && !(word & 2) ? 1 : 2; }
    constexpr int frameBytes() const { return channels() * sampleBytes(); }

    bool operator==(const SoundFormat&) const = default;

    uint8_t word = 0;
};
