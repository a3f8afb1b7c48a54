/*
 * Converts BGR pixels to planes of luma and halved chroma. convertSource picks the row converter
 * for the pixel size, runs it over pairs of rows, and then pads the planes out to whole
 * macroblocks. The colour sums come from tables built at compile time, so a sample costs three
 * lookups and a shift.
 */
#include "media/video/h263/encoder/source_conversion.h"

#include <algorithm>
#include <cstring>

namespace h263 {
namespace {

// One of Y, Cb and Cr: what each value of each colour adds to it, in 256ths.
class Component {
  public:
    constexpr Component(double red, double green, double blue, int offset) {
        for (int value = 0; value < 256; value++) {
            // The offset is added in one table only, as the three are summed. It also keeps the
            // sum positive before the shift, though some chroma shares are negative.
            shares_[0][value] = rounded(value * blue) + offset * 256;
            shares_[1][value] = rounded(value * green);
            shares_[2][value] = rounded(value * red);
        }
    }

    uint8_t of(const uint8_t* bgr) const {
        return uint8_t((shares_[0][bgr[0]] + shares_[1][bgr[1]] + shares_[2][bgr[2]]) >> 8);
    }

  private:
    static constexpr int32_t rounded(double value) { return int32_t(value < 0 ? value - 0.5 : value + 0.5); }

    int32_t shares_[3][256] = {};
};

// White gives 16763 + 32910 + 6391 + 4096 = 60160, and 60160 >> 8 is 235, the top of video range.
constexpr Component kLuma(65.738, 129.057, 25.064, 16);
constexpr Component kCb(-37.945, -74.494, 112.439, 128);
constexpr Component kCr(112.439, -94.154, -18.285, 128);

// An odd last column or row is its own neighbour.
template <int kPixelBytes>
void convertRowPair(const SourcePicture& picture, FrameBuffer& to, int pair) {
    const auto sourceRow = [&](int y) {
        y = std::min(y, picture.height - 1);
        // A bottom-up picture has its top row last in memory. The wide type keeps the product of
        // row and stride from overflowing.
        return picture.pixels + ptrdiff_t(picture.bottomUp ? picture.height - 1 - y : y) * picture.stride;
    };
    const uint8_t *const top = sourceRow(2 * pair), *const bottom = sourceRow(2 * pair + 1);
    uint8_t* const luma[] = {to.plane(0).row(2 * pair), to.plane(0).row(2 * pair + 1)};
    uint8_t *const cb = to.plane(1).row(pair), *const cr = to.plane(2).row(pair);
    for (int x = 0, width = picture.width; x < width; x += 2) {
        // With a width of 5, the last step has x = 4 and reads column 4 twice. It fills luma
        // columns 4 and 5 and chroma column 2, so padding starts at column 6. The planes must have
        // room for that extra column.
        const int left = x * kPixelBytes, right = std::min(x + 1, width - 1) * kPixelBytes;
        const uint8_t* const pixels[] = {top + left, top + right, bottom + left, bottom + right};
        uint8_t mean[3], samples[4];
        for (int i = 0; i < 3; i++)
            mean[i] = uint8_t((pixels[0][i] + pixels[1][i] + pixels[2][i] + pixels[3][i]) >> 2);
        for (int i = 0; i < 4; i++) samples[i] = kLuma.of(pixels[i]);
        for (int i = 0; i < 4; i++) luma[i >> 1][x + (i & 1)] = samples[i];
        cb[x / 2] = kCb.of(mean);
        cr[x / 2] = kCr.of(mean);
    }
}

// The right side comes first, because the rows below are copies of the full last row, padding
// included. Width and height must be at least 1, as the last column and row are read.
void pad(const Plane& plane, int width, int height) {
    for (int y = 0; y < height; y++)
        memset(plane.row(y) + width, plane.row(y)[width - 1], size_t(plane.width - width));
    for (int y = height; y < plane.height; y++)
        memcpy(plane.row(y), plane.row(height - 1), size_t(plane.width));
}

}  // namespace

bool convertSource(const SourcePicture& picture, FrameBuffer& to) {
    // Relies on the order of the enumeration: the accepted formats lie between these two, and
    // whatever is not kBgr24 is read as four bytes a pixel.
    if (picture.format < SourceFormat::kBgrx32 || picture.format > SourceFormat::kBgra32) return false;
    const auto convert = picture.format == SourceFormat::kBgr24 ? convertRowPair<3> : convertRowPair<4>;
    const int columnPairs = (picture.width + 1) / 2, rowPairs = (picture.height + 1) / 2;
    for (int pair = 0; pair < rowPairs; pair++) convert(picture, to, pair);
    pad(to.plane(0), 2 * columnPairs, 2 * rowPairs);
    pad(to.plane(1), columnPairs, rowPairs);
    pad(to.plane(2), columnPairs, rowPairs);
    return true;
}

}  // namespace h263
