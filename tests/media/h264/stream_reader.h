#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "media/h264/h264.h"

// Feeds a stream through the decoder's interface and sums its frames.

struct StreamOptions {
    H264Decoder::Threading threading = H264Decoder::Threading::kNone;
    int threadCount = 1;
    unsigned restoreEvery = 0;  // moves to a new decoder, with the old one's state, after so many calls
    unsigned pieceSeed = 0;     // 0 feeds everything at once, others in pieces of 1 to 50 bytes
};

struct StreamResult {
    std::string md5;  // of the visible area of Y, Cb, Cr of every frame in output order
    unsigned frames = 0, damaged = 0, lostStates = 0;
    std::vector<std::string> frameSums;
};

std::vector<uint8_t> readFile(const std::string& path);
StreamResult decodeStream(const std::vector<uint8_t>& stream, const StreamOptions& options = {});
