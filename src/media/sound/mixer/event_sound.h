#pragma once

#include "media/sound/mixer/channel.h"

struct SoundCharacter;

// The Sound object on whose behalf a sound plays; none for the sounds of frames and buttons.
struct SoundListener {
    Ork1Object* object = nullptr;
    SoundPosition position;
    Timeline* target = nullptr;  // whose transforms apply; null: those of the timeline that plays it
};

// Made on first use, with the count of samples that the data really holds.
const std::shared_ptr<SoundDefinition>& soundDefinition(SoundCharacter& character);

// Plays the sound so many times, at least once, under the timeline's transforms; or stops it, as `how` says.
// `movieVersion`: of the movie that wants it.
void startEventSound(Timeline& timeline, SoundCharacter& character, const SoundInformation& how,
                     int32_t plays, int movieVersion, const SoundListener& listener = {});
