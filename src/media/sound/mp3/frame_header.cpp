/*
 * Reads frame headers of MPEG audio and cuts a run of bytes into whole frames. The finder tries a
 * header at the front of the data, accepts it if it continues the last frame or is confirmed by
 * what follows, and otherwise moves on by a byte or over a whole tag. Its state outlives a call,
 * so a stream can be fed in pieces.
 */
#include "media/sound/mp3/frame_header.h"

#include <algorithm>
#include <cstring>

namespace {

// kbit/s by index: layers I, II and III of MPEG-1, then layer I and the other two of the later versions.
constexpr int16_t kBitRates[5][15] = {{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
                                      {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
                                      {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320},
                                      {0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
                                      {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}};
constexpr int kSampleRates[] = {44100, 48000, 32000};

constexpr size_t kTagHeaderSize = 10;

bool beginsWith(std::span<const uint8_t> data, const char (&text)[4]) {
    return data.size() >= 3 && std::memcmp(data.data(), text, 3) == 0;
}

// Of the ID3 tag of version 2 that the data begins with, else 0. Its pictures are full of false headers.
size_t tagLength(std::span<const uint8_t> data) {
    if (data.size() < kTagHeaderSize || !beginsWith(data, "ID3") || data[3] < 2 || data[3] > 4) return 0;
    size_t length = 0;
    for (uint8_t byte : data.subspan(6, 4)) {
        // The length has 7 bits in each byte, high ones first, and leaves out the 10 bytes of the
        // header. Bytes 0, 0, 2, 1 mean 257, so 267 in all.
        if (byte & 0x80) return 0;
        length = length << 7 | byte;
    }
    return kTagHeaderSize + length;
}

bool confirms(std::span<const uint8_t> after, const Mp3FrameHeader& header) {
    Mp3FrameHeader next;
    // With too few bytes left for a header there is nothing to contradict the frame, so it counts.
    return after.size() < Mp3FrameHeader::kSize || beginsWith(after, "TAG") ||
           (next.parse(after) && next.isLike(header));
}

}  // namespace

bool Mp3FrameHeader::parse(std::span<const uint8_t> bytes) {
    if (bytes.size() < kSize || bytes[0] != 0xFF || bytes[1] < 0xE0) return false;
    const int versionBits = bytes[1] >> 3 & 3, layerBits = bytes[1] >> 1 & 3;
    const int bitRateIndex = bytes[2] >> 4, rateIndex = bytes[2] >> 2 & 3, padding = bytes[2] >> 1 & 1;
    // These are the reserved values, and bit rate index 0, which names no rate to compute a length
    // from. The fields are untouched up to here.
    if (versionBits == 1 || !layerBits || !bitRateIndex || bitRateIndex == 15 || rateIndex == 3) return false;

    version = versionBits == 3 ? kMpeg1 : versionBits == 2 ? kMpeg2 : kMpeg25;
    layer = 4 - layerBits;
    // Later versions halve the rate once or twice: 44100 becomes 22050 or 11025.
    sampleRate = kSampleRates[rateIndex] >> version;
    samples = layer == 1 ? 384 : layer == 3 && version != kMpeg1 ? 576 : 1152;
    const int bitRate = kBitRates[version == kMpeg1 ? layer - 1 : layer == 1 ? 3 : 4][bitRateIndex] * 1000;
    const int slotBytes = layer == 1 ? 4 : 1;
    // Division comes before the padding and the slot size, since a frame is a whole number of
    // slots. Layer III at 128 kbit/s and 44100 Hz has 144 * 128000 / 44100 = 417 bytes, or 418
    // padded.
    length = size_t(samples / 8 / slotBytes * bitRate / sampleRate + padding) * slotBytes;
    hasCrc = !(bytes[1] & 1);

    const int mode = bytes[3] >> 6;
    channels = mode == 3 ? 1 : 2;
    midSide = mode == 1 && bytes[3] & 0x20;
    intensity = mode == 1 && bytes[3] & 0x10;
    return true;
}

std::span<const uint8_t> Mp3FrameFinder::next(std::span<const uint8_t>& data, bool mayGrow) {
    while (data.size() >= Mp3FrameHeader::kSize) {
        Mp3FrameHeader found;
        if (!tagLeft_ && found.parse(data)) {
            const bool expected = inStep_ && found.isLike(header_);
            // A frame in step needs only its own bytes; another also waits for the four behind it
            // that can confirm it. Breaking leaves its start in the data for the next call.
            if (expected ? data.size() < found.length
                         : mayGrow && data.size() < found.length + Mp3FrameHeader::kSize) {
                break;
            }
            if (expected || (data.size() >= found.length && confirms(data.subspan(found.length), found))) {
                const std::span frame = data.first(found.length);
                data = data.subspan(found.length);
                header_ = found;
                inStep_ = true;
                return frame;
            }
        }
        // A tag could begin here but cannot be recognised yet.
        if (!tagLeft_ && mayGrow && data.size() < kTagHeaderSize) break;
        if (!tagLeft_) tagLeft_ = tagLength(data);
        // A tag may be longer than the data. What is left of it is passed over in later calls, and
        // until then no header is looked for.
        const size_t passed = std::min(tagLeft_, data.size());
        tagLeft_ -= passed;
        data = data.subspan(std::max<size_t>(passed, 1));
        inStep_ = false;
    }
    return {};
}

double countMp3Samples(std::span<const uint8_t> data, int rate) {
    double count = 0;
    for (Mp3FrameFinder finder; !finder.next(data).empty();) {
        // Frames may differ in rate, so each is converted by its own: 1152 samples at 48000 Hz
        // count as 1058.4 at 44100.
        count += double(finder.header().samples) * rate / finder.header().sampleRate;
    }
    return count;
}
