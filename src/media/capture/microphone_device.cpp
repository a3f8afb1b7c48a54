/*
 * Records a sound input on a thread of its own and hands the packets, amplified and encoded, to
 * the clients. The capture thread copies the settings for each packet under one lock, so changes
 * by the script thread never split a packet. Clients are called under a second lock, so once
 * removeClient() has taken one off the list, no delivery to it is under way. Adding a client
 * starts nothing: updateCaptureThread() has to follow when it gains consumers.
 */
#include "media/capture/microphone_device.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <optional>
#include <utility>

#include "foundation/clock.h"
#include "foundation/player_globals.h"
#include "foundation/strings/byte_text.h"
#include "media/capture/sound_input.h"
#include "media/capture/voice_encoder.h"
#include "media/sound/decoder.h"
#include "media/sound/mixer/mixer.h"
#include "memory/script_thread.h"
#include "platform/host/audio.h"

static constexpr SoundFormat kSpeexFormat{0xB2};
static constexpr float kFullLevel = 16384;  // mean amplitude

static SoundFormat nellymoserFormat(int kHz) {
    constexpr SoundFormat kFormats[] = {{0x62}, {0x52}, {0x66}, {0x42}, {0x6A}};
    // The first entry that reaches the wanted rate wins, so the table has to go from low to high.
    // Whole kHz are compared, so 11 is met by 11025 Hz.
    for (SoundFormat format : kFormats) {
        if (kHz <= format.rate() / 1000) return format;
    }
    return {0x6E};
}

// One run of the capture thread.
class MicrophoneDevice::Capture {
  public:
    explicit Capture(MicrophoneDevice& device) : device_(device) {}

    // One that was unplugged, or that another program has, may be there again later.
    void run() {
        while (!PlatformThread::stopRequested()) {
            device_.silent_ = true;
            record();
            input_.reset();
            device_.activity_ = -1;
            // Short steps let a request to stop end the pause early.
            constexpr int kPauseMs = 1000, kStepMs = 10;
            for (int waited = 0; waited < kPauseMs && !PlatformThread::stopRequested(); waited += kStepMs)
                sleepMilliseconds(kStepMs);
        }
    }

  private:
    void record() {
        for (bool isOpen = open(); isOpen && input_->read(packet_);) {
            const Settings settings = device_.settings();
            if (settings.format == format_ && packetSize(settings) == packet_.size()) {
                take(settings);
            } else {
                // The packet just read has the old rate or length, so it is dropped. If opening
                // fails, the loop ends and run() tries again after its pause.
                isOpen = open();
            }
        }
    }

    static size_t packetSize(const Settings& settings) {
        return size_t(SoundBufferInfo::packet(settings.format, 0, settings.framesPerPacket).sampleCount);
    }

    // In the format that is asked for, else in the last one that worked.
    bool open() {
        Settings settings = device_.settings();
        input_.emplace(device_.place, settings.format.rate());
        if (!input_->isOpen()) {
            settings.format = format_;
            input_.emplace(device_.place, format_.rate());
            if (!input_->isOpen()) return false;
            const std::lock_guard guard(device_.settingsLock_);
            // Written back because record() compares the settings with format_ at each packet;
            // left at the format that failed, they would make it reopen the device every time.
            device_.settings_.format = format_;
        }
        format_ = settings.format;
        packet_.resize(packetSize(settings));
        encoder_ = VoiceEncoder::create(format_);
        runSamples_ = 0;
        return true;
    }

    void take(const Settings& settings) {
        const double echoFactor = settings.useEchoSuppression && device_.registry_.isSoundPlaying() ? 0.5 : 1;
        // The gain is logarithmic: 50 gives a factor of 1, 100 gives 10. Zero is a case of its
        // own, since the formula would still give 0.1.
        const float level =
            amplify(settings.gain > 0 ? std::pow(10, settings.gain / 50 - 1) * echoFactor : 0);
        // The halving is taken out again, so the reported activity does not drop while other sound
        // plays. The silence test below keeps the halved level, so sound then has to be twice as
        // loud to pass.
        device_.activity_ = float(level / echoFactor);
        MediaMessage message{.type = MediaMessage::kAudio, .timestamp = stamp(), .payload = {}};

        const bool wasSilent = device_.silent_, silent = isSilence(level, settings);
        device_.silent_ = silent;
        // This gives the first sound after a silence the clock's time, not one counted on from
        // before it.
        if (silent) runSamples_ = 0;
        if (silent && wasSilent) return;
        if (!silent) message.payload = {format_.word};
        // Without an encoder, or when it returns false, no message goes out for this packet, but a
        // change of activity is still flagged.
        const bool isWhole =
            silent || (encoder_ && encoder_->encode(packet_, settings.encodeQuality, message.payload));

        const std::lock_guard guard(device_.clientsLock_);
        for (MicrophoneClient* client : device_.clients_) {
            if (silent != wasSilent) client->activityChanged = true;
            if (isWhole) client->deliver(message);
        }
    }

    // The mean amplitude after it.
    float amplify(double factor) {
        float sum = 0;
        for (int16_t& sample : packet_) {
            sample = int16_t(std::clamp(sample * factor, -32768.0, 32767.0));
            sum += float(std::abs(sample));
        }
        return sum / float(packet_.size());
    }

    // Packets that come in a burst are spaced by their length; one that comes late begins a new run.
    int32_t stamp() {
        // Never behind the last stamp, which may have run ahead of the clock. With 320 samples at
        // 16000 Hz a packet lasts 20 ms: in a run begun at 1000, a second one read at 1003 is
        // stamped 1020; a third read at 1050 is later than its computed 1040 and begins a new run.
        const int64_t now = std::max(int64_t(readMicroseconds() / 1000), lastStamp_);
        lastStamp_ = runStart_ + runSamples_ * 1000 / format_.rate();
        if (!runSamples_ || now >= lastStamp_) {
            lastStamp_ = runStart_ = now;
            runSamples_ = 0;
        }
        runSamples_ += int64_t(packet_.size());
        return int32_t(lastStamp_);
    }

    // Silence begins only when the level has stayed low for the timeout, and until then quiet
    // packets are still sent. One loud packet ends it at once. A silence level of 10 puts the
    // limit at 1638.4; at 0 nothing counts as silence.
    bool isSilence(float level, const Settings& settings) {
        if (level >= kFullLevel * settings.silenceLevel / 100) {
            quietSince_.reset();
            return false;
        }
        if (device_.silent_) return true;
        const uint64_t now = readMicroseconds() / 1000;
        if (quietSince_) return now - *quietSince_ >= uint64_t(settings.silenceTimeout);
        quietSince_ = now;
        return false;
    }

    MicrophoneDevice& device_;
    // The last format that opened; until one has, the one to fall back on.
    SoundFormat format_ = nellymoserFormat(11);
    std::optional<SoundInput> input_;
    std::unique_ptr<VoiceEncoder> encoder_;
    std::vector<int16_t> packet_;
    int64_t lastStamp_ = 0, runStart_ = 0, runSamples_ = 0;
    std::optional<uint64_t> quietSince_;
};

// --- Settings

MicrophoneDevice::Settings MicrophoneDevice::settings() const {
    const std::lock_guard guard(settingsLock_);
    return settings_;
}

void MicrophoneDevice::setRate(int kHz) {
    const std::lock_guard guard(settingsLock_);
    if (!settings_.isSpeex()) settings_.format = nellymoserFormat(kHz);
}

bool MicrophoneDevice::setCodec(const char* name) {
    const bool isSpeex = equalsNoCase(name, "speex");
    if (!isSpeex && !equalsNoCase(name, "nellymoser")) return false;
    const std::lock_guard guard(settingsLock_);
    // Coming from Speex, the rate in force is its 16 kHz, so that is what Nellymoser is asked for.
    settings_.format = isSpeex ? kSpeexFormat : nellymoserFormat(settings_.rateKHz());
    return true;
}

// Ignored unless Speex is already chosen, so setCodec() has to come first.
void MicrophoneDevice::setFramesPerPacket(int count) {
    const std::lock_guard guard(settingsLock_);
    if (settings_.isSpeex()) settings_.framesPerPacket = std::clamp(count, 1, 8);
}

void MicrophoneDevice::setEncodeQuality(int quality) {
    const std::lock_guard guard(settingsLock_);
    if (settings_.isSpeex()) settings_.encodeQuality = std::clamp(quality, 0, 10);
}

void MicrophoneDevice::setGain(double gain) {
    const std::lock_guard guard(settingsLock_);
    // The comparison is false for NaN, so that becomes 0 too.
    settings_.gain = gain >= 0.001 ? std::min(gain, 100.0) : 0;
}

void MicrophoneDevice::setUseEchoSuppression(bool on) {
    const std::lock_guard guard(settingsLock_);
    settings_.useEchoSuppression = on;
    hasOwnEchoSetting_ = true;
}

void MicrophoneDevice::followUser(double gain, bool suppressesEcho) {
    // This takes settingsLock_ itself, and one thread cannot lock a std::mutex twice, so it has to
    // come before the guard.
    setGain(gain);
    const std::lock_guard guard(settingsLock_);
    if (!hasOwnEchoSetting_) settings_.useEchoSuppression = suppressesEcho;
}

void MicrophoneDevice::setSilenceLevel(double level, int32_t timeoutMs) {
    const std::lock_guard guard(settingsLock_);
    settings_.silenceLevel = std::clamp(level, 0.0, 100.0);
    settings_.silenceTimeout = timeoutMs == -1 ? Settings().silenceTimeout : std::max(timeoutMs, 0);
}

int MicrophoneDevice::activityLevel() const {
    // Read once, since the capture thread may change it between the test and the use. A mean of
    // 4096 gives 25.
    const float activity = activity_;
    return activity < 0 ? -1 : std::min(int(activity * 100 / kFullLevel), 100);
}

// --- Clients

void MicrophoneDevice::addClient(MicrophoneClient& client) {
    assert(script_thread::isCurrent());
    const std::lock_guard guard(clientsLock_);
    clients_.push_back(&client);
}

void MicrophoneDevice::removeClient(MicrophoneClient& client) {
    assert(script_thread::isCurrent());
    std::unique_lock guard(clientsLock_);
    std::erase(clients_, &client);
    guard.unlock();
    updateCaptureThread();
}

// Only this thread changes the list, and the other may need its lock in order to end.
void MicrophoneDevice::updateCaptureThread() {
    if (std::ranges::any_of(clients_, &MicrophoneClient::hasConsumers)) {
        captureThread_.start([](void* device) { Capture(*static_cast<MicrophoneDevice*>(device)).run(); },
                             this);
    } else {
        captureThread_.stop(2000);
    }
}

// --- The registry

MicrophoneRegistry& MicrophoneRegistry::of(PlayerGlobals& globals) {
    if (!globals.microphones) {
        globals.microphones = new MicrophoneRegistry(SoundMixer::of(globals));
        globals.onRelease([](PlayerGlobals& owner) { delete std::exchange(owner.microphones, nullptr); });
    }
    return *globals.microphones;
}

MicrophoneDevice& MicrophoneRegistry::getDevice(const host::DevicePlace& place) {
    // A device is built only for a new place. Map nodes do not move, so the references handed out
    // stay valid while the registry lives.
    return devices_.try_emplace(place, *this, place).first->second;
}

bool MicrophoneRegistry::isSoundPlaying() const {
    return mixer_.isOutputRunning() || playingStreams > 0;
}
