#pragma once

#include "media/capture/stream_audio.h"
#include "media/sound/mixer/stream_sound.h"
#include "player/movie/timeline.h"

// What a timeline keeps for sound: the transform of all that sounds in it, its stream, and the live sound
// that a script has attached. It goes when the timeline leaves the stage.
class TimelineSound final : public TimelineAttachment {
  public:
    static TimelineSound& of(Timeline& timeline);  // made on first use
    static TimelineSound* find(const Timeline& timeline) {
        return static_cast<TimelineSound*>(timeline.attachment.get());
    }

    explicit TimelineSound(Timeline& timeline) : stream(timeline), timeline_(timeline) {}
    ~TimelineSound() override;

    void attachAudio(LiveAudioSource* source, bool fromVersion8);  // null: detaches
    void updateLiveTransform();

    SoundTransformRecord transform;
    StreamSound stream;

  private:
    Timeline& timeline_;
    LiveAudioSource* source_ = nullptr;
    std::unique_ptr<StreamAudio> live_;
};

// Of the clip, then of each clip around it.
SoundTransformRecord transformOfClips(const Timeline& clip);
// The same, but the clip may be null, then of the player.
SoundTransformRecord heardTransform(Player& player, const Timeline* clip);
