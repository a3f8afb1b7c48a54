#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "media/video/common/frame_buffer.h"
#include "media/video/vp6/models.h"

namespace vp6 {

enum class Reference : uint8_t { kIntra, kPrevious, kGolden, kNone };

struct MotionVector {  // in quarter pixels of luma, eighths of chroma
    bool operator==(const MotionVector&) const = default;

    int16_t x = 0, y = 0;
};

struct MacroblockMotion {
    Reference reference = Reference::kIntra;
    MotionVector vectors[kMacroblockBlocks];
};

// No vector leads further out of the picture than this, in pixels of luma, with what the filters read around
// it.
constexpr int kMotionBorder = 48;

// Reads where the macroblocks of one inter frame are predicted from.
class ModeReader {
  public:
    ModeReader(BoolDecoder& bools, const Models& models, int columns, int rows);

    // In raster order. False for a vector that leads too far out.
    bool read(int column, int row, MacroblockMotion& motion);

  private:
    enum class Mode : uint8_t {
        kStill,
        kIntra,
        kMoved,
        kNearest,
        kNear,
        kGoldenStill,
        kGoldenMoved,
        kFourVectors,
        kGoldenNearest,
        kGoldenNear,
    };
    struct Neighbour {
        MotionVector vector;
        Reference reference = Reference::kIntra;
    };
    // The first two different vectors, not zero, among the neighbours with one reference.
    struct Candidates {
        MotionVector nearest, near;
        // Of a coded difference: the nearest, if it is of the macroblock above or to the left.
        MotionVector base;
    };

    Candidates findCandidates(const Neighbour* own, Reference reference) const;
    Mode readMode(const Candidates& candidates);
    MotionVector readVector(Mode mode, const Candidates& candidates);
    int readDifference(const VectorModel::Component& odds);
    bool readFourVectors(int column, int row, const Candidates& candidates, MacroblockMotion& motion);
    bool staysInside(int x, int y, int side, MotionVector vector) const;

    BoolDecoder& bools_;
    const Models& models_;
    const int columns_, rows_, stride_;
    std::vector<Neighbour> neighbours_;  // the macroblocks, with a margin of intra ones
    Mode lastMode_ = Mode::kStill;
};

}  // namespace vp6
