#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

struct SoundChannel;

// The mixer's output is 44100 Hz, 16 bits, stereo.
constexpr int kMixRate = 44100, kFramesPerBuffer = 1024;
using MixBuffer = std::array<int16_t, 2 * kFramesPerBuffer>;

// Makes the decoder and moves it to where the sound begins. False: there is nothing to play.
bool prepareChannel(SoundChannel& channel);
void reportPosition(const SoundChannel& channel);  // of an event sound

void produceFrames(SoundChannel& channel, MixBuffer& buffer);  // its next ones, as they are heard
void skipBuffers(SoundChannel& channel, int64_t count);        // it goes on unheard, if it plays

// The next buffer of all channels that play. Those that end in it are marked as stopped and completed.
// Touches plain memory only.
void mixChannels(std::span<const std::shared_ptr<SoundChannel>> channels, MixBuffer& out);
