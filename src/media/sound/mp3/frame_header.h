#pragma once

#include <cstdint>
#include <span>

// The four bytes in front of each frame of MPEG audio, of any layer.
struct Mp3FrameHeader {
    static constexpr size_t kSize = 4;
    enum Version : uint8_t { kMpeg1, kMpeg2, kMpeg25 };

    bool parse(std::span<const uint8_t> bytes);  // false: they begin with none, or with a free format's

    // Frames of one sound agree in these.
    bool isLike(const Mp3FrameHeader& other) const {
        return layer == other.layer && sampleRate == other.sampleRate;
    }
    double durationMs() const { return samples * 1000.0 / sampleRate; }

    Version version = kMpeg1;
    int layer = 0;
    int sampleRate = 0;
    int channels = 0;
    int samples = 0;    // of each channel
    size_t length = 0;  // of the frame in bytes, the header included
    bool hasCrc = false;
    bool midSide = false, intensity = false;  // the kinds of joint stereo
};

// Finds the frames among tags and junk. Bytes that look like a header count only when the next header follows
// where it should, or nothing does; once in step, a header like the last one is enough.
class Mp3FrameFinder {
  public:
    // Takes the next whole frame, and what lies before it, off the front of `data`. Empty: there is none, and
    // `data` keeps what may yet become one. `mayGrow`: wait for more rather than judge by what is there.
    std::span<const uint8_t> next(std::span<const uint8_t>& data, bool mayGrow = false);

    const Mp3FrameHeader& header() const { return header_; }  // of the last frame

  private:
    Mp3FrameHeader header_;
    bool inStep_ = false;
    size_t tagLeft_ = 0;  // of an ID3 tag that is being passed over
};

double countMp3Samples(std::span<const uint8_t> data, int rate);  // as many as they make at that rate
