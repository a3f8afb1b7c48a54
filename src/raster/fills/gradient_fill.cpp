/*
 * Paints linear, radial and focal gradients. setGradientFill stores the stops and settings;
 * prepareGradientFill then fetches the 257 colours and picks the procedures, and must run first
 * because they read `colors` unchecked. A run maps its first pixel through `inverse`, which has to
 * agree with `matrix`, and steps on from there in linearRun or roundRun. gradientColorAt works out
 * a single pixel with formulas of its own, so a change to the geometry belongs in both places.
 */
#include "raster/fills/gradient_fill.h"

#include <algorithm>
#include <cmath>

#include "foundation/geometry/point.h"
#include "foundation/numbers.h"
#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

// The positions handed on here are those of the gradient's square times 256, whose radius is then 1 << 22; an
// entry of the 257 colours is 1 << 14 wide along the radius and 1 << 15 along the whole width.

namespace {

constexpr float kEntriesPerUnit = 1.0f / 16384;
constexpr float kRadius = 256;  // in entries

// Which of the 257 colours a place on the gradient's endless line shows.
int spreadIndex(int64_t place, int spread) {
    switch (spread) {
        case kReflectSpread:
            // Odd stretches of 256 places run backwards: 300 has bit 256 set, and ~300 & 255 gives
            // 211, as far from 255 as 44 is from 0. Negative places mirror too, -1 giving 0.
            return static_cast<int>((place & 256 ? ~place : place) & 255);
        case kRepeatSpread:
            return static_cast<int>(place & 255);
        default:
            // Only padding reaches entry 256; the other two spreads stay within 0 to 255.
            return static_cast<int>(std::clamp<int64_t>(place, 0, 256));
    }
}

GradientSpread spreadOf(const GradientFillData& data) {
    // Values above kRepeatSpread count as repeat, since the result also indexes the kernel tables.
    const int bits = data.spreadInterpolation >> 2 & 3;
    return static_cast<GradientSpread>(std::min<int>(bits, kRepeatSpread));
}

SamplePosition positionAt(const FillColorRecord& fill, const BandPainter& painter, int x) {
    return mapSample(fill.data<GradientFillData>().inverse, int64_t{x} * 256, int64_t{painter.destY} * 256);
}

int64_t linearPlace(int64_t u) {
    return (u >> 15) + 128;
}

// The ends beyond the gradient are of one colour; between them no place needs a check.
void linearPadded(const ColorQuad* ramp, int64_t u, int64_t step, int count, ColorQuad* colors) {
    constexpr int64_t kStart = -(128 << 15), kEnd = 129 << 15;  // positions with a place of 0 to 256
    // `before` is the distance to the first position inside, `all` to the first one past the far
    // end. Falling positions enter at kEnd - 1 and leave at kStart - 1, as kStart is still inside
    // and kEnd is not.
    const int64_t before = step > 0 ? kStart - u : u - (kEnd - 1),
                  all = step > 0 ? kEnd - u : u - (kStart - 1);
    // Pixels needed to cover a distance, rounded up: 100 with a step of 30 takes 4, since pixel 3
    // is only at 90. A distance already covered gives 0, and the clamp keeps both limits within
    // the run.
    auto pixels = [&](int64_t distance) {
        const int64_t size = std::abs(step);
        return static_cast<int>(std::clamp<int64_t>((distance + size - 1) / size, 0, count));
    };
    const int first = pixels(before), last = pixels(all);
    std::fill_n(colors, first, ramp[step > 0 ? 0 : 256]);
    spanKernels().linearGradient[kPadSpread](ramp, u + step * first, step, colors + first, last - first);
    std::fill(colors + last, colors + count, ramp[step > 0 ? 256 : 0]);
}

void linearRun(const GradientFillData& data, SamplePosition at, int count, ColorQuad* colors) {
    const ColorQuad* ramp = data.colors->data();
    const int64_t step = data.inverse.a >> 8;
    const GradientSpread spread = spreadOf(data);
    // An `a` from 0 to 255 also ends up here. It has to be caught first, because linearPadded
    // divides by the step.
    if (step == 0) {
        std::fill_n(colors, count, ramp[spreadIndex(linearPlace(at.u), spread)]);
    } else if (spread == kPadSpread) {
        linearPadded(ramp, at.u, step, count, colors);
    } else {
        spanKernels().linearGradient[spread](ramp, at.u, step, colors, count);
    }
}

// The place of a pixel tells where the ray from the focal point through it lies between that point and the
// circle. All lengths are in entries of the ramp.
void roundRun(const GradientFillData& data, SamplePosition at, int count, ColorQuad* colors) {
    // The clamp keeps the divisor below away from 0, which a focus of 256, on the rim, would give.
    const float focus = data.type == kFocalGradient ? std::clamp<float>(data.focalRatio, -250, 250) : 0;
    const float k = 65536.0f / (65536.0f - focus * focus);
    const float x = at.u * kEntriesPerUnit - focus, y = at.v * kEntriesPerUnit;
    const float stepX = (data.inverse.a >> 8) * kEntriesPerUnit,
                stepY = (data.inverse.b >> 8) * kEntriesPerUnit;

    RoundRun run;
    // The place is linear + sqrt(square), as in focalPlace. With a focus of 128 the pixel on the
    // right rim has x = 128 and y = 0: k is 4/3, linear 85.3 and the root of square 170.7,
    // together 256. Without a focus, linear is 0 and the plain distance from the centre remains.
    run.linear = k * focus * x / kRadius;
    run.linearStep = k * focus * stepX / kRadius;
    const float stepSquared = k * (stepX * stepX + stepY * stepY) + run.linearStep * run.linearStep;
    run.square = k * (x * x + y * y) + run.linear * run.linear;
    // `square` is quadratic in the pixel number, so additions can carry it along: `growth` is the
    // difference between the first two pixels, and it rises by `growthStep` at each further one.
    run.growth = 2 * (k * (x * stepX + y * stepY) + run.linear * run.linearStep) + stepSquared;
    run.growthStep = 2 * stepSquared;
    run.exact = std::fabs(focus) > 127;  // near the rim the estimate's error would show
    spanKernels().roundGradient[spreadOf(data)](data.colors->data(), run, colors, count);
}

bool isRound(const GradientFillData& data) {
    return data.type == kRadialGradient || data.type == kFocalGradient;
}

void gradientColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    if (x0 >= x1) return;
    const auto& data = fill.data<GradientFillData>();
    const SamplePosition at = positionAt(fill, painter, x0);
    (isRound(data) ? roundRun : linearRun)(data, at, x1 - x0, colors);
}

void gradientSpan(FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    alignas(64) ColorQuad colors[kSpanPixels];
    // Each piece maps its own start again, so rounding in the steps cannot build up beyond
    // kSpanPixels pixels.
    for (int x = x0; x < x1; x += kSpanPixels) {
        const int end = std::min(x + kSpanPixels, x1);
        gradientColorRun(fill, painter, x, end, colors);
        painter.storeSpan(x, end, colors, true);
    }
}

void gradientColorRunBlended(FillColorRecord& fill, const BandPainter& painter, int x0, int x1,
                             ColorQuad* colors) {
    // A caller may ask for at most kSpanPixels pixels. The gradient needs its own buffer because
    // compositeRun also takes what `colors` holds.
    alignas(64) ColorQuad source[kSpanPixels];
    gradientColorRun(fill, painter, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

int64_t radialPlace(SamplePosition at) {
    // Far positions are saturated, not wrapped, to fit the 32 bits of Point. A distance of 1 <<
    // 22, the rim, gives 256.
    return Point{saturateToInt32(at.u), saturateToInt32(at.v)}.length() >> 14;
}

int64_t focalPlace(SamplePosition at, int focalRatio) {
    // Lengths here are parts of the radius, hence the factor of 256 at the end.
    constexpr double kUnit = 1.0 / (1 << 22);
    const double focus = std::clamp(focalRatio, -250, 250) / 256.0;
    const double x = at.u * kUnit - focus, y = at.v * kUnit;
    const double k = 1 / (1 - focus * focus);
    const double q = focus * x * k;
    return roundToInt((q + std::sqrt(q * q + k * (y * y + x * x))) * 256);
}

void gradientColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    const auto& data = fill.data<GradientFillData>();
    const SamplePosition at = positionAt(fill, painter, x);
    const int64_t place = data.type == kFocalGradient    ? focalPlace(at, data.focalRatio)
                          : data.type == kRadialGradient ? radialPlace(at)
                                                         : linearPlace(at.u);
    fill.color = (*data.colors)[spreadIndex(place, spreadOf(data))];
}

bool prepareGradientFill(FillColorRecord& fill) {
    auto& data = fill.data<GradientFillData>();
    // The cache is not for several threads, so neither is this step. The shared pointer keeps the
    // colours alive.
    data.colors = fill.owner->client->gradientColors().get(data.record, data.spreadInterpolation & 3);
    fill.spanProc = gradientSpan;
    const bool isBlended = fill.blendMode != kBlendOpaque || fill.blendStack;
    fill.colorRunProc = isBlended ? gradientColorRunBlended : gradientColorRun;
    return true;
}

bool repeatsByRow(const FillColorRecord& fill) {
    const auto& data = fill.data<GradientFillData>();
    // `c` is what a row adds to u, and a linear gradient looks at u alone.
    return !isRound(data) && data.inverse.c == 0;
}

bool isEvenInRow(const FillColorRecord& fill) {
    const auto& data = fill.data<GradientFillData>();
    return !isRound(data) && data.inverse.a == 0;
}

void releaseGradientCache(FillColorRecord& fill) {
    // The cache holds only a weak reference, so the last fill to let go frees the colours. The
    // fill has to be prepared again before it paints.
    fill.data<GradientFillData>().colors.reset();
}

}  // namespace

const FillKind gradientFill = {
    .newData = [](const Raster&) -> std::unique_ptr<FillData> {
        return std::make_unique<GradientFillData>();
    },
    .prepare = prepareGradientFill,
    .releaseCache = releaseGradientCache,
    .copyForWorker = nullptr,
    .repeatsByRow = repeatsByRow,
    .isEvenInRow = isEvenInRow,
    .colorAt = gradientColorAt,
    .blendedRun = gradientColorRunBlended,
};

void setGradientFill(FillColorRecord& fill, const ColorTransform& transform, bool isLinear,
                     uint8_t spreadInterpolation, int focalRatio, const Matrix& matrix,
                     const GradientRecord& record) {
    fill.setKind(kGradientFill);
    auto& data = fill.data<GradientFillData>();
    data.spreadInterpolation = spreadInterpolation;
    // Reads nine bits as a signed number: 0x1FF becomes 511 - 512 = -1. The range is -256 to 255.
    data.focalRatio = static_cast<int16_t>((focalRatio & 0x1FF) - (focalRatio & 0x100) * 2);
    // A focal ratio other than 0 outweighs `isLinear`.
    if (data.focalRatio != 0) {
        data.type = kFocalGradient;
    } else if (isLinear) {
        data.type = kLinearGradient;
    } else {
        // roundRun treats a focal gradient with ratio 0 like a radial one; only gradientColorAt
        // takes another formula for it.
        data.type = spreadOf(data) == kPadSpread ? kRadialGradient : kFocalGradient;
    }
    data.matrix = matrix;
    data.record = record;
    data.record.count = std::min<uint8_t>(record.count, GradientRecord::kMaxStops);
    transform.applyToGradientStops(&data.record);
    const auto& colors = data.record.colors;
    // Judged after the transform, which may change the alphas. A single stop that is not opaque
    // makes the whole fill blend.
    const bool isOpaque = std::all_of(colors.begin(), colors.begin() + data.record.count,
                                      [](uint32_t c) { return c >> 24 == 255; });
    fill.blendMode = isOpaque ? kBlendOpaque : kBlendNormal;
}
