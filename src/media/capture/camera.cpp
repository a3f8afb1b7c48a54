/*
 * Brings the pictures of a camera device to the video objects and streams of a movie, and tells
 * its script about motion and privacy. Once a frame `service` polls the device, opens or gives it
 * up depending on whether somebody watches and the user allows it, and passes a new picture to
 * `take`. That publishes it, shows it, and derives the activity level from how much an encoder
 * found changed. `CameraList` finds or creates the cameras by device and caller, and sees to it
 * that a stream hangs on one camera at most.
 */
#include "media/capture/camera.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/clock.h"
#include "foundation/strings/byte_text.h"
#include "platform/host/camera.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "security/quiet_check.h"
#include "security/settings.h"

Camera::Camera(Player& player, CameraDevice& device, ScriptMachine machine, bool createdAsDefault)
    : GCRootRegion(player.gc),
      machine(machine),
      createdAsDefault(createdAsDefault),
      context(player.rights.asker),
      player_(player),
      device_(&device) {}

Camera::~Camera() {
    if (isInUse_) device_->removeUser();
}

bool Camera::isMuted(bool mayAsk) const {
    return areDevicesMuted(player_, context, mayAsk);
}

double Camera::currentFps() const {
    // Cuts off and does not round: 14.98 becomes 14.9.
    return std::trunc(history_.rates().framesPerSecond * 10) / 10;
}

void Camera::addStream(std::shared_ptr<StreamPublisher> stream, std::optional<int32_t> snapshotMs) {
    publications_.push_back({std::move(stream), snapshotMs});
}

void Camera::removeStream(const std::shared_ptr<StreamPublisher>& stream) {
    std::erase_if(publications_, [&](const Publication& each) { return each.stream == stream; });
}

void Camera::use(CameraDevice& device) {
    if (&device == device_) return;
    // The old device must lose its user before `device_` changes, or the count of the new one
    // would go wrong. If the new device has users already, it keeps its own settings.
    stop();
    device.takeSettingsOf(*device_);
    device_ = &device;
}

// --- Each frame

// The user is asked only when there is somebody who would see it.
void Camera::service() {
    // A count of 1 means that this list holds the last reference.
    std::erase_if(publications_, [](const Publication& each) { return each.stream.use_count() == 1; });
    const bool isWanted = hasAnybody() && !isMuted(true);
    device_->poll();
    // `setMode` closes the device but keeps its count of users. Stopping here and starting again
    // below makes `addUser` open it in the new mode, and drops rates and activity measured in the
    // old one.
    if (std::exchange(seenModeChanges_, device_->modeChanges()) != device_->modeChanges()) stop();
    if (!isWanted) return stop();
    start();
    const std::shared_ptr<CameraFrame> frame = device_->newestFrame();
    // Several cameras can share a device, and its newest frame stays there until the next one, so
    // each camera remembers which it took last.
    if (!frame || frame == seenFrame_) return;
    seenFrame_ = frame;
    take(frame);
}

void Camera::start() {
    if (!std::exchange(isInUse_, true)) device_->addUser();
}

void Camera::stop() {
    // `service` comes here every frame while nobody wants pictures; the device must lose its user
    // just once.
    if (!std::exchange(isInUse_, false)) return;
    device_->removeUser();
    seenFrame_.reset();
    history_.clear();
    activityLevel_ = -1;
    if (std::exchange(isMoving_, false)) tellActivity(false);
}

// Scripts run last.
void Camera::take(const std::shared_ptr<CameraFrame>& frame) {
    const CameraDevice::Settings& settings = device_->settings();
    const bool measuresMotion = settings.motionLevel != CameraDevice::kNoMotionLevel,
               isLooped = settings.loopback && source.isWatched();
    // The decoder exists exactly while loopback is shown. When that changes, the encoder starts
    // afresh too, since a new decoder has no earlier picture to build on.
    if (isLooped != (loopbackDecoder_ != nullptr)) {
        loopbackDecoder_ = isLooped ? createVideoDecoder(VideoCodec::kH263) : nullptr;
        localEncoder_ = {};  // it begins with a whole picture
    }
    std::optional<int32_t> stillness = publish(*frame);
    std::shared_ptr<VideoDecoder> picture = frame;
    // Encoding is costly, so without loopback it is done here only if motion is asked for, no
    // stream has measured it already, and the script listens.
    if (isLooped || (measuresMotion && !stillness && listener->hearsActivity())) {
        const auto message = localEncoder_.encodeFrame(frame->forEncoder(), encoderSettings());
        stillness = localEncoder_.activity();
        // With loopback a frame that gave no message or could not be decoded is neither shown nor
        // counted in the rate.
        if (isLooped) picture = message && decodeLoopback(*message) ? loopbackDecoder_ : nullptr;
    }
    if (picture) {
        history_.add(1, device_->framesPerSecond());
        source.show(std::move(picture), context);
    }
    if (!measuresMotion || !stillness) return;
    constexpr int32_t kWhole = 100, kLively = 60;  // so much change counts as the highest level
    // A stillness of 70 gives (100 - 70) * 100 / 60 = 50, and 40 or less gives 100. A motion level
    // of 50 then counts the first as motion; a level of 0 counts every frame.
    activityLevel_ = std::clamp((kWhole - *stillness) * 100 / kLively, 0, 100);
    noteMotion(settings.motionLevel <= activityLevel_);
}

bool Camera::decodeLoopback(const MediaMessage& message) {
    loopbackDecoder_->setDeblocking(source.deblocking());
    if (!loopbackDecoder_->decodeMessage(message)) return false;
    loopbackDecoder_->showDecoded();
    return true;
}

// The encoder gets whole frames per second and at least 1: 14.9 becomes 14, and 0.5 becomes 1.
H263VideoEncoder::Settings Camera::encoderSettings() const {
    const CameraDevice::Settings& settings = device_->settings();
    return {.keyFrameInterval = settings.keyFrameInterval,
            .bandwidth = settings.bandwidth,
            .quality = settings.quality,
            .framesPerSecond = float(std::max(std::trunc(device_->framesPerSecond()), 1.0))};
}

std::optional<int32_t> Camera::publish(const CameraFrame& frame) {
    std::optional<int32_t> stillness;
    for (Publication& each : publications_) {
        StreamPublisher& stream = *each.stream;
        if (!stream.isPublishing()) {
            each.encoder = {};  // who plays it then has nothing to build on
            continue;
        }
        // The frame is dropped before encoding, so the encoder does not move on to a picture that
        // the stream never gets.
        if (!stream.canSendVideo()) {
            stream.noteDroppedVideo();
            continue;
        }
        std::optional<MediaMessage> message = each.encoder.encodeFrame(frame.forEncoder(), encoderSettings());
        // With several streams the last one that took the frame decides.
        stillness = each.encoder.activity();
        // A snapshot without a message stays in the list and tries again with the next frame.
        if (!message) continue;
        message->timestamp = stream.videoTimestamp();
        const int32_t time = message->timestamp;
        stream.queueOutgoing(std::move(*message));
        if (!each.snapshotMs) continue;
        // A snapshot is followed by a message with nothing but the codec byte, stamped with the
        // end of its time: a picture at 2000 for 500 ms is followed by one at 2500. A time of 0
        // sends none.
        if (*each.snapshotMs > 0) {
            stream.queueOutgoing({.type = MediaMessage::kVideo,
                                  .timestamp = time + *each.snapshotMs,
                                  .payload = {uint8_t(VideoCodec::kH263)}});
        }
        // An empty stream marks the entry as finished; it is erased after the loop, because
        // erasing here would upset the iteration.
        each.stream.reset();
    }
    std::erase_if(publications_, [](const Publication& each) { return !each.stream; });
    return stillness;
}

void Camera::noteMotion(bool isMoving) {
    const Moment now = Moment::now();
    if (isMoving) lastMotionTime_ = now;
    // The start of motion is told at once, its end only after a whole timeout without any. With
    // 2000 ms and the last motion at 5000, the first frame from 7000 on reports it, and motion in
    // between starts the wait anew.
    const bool isPause = now - lastMotionTime_ < device_->settings().motionTimeout;
    if (isMoving == isMoving_ || (!isMoving && isPause)) return;
    isMoving_ = isMoving;
    tellActivity(isMoving);
}

void Camera::tellActivity(bool isMoving) {
    if (!isMuted()) listener->activityChanged(isMoving);
}

void Camera::dispatchPrivacy() {
    if (listener) listener->privacyChanged(isMuted());
}

// --- All of a player

const std::vector<std::string>& CameraList::names() {
    return names_.update(host::cameras);
}

// The name that the user has chosen. Until he does, that of the first that is no mere driver for other
// devices; it stays chosen.
std::string CameraList::chosen() {
    const std::vector<std::string>& names = this->names();
    std::string chosen = defaultCamera(player_);
    auto isDriver = [](std::string name) {
        lowercaseAscii(name.data());
        return name.find("vfw") != name.npos || name.find("ati") != name.npos;
    };
    if (chosen.empty()) {
        // If there is nothing but drivers, no name is stored and the answer stays empty.
        const auto found = std::ranges::find_if_not(names, isDriver);
        if (found != names.end()) setDefaultCamera(player_, chosen = *found);
    }
    return chosen;
}

Camera* CameraList::get(const std::optional<std::string>& device, ScriptMachine machine) {
    const std::vector<std::string>& names = this->names();
    size_t index = 0;
    // The number is compared as text, so "01" or "x" fits no device; the index then runs to the
    // end and gives null.
    if (device) {
        while (index < names.size() && std::to_string(index) != *device) ++index;
    } else {
        index = size_t(names_.defaultIndex(cameras_, chosen()));
    }
    if (index >= names.size()) return nullptr;
    const host::DevicePlace place = names_.at(int(index));
    const QuietCheck quiet(player_);
    SecurityContext* const caller = player_.rights.asker;
    for (const auto& each : cameras_) {
        // A camera asked for as the default is kept apart from one asked for by number, even on
        // the same device, because only the former moves when the default changes.
        const bool isSame =
            each->device().place == place && each->createdAsDefault == !device && each->machine == machine;
        if (isSame && (!caller || caller->sharesWith(*each->context))) return each.get();
    }
    CameraDevice& owner = CameraRegistry::of(*player_.globals).device(place);
    return cameras_.emplace_back(new Camera(player_, owner, machine, !device)).get();
}

void CameraList::attachStream(const std::shared_ptr<StreamPublisher>& stream, Camera* camera,
                              std::optional<int32_t> snapshotMs) {
    // Leaving all cameras first keeps the stream from being sent twice. Attaching it again to the
    // same camera also gives it a new encoder.
    for (const auto& each : cameras_) each->removeStream(stream);
    if (camera) camera->addStream(stream, snapshotMs);
}

void CameraList::serviceAll() {
    for (size_t i = 0; i < cameras_.size(); ++i) cameras_[i]->service();  // handlers may ask for more
}

void CameraList::privacyChanged() {
    for (size_t i = 0; i < cameras_.size(); ++i) cameras_[i]->dispatchPrivacy();
}

void CameraList::defaultDeviceChanged() {
    if (names().empty()) return;
    CameraDevice& device =
        CameraRegistry::of(*player_.globals).device(names_.at(names_.chosenIndex(chosen())));
    for (size_t i = 0; i < cameras_.size(); ++i) {
        // Those asked for by number keep their device.
        if (cameras_[i]->createdAsDefault) cameras_[i]->use(device);
    }
}
