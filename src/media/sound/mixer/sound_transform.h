#pragma once

#include <cstdint>
#include <span>

#include "player/movie/sound_information.h"

// Volume and the share of each input in each output, in percent. Scripts may set any values.
struct SoundTransformRecord {
    // What a script gets back that has set a volume which is no number. It is silence.
    static constexpr int32_t kNoVolume = INT32_MIN;
    int32_t heardVolume() const { return volume == kNoVolume ? 0 : volume; }

    bool operator==(const SoundTransformRecord&) const = default;

    // From -100, left, to 100. Setting it leaves nothing of one side in the other.
    int64_t pan() const;
    SoundTransformRecord withPan(int32_t pan) const;

    int32_t volume = 100;
    int32_t leftToLeft = 100, rightToLeft = 0;
    int32_t leftToRight = 0, rightToRight = 100;
};

// The effect of `a` and then `b`.
SoundTransformRecord composeSoundTransforms(const SoundTransformRecord& a, const SoundTransformRecord& b);

// Mono sound follows the volume only.
void applySoundTransform(std::span<int16_t> samples, int channels, const SoundTransformRecord& transform);

// Levels move in straight lines from point to point; before the first and behind the last they stand still.
// `stereo` is at 44100 Hz and begins at `position44`.
using SoundEnvelope = std::span<const SoundInformation::EnvelopePoint>;
void applySoundEnvelope(std::span<int16_t> stereo, int64_t position44, SoundEnvelope envelope);
