// One playing of a Sound. It stays alive until it has ended, and so does the Sound.
#pragma once

#include <memory>

#include "api/events/dispatcher.h"
#include "api/integration/core.h"
#include "media/sound/mixer/sound_transform.h"

class DynamicSource;
class SampleSource;
struct SoundChannel;

namespace ork2 {

class SoundObject;

class SoundChannelObject final : public EventDispatcherObject {
  public:
    SoundChannelObject(VTable* vtable, ScriptObject* prototype);
    ~SoundChannelObject() override;

    // Both answer null when the mixer refuses. The second plays what the sound's listeners supply.
    static SoundChannelObject* play(SoundObject& sound, int64_t start44, int32_t plays,
                                    const SoundTransformRecord& transform);
    static SoundChannelObject* playDynamic(SoundObject& sound, const SoundTransformRecord& transform);

    static void updateAll(
        PlayerVmCore& core);  // after a change of the player's transform or of a sound's owner
    static void serviceAll(PlayerVmCore& core);

    void stop();
    double positionMs();
    double peak(int side) const;
    const SoundTransformRecord& transform() const { return transform_; }
    void setTransform(const SoundTransformRecord& transform);

  private:
    static SoundChannelObject* make(SoundObject& sound, const SoundTransformRecord& transform);
    Player& player() const { return PlayerVmCore::of(core()).player; }
    bool start();
    void update();
    void requestSampleData();
    bool hasStopped() const;

    Member<SoundObject> sound_;
    std::shared_ptr<SoundChannel> channel_;
    DynamicSource* dynamic_ = nullptr;  // the channel's source, when it is one
    SoundTransformRecord transform_;
    int64_t start44_ = 0;
    int64_t heard_ = 0;     // frames
    int64_t supplied_ = 0;  // frames, by listeners
};

}  // namespace ork2
