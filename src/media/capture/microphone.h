#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "foundation/back_pointer_list.h"
#include "media/capture/device_listener.h"
#include "media/capture/microphone_device.h"
#include "media/capture/stream_audio.h"
#include "net/rtmp/stream_publisher.h"

class Player;
class SecurityContext;

// A device as one movie has it: with a script object, and with the clips that listen to it. Nothing is
// recorded for it, and nothing reaches these or the streams that publish it, unless the user allows that
// movie the microphone.
//
// Script thread only, but for what the device calls.
class Microphone final : public LiveAudioSource, private MicrophoneClient {
  public:
    // For the running code.
    Microphone(Player& player, MicrophoneDevice& device, ScriptMachine machine, bool createdAsDefault);
    ~Microphone();

    void addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool fromVersion8) override;
    void removeMonitor(StreamAudio& monitor) override;
    // It goes by itself once the microphone alone still knows it.
    void addStream(std::shared_ptr<StreamPublisher> stream);
    void removeStream(const std::shared_ptr<StreamPublisher>& stream);

    bool isMuted(bool mayAsk = false) const;
    bool hasAnybody() const { return !monitors_.isEmpty() || !streams_.empty(); }  // who plays or sends it
    void recheckPrivacy();
    void dispatchActivity();  // when silence has begun or ended
    void dispatchPrivacy();   // whether it is muted

    SecurityContext& context() const;
    DeviceListener* listener() const;
    void setListener(DeviceListener* listener);
    // The second machine hears it through a transform of its own, not through that of the clips.
    SoundTransformRecord transform() const { return transform_.value_or(SoundTransformRecord()); }
    void setTransform(const SoundTransformRecord& transform);

    MicrophoneDevice& device() const { return *device_; }
    void use(MicrophoneDevice& device);  // from now on
    const ScriptMachine machine;
    const bool createdAsDefault;

  private:
    struct Held;

    bool hasConsumers() override;
    void deliver(const MediaMessage& message) override;

    Player& player_;
    MicrophoneDevice* device_;
    const std::unique_ptr<Held> held_;
    std::mutex lock_;  // for changes of the next four, and for the capture thread
    BackPointerList monitors_;
    std::vector<std::shared_ptr<StreamPublisher>> streams_;
    bool allowed_ = false;
    std::optional<SoundTransformRecord> transform_;
};

// The microphones that a player's movies have asked for.
class MicrophoneList {
  public:
    static constexpr int kDefault = -1;

    explicit MicrophoneList(Player& player) : player_(player) {}

    const std::vector<std::string>& names();  // of the devices, by number; later calls may add to them
    int indexOf(const MicrophoneDevice& device) const { return names_.indexOf(device.place); }
    // For the running code: the one it got before, or a new one without a listener. Null: there is no such
    // device.
    Microphone* get(int index, ScriptMachine machine);
    void serviceAll();  // once a frame
    // The user has allowed or forbidden them, or changed their settings.
    void privacyChanged();
    void settingsChanged();
    void defaultDeviceChanged();
    // It publishes this microphone and no other; null: none.
    void attachStream(const std::shared_ptr<StreamPublisher>& stream, Microphone* microphone);

  private:
    Player& player_;
    DeviceNames names_;
    std::vector<std::unique_ptr<Microphone>> microphones_;
};
