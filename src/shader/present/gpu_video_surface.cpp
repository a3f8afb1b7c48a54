#include "shader/present/gpu_video_surface.h"

#include <epoxy/gl.h>

#include <algorithm>

#include "media/video/common/codec.h"

GpuVideoSurface::~GpuVideoSurface() {
    if (!context_->use()) return;
    glDeleteTextures(1, &luma_);
    glDeleteTextures(1, &chroma_);
}

bool GpuVideoSurface::prepare() {
    if (!context_->use()) return false;
    for (unsigned* texture : {&luma_, &chroma_}) {
        const int share = texture == &chroma_ ? 2 : 1;
        glGenTextures(1, texture);
        glBindTexture(GL_TEXTURE_2D, *texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE8_ALPHA8, evenWidth() / share, evenHeight() / share, 0,
                     GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, nullptr);
    }
    glBindTexture(GL_TEXTURE_2D, 0);
    return glGetError() == GL_NO_ERROR;
}

bool GpuVideoSurface::takes(const CodecHandle& picture) const {
    return picture.width == width_ && picture.height == height_ && (picture.planes.a != nullptr) == hasAlpha_;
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
    for (int i = 0; i < 4; ++i) glUniform4fv(program.constants[size_t(i) + 3], 1, conversion_[i]);
    glActiveTexture(GL_TEXTURE2);
    glBindTexture(GL_TEXTURE_2D, chroma_);
    setTextureFilter(smoothing_);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, luma_);
    setTextureFilter(smoothing_);
}

void GpuVideoSurface::unbindPlanes() {
    glActiveTexture(GL_TEXTURE2);
    glBindTexture(GL_TEXTURE_2D, 0);
    glActiveTexture(GL_TEXTURE0);
}

std::array<FloatPoint, 4> GpuVideoSurface::textureCorners() const {
    const float right = float(width_) / float(evenWidth()), bottom = float(height_) / float(evenHeight());
    return {{{0, 0}, {right, 0}, {0, bottom}, {right, bottom}}};
}
