#pragma once

#include <string>

#include "foundation/player_globals.h"
#include "media/sound/mixer/mixer.h"

// How often each sound in the mixer is to play, in the order in which they were started: "7 1 ".
inline std::string playsOfSounds(PlayerGlobals& globals) {
    std::string plays;
    SoundMixer::of(globals).stopChannels([&](const SoundChannel& channel) {
        plays += std::to_string(channel.how.plays) + " ";
        return false;
    });
    return plays;
}
