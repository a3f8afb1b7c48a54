#pragma once

#include <deque>
#include <memory>

#include "media/capture/camera.h"
#include "media/capture/microphone.h"
#include "media/sound/mixer/channel.h"

// What a player keeps for sound and capture devices. It goes with the player's movie.
struct MediaState {
    static MediaState& of(Player& player);  // made on first use

    explicit MediaState(Player& player) : microphones(player), cameras(player) {}

    SoundTransformRecord transform;  // of all its sounds
    std::deque<std::unique_ptr<SoundOrigin>> completedSounds;
    MicrophoneList microphones;
    CameraList cameras;
};

// The audio thread cannot look at clips, so each sound that plays has a copy of the transforms above it. This
// renews them: after a script has set one, and once a frame, since clips come and go.
void updateSoundTransforms(Player& player);
