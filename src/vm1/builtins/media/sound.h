#pragma once

#include <string>

#include "media/sound/mixer/loaded_sound.h"
#include "vm1/builtins/native_call.h"

struct SoundCharacter;

// What a Sound object knows.
class Ork1SoundState final : public GCFinalizable {
  public:
    static constexpr int32_t kNoSound = -1;

    SoundCharacter* character() const;  // null: there is none, or it is a stream

    std::string target;  // path of a clip, found anew for each call; empty: the whole player
    int32_t soundId = kNoSound;
    Member<Movie> soundMovie;    // that defines the attached sound
    Member<LoadedSound> loaded;  // or null; it goes before both the target and the attached sound
    bool checkPolicyFile = false;
    const SoundPosition position = std::make_shared<SoundPosition::element_type>(0);
};

// One call of a method of Sound.
struct SoundCall {
    Ork1NativeCall& call;
    Ork1Object& object;
    Ork1SoundState& state;
    Timeline* target;  // null: the whole player, or the loaded sound alone
    Timeline* scope;   // what plays: the loaded sound's movie, else the target; null: the whole player
};

// --- sound.cpp: "id3", "duration" and "position" appear with the first sound. False: they were there.
bool addSoundAccessors(Ork1Object& object);

// --- sound_loading.cpp
void loadSound(const SoundCall& sound);

// --- sound_id3.cpp
void getSoundId3(const SoundCall& sound);
bool hasId3(const SoundCharacter& character);
