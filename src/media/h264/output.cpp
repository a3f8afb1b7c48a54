/*
 * Describes and delivers decoded pictures in the form a caller can show. `h264DisplaySize` works
 * out cropping and sample shape from the sequence parameters, and both other entry points build on
 * it, so that the announced format and the copied picture start from the same size.
 * `h264CopyPicture` crops, stretches rows to square samples, blends neighbouring luma rows of
 * sequences that may hold fields, and writes chroma at half the width and height. Stretching
 * changes widths alone; rows keep their number.
 */
#include "media/h264/output.h"

#include <algorithm>
#include <cstring>
#include <numeric>

namespace {

// Sample aspect ratios by aspect_ratio_idc.
constexpr uint8_t kAspects[14][2] = {{0, 0},   {1, 1},   {12, 11}, {10, 11}, {16, 11}, {40, 33}, {24, 11},
                                     {20, 11}, {32, 11}, {80, 33}, {18, 11}, {15, 11}, {64, 33}, {160, 99}};

// One row stretched or squeezed to `width` samples: `step` 16.16 source samples for each.
void resampleRow(uint8_t* to, uint32_t width, const uint8_t* from, uint32_t fromWidth, uint32_t step) {
    // 16.16 fixed point: at 0x18000 the result is mixed from source samples 1 and 2 with a
    // fraction of 128.
    uint64_t position = 0;
    uint32_t x = 0;
    // The weights sum to 255. From the last place before the row's end on, one sample is repeated.
    for (; x < width && (position + step) >> 16 < fromWidth - 1; x++, position += step) {
        const uint8_t* pair = from + (position >> 16);
        uint32_t fraction = position >> 8 & 255;
        to[x] = uint8_t((pair[0] * (255 - fraction) + fraction * pair[1]) >> 8);
    }
    std::fill(to + x, to + width, from[position >> 16]);
}

void averageRows(uint8_t* to, const uint8_t* from, uint32_t width) {
    for (uint32_t x = 0; x < width; x++) to[x] = uint8_t((to[x] + from[x]) >> 1);
}

}  // namespace

H264DisplaySize h264DisplaySize(const H264SeqParamSet& sps) {
    H264DisplaySize size{};
    size.width = sps.widthInMbs * 16;
    size.height = sps.heightInMbs() * 16;
    if (sps.frameCropping) {
        // Crop values count chroma samples and, where fields are possible, pairs of lines. In
        // 4:2:0 with frames alone, 1088 coded lines and a bottom crop of 4 give 1080.
        uint32_t unitX = sps.chromaFormatIdc == 1 || sps.chromaFormatIdc == 2 ? 2 : 1;
        uint32_t unitY = (sps.chromaFormatIdc == 1 ? 2 : 1) * (2 - sps.frameMbsOnly);
        uint32_t horizontal = (sps.cropLeft + sps.cropRight) * unitX;
        uint32_t vertical = (sps.cropTop + sps.cropBottom) * unitY;
        // A crop that would leave nothing is ignored as a whole in its direction.
        if (horizontal < size.width) {
            size.cropLeft = sps.cropLeft * unitX;
            size.width -= horizontal;
        }
        if (vertical < size.height) {
            size.cropTop = sps.cropTop * unitY;
            size.height -= vertical;
        }
    }
    if (sps.vuiPresent) {
        // 255 means that the sequence spells out its own ratio; numbers beyond the table count as
        // unknown.
        uint32_t idc = sps.vui.aspectRatioIdc;
        size.sarWidth = idc == 255 ? sps.vui.sarWidth : idc < 14 ? kAspects[idc][0] : 0;
        size.sarHeight = idc == 255 ? sps.vui.sarHeight : idc < 14 ? kAspects[idc][1] : 0;
    }
    return size;
}

void h264FillFormat(const H264SeqParamSet& sps, H264FormatInfo& info) {
    const H264VuiParams& vui = sps.vui;
    H264DisplaySize size = h264DisplaySize(sps);
    uint32_t idc = sps.vuiPresent ? vui.aspectRatioIdc : 0;
    // The width is that of square samples: 720 samples at 40:33 become 872.
    info.width =
        size.sarHeight ? uint32_t(uint64_t(size.width) * size.sarWidth / size.sarHeight) : size.width;
    info.height = size.height;
    info.aspectRatioIdc = idc;
    info.constraints = sps.constraintFlags << 4;

    info.aspectWidth = info.width;
    info.aspectHeight = info.height;
    if (sps.vuiPresent && (idc < 14 || idc == 255)) {
        info.aspectWidth *= std::max(size.sarWidth, 1u);
        info.aspectHeight *= std::max(size.sarHeight, 1u);
    }
    // At least 1, since gcd(0, 0) is 0.
    uint32_t divisor = std::max(std::gcd(info.aspectWidth, info.aspectHeight), 1u);
    info.aspectWidth /= divisor;
    info.aspectHeight /= divisor;

    static constexpr uint32_t kPalHeights[] = {144, 288, 576, 1152, 1440, 1584};
    if (sps.vuiPresent && vui.timingInfoPresent) {
        // A tick is a field's time, so a frame takes two: time scale 50 with 1 unit gives 50/2.
        // Where doubling the units would overflow 32 bits, the scale is halved instead.
        bool doubles = vui.numUnitsInTick < 0x80000000;
        info.rateNumerator = doubles ? vui.timeScale : vui.timeScale / 2;
        info.rateDenominator = doubles ? vui.numUnitsInTick * 2 : vui.numUnitsInTick;
    } else if (std::find(std::begin(kPalHeights), std::end(kPalHeights), info.height) !=
               std::end(kPalHeights)) {
        info.rateNumerator = 50;
        info.rateDenominator = 2;
    } else {
        info.rateNumerator = 60000;
        info.rateDenominator = 2002;
    }

    bool signalType = sps.vuiPresent && vui.videoSignalTypePresent;
    bool colours = signalType && vui.colourDescriptionPresent;
    // 5 and, for the three colour fields, 2 are the standard's codes for unspecified.
    info.videoFormat = signalType ? vui.videoFormat : 5;
    info.colourPrimaries = colours ? vui.colourPrimaries : 2;
    info.transferCharacteristics = colours ? vui.transferCharacteristics : 2;
    info.matrixCoefficients = colours ? vui.matrixCoefficients : 2;
    info.fullRange = signalType ? vui.videoFullRange : 0;
}

void h264CopyPicture(const H264FrameStore& store, const H264PlaneSet& to) {
    const H264SeqParamSet& sps = *store.sps;
    const H264PictureRecord& frame = store.pictures[kH264Frame];
    H264DisplaySize size = h264DisplaySize(sps);
    // Samples that are square already are copied; others change their number in each row.
    bool stretches = size.sarWidth && size.sarHeight && sps.vui.aspectRatioIdc != 1;
    uint64_t scaled = stretches ? uint64_t(size.width) * size.sarWidth / size.sarHeight : size.width;
    uint32_t width = uint32_t(std::min<uint64_t>(scaled, to.widthLimit));
    uint32_t height = std::min(size.height, to.heightLimit);
    // The inverse of the stretch: at 40:33 a step is 54067, about 0.825 source samples for each
    // one written.
    uint32_t step = !stretches || size.sarWidth == size.sarHeight
                        ? 65536
                        : uint32_t((uint64_t(size.sarHeight) << 16) / size.sarWidth);
    auto copyRow = [&](uint8_t* row, uint32_t count, const uint8_t* from, uint32_t fromWidth) {
        if (stretches) {
            resampleRow(row, count, from, fromWidth, step);
        } else {
            memcpy(row, from, count);
        }
    };

    for (uint32_t y = 0; y < height; y++) {
        uint8_t* row = to.planes[0] + ptrdiff_t(y) * to.strides[0];
        const uint8_t* from =
            frame.planes[0] + ptrdiff_t(size.cropTop + y) * frame.strides[0] + size.cropLeft;
        copyRow(row, width, from, size.width);
        // Row y has just been copied and is still unblended when it goes into row y - 1, so no row
        // mixes more than two source rows; the last stays as it is.
        if (!sps.frameMbsOnly && y) averageRows(row - to.strides[0], row, width);
    }

    // Rounded up so that an odd last column or row keeps its chroma: 853 gives 427.
    uint32_t chromaWidth = (width + 1) / 2, chromaHeight = (height + 1) / 2;
    uint32_t lines =
        sps.chromaFormatIdc == 2 ? 2 : 1;  // 4:2:2 has twice the rows: every second one is left out
    for (int plane = 1; plane < 3; plane++) {
        for (uint32_t y = 0; y < chromaHeight; y++) {
            uint8_t* row = to.planes[plane] + ptrdiff_t(y) * to.strides[plane];
            // Monochrome has no chroma samples to read; 128 is neutral grey.
            if (!sps.chromaFormatIdc) {
                memset(row, 128, chromaWidth);
                continue;
            }
            const uint8_t* from = frame.planes[plane] +
                                  ptrdiff_t(size.cropTop / 2 + y) * lines * frame.strides[plane] +
                                  size.cropLeft / 2;
            copyRow(row, chromaWidth, from, (size.width + 1) / 2);
        }
    }
}
