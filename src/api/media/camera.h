// The script object of one of the player's cameras, which keeps it alive. Only Camera.get makes one.
#pragma once

#include "api/events/dispatcher.h"
#include "media/capture/camera.h"

namespace ork2 {

class CameraObject final : public EventDispatcherObject, public DeviceListener {
  public:
    CameraObject(VTable* vtable, ScriptObject* prototype);

    bool hearsActivity() override;
    void activityChanged(bool activating) override;
    void privacyChanged(bool isMuted) override;

    Camera* camera = nullptr;  // goes with the player's movie, as all scripts do
};

}  // namespace ork2
