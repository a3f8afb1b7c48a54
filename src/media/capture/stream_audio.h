#pragma once

#include <memory>
#include <mutex>

#include "media/sound/mixer/sound_transform.h"
#include "net/rtmp/media_message.h"

class LiveAudioStream;
class MicrophoneRegistry;
class PlayerGlobals;
class StreamAudio;

// What a clip can listen to: a microphone, or a network stream.
// Called on the script thread; the messages may come from any.
class LiveAudioSource {
  public:
    // `slot` is the monitor's pointer to the source, which sets it to null when it goes.
    virtual void addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool fromVersion8) = 0;
    virtual void removeMonitor(StreamAudio& monitor) = 0;  // no message reaches it once this has returned

  protected:
    ~LiveAudioSource() = default;
};

// The live sound of one clip. Made on the script thread; after that any thread may use it.
class StreamAudio {
  public:
    explicit StreamAudio(PlayerGlobals& globals);
    ~StreamAudio();

    // A source's own transform takes the place of the clips'. Answers the milliseconds queued.
    int32_t playMessage(const MediaMessage& message, const LiveAudioSource* source = nullptr,
                        const SoundTransformRecord* sourceTransform = nullptr);
    void setTransforms(const SoundTransformRecord& ofClipsAndPlayer, const SoundTransformRecord& ofPlayer);
    const SoundTransformRecord& transform() const { return ofClipsAndPlayer_; }  // on the script thread

  private:
    MicrophoneRegistry& registry_;
    const bool convertsRates_;
    std::mutex lock_;
    SoundTransformRecord ofClipsAndPlayer_, ofPlayer_;
    const LiveAudioSource* source_ = nullptr;  // of the stream
    std::unique_ptr<LiveAudioStream> stream_;
};
