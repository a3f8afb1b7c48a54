#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "media/sound/mp3/frame_header.h"

class MovieWriter;

// Turns an MP3 file, as it arrives, into the bytes of a movie with a stream sound: a frame of the movie for
// each frame of the file, after a first one that holds only the head.
class Mp3MovieBuilder {
  public:
    explicit Mp3MovieBuilder(int movieVersion) : movieVersion_(movieVersion) {}

    // The movie's next bytes; none until the first frame is there.
    std::vector<uint8_t> take(std::span<const uint8_t> piece, bool isLast);

    double durationMs() const { return durationMs_; }                           // so far
    double framePeriod() const { return frames_ ? durationMs_ / frames_ : 0; }  // milliseconds

  private:
    void writeStart(MovieWriter& movie, uint32_t samples) const;
    void writeFrame(MovieWriter& movie, std::span<const uint8_t> frame);

    const int movieVersion_;
    std::vector<uint8_t> pending_;
    Mp3FrameFinder finder_;
    int32_t frames_ = 0;
    int32_t sampleRemainder_ = 0;
    double durationMs_ = 0;
};

// A movie of one frame that defines the whole file as its event sound. Empty when the file has no MP3 frame.
constexpr uint16_t kLoadedSoundId = 1;
std::vector<uint8_t> buildEventSoundMovie(std::span<const uint8_t> file, int movieVersion);
