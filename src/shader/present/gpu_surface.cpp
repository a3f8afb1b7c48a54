#include "shader/present/gpu_surface.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "raster/raster_client.h"
#include "shader/present/gpu_video_surface.h"

namespace {

constexpr std::array<FloatPoint, 4> kWholeTexture = {{{0, 0}, {1, 0}, {0, 1}, {1, 1}}};

std::array<FloatPoint, 4> cornersOf(const Rect& r, float scaleX = 1, float scaleY = 1) {
    const float left = float(r.xmin) * scaleX, right = float(r.xmax) * scaleX, top = float(r.ymin) * scaleY,
                bottom = float(r.ymax) * scaleY;
    return {{{left, top}, {right, top}, {left, bottom}, {right, bottom}}};
}

ColorTransform colorsOf(const ColorTransformLut& lut) {
    ColorTransform colors;
    colors.alphaMultiplier = lut.multipliers[3];
    if (lut.mode != ColorTransformLut::kAlphaScale) {
        colors.blueMultiplier = lut.multipliers[0];
        colors.greenMultiplier = lut.multipliers[1];
        colors.redMultiplier = lut.multipliers[2];
        colors.blueOffset = lut.offsets[0];
        colors.greenOffset = lut.offsets[1];
        colors.redOffset = lut.offsets[2];
        colors.alphaOffset = lut.offsets[3];
    }
    colors.updateFlags();
    return colors;
}

}  // namespace

// --- Life

GpuBlendWindowSurface::~GpuBlendWindowSurface() {
    if (context().use() && source_) glDeleteTextures(1, &source_);
}

bool GpuBlendWindowSurface::allocate() {
    if (!SoftwareSurface::allocate() || !context().use() || !copy_.create(width(), height(), false) ||
        !targets_.emplace_back().create(width(), height(), true))
        return false;
    glGenTextures(1, &source_);
    clip_ = {0, width(), 0, height()};
    clear({0, width(), 0, height()}, 0xFFFFFF);
    return context().checkErrors();
}

void GpuBlendWindowSurface::log(const char* format, ...) {
    char line[300];
    va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    client_.gpuBlendLog(line);
}

void GpuBlendWindowSurface::present() {
    log("[GPU-BLEND]End render\n\n");
    if (!presenter_.show(targets_.front())) pixels_ = nullptr;
}

bool GpuBlendWindowSurface::readPixels(const Rect& area, uint8_t* pixels, int32_t rowBytes) {
    if (!context().use()) return false;
    useTarget();
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    glPixelStorei(GL_PACK_ROW_LENGTH, rowBytes / 4);
    glReadPixels(area.xmin, area.ymin, area.width(), area.height(), GL_BGRA, GL_UNSIGNED_BYTE, pixels);
    return context().checkErrors();
}

// --- Common to all drawing

void GpuBlendWindowSurface::useTarget() {
    drawInto(target().frameBuffer(), width(), height());
    glEnable(GL_SCISSOR_TEST);
    glScissor(clip_.xmin, clip_.ymin, clip_.width(), clip_.height());
}

void GpuBlendWindowSurface::clearTarget(const Rect& pixels, uint32_t argb) {
    Rect area;
    pixels.intersect(clip_, &area);
    if (area.isEmpty()) return;
    useTarget();
    glScissor(area.xmin, area.ymin, area.width(), area.height());
    glClearColor(float(argb >> 16 & 255) / 255, float(argb >> 8 & 255) / 255, float(argb & 255) / 255,
                 float(argb >> 24) / 255);
    glClear(GL_COLOR_BUFFER_BIT);
}

void GpuBlendWindowSurface::copyBackBuffer(const Rect& area) {
    Rect seen;
    area.intersect({0, width(), 0, height()}, &seen);
    if (seen.isEmpty()) return;
    log("[GPU-BLEND]    Copying back buffer %d %d %d %d\n", area.xmin, area.ymin, area.xmax, area.ymax);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, copy_.texture());
    glCopyTexSubImage2D(GL_TEXTURE_2D, 0, seen.xmin, seen.ymin, seen.xmin, seen.ymin, seen.width(),
                        seen.height());
}

const GlFragmentProgram* GpuBlendWindowSurface::selectBlitProgram(BlitProgramKey::Source source,
                                                                  const BlendGroup* group, const Rect& area) {
    const BlendMode mode = group && group->mode >= kBlendLayer ? group->mode : kBlendNormal;
    const ColorTransform colors = group && group->lut ? colorsOf(*group->lut) : ColorTransform();
    if (colors.flags == ColorTransform::kMultipliers && colors.alphaMultiplier == 0) return nullptr;
    if (!context().use()) return nullptr;
    drawn_[depth_].unionWith(area, &drawn_[depth_]);
    useTarget();
    glActiveTexture(GL_TEXTURE0);
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    if (source == BlitProgramKey::kTexture && mode == kBlendNormal && !colors.flags) {
        glUseProgram(0);
        glEnable(GL_BLEND);
        glEnable(GL_TEXTURE_2D);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
        return &fixed_;
    }
    const GlFragmentProgram& program = context().program({source, mode, colors.flags != 0});
    if (!program.object) {
        context().fail();
        return nullptr;
    }
    if (mode != kBlendNormal) copyBackBuffer(area);
    (mode == kBlendNormal ? glEnable : glDisable)(GL_BLEND);
    glUseProgram(program.object);
    for (int i = 0; i < int(program.samplers.size()); ++i) glUniform1i(program.samplers[size_t(i)], i);
    constexpr float kOne = 256, kFull = 255;
    glUniform4f(program.constants[0], float(colors.redMultiplier) / kOne,
                float(colors.greenMultiplier) / kOne, float(colors.blueMultiplier) / kOne,
                float(colors.alphaMultiplier) / kOne);
    glUniform4f(program.constants[1], float(colors.redOffset) / kFull, float(colors.greenOffset) / kFull,
                float(colors.blueOffset) / kFull, float(colors.alphaOffset) / kFull);
    return &program;
}

// The pixels become texture 0, in its whole size.
void GpuBlendWindowSurface::upload(const uint8_t* pixels, int32_t rowBytes, int width, int height,
                                   bool hasAlpha, bool smooth) {
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, source_);
    setTextureFilter(smooth);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, rowBytes / 4);
    glTexImage2D(GL_TEXTURE_2D, 0, hasAlpha ? GL_RGBA8 : GL_RGB8, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE,
                 pixels);
}

void GpuBlendWindowSurface::drawQuad(const Corners& to, const Corners& from) {
    glBegin(GL_TRIANGLE_STRIP);
    for (size_t i = 0; i < to.size(); ++i) {
        glMultiTexCoord2f(GL_TEXTURE0, from[i].x, from[i].y);
        glMultiTexCoord2f(GL_TEXTURE1, to[i].x / float(width()), to[i].y / float(height()));
        glVertex2f(to[i].x, to[i].y);
    }
    glEnd();
}

void GpuBlendWindowSurface::drawRect(const Rect& to, const Corners& from) {
    drawQuad(cornersOf(to), from);
    finishDrawing();
}

void GpuBlendWindowSurface::finishDrawing() {
    glUseProgram(0);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, 0);
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, 0);
    glDisable(GL_TEXTURE_2D);
}

// --- Drawing

void GpuBlendWindowSurface::clear(const Rect& pixels, uint32_t rgb) {
    log("[GPU-BLEND]Clearing buffer %p { %d %d %d %d } with color %x\n", static_cast<void*>(this),
        pixels.xmin, pixels.ymin, pixels.xmax, pixels.ymax, rgb);
    if (context().use()) clearTarget(pixels, rgb | 0xFF000000);
}

void GpuBlendWindowSurface::blitSoftwareRect(const Rect& pixels, const void* group) {
    if (pixels.isEmpty() || pixels.width() <= 0 || pixels.height() <= 0) return;
    log("[GPU-BLEND]Blitting Texture on %p %d %d %d %d\n", static_cast<void*>(this), pixels.xmin, pixels.ymin,
        pixels.xmax, pixels.ymax);
    if (!selectBlitProgram(BlitProgramKey::kTexture, static_cast<const BlendGroup*>(group), pixels)) return;
    upload(this->pixels() + ptrdiff_t{pixels.ymin} * rowBytes() + ptrdiff_t{pixels.xmin} * 4, rowBytes(),
           pixels.width(), pixels.height(), true, false);
    drawRect(pixels, kWholeTexture);
}

void GpuBlendWindowSurface::blitSurface(const RasterTarget& picture, const Rect& from, Point to,
                                        const BlendGroup* group) {
    const Rect place{to.x, to.x + from.width(), to.y, to.y + from.height()};
    log("[GPU-BLEND]Blitting SOFTWARE Surface %d %d %d %d to %d %d %d %d\n", from.xmin, from.ymin, from.xmax,
        from.ymax, place.xmin, place.ymin, place.xmax, place.ymax);
    if (!selectBlitProgram(BlitProgramKey::kTexture, group, place)) return;
    upload(picture.pixels() + ptrdiff_t{from.ymin} * picture.rowBytes() + ptrdiff_t{from.xmin} * 4,
           picture.rowBytes(), from.width(), from.height(), picture.pixelFormat() == kPixels32Alpha, false);
    drawRect(place, kWholeTexture);
}

void GpuBlendWindowSurface::fillRect(const Rect& pixels, uint32_t argb, const BlendGroup* group) {
    log("[GPU-BLEND]Filling rect on %p %d %d %d %d with color %x\n", static_cast<void*>(this), pixels.xmin,
        pixels.ymin, pixels.xmax, pixels.ymax, argb);
    const GlFragmentProgram* program = selectBlitProgram(BlitProgramKey::kSolidColor, group, pixels);
    if (!program) return;
    glUniform4f(program->constants[2], float(argb >> 16 & 255) / 255, float(argb >> 8 & 255) / 255,
                float(argb & 255) / 255, float(argb >> 24) / 255);
    drawRect(pixels, kWholeTexture);
}

// --- Turns with software

void GpuBlendWindowSurface::beginSoftwareFrame(const Rect& pixels, bool keeps) {
    log("[GPU-BLEND]Global disable 3D rendering on %p\n", static_cast<void*>(this));
    if (keeps) {
        readPixels(pixels, this->pixels() + ptrdiff_t{pixels.ymin} * rowBytes() + ptrdiff_t{pixels.xmin} * 4,
                   rowBytes());
    }
    ++disable3DCount;
}

void GpuBlendWindowSurface::endSoftwareFrame(const Rect& pixels) {
    blitSurface(*this, pixels, {pixels.xmin, pixels.ymin}, nullptr);
    log("[GPU-BLEND]Global re-enable 3D rendering on %p\n", static_cast<void*>(this));
    --disable3DCount;
}

// --- Layers

void GpuBlendWindowSurface::beginLayer(const Rect& pixels) {
    if (!context().use()) return;
    if (++depth_ == targets_.size() && !targets_.emplace_back().create(width(), height(), true))
        context().fail();
    drawn_.resize(targets_.size());
    drawn_[depth_].setEmpty();
    log("[GPU-BLEND]Using %p as RT vp= %d %d %d %d\n", static_cast<void*>(&target()), 0, 0, width(),
        height());
    clearTarget(pixels, 0);
}

void GpuBlendWindowSurface::endLayer(const Rect& clip, const BlendGroup& group) {
    if (depth_ == 0) return;  // it has failed to begin
    const GlPicture& layer = target();
    Rect pixels;
    clip.intersect(drawn_[depth_], &pixels);
    --depth_;
    if (pixels.isEmpty()) return;
    log("[GPU-BLEND]Blitting Surface %p on %p %d %d %d %d to %d %d %d %d\n", static_cast<const void*>(&layer),
        static_cast<void*>(&target()), pixels.xmin, pixels.ymin, pixels.xmax, pixels.ymax, pixels.xmin,
        pixels.ymin, pixels.xmax, pixels.ymax);
    if (!selectBlitProgram(BlitProgramKey::kTexture, &group, pixels)) return;
    glActiveTexture(GL_TEXTURE0);
    glBindTexture(GL_TEXTURE_2D, layer.texture());
    drawRect(pixels, cornersOf(pixels, 1 / float(width()), 1 / float(height())));
}

// --- Pictures in space

// The place in the picture is a fraction whose two halves are linear on the screen, and OpenGL divides them
// at each pixel.
bool GpuBlendWindowSurface::drawQuad3D(const ProjectedQuad& quad, const RasterTarget& picture) {
    log("[GPU-BLEND]Drawing 3D Quad %p on %p\n", static_cast<const void*>(&quad), static_cast<void*>(this));
    const TextureMapping& mapping = quad.mapping();
    const float scale = quad.perspective().scale;
    const Rect all{0, width(), 0, height()};
    if (quad.outline().size() < 3 || !selectBlitProgram(BlitProgramKey::kTexture, nullptr, all)) return true;
    upload(picture.pixels(), picture.rowBytes(), picture.width(), picture.height(),
           picture.pixelFormat() == kPixels32Alpha, true);
    constexpr float kTexel = 65536;  // in the mapping's units
    glBegin(GL_TRIANGLE_FAN);
    for (const Vector4& corner : quad.outline()) {
        const float x = corner.x / scale, y = corner.y / scale;
        // Both count from the middle of a pixel.
        const float t = mapping.t.at(x - 0.5F, y - 0.5F);
        const float u = mapping.u.at(x - 0.5F, y - 0.5F) / kTexel + 0.5F * t,
                    v = mapping.v.at(x - 0.5F, y - 0.5F) / kTexel + 0.5F * t;
        glMultiTexCoord4f(GL_TEXTURE0, u / float(picture.width()), v / float(picture.height()), 0, t);
        glVertex2f(x, y);
    }
    glEnd();
    finishDrawing();
    return true;
}

// --- Video

std::shared_ptr<GpuVideoSurface> GpuBlendWindowSurface::makeVideoSurface(int width, int height,
                                                                         bool hasAlpha) {
    if (width <= 0 || height <= 0 || !context().use()) return nullptr;
    auto video = std::make_shared<GpuVideoSurface>(presenter_.sharedContext(), width, height, hasAlpha);
    return video->prepare() ? video : nullptr;
}

bool GpuBlendWindowSurface::blitTransformed(GpuVideoSurface& video, const Corners& corners,
                                            const BlendGroup* group) {
    if (&video.context() != &context()) return false;
    Rect bounds;
    for (const FloatPoint& corner : corners) {
        const int32_t x = int32_t(std::floor(corner.x)), y = int32_t(std::floor(corner.y));
        bounds.unionWith({x, x + 1, y, y + 1}, &bounds);
    }
    log("[GPU_VIDEO]Blitting Video texture %p on %p\n", static_cast<void*>(&video), static_cast<void*>(this));
    const GlFragmentProgram* program = selectBlitProgram(
        video.hasAlpha() ? BlitProgramKey::kVideoWithAlpha : BlitProgramKey::kOpaqueVideo, group, bounds);
    if (!program) return !context().hasFailed();
    video.bindPlanes(*program);
    glColor4f(1, 1, 1, 1);
    drawQuad(corners, video.textureCorners());
    video.unbindPlanes();
    finishDrawing();
    return true;
}
