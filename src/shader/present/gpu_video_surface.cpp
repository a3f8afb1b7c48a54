#include "shader/present/gpu_video_surface.h"

#include <epoxy/gl.h>

#include <algorithm>

#include "media/video/common/codec.h"
#include "raster/bitmap_surface.h"

GpuVideoSurface::~GpuVideoSurface() {
    if (!context_->use()) return;
    glDeleteTextures(1, &luma_);
    glDeleteTextures(1, &chroma_);
}

bool GpuVideoSurface::prepare() {
    if (!context_->use()) return false;
    glGenTextures(1, &luma_);
    if (form_ == VideoForm::kPixels) return true;
    glGenTextures(1, &chroma_);
    for (const unsigned texture : {luma_, chroma_}) {
        const int share = texture == chroma_ ? 2 : 1;
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE8_ALPHA8, evenWidth() / share, evenHeight() / share, 0,
                     GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, nullptr);
    }
    glBindTexture(GL_TEXTURE_2D, 0);
    return glGetError() == GL_NO_ERROR;
}

BlitProgramKey::Source GpuVideoSurface::source() const {
    constexpr BlitProgramKey::Source kSources[] = {BlitProgramKey::kTexture, BlitProgramKey::kOpaqueVideo,
                                                   BlitProgramKey::kVideoWithAlpha};
    return kSources[size_t(form_)];
}

void GpuVideoSurface::uploadPixels(const BitmapSurface& picture) {
    if (!context_->use()) return;
    glBindTexture(GL_TEXTURE_2D, luma_);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, picture.rowBytes / 4);
    glTexImage2D(GL_TEXTURE_2D, 0, picture.hasAlpha ? GL_RGBA8 : GL_RGB8, width_, height_, 0, GL_BGRA,
                 GL_UNSIGNED_BYTE, picture.pixels);
    glBindTexture(GL_TEXTURE_2D, 0);
}

void GpuVideoSurface::uploadPair(unsigned texture, Plane first, int firstStride, Plane second,
                                 int secondStride, int width, int height, int textureWidth,
                                 int textureHeight) {
    constexpr uint8_t kOpaque = 255;
    pairs_.resize(size_t(textureWidth) * textureHeight * 2);
    uint8_t* out = pairs_.data();
    for (int y = 0; y < textureHeight; ++y) {
        const ptrdiff_t row = std::min(y, height - 1);
        for (int x = 0; x < textureWidth; ++x) {
            const int column = std::min(x, width - 1);
            *out++ = first[row * firstStride + column];
            *out++ = second ? second[row * secondStride + column] : kOpaque;
        }
    }
    glBindTexture(GL_TEXTURE_2D, texture);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 2);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, textureWidth, textureHeight, GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE,
                    pairs_.data());
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
    glBindTexture(GL_TEXTURE_2D, 0);
}

void GpuVideoSurface::uploadPlanes(const CodecHandle& picture) {
    if (!context_->use()) return;
    const YuvPlanes& planes = picture.planes;
    uploadPair(luma_, planes.y, picture.lumaStride, planes.a, picture.alphaStride, width_, height_,
               evenWidth(), evenHeight());
    const int halfWidth = evenWidth() / 2, halfHeight = evenHeight() / 2;
    uploadPair(chroma_, planes.u, picture.chromaStride, planes.v, picture.chromaStride, halfWidth, halfHeight,
               halfWidth, halfHeight);

    const YuvFactors& f = picture.converter.factors;
    const float gain = float(f.lumaGain128) / 128, fromCr = float(f.crToR64) / 64,
                fromCb = float(f.cbToB64) / 64;
    const float columns[4][4] = {{gain, gain, gain, 0},
                                 {0, -float(f.cbToG64) / 64, fromCb, 0},
                                 {fromCr, -float(f.crToG64) / 64, 0, 0},
                                 {0, 0, 0, -float(f.lumaOffset) / 255}};
    std::copy_n(&columns[0][0], 16, &conversion_[0][0]);
}

void GpuVideoSurface::bindPlanes(const GlFragmentProgram& program) {
    if (form_ != VideoForm::kPixels) {
        for (int i = 0; i < 4; ++i) glUniform4fv(program.constants[size_t(i) + 3], 1, conversion_[i]);
        glActiveTexture(GL_TEXTURE2);
        glBindTexture(GL_TEXTURE_2D, chroma_);
        setTextureFilter(smoothing_);
    }
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, luma_);
    setTextureFilter(smoothing_);
}

void GpuVideoSurface::unbindPlanes() {
    glActiveTexture(GL_TEXTURE2);
    glBindTexture(GL_TEXTURE_2D, 0);
    glActiveTexture(GL_TEXTURE0);
}

FloatPoint GpuVideoSurface::textureEnd() const {
    if (form_ == VideoForm::kPixels) return {1, 1};
    return {float(width_) / float(evenWidth()), float(height_) / float(evenHeight())};
}
