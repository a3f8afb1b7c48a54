#pragma once

#include <map>
#include <memory>
#include <vector>

#include "foundation/clock.h"
#include "media/capture/camera_frame.h"
#include "media/capture/device_names.h"

class PlayerGlobals;
namespace host {
struct Camera;
}

// One camera of the machine, shared by all movies that use it. While it has users it is open, and keeps the
// newest picture that comes at the rate asked for. Script thread only.
class CameraDevice {
  public:
    struct Settings {
        int32_t keyFrameInterval = 15;
        int32_t bandwidth = 16384;                    // bytes a second; 0: any
        int32_t quality = 0;                          // 1 to 100; 0: what the bandwidth allows
        int32_t motionLevel = 50;                     // of activity, from which on there is motion
        int32_t motionTimeout = kUsualMotionTimeout;  // milliseconds
        bool loopback = false;                        // video objects show what others would receive
    };
    static constexpr int32_t kNoMotionLevel = 100;  // motion is not measured
    static constexpr int32_t kUsualMotionTimeout = 2000;

    explicit CameraDevice(const host::DevicePlace& place);
    ~CameraDevice() { close(); }
    CameraDevice(const CameraDevice&) = delete;

    // As scripts set them, from the next picture on.
    const Settings& settings() const { return settings_; }
    void setQuality(int32_t bandwidth, int32_t quality);  // nothing changes when both are 0
    void setKeyFrameInterval(int32_t frames);
    void setMotionLevel(int32_t level, int32_t timeoutMs);  // -1: the usual timeout
    void setLoopback(bool on) { settings_.loopback = on; }

    // Ends the capture; its users begin it again.
    void setMode(const CameraRequest& request);
    uint32_t modeChanges() const { return modeChanges_; }
    const CameraFrameSize& size() const { return size_; }
    double framesPerSecond() const { return framesPerSecond_; }

    void addUser();
    void removeUser();
    void takeSettingsOf(const CameraDevice& other);  // unless somebody uses this one

    void poll();                                                                // once a frame
    const std::shared_ptr<CameraFrame>& newestFrame() const { return frame_; }  // null: there is none yet

    const host::DevicePlace place;

  private:
    void open();
    void close();

    Settings settings_;
    std::vector<CameraMode> modes_;  // all that have been asked for, the newest first
    CameraRequest request_{160, 120, 15, true};
    CameraMode mode_;
    CameraFrameSize size_{};
    double framesPerSecond_ = 0;
    uint32_t modeChanges_ = 0;

    int users_ = 0;
    bool isCapturing_ = false;
    std::shared_ptr<host::Camera> camera_;  // null while capturing: it cannot be had now
    Moment openedAt_;                       // or was tried to
    FrameRateHistory history_;
    std::shared_ptr<CameraFrame> frame_;
};

// The devices of the process.
class CameraRegistry {
  public:
    static CameraRegistry& of(PlayerGlobals& globals);  // made on first use; goes with the globals' release

    CameraDevice& device(const host::DevicePlace& place) {
        return devices_.try_emplace(place, place).first->second;
    }

  private:
    std::map<host::DevicePlace, CameraDevice> devices_;
};
