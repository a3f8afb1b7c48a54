#pragma once

#include <cstdint>
#include <span>
#include <vector>

// A movie of one frame that defines a whole MP3 file as its event sound. Empty when the file has no MP3
// frame.
constexpr uint16_t kLoadedSoundId = 1;
std::vector<uint8_t> buildEventSoundMovie(std::span<const uint8_t> file, int movieVersion);
