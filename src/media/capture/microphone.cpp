/*
 * Connects a movie's microphones to shared devices and passes recorded messages on to monitors and
 * publishing streams. Adding or removing these leads to a fresh look at allowed_, which says that
 * there is somebody to record for and the user permits it; deliver passes nothing on without it.
 * The lock guards what deliver reads while the script thread changes it. MicrophoneList owns the
 * microphones, finds or makes them for scripts, and runs the regular checks and the notices to
 * listeners.
 */
#include "media/capture/microphone.h"

#include <algorithm>
#include <cassert>

#include "memory/script_thread.h"
#include "platform/host/audio.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "security/quiet_check.h"
#include "security/settings.h"

// Apart from the rest, which the capture thread uses and the collector must not scan.
struct Microphone::Held : GCRootRegion {
    // The context that asks at creation is kept, and later questions of privacy are answered for
    // it, whoever is calling then.
    explicit Held(Player& player) : GCRootRegion(player.gc), context(player.rights.asker) {}
    const Member<SecurityContext> context;
    DeviceListener* listener = nullptr;
};

Microphone::Microphone(Player& player, MicrophoneDevice& device, ScriptMachine machine, bool createdAsDefault)
    : machine(machine),
      createdAsDefault(createdAsDefault),
      player_(player),
      device_(&device),
      held_(new Held(player)) {
    // Set without the lock, so it has to come before addClient, which makes this object known to
    // the device.
    if (machine == ScriptMachine::kSecond) transform_.emplace();
    device.addClient(*this);
}

Microphone::~Microphone() {
    device_->removeClient(*this);
}

void Microphone::use(MicrophoneDevice& device) {
    assert(script_thread::isCurrent());
    // Otherwise the same device would lose its client and get it back for nothing.
    if (&device == device_) return;
    device_->removeClient(*this);
    device_ = &device;
    device.addClient(*this);
    device.updateCaptureThread();
}

SecurityContext& Microphone::context() const {
    return *held_->context;
}

DeviceListener* Microphone::listener() const {
    return held_->listener;
}

void Microphone::setListener(DeviceListener* listener) {
    held_->listener = listener;
}

void Microphone::setTransform(const SoundTransformRecord& transform) {
    const std::lock_guard guard(lock_);
    transform_ = transform;
}

void Microphone::addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool) {
    std::unique_lock guard(lock_);
    monitors_.addUnique(&monitor, slot);
    // Released first, because recheckPrivacy takes the lock itself.
    guard.unlock();
    recheckPrivacy();
    device().updateCaptureThread();
}

void Microphone::removeMonitor(StreamAudio& monitor) {
    std::unique_lock guard(lock_);
    monitors_.remove(&monitor);
    // Can only withdraw the permission, never grant it, so the user is not asked here. hasAnybody
    // runs under the lock here and without it in recheckPrivacy, so it must not take the lock.
    allowed_ &= hasAnybody();
    guard.unlock();
    device().updateCaptureThread();
}

void Microphone::addStream(std::shared_ptr<StreamPublisher> stream) {
    assert(script_thread::isCurrent());
    std::unique_lock guard(lock_);
    streams_.push_back(std::move(stream));
    guard.unlock();
    recheckPrivacy();
}

void Microphone::removeStream(const std::shared_ptr<StreamPublisher>& stream) {
    assert(script_thread::isCurrent());
    std::unique_lock guard(lock_);
    std::erase(streams_, stream);
    guard.unlock();
    recheckPrivacy();
}

bool Microphone::isMuted(bool mayAsk) const {
    return areDevicesMuted(player_, held_->context, mayAsk);
}

// The user is asked only when there is somebody to record for.
void Microphone::recheckPrivacy() {
    assert(script_thread::isCurrent());
    std::unique_lock streamsGuard(lock_);
    // A count of 1 means that only this list still holds the stream: its publisher has been let go
    // elsewhere.
    std::erase_if(streams_, [](const auto& stream) { return stream.use_count() == 1; });
    streamsGuard.unlock();
    // Runs without the lock, so that deliver need not wait while the question is put. The order
    // matters too: with nobody to record for, isMuted is not reached and nobody is asked.
    const bool allowed = hasAnybody() && !isMuted(true);
    if (allowed == allowed_) return;
    std::unique_lock guard(lock_);
    allowed_ = allowed;
    guard.unlock();
    device().updateCaptureThread();
}

bool Microphone::hasConsumers() {
    // Relies on the last recheckPrivacy, which has already joined both conditions.
    return allowed_;
}

void Microphone::deliver(const MediaMessage& message) {
    // Held for the whole delivery, so once removeMonitor has returned, that monitor gets nothing
    // more. The transform is for monitors alone; streams get the message as it was recorded.
    const std::lock_guard guard(lock_);
    if (!allowed_) return;
    monitors_.forEach([&](void* monitor) {
        static_cast<StreamAudio*>(monitor)->playMessage(message, nullptr,
                                                        transform_ ? &*transform_ : nullptr);
    });
    for (const auto& stream : streams_) {
        stream->queueOutgoing(message);
        // An empty message is sent on, but does not move the stream's audio time.
        if (!message.payload.empty()) stream->noteAudioTime(message.timestamp);
    }
}

void Microphone::dispatchActivity() {
    // While muted the flag stays set, so the notice comes after the sound is allowed again.
    if (!activityChanged || isMuted()) return;
    // Cleared before the call, so that a change noted during the handler is not wiped out.
    activityChanged = false;
    if (listener()) listener()->activityChanged(!device().isSilent());
}

void Microphone::dispatchPrivacy() {
    if (listener()) listener()->privacyChanged(isMuted());
}

const std::vector<std::string>& MicrophoneList::names() {
    return names_.update(host::audioInputs);
}

Microphone* MicrophoneList::get(int index, ScriptMachine machine) {
    assert(script_thread::isCurrent());
    const bool isDefault = index == kDefault;
    // Must come before defaultIndex, which looks into the result of the last search.
    const std::vector<std::string>& names = this->names();
    if (isDefault) index = names_.defaultIndex(microphones_, microphoneSettings(player_).device);
    // Also catches the default when there is no device: its index is then 0, and so is the size.
    if (size_t(index) >= names.size()) return nullptr;
    const host::DevicePlace place = names_.at(index);
    const QuietCheck quiet(player_);
    SecurityContext* const caller = player_.rights.asker;
    for (const auto& each : microphones_) {
        // The default and the same device chosen by number are separate objects, as only the
        // default moves to another device later.
        const bool isSame =
            each->device().place == place && each->createdAsDefault == isDefault && each->machine == machine;
        if (isSame && (!caller || caller->sharesWith(each->context()))) return each.get();
    }
    MicrophoneRegistry& registry = MicrophoneRegistry::of(*player_.globals);
    // Asked before getDevice, which provides the device. The microphone must then be in the list
    // before settingsChanged, which reaches devices only through it.
    const bool isNew = !registry.hasDevice(place);
    microphones_.emplace_back(new Microphone(player_, registry.getDevice(place), machine, isDefault));
    if (isNew) settingsChanged();
    return microphones_.back().get();
}

void MicrophoneList::attachStream(const std::shared_ptr<StreamPublisher>& stream, Microphone* microphone) {
    // Taken from all first, so that a stream has one microphone at most; null just detaches it.
    for (const auto& each : microphones_) each->removeStream(stream);
    if (microphone) microphone->addStream(stream);
}

void MicrophoneList::serviceAll() {
    assert(script_thread::isCurrent());
    for (size_t i = 0; i < microphones_.size(); ++i) {  // handlers may ask for more
        // This also finds streams that were let go without removeStream.
        microphones_[i]->recheckPrivacy();
        microphones_[i]->dispatchActivity();
    }
}

void MicrophoneList::privacyChanged() {
    for (size_t i = 0; i < microphones_.size(); ++i) {
        // Permission and capture are brought up to date before the script hears of the change. It
        // goes by index for the same reason as serviceAll.
        microphones_[i]->recheckPrivacy();
        microphones_[i]->dispatchPrivacy();
    }
}

void MicrophoneList::settingsChanged() {
    const MicrophoneSettings settings = microphoneSettings(player_);
    // A device that several microphones share is told once for each of them.
    for (const auto& each : microphones_) each->device().followUser(settings.gain, settings.suppressesEcho);
}

void MicrophoneList::defaultDeviceChanged() {
    // Without names chosenIndex gives 0, and there would be no entry to read.
    if (names().empty()) return;
    // Not defaultIndex, which would stay with the present device while it is in use.
    const int chosen = names_.chosenIndex(microphoneSettings(player_).device);
    MicrophoneDevice& device = MicrophoneRegistry::of(*player_.globals).getDevice(names_.at(chosen));
    for (const auto& each : microphones_) {
        if (each->createdAsDefault) each->use(device);
    }
}
