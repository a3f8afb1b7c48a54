// The script object of one of the player's microphones, which keeps it alive. Only Microphone.get makes one.
#pragma once

#include "api/events/dispatcher.h"
#include "media/capture/microphone.h"

namespace ork2 {

class MicrophoneObject final : public EventDispatcherObject, public DeviceListener {
  public:
    MicrophoneObject(VTable* vtable, ScriptObject* prototype);

    void activityChanged(bool activating) override;
    void privacyChanged(bool isMuted) override;

    Microphone* microphone = nullptr;  // goes with the player's movie, as all scripts do
};

}  // namespace ork2
