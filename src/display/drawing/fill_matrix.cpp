/*
 * Works out, for each gradient, bitmap or shader fill, the matrix that leads from surface pixels
 * back into the fill, and stores it as `inverse` in the fill's data. placeFill() picks the way:
 * gradients carry extra fraction bits in the translation, the others are inverted in doubles or in
 * fixed point by the version rules. The fill's owner and its own matrix must be set before. Where
 * no usable inverse exists, a default SampleMatrix takes its place.
 */
#include "display/drawing/fill_matrix.h"

#include <cmath>

#include "foundation/geometry/matrix.h"
#include "foundation/numbers.h"
#include "raster/fills/bitmap_fill.h"
#include "raster/fills/gradient_fill.h"
#include "raster/raster.h"

namespace {

constexpr int32_t kOne = 1 << 16;

// False for a matrix without extent.
bool invertFar(const Matrix& toPixels, SampleMatrix* out) {
    Matrix inverse;
    if (!toPixels.invert(&inverse)) return false;
    auto fixed = [](double factor) { return roundToInt64(factor * kOne); };
    SampleMatrix m;
    m.a = fixed(inverse.getA());
    m.b = fixed(inverse.getB());
    m.c = fixed(inverse.getC());
    m.d = fixed(inverse.getD());
    // Checked before `out` is written, so a refusal leaves the caller's matrix as it was.
    for (const int64_t factor : {m.a, m.b, m.c, m.d})
        if (factor > SampleMatrix::kMostFactor || factor < -SampleMatrix::kMostFactor) return false;
    // Rounded as points are that a matrix maps.
    auto whole = [&](double v) { return roundToInt64(inverse.isFloat ? v : roundHalfUp(v)); };
    // The inverse must take the old translation back to zero. A scale of 2 with tx 10 has the
    // factor 0.5, so tx becomes -5, in the units of the input and not in 16.16.
    m.tx = -whole(inverse.getA() * toPixels.tx + inverse.getC() * toPixels.ty);
    m.ty = -whole(inverse.getB() * toPixels.tx + inverse.getD() * toPixels.ty);
    *out = m;
    return true;
}

// Gradients are placed with 8 fractional bits in the translation.
void placeGradient(GradientFillData& data, const Raster& raster, const Matrix& toDevice) {
    constexpr int64_t kFraction = 256;
    auto refine = [](Matrix m) {
        // Multiplied in 64 bits and then limited: 9000000 * 256 no longer fits 32 bits and would
        // otherwise wrap to the other side.
        m.tx = saturateToInt32(m.tx * kFraction);
        m.ty = saturateToInt32(m.ty * kFraction);
        return m;
    };
    auto place = [&](Matrix square) {
        // The device translation needs the same 8 bits, since concat() adds the two. `square`
        // comes by value, so a second try starts from the unplaced matrix.
        Matrix device = refine(toDevice);
        square.concat(device, &square);
        raster.unscaleMatrix(square, &square);
        return invertFar(square, &data.inverse);
    };
    Matrix square = refine(data.matrix);
    if (place(square)) return;
    // The shortest ones, which draw a hard border, vanish in 16.16.
    square.toFloat();
    if (!place(square)) data.inverse = SampleMatrix();
}

// From pixels to texels, with fractions in the translation too. A fill without extent shows the bitmap as it
// is.
SampleMatrix invertInDoubles(const Matrix& texels, const Matrix& device, int scale) {
    const double a = texels.getA() * device.getA() + texels.getB() * device.getC(),
                 b = texels.getA() * device.getB() + texels.getB() * device.getD(),
                 c = texels.getC() * device.getA() + texels.getD() * device.getC(),
                 d = texels.getC() * device.getB() + texels.getD() * device.getD(),
                 tx = texels.tx * device.getA() + texels.ty * device.getC() + device.restX * 0x1p-16 +
                      device.tx,
                 ty = texels.tx * device.getB() + texels.ty * device.getD() + device.restY * 0x1p-16 +
                      device.ty;
    // The device matrix yields sub-pixels but steps are taken per pixel, hence `scale` in the
    // factor. Texels of 20 twips and a device factor of 0.2 at a scale of 4 make a = d = 4 and a
    // determinant of 16: 4 * 4 / 16 is one texel per pixel.
    const double determinant = a * d - b * c, factor = scale * double(kOne) / determinant;
    const double inverse[6] = {d * factor,
                               -b * factor,
                               -c * factor,
                               a * factor,
                               (c * ty - d * tx) / determinant * kOne,
                               (b * tx - a * ty) / determinant * kOne};
    SampleMatrix out;
    int64_t* const fields[6] = {&out.a, &out.b, &out.c, &out.d, &out.tx, &out.ty};
    for (int i = 0; i < 6; ++i) {
        // Written as a negated comparison so that NaN, as a determinant of 0 can produce, is
        // refused along with values out of range.
        if (!(std::fabs(inverse[i]) <= double(i < 4 ? INT32_MAX : SampleMatrix::kFarthest)))
            return SampleMatrix();
        *fields[i] = roundToInt64(inverse[i]);
    }
    return out;
}

SampleMatrix invertInFixedPoint(Matrix texels, Matrix device, const Raster& raster) {
    texels.toFixed();
    device.toFixed();
    texels.concat(device, &texels);
    raster.unscaleMatrix(texels, &texels);
    // The translation is set aside and multiplied by the finished factors, which keeps its
    // fraction: x 10 with a factor of 32768, or 0.5, gives -327680, which is -5 in 16.16.
    const Point origin{texels.tx, texels.ty};
    texels.tx = texels.ty = 0;
    Matrix inverse;
    if (!texels.invert(&inverse)) return SampleMatrix();
    SampleMatrix out = inverse;
    out.tx = -(origin.x * out.a + origin.y * out.c);
    out.ty = -(origin.x * out.b + origin.y * out.d);
    return out;
}

}  // namespace

void placeFill(FillColorRecord& fill, const Matrix& toDevice) {
    const Raster& raster = *fill.owner;
    // Fills of other kinds are left untouched.
    if (fill.kind == kGradientFill) {
        placeGradient(fill.data<GradientFillData>(), raster, toDevice);
    } else if (fill.kind == kBitmapFill || fill.kind == kShaderFill) {
        auto& data = fill.data<MappedFillData>();
        data.inverse = raster.client->version8RulesApply()
                           ? invertInDoubles(data.matrix, toDevice, raster.scale())
                           : invertInFixedPoint(data.matrix, toDevice, raster);
    }
}
