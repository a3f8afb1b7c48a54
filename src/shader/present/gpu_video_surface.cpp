/*
 * Keeps one video picture in OpenGL textures and readies them for the fragment program that draws
 * it. prepare() comes first, then the upload method that fits the form, and each drawing stands
 * between bindPlanes() and unbindPlanes(). For a codec's planes, uploadPlanes() also works out
 * conversion_, which bindPlanes() later hands to the program as constants. Luma and chroma share
 * one set of texture coordinates, so luma is padded to even sides, and textureEnd() tells where
 * the real picture stops.
 */
#include "shader/present/gpu_video_surface.h"

#include <emmintrin.h>
#include <epoxy/gl.h>

#include <algorithm>

#include "media/video/common/codec.h"
#include "raster/bitmap_surface.h"

GpuVideoSurface::~GpuVideoSurface() {
    // Texture names mean something only in their own context, so nothing is deleted when it cannot
    // be made current. A chroma_ that is still 0 does no harm, as OpenGL ignores that name.
    if (!context_->use()) return;
    glDeleteTextures(1, &luma_);
    glDeleteTextures(1, &chroma_);
}

bool GpuVideoSurface::prepare() {
    if (!context_->use()) return false;
    glGenTextures(1, &luma_);
    if (form_ != VideoForm::kPixels) glGenTextures(1, &chroma_);
    return glGetError() == GL_NO_ERROR;
}

BlitProgramKey::Source GpuVideoSurface::source() const {
    // Indexed by the form's value, so the order here has to follow that of VideoForm.
    constexpr BlitProgramKey::Source kSources[] = {BlitProgramKey::kTexture, BlitProgramKey::kOpaqueVideo,
                                                   BlitProgramKey::kVideoWithAlpha};
    return kSources[size_t(form_)];
}

void GpuVideoSurface::uploadPixels(const BitmapSurface& picture) {
    if (!context_->use()) return;
    glBindTexture(GL_TEXTURE_2D, luma_);
    // OpenGL counts a row's length in pixels, hence bytes divided by 4. Without alpha the source
    // still has four bytes per pixel, but GL_RGB8 drops the last one and the texture reads as
    // opaque.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, picture.rowBytes / 4);
    glTexImage2D(GL_TEXTURE_2D, 0, picture.hasAlpha ? GL_RGBA8 : GL_RGB8, width_, height_, 0, GL_BGRA,
                 GL_UNSIGNED_BYTE, picture.pixels);
    glBindTexture(GL_TEXTURE_2D, 0);
}

// Interleaves two byte planes. The stride of the result is in pairs, not bytes, because it is
// passed on as GL_UNPACK_ROW_LENGTH. The pixels lie in pairs_, so a result has to be uploaded
// before the next call.
GpuVideoSurface::Plane GpuVideoSurface::joined(Plane first, Plane second, int width, int height) {
    constexpr int kAtOnce = 16;
    pairs_.resize(size_t(width) * height * 2);
    uint8_t* out = pairs_.data();
    for (int y = 0; y < height; ++y, first.pixels += first.stride, second.pixels += second.stride) {
        int x = 0;
        // A width of 20 takes one round of 16 here, and the loop below does the other 4. Whole
        // blocks only, so nothing is read past the width.
        for (; x + kAtOnce <= width; x += kAtOnce, out += 2 * kAtOnce) {
            const __m128i a = _mm_loadu_si128(reinterpret_cast<const __m128i*>(first.pixels + x)),
                          b = _mm_loadu_si128(reinterpret_cast<const __m128i*>(second.pixels + x));
            // The low half gives a0 b0 to a7 b7, the high half a8 b8 to a15 b15.
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(a, b));
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out) + 1, _mm_unpackhi_epi8(a, b));
        }
        for (; x < width; ++x) {
            *out++ = first.pixels[x];
            *out++ = second.pixels[x];
        }
    }
    return {pairs_.data(), width, 2};
}

void GpuVideoSurface::uploadLuma(const Plane& plane) {
    const bool isPair = plane.bytesPerPixel == 2;
    const GLenum format = isPair ? GL_LUMINANCE_ALPHA : GL_LUMINANCE;
    glBindTexture(GL_TEXTURE_2D, luma_);
    // Only makes room, at the even size; the parts are sent one by one below.
    glTexImage2D(GL_TEXTURE_2D, 0, isPair ? GL_LUMINANCE8_ALPHA8 : GL_LUMINANCE8, evenWidth(), evenHeight(),
                 0, format, GL_UNSIGNED_BYTE, nullptr);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, plane.stride);
    auto send = [&](int toX, int toY, int width, int height) {
        // Places beyond the picture read its last column or row. For 5 x 3 the texture is 6 x 4:
        // column 5 repeats column 4, row 3 repeats row 2, and the corner repeats pixel (4, 2).
        const int x = std::min(toX, width_ - 1), y = std::min(toY, height_ - 1);
        glTexSubImage2D(GL_TEXTURE_2D, 0, toX, toY, width, height, format, GL_UNSIGNED_BYTE,
                        plane.pixels + (ptrdiff_t{y} * plane.stride + x) * plane.bytesPerPixel);
    };
    send(0, 0, width_, height_);
    if (width_ % 2) send(width_, 0, 1, height_);
    if (height_ % 2) send(0, height_, width_, 1);
    if (width_ % 2 && height_ % 2) send(width_, height_, 1, 1);
}

void GpuVideoSurface::uploadPlanes(const CodecHandle& picture) {
    if (!context_->use()) return;
    const YuvPlanes& planes = picture.planes;
    // Rows of bytes may have a stride that is no multiple of 4, which the usual alignment would
    // round up. It is set back to 4 at the end.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    const Plane luma{planes.y, picture.lumaStride};
    uploadLuma(planes.a ? joined(luma, {planes.a, picture.alphaStride}, width_, height_) : luma);

    // Half of the even size rounds up: a picture 5 wide has 3 chroma columns.
    const int width = evenWidth() / 2, height = evenHeight() / 2;
    const Plane chroma =
        joined({planes.u, picture.chromaStride}, {planes.v, picture.chromaStride}, width, height);
    glBindTexture(GL_TEXTURE_2D, chroma_);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, chroma.stride);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE8_ALPHA8, width, height, 0, GL_LUMINANCE_ALPHA,
                 GL_UNSIGNED_BYTE, chroma.pixels);
    glBindTexture(GL_TEXTURE_2D, 0);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 4);

    const YuvFactors& f = picture.factors;
    // The factors are whole numbers scaled by 128 or 64. The rows below belong to luma, Cb and Cr
    // and hold their shares of red, green and blue; green's chroma factors are stored positive and
    // subtracted. The last row carries only the luma offset, scaled like a texture's values: 16
    // becomes about -0.063.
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
    // Unit 0 comes last so that it is the active one on return.
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, luma_);
    setTextureFilter(smoothing_);
}

void GpuVideoSurface::unbindPlanes() {
    glActiveTexture(GL_TEXTURE2);
    glBindTexture(GL_TEXTURE_2D, 0);
    glActiveTexture(GL_TEXTURE0);
}

// For 5 x 3 planes this is (5/6, 3/4), which leaves the repeated column and row out. Pixels are
// uploaded without padding and fill their texture.
FloatPoint GpuVideoSurface::textureEnd() const {
    if (form_ == VideoForm::kPixels) return {1, 1};
    return {float(width_) / float(evenWidth()), float(height_) / float(evenHeight())};
}
