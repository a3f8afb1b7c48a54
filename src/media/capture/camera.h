#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/clock.h"
#include "media/capture/camera_device.h"
#include "media/capture/device_listener.h"
#include "media/pipeline/video_view.h"
#include "net/rtmp/stream_publisher.h"

class Player;

// A device as one movie has it: with a script object, and with the video objects and streams that get its
// pictures. There are none, and the device stays closed, until the user allows that movie the camera.
class Camera final : public GCRootRegion {
  public:
    // For the running code.
    Camera(Player& player, CameraDevice& device, ScriptMachine machine, bool createdAsDefault);
    ~Camera() override;

    bool isMuted(bool mayAsk = false) const;
    bool hasAnybody() const { return source.isWatched() || !publications_.empty(); }  // who shows or sends it
    int32_t activityLevel() const { return activityLevel_; }  // 0 to 100; -1 while it is not in use
    double currentFps() const;                                // of what is shown or sent; one decimal

    // With a time in milliseconds the stream gets a single picture, which is to be seen for so long.
    void addStream(std::shared_ptr<StreamPublisher> stream, std::optional<int32_t> snapshotMs);
    void removeStream(const std::shared_ptr<StreamPublisher>& stream);

    void service();          // once a frame
    void dispatchPrivacy();  // tells the script whether it is muted

    CameraDevice& device() const { return *device_; }
    void use(CameraDevice& device);  // from now on, with the settings of the one before

    const ScriptMachine machine;
    const bool createdAsDefault;
    const Member<SecurityContext> context;
    DeviceListener* listener = nullptr;
    VideoSource source;

  private:
    // It goes by itself once the camera alone still knows the stream.
    struct Publication {
        std::shared_ptr<StreamPublisher> stream;
        std::optional<int32_t> snapshotMs;
        H263VideoEncoder encoder = {};
    };

    void start();
    void stop();
    void take(const std::shared_ptr<CameraFrame>& frame);
    H263VideoEncoder::Settings encoderSettings() const;
    bool decodeLoopback(const MediaMessage& message);  // false: it gives no picture
    // Answers how little has changed, as H263VideoEncoder::activity() has it; nothing: no stream took it.
    std::optional<int32_t> publish(const CameraFrame& frame);
    void noteMotion(bool isMoving);
    void tellActivity(bool isMoving);

    Player& player_;
    CameraDevice* device_;
    std::vector<Publication> publications_;
    bool isInUse_ = false;
    uint32_t seenModeChanges_ = 0;
    std::shared_ptr<CameraFrame> seenFrame_;

    // What video objects get with loopback; it also measures motion when nothing is published.
    H263VideoEncoder localEncoder_;
    std::shared_ptr<VideoDecoder> loopbackDecoder_;

    FrameRateHistory history_;
    int32_t activityLevel_ = -1;
    bool isMoving_ = false;
    Moment lastMotionTime_;
};

// The cameras that a player's movies have asked for.
class CameraList {
  public:
    explicit CameraList(Player& player) : player_(player) {}

    const std::vector<std::string>& names();  // of the devices, by number; later calls may add to them
    int indexOf(const CameraDevice& device) const { return names_.indexOf(device.place); }
    // For the running code: the one it got before, or a new one without a listener. `device`: its number as a
    // text; nothing: the default one. Null: there is no such device.
    Camera* get(const std::optional<std::string>& device, ScriptMachine machine);
    void serviceAll();  // once a frame
    void privacyChanged();
    void defaultDeviceChanged();
    // It publishes this camera and no other; null: none.
    void attachStream(const std::shared_ptr<StreamPublisher>& stream, Camera* camera,
                      std::optional<int32_t> snapshotMs);

  private:
    std::string chosen();

    Player& player_;
    DeviceNames names_;
    std::vector<std::unique_ptr<Camera>> cameras_;
};
