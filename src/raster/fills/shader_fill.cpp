#include "raster/fills/shader_fill.h"

#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

void (*fillWithShader)(const ShaderProgram& shader, float x, float y, float stepX, float stepY, int count,
                       ColorQuad* colors) = nullptr;

namespace {

constexpr float kPixel = 1.0f / 65536;

void shaderRun(const FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    const auto& data = fill.data<ShaderFillData>();
    if (data.shader && fillWithShader) {
        const SamplePosition at = mapSample(data.inverse, int64_t{x0} << 16, int64_t{painter.destY} << 16);
        // Programs work on four pixels at once; the places of what is left over are computed anew.
        const int count = x1 - x0, whole = count & ~3;
        auto run = [&](int first, int n) {
            if (n == 0) return;
            const int64_t u = at.u + data.offsetX + int64_t{data.inverse.a} * first;
            const int64_t v = at.v + data.offsetY + int64_t{data.inverse.b} * first;
            fillWithShader(*data.shader, u * kPixel + 0.5f, v * kPixel + 0.5f, data.inverse.a * kPixel,
                           data.inverse.b * kPixel, n, colors + first);
        };
        run(0, whole);
        run(whole, count - whole);
    }
    if (data.lut) data.lut->applyToSpan(colors, x1 - x0);
}

void shaderColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    alignas(64) ColorQuad source[kSpanPixels] = {};
    shaderRun(fill, painter, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

void shaderColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    fill.color = ColorQuad();
    shaderRun(fill, painter, x, x + 1, &fill.color);
}

bool prepare(FillColorRecord& fill) {
    auto& data = fill.data<ShaderFillData>();
    const Matrix& m = data.inverse;
    data.offsetX = smoothSampleOffset(m.a, m.c);
    data.offsetY = smoothSampleOffset(m.b, m.d);
    data.lut = buildColorTransformLut(fill.owner->movieVersion(), data.colorTransform,
                                      fill.blendMode != kBlendOpaque);
    fill.spanProc = nullptr;
    fill.colorRunProc = shaderColorRun;
    return true;
}

void releaseCache(FillColorRecord& fill) {
    auto& data = fill.data<ShaderFillData>();
    data.shader = nullptr;
    data.lut.reset();
}

}  // namespace

const FillKind shaderFill = {
    .newData = [](const Raster&) -> std::unique_ptr<FillData> { return std::make_unique<ShaderFillData>(); },
    .prepare = prepare,
    .releaseCache = releaseCache,
    .colorAt = shaderColorAt,
    .blendedRun = shaderColorRun,
};

void setShaderFill(FillColorRecord& fill, const ColorTransform& transform, const Matrix& matrix,
                   const ShaderProgram* shader) {
    fill.setKind(kShaderFill);
    auto& data = fill.data<ShaderFillData>();
    data.matrix = matrix;
    data.shader = shader;
    data.colorTransform = transform;
    fill.blendMode = kBlendNormal;
}
