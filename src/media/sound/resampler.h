#pragma once

#include <cstdint>
#include <vector>

// Brings 16-bit frames to another rate and count of channels, by a windowed sinc of 32 taps. Mono input fills
// both channels; mono output is the left one. A change of rate delays the sound by kDelay input frames.
class Resampler {
  public:
    static constexpr int kMaxInput = 1152;  // frames that one push() takes

    void setRates(int outRate, int inRate);
    void clear();  // the next input is the first
    // After clear(): the first output is the first input, and the last needs this much silence behind it.
    static constexpr int kDelay = 16;
    void skipDelay() { phase_ += int64_t(kDelay) * outRate_; }

    void push(const int16_t* samples, int frames, int channels);  // only after pull() has come up short
    int pull(int16_t* output, int frames, int channels);          // the frames made

    // Passes over output frames. Some input is then never looked at: dropInput() tells of it in push()'s
    // place.
    void skip(int64_t frames) { phase_ += frames * inRate_; }
    int64_t needlessInput() const;
    void dropInput(int64_t frames);

  private:
    static constexpr int kTaps = 32, kPhases = 256;

    void makeTable();

    int outRate_ = 1, inRate_ = 1;
    std::vector<float> table_;  // a row of taps for each phase; empty for equal rates
    int64_t phase_ = 0;         // from 0 on more input is due; each frame of it takes off the output rate
    float history_[2][kTaps + kMaxInput] = {};
    int next_ = kTaps, end_ = kTaps;  // of the input in the history that has not been taken
};
