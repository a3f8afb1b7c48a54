/*
 * Smooths block edges in each plane, more strongly for coarser quantisers. deblockPicture() passes
 * luma with macroblocks of 16 samples and chroma with 8, so one quantiser index serves all planes.
 * The picture's outer edges are left out, having no neighbour.
 */
#include "media/video/h263/deblock.h"

#include "media/video/h263/codes.h"
#include "media/video/h263/kernels/kernels.h"

namespace h263 {
namespace {

constexpr uint8_t kStrengths[kCoarsestQuantiser + 1] = {
    0, 1, 1, 2, 2, 3, 3, 4, 4, 4, 5, 5, 6, 6, 7, 7, 7, 8, 8, 8, 9, 9, 9, 10, 10, 10, 11, 11, 11, 12, 12, 12};

// An edge has the strength of the macroblock behind it.
void deblockPlane(const Plane& plane, int macroblockSide, const uint8_t* quantisers) {
    const Kernels& filters = kernels();
    const int columns = plane.width / macroblockSide;
    const auto strengthAt = [&](int x, int y) {
        // With 11 columns, luma at (24, 16) belongs to macroblock 12; a quantiser of 10 there
        // gives strength 5.
        return kStrengths[quantisers[y / macroblockSide * columns + x / macroblockSide]];
    };
    for (int y = kBlockSide; y < plane.height; y += kBlockSide) {
        for (int x = 0; x < plane.width; x += macroblockSide) {
            filters.deblockHorizontalEdge(plane.row(y) + x, plane.stride, macroblockSide, strengthAt(x, y));
        }
    }
    // Vertical edges come second and work on samples that the first pass has changed, so the
    // passes can't be swapped or merged.
    for (int y = 0; y < plane.height; y += macroblockSide) {
        for (int x = kBlockSide; x < plane.width; x += kBlockSide) {
            filters.deblockVerticalEdge(plane.row(y) + x, plane.stride, macroblockSide, strengthAt(x, y));
        }
    }
}

}  // namespace

void deblockPicture(FrameBuffer& picture, std::span<const uint8_t> quantisers) {
    deblockPlane(picture.plane(0), kMacroblockSide, quantisers.data());
    deblockPlane(picture.plane(1), kBlockSide, quantisers.data());
    deblockPlane(picture.plane(2), kBlockSide, quantisers.data());
}

}  // namespace h263
