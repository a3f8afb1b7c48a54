#pragma once

#include <cstdint>
#include <span>

#include "platform/host/device_place.h"

namespace host {
struct AudioInput;
}

// A device that records, for as long as the object lives: 16-bit mono. For a capture thread.
class SoundInput {
  public:
    SoundInput(const host::DevicePlace& place, int rate);
    ~SoundInput();
    SoundInput(const SoundInput&) = delete;
    SoundInput& operator=(const SoundInput&) = delete;

    bool isOpen() const { return input_ != nullptr; }
    bool read(
        std::span<int16_t> packet);  // waits for all of it. False: the device is gone, or the thread must end

  private:
    host::AudioInput* const input_;
};
