/*
 * Opens an input of the host and fills packets from it, in short waits so that a request to stop
 * is noticed.
 */
#include "media/capture/sound_input.h"

#include "foundation/platform_thread.h"
#include "platform/host/audio.h"

SoundInput::SoundInput(const host::DevicePlace& place, int rate)
    : input_(host::openAudioInput(place, rate)) {}

SoundInput::~SoundInput() {
    if (input_) host::closeAudioInput(input_);
}

bool SoundInput::read(std::span<int16_t> packet) {
    constexpr int kWaitMs = 10;  // whoever stops the thread waits as long
    while (!packet.empty()) {
        if (PlatformThread::stopRequested()) return false;
        // A read may bring fewer samples than asked for; the loop goes on with the rest.
        const int count = host::readAudioInput(input_, packet.data(), int(packet.size()), kWaitMs);
        if (count < 0) return false;
        packet = packet.subspan(size_t(count));
    }
    return true;
}
