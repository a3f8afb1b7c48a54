/*
 * Reads the reference and the six vectors of each macroblock of an inter frame. Vectors of
 * macroblocks already read serve as candidates; how many are found picks the odds for the mode,
 * and the mode says whether a candidate is taken, a difference is added to one or four vectors are
 * read. Each result is checked against the picture's limits and stored for later macroblocks. The
 * search and lastMode_ both depend on raster order.
 */
#include "media/video/vp6/modes.h"

#include <algorithm>

namespace vp6 {
namespace {

// The offsets below reach two rows up and two columns to either side, so with this margin they
// need no bounds checks. Entries in the margin keep a zero vector, which the search passes over.
constexpr int kMargin = 2;
constexpr struct {
    int row, column;
} kNeighbourPlaces[] = {{-1, 0},  {0, -1},  {-1, -1}, {-1, 1}, {-2, 0},  {0, -2},
                        {-1, -2}, {-2, -1}, {-2, 1},  {-1, 2}, {-2, -2}, {-2, 2}};
constexpr int kAdjacentNeighbours = 2;

constexpr Reference kReferenceOfMode[kModes] = {
    Reference::kPrevious, Reference::kIntra,  Reference::kPrevious, Reference::kPrevious,
    Reference::kPrevious, Reference::kGolden, Reference::kGolden,   Reference::kPrevious,
    Reference::kGolden,   Reference::kGolden};

// The mean of four, halves away from zero.
int16_t chromaComponent(int sum) {
    // A sum of 6 gives 8 >> 2 = 2, and -6 gives -5 >> 2 = -2. Adding 2 to the negative one as well
    // would give -1.
    return int16_t((sum + (sum < 0 ? 1 : 2)) >> 2);
}

}  // namespace

ModeReader::ModeReader(BoolDecoder& bools, const Models& models, int columns, int rows)
    : bools_(bools),
      models_(models),
      columns_(columns),
      rows_(rows),
      stride_(columns + 2 * kMargin),
      neighbours_(size_t(stride_ * (rows + kMargin))) {}

bool ModeReader::read(int column, int row, MacroblockMotion& motion) {
    Neighbour* const own = &neighbours_[size_t((row + kMargin) * stride_ + column + kMargin)];
    // The search for the previous frame is needed whatever the mode, because it picks the odds
    // with which the mode is read. Golden modes then need a search of their own.
    Candidates candidates = findCandidates(own, Reference::kPrevious);
    const Mode mode = lastMode_ = readMode(candidates);
    motion.reference = kReferenceOfMode[int(mode)];
    if (mode == Mode::kFourVectors) {
        if (!readFourVectors(column, row, candidates, motion)) return false;
    } else {
        if (motion.reference == Reference::kGolden) candidates = findCandidates(own, Reference::kGolden);
        const MotionVector vector = readVector(mode, candidates);
        if (!staysInside(column * kMacroblockSide, row * kMacroblockSide, kMacroblockSide, vector))
            return false;
        // Still and intra modes fill in zero. Later macroblocks see just one vector of this one,
        // that of the last luma block.
        std::ranges::fill(motion.vectors, vector);
    }
    *own = {motion.vectors[kLumaBlocks - 1], motion.reference};
    return true;
}

inline ModeReader::Candidates ModeReader::findCandidates(const Neighbour* own, Reference reference) const {
    Candidates found;
    for (int i = 0; i < std::ssize(kNeighbourPlaces); i++) {
        const Neighbour& other = own[kNeighbourPlaces[i].row * stride_ + kNeighbourPlaces[i].column];
        if (other.vector == MotionVector() || other.vector == found.nearest || other.reference != reference)
            continue;
        // With (4, 0) above, (4, 0) to the left and (0, 8) above to the left, nearest and base are
        // (4, 0) and near is (0, 8). If the first two were zero, (0, 8) would be nearest and base
        // would stay zero.
        if (found.nearest != MotionVector()) {
            found.near = other.vector;
            break;
        }
        found.nearest = other.vector;
        if (i < kAdjacentNeighbours) found.base = other.vector;
    }
    return found;
}

ModeReader::Mode ModeReader::readMode(const Candidates& candidates) {
    // Context 0 stands for two vectors found, 1 for none and 2 for one.
    const int context = candidates.near != MotionVector() ? 0 : candidates.nearest == MotionVector() ? 1 : 2;
    const ModeModel::Odds& odds = models_.modes.odds[context][int(lastMode_)];
    if (bools_.read(odds.differs)) return lastMode_;
    const auto bit = [&](int node) { return bools_.read(odds.tree[node]); };
    if (!bit(0)) {
        if (!bit(1)) return bit(3) ? Mode::kMoved : Mode::kStill;
        return bit(4) ? Mode::kNear : Mode::kNearest;
    }
    if (!bit(2)) return bit(5) ? Mode::kFourVectors : Mode::kIntra;
    if (!bit(6)) return bit(7) ? Mode::kGoldenMoved : Mode::kGoldenStill;
    return bit(8) ? Mode::kGoldenNear : Mode::kGoldenNearest;
}

MotionVector ModeReader::readVector(Mode mode, const Candidates& candidates) {
    switch (mode) {
        case Mode::kMoved:
        case Mode::kGoldenMoved:
            // A braced list is evaluated from left to right, which the stream needs: the x
            // difference is coded before the y difference.
            return {int16_t(candidates.base.x + readDifference(models_.vectors.components[0])),
                    int16_t(candidates.base.y + readDifference(models_.vectors.components[1]))};
        case Mode::kNearest:
        case Mode::kGoldenNearest:
            return candidates.nearest;
        case Mode::kNear:
        case Mode::kGoldenNear:
            return candidates.near;
        default:
            return {};
    }
}

int ModeReader::readDifference(const VectorModel::Component& odds) {
    int size = 0;
    if (bools_.read(odds.isShort)) {
        for (const int bit : {0, 1, 2, 7, 6, 5, 4}) size |= bools_.read(odds.longBits[bit]) << bit;
        // If the other bits make 5, bit 3 is not in the stream and the size is 13. If they make
        // 21, it is read, and the size is 21 or 29.
        if (size < 16 || bools_.read(odds.longBits[3])) size |= 8;  // a long one is at least 8
    } else {
        const int four = bools_.read(odds.shortTree[0]);
        // Node 0 leads to nodes 1 to 3 or 4 to 6; a size of 4 or 5 is read with nodes 0, 4 and 5.
        const uint8_t* const half = odds.shortTree + 1 + 3 * four;
        const int two = bools_.read(half[0]);
        size = 4 * four + 2 * two + bools_.read(half[1 + two]);
    }
    // A zero has no sign bit in the stream.
    return size && bools_.read(odds.isPositive) ? -size : size;
}

bool ModeReader::readFourVectors(int column, int row, const Candidates& candidates,
                                 MacroblockMotion& motion) {
    static constexpr Mode kBlockModes[] = {Mode::kStill, Mode::kMoved, Mode::kNearest, Mode::kNear};
    Mode modes[kLumaBlocks];
    // The modes of all four blocks stand before the first difference, so they need a loop of their
    // own.
    for (Mode& mode : modes) mode = kBlockModes[bools_.readBits(2)];
    int sumX = 0, sumY = 0;
    for (int block = 0; block < kLumaBlocks; block++) {
        const MotionVector vector = motion.vectors[block] = readVector(modes[block], candidates);
        const int x = (2 * column + block % 2) * kBlockSide, y = (2 * row + block / 2) * kBlockSide;
        if (!staysInside(x, y, kBlockSide, vector)) return false;
        sumX += vector.x;
        sumY += vector.y;
    }
    motion.vectors[kLumaBlocks] =
        motion.vectors[kLumaBlocks + 1] = {chromaComponent(sumX), chromaComponent(sumY)};
    return true;
}

bool ModeReader::staysInside(int x, int y, int side, MotionVector vector) const {
    // In quarter pixels this is 4 * 46 = 184. A macroblock in column 0 may move by -184 at the
    // least, and one in the last column by 183 at the most.
    constexpr int kReach = 4 * (kMotionBorder - 2);
    const auto holds = [side](int start, int move, int macroblocks) {
        return 4 * start + move >= -kReach &&
               4 * (start + side) + move < 4 * macroblocks * kMacroblockSide + kReach;
    };
    return holds(x, vector.x, columns_) && holds(y, vector.y, rows_);
}

}  // namespace vp6
