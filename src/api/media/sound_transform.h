// A sound transform as scripts have it: 1 for 100 percent. Properties that take or give one copy it.
#pragma once

#include "api/integration/toplevel.h"
#include "media/sound/mixer/sound_transform.h"

namespace ork2 {

class SoundTransformObject final : public ScriptObject {
  public:
    SoundTransformObject(VTable* vtable, ScriptObject* prototype) : ScriptObject(vtable, prototype) {}

    static SoundTransformObject* make(PlayerToplevel& top, const SoundTransformRecord& record);

    SoundTransformRecord record() const;
    void setShares(const SoundTransformRecord& record);  // all but the volume

    double volume = 1;
    double leftToLeft = 1, rightToLeft = 0, leftToRight = 0, rightToRight = 1;
};

// The transform of all that the player sounds. TypeError 2007 for null.
SoundTransformObject* playerSoundTransform(PlayerToplevel& top);
void setPlayerSoundTransform(PlayerToplevel& top, const SoundTransformObject* transform);

}  // namespace ork2
