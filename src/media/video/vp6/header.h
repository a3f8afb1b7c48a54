#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "media/video/vp6/bool_decoder.h"
#include "media/video/vp6/tables.h"

namespace vp6 {

// How luma is interpolated; chroma is always bilinear.
struct FilterChoice {
    enum class Mode { kBilinear, kBicubic, kByBlock };

    Mode mode = Mode::kBilinear;
    // By block: bicubic unless the block is flatter than this, or its vector longer than 2 << exponent.
    unsigned varianceThreshold = 0;
    int lengthExponent = 0;  // 0: any length
    int selection = kDefaultFilterSelection;
};

// A frame's header states only some of these. The others hold on from earlier frames.
struct FrameHeader {
    // The decoder of what follows the header; none if the header is unusable.
    std::optional<BoolDecoder> read(std::span<const uint8_t> frame);

    bool isSimple() const { return profile == 0; }

    bool isKeyFrame = false;
    int quantiser = 0;
    int version = 0, profile = 0;
    int columns = 0, rows = 0;             // of macroblocks; 0 before the first key frame
    std::optional<size_t> tokenPartition;  // its offset in the frame, if the tokens stand apart
    bool refreshesGolden = false;
    bool filtersReference = false;  // prediction smooths the block edges in what it fetches
    FilterChoice filter;
    bool usesHuffman = false;
};

// Empty if the frame is shorter than that.
inline std::span<const uint8_t> partitionAt(std::span<const uint8_t> frame, size_t offset) {
    return frame.subspan(offset < frame.size() ? offset : frame.size());
}

}  // namespace vp6
