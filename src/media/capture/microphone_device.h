#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "foundation/platform_thread.h"
#include "media/capture/device_names.h"
#include "media/sound/sound_format.h"
#include "net/rtmp/media_message.h"

class MicrophoneRegistry;
class PlayerGlobals;
class SoundMixer;

// Who uses a device. It must be plain memory: the capture thread calls it.
class MicrophoneClient {
  public:
    virtual bool hasConsumers() = 0;
    virtual void deliver(const MediaMessage& message) = 0;  // to these, if there are any

    std::atomic<bool> activityChanged = false;  // between silence and sound; the client clears it

  protected:
    ~MicrophoneClient() = default;
};

// One sound input of the machine, shared by all movies that use it. While a client has consumers, a thread
// records packets, applies the gain, measures the level, and hands those that are not silence to the clients,
// encoded. An empty message tells them that silence has begun.
//
// The script thread calls everything here. Settings take effect from the next packet on.
class MicrophoneDevice {
  public:
    struct Settings {
        bool isSpeex() const { return format.codec() == SoundFormat::kSpeex; }
        int rateKHz() const { return format.rate() / 1000; }

        SoundFormat format{0x52};
        int framesPerPacket = 2, encodeQuality = 6;  // of Speex
        double gain = 50;                            // 0 to 100; 50 changes nothing
        bool useEchoSuppression = false;
        double silenceLevel = 10;  // 0 to 100
        int32_t silenceTimeout = 2000;
    };

    MicrophoneDevice(MicrophoneRegistry& registry, const host::DevicePlace& place)
        : place(place), registry_(registry) {}

    Settings settings() const;
    void setRate(int kHz);            // the next one up that there is; Speex has only 16
    bool setCodec(const char* name);  // false: there is none of that name
    void setFramesPerPacket(int count);
    void setEncodeQuality(int quality);
    void setGain(double gain);
    void setUseEchoSuppression(bool on);
    void followUser(double gain, bool suppressesEcho);  // his settings; a movie's own echo suppression stays
    void setSilenceLevel(double level, int32_t timeoutMs);  // -1: the usual timeout

    int activityLevel() const;  // 0 to 100; -1 while nothing is recorded
    bool isSilent() const { return silent_; }

    void addClient(MicrophoneClient& client);
    void removeClient(MicrophoneClient& client);
    void updateCaptureThread();  // after a client's hasConsumers() has changed

    const host::DevicePlace place;

  private:
    class Capture;

    MicrophoneRegistry& registry_;
    mutable std::mutex settingsLock_;
    Settings settings_;
    bool hasOwnEchoSetting_ = false;
    std::mutex clientsLock_;  // taken before a client's own
    std::vector<MicrophoneClient*> clients_;
    std::atomic<float> activity_ = -1;  // mean amplitude of the last packet
    std::atomic<bool> silent_ = true;
    PlatformThread captureThread_;  // last, so that it ends first
};

// The devices of the process, and what they need to know to suppress echoes.
class MicrophoneRegistry {
  public:
    static MicrophoneRegistry& of(
        PlayerGlobals& globals);  // made on first use; goes with the globals' release

    explicit MicrophoneRegistry(const SoundMixer& mixer) : mixer_(mixer) {}

    MicrophoneDevice& getDevice(const host::DevicePlace& place);
    bool hasDevice(const host::DevicePlace& place) const { return devices_.contains(place); }
    bool isSoundPlaying() const;  // any thread

    std::atomic<int> playingStreams = 0;  // live ones

  private:
    const SoundMixer& mixer_;
    std::map<host::DevicePlace, MicrophoneDevice> devices_;
};
