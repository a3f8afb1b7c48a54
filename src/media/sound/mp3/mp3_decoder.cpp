/*
 * Turns one MP3 frame at a time into 16-bit samples. The frame's main data join the bytes kept
 * from earlier frames in the reservoir, the side information tells where in there to begin, and a
 * granule's channels are all read before they are synthesized. The reservoir and the filter banks
 * carry state from frame to frame, so frames must come in order, with restart() before an
 * unrelated one.
 */
#include "media/sound/mp3/mp3_decoder.h"

#include <algorithm>

using namespace mp3;

void Mp3Decoder::restart() {
    reservoirSize_ = 0;
    for (Channel& channel : channels_) channel = Channel();
}

// Appends the frame's main data; the count of bytes that lie before them.
size_t Mp3Decoder::fillReservoir(const Mp3FrameHeader& header, std::span<const uint8_t> frame) {
    // The reach has at most 9 bits, so no frame can ask for older bytes. Of 900 in the reservoir
    // the oldest 389 go.
    constexpr size_t kLongestReach = 511;
    const size_t kept = std::min(reservoirSize_, kLongestReach);
    std::memmove(reservoir_, reservoir_ + reservoirSize_ - kept, kept);
    const std::span mainData = frame.subspan(sideInfoEnd(header));  // the shortest frame has one byte of them
    std::copy(mainData.begin(), mainData.end(), reservoir_ + kept);
    reservoirSize_ = kept + mainData.size();
    return kept;
}

// Later frames may begin in this one's main data, so these are kept though nothing is decoded.
void Mp3Decoder::passOver(const Mp3FrameHeader& header, std::span<const uint8_t> frame) {
    fillReservoir(header, frame);
}

void Mp3Decoder::decodeFrame(const Mp3FrameHeader& header, std::span<const uint8_t> frame, int16_t* samples) {
    const size_t before = fillReservoir(header, frame);
    Granule granules[2][2];
    size_t reach = 0;
    // After a CRC error no later frame may draw on these bytes; `reach` stays 0 and the granules
    // as they were made.
    if (!readSideInfo(header, frame.data(), &reach, granules)) reservoirSize_ = 0;
    if (reach > before) {
        reach = 0;
        for (auto& pair : granules) pair[0] = pair[1] = Granule();  // one without bits is silent
    }
    // With 300 bytes before the frame's own and a reach of 100, reading starts at bit 1600.
    BitReader bits{reservoir_, (before - reach) * 8};
    for (int g = 0; g < header.samples / kLines; ++g) {
        readSpectra(header, granules[g], bits);
        synthesize(header, granules[g], samples + g * kLines * header.channels);
    }
}

void Mp3Decoder::readSpectra(const Mp3FrameHeader& header, Granule* granules, BitReader& bits) {
    uint64_t intensityBands = 0;
    for (int c = 0; c < header.channels; ++c) {
        Spectrum& spectrum = channels_[c].spectrum;
        const size_t end = bits.position + size_t(granules[c].bitCount);
        layOutBands(header, granules[c], spectrum);
        readScaleFactors(header, c, bits, granules[c], spectrum);
        decodeLines(granules[c], bits, end, spectrum);
        // The bit count covers scale factors and lines; whatever these left or overran, the next
        // channel starts here.
        bits.position = end;
        // This must come before requantize(), whose gain may be 0 and would make sounding lines
        // look empty.
        if (c == 1 && header.intensity) intensityBands = findIntensityBands(spectrum);
        requantize(granules[c], spectrum);
    }
    if (header.midSide || header.intensity) {
        joinStereo(header, intensityBands, granules[1].scalefacCompress & 1, channels_[0].spectrum,
                   channels_[1].spectrum);
    }
}

void Mp3Decoder::synthesize(const Mp3FrameHeader& header, const Granule* granules, int16_t* samples) {
    int16_t planes[2][kLines];
    for (int c = 0; c < header.channels; ++c) {
        Channel& channel = channels_[c];
        const bool isShort = granules[c].blockType == Granule::kShort;
        const int normalSubbands = !granules[c].mixed ? 0 : header.sampleRate == 8000 ? 4 : 2;
        if (isShort) reorderShortBands(channel.spectrum);
        reduceAliasing(channel.spectrum, isShort ? normalSubbands : kSubbands);
        SubbandSamples subbands;
        channel.hybrid.run(channel.spectrum, granules[c].blockType, normalSubbands, subbands);
        channel.synthesis.run(subbands, planes[c]);
    }
    if (header.channels == 1) {
        std::copy_n(planes[0], kLines, samples);
        return;
    }
    for (int i = 0; i < kLines; ++i) {
        samples[2 * i] = planes[0][i];
        samples[2 * i + 1] = planes[1][i];
    }
}
