#pragma once

#include <cstdint>
#include <memory>
#include <vector>

// Shortens live sound a little, so that a delay that has piled up shrinks without a gap. Stereo loses single
// frames. Mono, which is voice, loses whole stretches where the wave repeats itself, and keeps its pitch.
class PlayoutCompressor {
  public:
    static std::unique_ptr<PlayoutCompressor> create(int channels, int rate);
    virtual ~PlayoutCompressor() = default;

    // By one frame in `step`; by none for 0. Some samples may be held back until the next call.
    virtual void process(std::vector<int16_t>& samples, int step) = 0;
};
