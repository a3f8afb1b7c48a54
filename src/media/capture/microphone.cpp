#include "media/capture/microphone.h"

#include <algorithm>
#include <cassert>

#include "memory/script_thread.h"
#include "platform/host/audio.h"
#include "player/core/player.h"
#include "player/core/rights.h"
#include "security/quiet_check.h"
#include "security/settings.h"
#include "vm1/ork1_machine.h"

// Apart from the rest, which the capture thread uses and the collector must not scan.
struct Microphone::Held : GCRootRegion {
    using GCRootRegion::GCRootRegion;
    Member<Ork1Object> object;
    MicrophoneListener* listener = nullptr;
};

Microphone::Microphone(Player& player, Ork1Object& object, MicrophoneDevice& device, bool createdAsDefault)
    : createdAsDefault(createdAsDefault), player_(player), device_(&device), held_(new Held(player.gc)) {
    held_->object = &object;
    device.addClient(*this);
}

Microphone::~Microphone() {
    device_->removeClient(*this);
}

void Microphone::use(MicrophoneDevice& device) {
    assert(script_thread::isCurrent());
    if (&device == device_) return;
    device_->removeClient(*this);
    device_ = &device;
    device.addClient(*this);
    device.updateCaptureThread();
}

Ork1Object& Microphone::object() const {
    return *held_->object;
}

MicrophoneListener* Microphone::listener() const {
    return held_->listener;
}

void Microphone::setListener(MicrophoneListener* listener) {
    held_->listener = listener;
    setTransform({});
}

void Microphone::setTransform(const SoundTransformRecord& transform) {
    const std::lock_guard guard(lock_);
    transform_ = transform;
}

void Microphone::addMonitor(StreamAudio& monitor, LiveAudioSource** slot, bool) {
    std::unique_lock guard(lock_);
    monitors_.addUnique(&monitor, slot);
    guard.unlock();
    recheckPrivacy();
    device().updateCaptureThread();
}

void Microphone::removeMonitor(StreamAudio& monitor) {
    std::unique_lock guard(lock_);
    monitors_.remove(&monitor);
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
    return checkDevicePrivacy(player_, object().securityContext, mayAsk);
}

// The user is asked only when there is somebody to record for.
void Microphone::recheckPrivacy() {
    assert(script_thread::isCurrent());
    std::unique_lock streamsGuard(lock_);
    std::erase_if(streams_, [](const auto& stream) { return stream.use_count() == 1; });
    streamsGuard.unlock();
    const bool allowed = hasAnybody() && !isMuted(true);
    if (allowed == allowed_) return;
    std::unique_lock guard(lock_);
    allowed_ = allowed;
    guard.unlock();
    device().updateCaptureThread();
}

bool Microphone::hasConsumers() {
    return allowed_;
}

void Microphone::deliver(const MediaMessage& message) {
    const std::lock_guard guard(lock_);
    if (!allowed_) return;
    monitors_.forEach([&](void* monitor) {
        static_cast<StreamAudio*>(monitor)->playMessage(message, nullptr,
                                                        transform_ ? &*transform_ : nullptr);
    });
    for (const auto& stream : streams_) {
        stream->queueOutgoing(message);
        if (!message.payload.empty()) stream->noteAudioTime(message.timestamp);
    }
}

void Microphone::dispatchActivity() {
    if (!activityChanged || isMuted()) return;
    activityChanged = false;
    if (listener()) listener()->activityChanged(!device().isSilent());
    player_.ork1->callHandler(&object(), "onActivity", {Ork1Atom::boolean(!device().isSilent())});
}

void Microphone::dispatchPrivacy() {
    const bool muted = isMuted();
    if (listener()) return listener()->privacyChanged(muted);
    Ork1Machine& machine = *player_.ork1;
    const CalleeRights rights(player_, object().securityContext);
    Ork1Object* const info = machine.newPlainObject();
    if (!info) return;
    info->setStringMemberByName("code", muted ? "Microphone.Muted" : "Microphone.Unmuted");
    info->setStringMemberByName("level", "status");
    machine.callHandler(&object(), "onStatus", {Ork1Atom::rawObject(info)});
}

const std::vector<std::string>& MicrophoneList::names() {
    if (!names_) names_ = host::audioInputs();
    return *names_;
}

// The one that the user has chosen; else the first, which is the system's.
int MicrophoneList::defaultIndex() {
    const auto chosen = std::ranges::find(names(), microphoneSettings(player_).device);
    return chosen == names().end() ? 0 : int(chosen - names().begin());
}

Microphone* MicrophoneList::get(int index) {
    assert(script_thread::isCurrent());
    const bool isDefault = index == kDefault;
    if (isDefault) index = defaultIndex();
    const QuietCheck quiet(player_);
    SecurityContext* const caller = player_.rights.asker;
    for (const auto& each : microphones_) {
        if (each->device().index != index || each->createdAsDefault != isDefault) continue;
        if (!caller || caller->sharesWith(*each->object().securityContext)) return each.get();
    }
    Ork1Machine& machine = *player_.ork1;
    Ork1Object* const object = size_t(index) < names().size() ? machine.newObject() : nullptr;
    if (!object) return nullptr;
    object->kind = kMicrophoneObject;
    machine.setPrototypeFromClass(object, machine.makeName("Microphone"));
    MicrophoneRegistry& registry = MicrophoneRegistry::of(*player_.globals);
    const bool isNew = !registry.hasDevice(index);
    microphones_.emplace_back(new Microphone(player_, *object, registry.getDevice(index), isDefault));
    if (isNew) settingsChanged();
    return microphones_.back().get();
}

Microphone* MicrophoneList::findByObject(const Ork1Object* object) const {
    for (const auto& each : microphones_) {
        if (&each->object() == object) return each.get();
    }
    return nullptr;
}

void MicrophoneList::attachStream(const std::shared_ptr<StreamPublisher>& stream, Microphone* microphone) {
    for (const auto& each : microphones_) each->removeStream(stream);
    if (microphone) microphone->addStream(stream);
}

void MicrophoneList::serviceAll() {
    assert(script_thread::isCurrent());
    for (size_t i = 0; i < microphones_.size(); ++i) {  // handlers may ask for more
        microphones_[i]->recheckPrivacy();
        microphones_[i]->dispatchActivity();
    }
}

void MicrophoneList::privacyChanged() {
    for (size_t i = 0; i < microphones_.size(); ++i) {
        microphones_[i]->recheckPrivacy();
        microphones_[i]->dispatchPrivacy();
    }
}

void MicrophoneList::settingsChanged() {
    const MicrophoneSettings settings = microphoneSettings(player_);
    for (const auto& each : microphones_) each->device().followUser(settings.gain, settings.suppressesEcho);
}

void MicrophoneList::defaultDeviceChanged() {
    MicrophoneDevice& device = MicrophoneRegistry::of(*player_.globals).getDevice(defaultIndex());
    for (const auto& each : microphones_) {
        if (each->createdAsDefault) each->use(device);
    }
}
