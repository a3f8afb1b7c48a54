/*
 * Paints areas with the colours that a shader program computes. setShaderFill() stores the inputs;
 * once the inverse matrix is known, prepareShaderFill() derives the sampling offsets and the
 * colour table from it and from the blend mode. At painting time shaderRun() renders one row at a
 * time, which shaderColorRun() blends into the span and shaderColorAt() leaves in the fill's own
 * colour.
 */
#include "raster/fills/shader_fill.h"

#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"
#include "shader/engine/program.h"

namespace {

constexpr float kPixel = 1.0f / 65536;

void shaderRun(const FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    const auto& data = fill.data<ShaderFillData>();
    if (data.shader) {
        // With an identity matrix x0 = 3 maps to 3 * 65536 and the offset is 0, so the program
        // starts at 3.5, the middle of that pixel.
        const SamplePosition at = mapSample(data.inverse, int64_t{x0} << 16, int64_t{painter.destY} << 16);
        ShaderImage images[kMostShaderTextures];
        data.shader->readTextures(images);
        const ShaderImage target{
            .pixels = colors, .width = x1 - x0, .height = 1, .format = ShaderImage::kWords};
        data.shader->renderSpan(target, images, (at.u + data.offsetX) * kPixel + 0.5f,
                                (at.v + data.offsetY) * kPixel + 0.5f, data.inverse.a * kPixel,
                                data.inverse.b * kPixel, x1 - x0, 1);
    }
    if (data.lut) data.lut->applyToSpan(colors, x1 - x0);
}

void shaderColorRun(FillColorRecord& fill, const BandPainter& painter, int x0, int x1, ColorQuad* colors) {
    // Cleared first, because without a shader shaderRun() writes no pixels, though a colour table
    // would still read them. The run must not be longer than kSpanPixels.
    alignas(64) ColorQuad source[kSpanPixels] = {};
    shaderRun(fill, painter, x0, x1, source);
    compositeRun(fill, source, colors, x1 - x0);
}

void shaderColorAt(FillColorRecord& fill, const BandPainter& painter, int x) {
    fill.color = ColorQuad();
    shaderRun(fill, painter, x, x + 1, &fill.color);
}

bool prepareShaderFill(FillColorRecord& fill) {
    auto& data = fill.data<ShaderFillData>();
    const SampleMatrix& m = data.inverse;
    // a and c are the steps of u to the right and down, b and d those of v. With a = 131072 and c
    // = 0 the offset is 32768: half a texel more, the middle of a pixel two texels wide.
    data.offsetX = smoothSampleOffset(m.a, m.c);
    data.offsetY = smoothSampleOffset(m.b, m.d);
    data.lut = buildColorTransformLut(fill.owner->movieVersion(), data.colorTransform,
                                      fill.blendMode != kBlendOpaque);
    fill.spanProc = nullptr;
    fill.colorRunProc = shaderColorRun;
    return true;
}

void releaseShaderCache(FillColorRecord& fill) {
    auto& data = fill.data<ShaderFillData>();
    data.shader = nullptr;
    data.lut.reset();
}

}  // namespace

const FillKind shaderFill = {
    .newData = [](const Raster&) -> std::unique_ptr<FillData> { return std::make_unique<ShaderFillData>(); },
    .prepare = prepareShaderFill,
    .releaseCache = releaseShaderCache,
    .colorAt = shaderColorAt,
    .blendedRun = shaderColorRun,
};

void setShaderFill(FillColorRecord& fill, const ColorTransform& transform, const Matrix& matrix,
                   const ShaderProgram* shader) {
    // The kind comes first, so that the data fetched next is that of a shader fill.
    fill.setKind(kShaderFill);
    auto& data = fill.data<ShaderFillData>();
    data.matrix = matrix;
    data.shader = shader;
    data.colorTransform = transform;
    fill.blendMode = kBlendNormal;
}
