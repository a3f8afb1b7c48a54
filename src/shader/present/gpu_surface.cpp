/*
 * Draws a window's pictures, fills, layers and video on the graphics card, into a stack of
 * textures whose first one present shows. Blits, fills, quads and video take the same path:
 * selectBlitProgram sets up context, target, clip, blending and program, then textures or colours
 * are set, and drawRect or drawOutline puts the vertices and cleans up through finishDrawing.
 * depth_ says which of targets_ is drawn into, and drawn_ keeps the area touched at each depth,
 * which endLayer uses. Around a turn of software, the pixels are read back into memory and sent up
 * again afterwards.
 */
#include "shader/present/gpu_surface.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "raster/projected_quad.h"
#include "raster/raster_client.h"
#include "raster/scan/blend_groups.h"
#include "shader/present/gpu_blend_surface.h"
#include "shader/present/gpu_video_surface.h"

namespace {

// Left before right, then top before bottom: the order that a triangle strip needs. cornersOf
// keeps to it too, so drawRect can pair places and texture corners by index.
constexpr std::array<FloatPoint, 4> kWholeTexture = {{{0, 0}, {1, 0}, {0, 1}, {1, 1}}};

// With 1 / size as the scale, pixels become fractions of a texture: 50 in a picture 200 wide gives
// 0.25.
std::array<FloatPoint, 4> cornersOf(const Rect& r, float scaleX = 1, float scaleY = 1) {
    const float left = float(r.xmin) * scaleX, right = float(r.xmax) * scaleX, top = float(r.ymin) * scaleY,
                bottom = float(r.ymax) * scaleY;
    return {{{left, top}, {right, top}, {left, bottom}, {right, bottom}}};
}

// The table holds blue, green, red, alpha in this order. For kAlphaScale only the alpha multiplier
// counts, and the rest keeps its defaults. updateFlags has to come last, since selectBlitProgram
// goes by the flags.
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

// --- Outlines that end between pixels

bool isUpright(const std::vector<FloatPoint>& outline) {
    // The comparison is exact: an outline that is turned ever so slightly takes the way through
    // rimOf instead.
    const auto isSide = [](FloatPoint p, FloatPoint q) { return p.x == q.x || p.y == q.y; };
    return outline.size() == 4 && isSide(outline[0], outline[1]) && isSide(outline[1], outline[2]) &&
           isSide(outline[2], outline[3]) && isSide(outline[3], outline[0]);
}

// A span along one axis, and the share of each of its pixels that is covered, from 0 to 1.
struct Stripe {
    float from, to, cover;
};

// Whole columns, or rows: those that are covered in part stand by themselves.
std::vector<Stripe> stripesBetween(float from, float to) {
    // From 2.25 to 5.5 there are three: 2 to 3 with 0.75, 3 to 5 with 1, and 5 to 6 with 0.5.
    const float first = std::ceil(from), last = std::floor(to);
    // Both ends lie within one pixel: 2.25 to 2.75 gives 2 to 3 with 0.5.
    if (first > last) return {{last, first, to - from}};
    std::vector<Stripe> stripes;
    if (from < first) stripes.push_back({first - 1, first, first - from});
    if (first < last) stripes.push_back({first, last, 1});
    if (last < to) stripes.push_back({last, last + 1, to - last});
    return stripes;
}

// Half a pixel inside and outside of an outline; empty where that is too narrow to be seen.
struct Rim {
    // Points with the same index come from the same corner; drawOutline joins them in pairs.
    std::vector<FloatPoint> inner, outer;
};

Rim rimOf(const std::vector<FloatPoint>& outline) {
    constexpr float kShortest = 0.05F, kHalfPixel = 0.5F, kSharpest = 0.1F;
    std::vector<FloatPoint> points;
    const auto isFar = [](FloatPoint p, FloatPoint q) {
        return std::hypot(p.x - q.x, p.y - q.y) > kShortest;
    };
    // Points that nearly coincide are dropped, the last ones also against the first, because
    // outward divides by the length of each edge.
    for (const FloatPoint p : outline)
        if (points.empty() || (isFar(p, points.back()) && isFar(p, points.front()))) points.push_back(p);
    const size_t count = points.size();
    if (count < 3) return {};
    float area = 0;
    // Twice the area, with a sign that tells which way round the outline runs. outward points
    // inside for a negative one, and the sign of side makes up for that.
    for (size_t i = 0; i < count; ++i) {
        const FloatPoint p = points[i], q = points[(i + 1) % count];
        area += p.x * q.y - q.x * p.y;
    }
    const float side = area < 0 ? -kHalfPixel : kHalfPixel;
    auto outward = [&](size_t i) {
        const FloatPoint p = points[i % count], q = points[(i + 1) % count];
        const float length = std::hypot(q.x - p.x, q.y - p.y);
        return FloatPoint{(q.y - p.y) / length, (p.x - q.x) / length};
    };
    Rim rim;
    for (size_t i = 0; i < count; ++i) {
        const FloatPoint a = outward(i + count - 1), b = outward(i), p = points[i];
        // Moves the corner so far that both its edges shift by half a pixel. At a right angle a
        // and b are square to each other, stretch is 0.5, and a corner at (0, 0) goes to (-0.5,
        // -0.5) outside and (0.5, 0.5) inside. kSharpest limits spikes: no corner moves further
        // than about 2.24 pixels.
        const float stretch = side / std::max(1 + a.x * b.x + a.y * b.y, kSharpest);
        const FloatPoint way{(a.x + b.x) * stretch, (a.y + b.y) * stretch};
        rim.inner.push_back({p.x - way.x, p.y - way.y});
        rim.outer.push_back({p.x + way.x, p.y + way.y});
    }
    for (size_t i = 0; i < count; ++i) {  // narrower than a pixel: the inner outline has turned round
        const FloatPoint p = rim.inner[i], q = rim.inner[(i + 1) % count], n = outward(i);
        // (-n.y, n.x) is the direction of the old edge. In a strip 0.6 high, the top comes down
        // and the bottom goes up by 0.5 each, so the short sides now run backwards.
        if ((q.x - p.x) * -n.y + (q.y - p.y) * n.x < 0) return {};
    }
    return rim;
}

}  // namespace

// --- Life

GpuBlendWindowSurface::~GpuBlendWindowSurface() {
    // The call of use also makes the context current for the pictures in copy_ and targets_, which
    // go after this body.
    if (context().use() && source_) glDeleteTextures(1, &source_);
}

bool GpuBlendWindowSurface::allocate() {
    if (!SoftwareSurface::allocate() || !context().use() || !copy_.create(width(), height(), false) ||
        !targets_.emplace_back().create(width(), height(), true))
        return false;
    glGenTextures(1, &source_);
    // clearTarget cuts its area to the clip, so the clip has to be set before the first clear.
    clip_ = {0, width(), 0, height()};
    clear({0, width(), 0, height()}, 0xFFFFFF);
    return context().checkErrors();
}

void GpuBlendWindowSurface::log(const char* format, ...) {
    char line[300];
    va_list values;
    // A longer line is cut off after 299 characters.
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    client_.gpuBlendLog(line);
}

void GpuBlendWindowSurface::present() {
    log("[GPU-BLEND]End render\n\n");
    // Shows the bottom target whatever depth_ is; a layer is not seen until endLayer has put it
    // down.
    if (!presenter_.show(targets_.front())) pixels_ = nullptr;
}

bool GpuBlendWindowSurface::readPixels(const Rect& area, uint8_t* pixels, int32_t rowBytes) {
    if (!context().use()) return false;
    useTarget();
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    // In pixels, as for sending. The row ymin is written first, so memory and texture have their
    // rows in the same order.
    glPixelStorei(GL_PACK_ROW_LENGTH, rowBytes / 4);
    glReadPixels(area.xmin, area.ymin, area.width(), area.height(), GL_BGRA, GL_UNSIGNED_BYTE, pixels);
    return context().checkErrors();
}

// --- Common to all drawing

void GpuBlendWindowSurface::useTarget() {
    drawInto(target().frameBuffer(), width(), height());
    // clearTarget narrows the scissor for itself, so the clip is set anew for each drawing.
    glEnable(GL_SCISSOR_TEST);
    glScissor(clip_.xmin, clip_.ymin, clip_.width(), clip_.height());
}

void GpuBlendWindowSurface::clearTarget(const Rect& pixels, uint32_t argb) {
    Rect area;
    pixels.intersect(clip_, &area);
    if (area.isEmpty()) return;
    useTarget();
    // glClear takes no rectangle but keeps to the scissor.
    glScissor(area.xmin, area.ymin, area.width(), area.height());
    glClearColor(float(argb >> 16 & 255) / 255, float(argb >> 8 & 255) / 255, float(argb & 255) / 255,
                 float(argb >> 24) / 255);
    glClear(GL_COLOR_BUFFER_BIT);
}

// A program cannot read the target it draws into, so blend modes get what lies beneath from this
// copy, at the same places as in the target. Unit 1 stays active afterwards, and whoever binds a
// picture next has to choose unit 0 first.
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

// Null means either that nothing would be seen or that the context has failed; only hasFailed
// tells them apart. After any other answer the caller has to go on to drawRect or drawOutline,
// which undo the settings.
const GlFragmentProgram* GpuBlendWindowSurface::selectBlitProgram(BlitProgramKey::Source source,
                                                                  const BlendGroup* group, const Rect& area) {
    const BlendMode mode = group && group->mode >= kBlendLayer ? group->mode : kBlendNormal;
    const ColorTransform colors = group && group->lut ? colorsOf(*group->lut) : ColorTransform();
    // Multiplied by zero, the picture vanishes. With offsets it might still show, so the flags
    // must be multipliers alone.
    if (colors.flags == ColorTransform::kMultipliers && colors.alphaMultiplier == 0) return nullptr;
    if (!context().use()) return nullptr;
    drawn_[depth_].unionWith(area, &drawn_[depth_]);
    useTarget();
    glActiveTexture(GL_TEXTURE0);
    // For colours that are already multiplied by their alpha.
    glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    // A plain picture needs no program. GL_MODULATE multiplies it by the vertex colour, through
    // which drawOutline passes its cover.
    if (source == BlitProgramKey::kTexture && mode == kBlendNormal && !colors.flags) {
        glUseProgram(0);
        glEnable(GL_BLEND);
        glEnable(GL_TEXTURE_2D);
        glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_MODULATE);
        return &fixed_;
    }
    const GlFragmentProgram& program = context().program({source, mode, colors.flags != 0});
    if (!program.object) {
        context().fail();
        return nullptr;
    }
    // Here the program gets the pixels beneath through unit 1, so blending is off and its result
    // replaces the target's pixel.
    if (mode != kBlendNormal) copyBackBuffer(area);
    (mode == kBlendNormal ? glEnable : glDisable)(GL_BLEND);
    glUseProgram(program.object);
    // Sampler i reads texture unit i, so s1 finds the copy of the back buffer.
    for (int i = 0; i < int(program.samplers.size()); ++i) glUniform1i(program.samplers[size_t(i)], i);
    // A multiplier of 128 becomes 0.5, and an offset of 51 becomes 0.2.
    constexpr float kOne = 256, kFull = 255;
    glUniform4f(program.constants[0], float(colors.redMultiplier) / kOne,
                float(colors.greenMultiplier) / kOne, float(colors.blueMultiplier) / kOne,
                float(colors.alphaMultiplier) / kOne);
    glUniform4f(program.constants[1], float(colors.redOffset) / kFull, float(colors.greenOffset) / kFull,
                float(colors.blueOffset) / kFull, float(colors.alphaOffset) / kFull);
    return &program;
}

void GpuBlendWindowSurface::bindCopy(const RasterTarget& picture, AcceleratedCopy& copy, bool smooth) {
    glActiveTexture(GL_TEXTURE0);
    if (!copy.surface || !copy.surface->serves(context(), picture)) {
        // This also forgets a pending shift, which would have nothing to move in a new texture.
        copy = {};
        if (!context().use()) return;  // the old one may have belonged to another context
        copy.surface = std::make_shared<GpuBlendSurface>(presenter_.sharedContext(), picture);
        // The new texture has no contents yet, so all of the picture counts as changed; bind cuts
        // this to its size.
        copy.changed.setHuge();
    }
    copy.surface->bind(picture, copy, smooth);
}

void GpuBlendWindowSurface::drawRect(const Rect& to, const Corners& from) {
    const Corners places = cornersOf(to);
    glBegin(GL_TRIANGLE_STRIP);
    for (size_t i = 0; i < places.size(); ++i) {
        glMultiTexCoord2f(GL_TEXTURE0, from[i].x, from[i].y);
        // The second place is a fraction of the window, so it finds the pixel beneath in copy_,
        // which is as large as the window.
        glMultiTexCoord2f(GL_TEXTURE1, places[i].x / float(width()), places[i].y / float(height()));
        glVertex2f(places[i].x, places[i].y);
    }
    glEnd();
    finishDrawing();
}

// Draws an outline with soft edges. putTexture has to set the texture's place for the point it is
// given; it is called before glVertex2f, which takes up whatever colour and places are set by
// then.
template <typename PutTexture>
void GpuBlendWindowSurface::drawOutline(const std::vector<FloatPoint>& outline, PutTexture putTexture) {
    auto put = [&](FloatPoint p, float cover) {
        // Colours are multiplied by alpha, so all four parts shrink alike; a cover of 0 leaves the
        // target as it was.
        glColor4f(cover, cover, cover, cover);
        putTexture(p);
        glMultiTexCoord2f(GL_TEXTURE1, p.x / float(width()), p.y / float(height()));
        glVertex2f(p.x, p.y);
    };
    // Upright outlines get their exact cover: a corner pixel that is covered by half in both
    // directions gets 0.25. Points 0 and 2 lie opposite each other.
    if (isUpright(outline)) {
        const FloatPoint a = outline[0], b = outline[2];
        for (const Stripe& row : stripesBetween(std::min(a.y, b.y), std::max(a.y, b.y))) {
            for (const Stripe& column : stripesBetween(std::min(a.x, b.x), std::max(a.x, b.x))) {
                glBegin(GL_TRIANGLE_STRIP);
                for (const float y : {row.from, row.to})
                    for (const float x : {column.from, column.to}) put({x, y}, row.cover * column.cover);
                glEnd();
            }
        }
    } else if (const Rim rim = rimOf(outline); !rim.inner.empty()) {
        // The inside is fully covered, and around it the cover falls from 1 to 0 over one pixel,
        // with the true edge in the middle. The fan relies on a convex outline.
        glBegin(GL_TRIANGLE_FAN);
        for (const FloatPoint p : rim.inner) put(p, 1);
        glEnd();
        glBegin(GL_TRIANGLE_STRIP);
        // One round more than there are corners: the first pair comes again and closes the ring.
        for (size_t i = 0; i <= rim.inner.size(); ++i) {
            put(rim.inner[i % rim.inner.size()], 1);
            put(rim.outer[i % rim.outer.size()], 0);
        }
        glEnd();
    }
    // The colour outlasts the drawing, and drawRect sets none; anything but white would dim the
    // next picture.
    glColor4f(1, 1, 1, 1);
    finishDrawing();
}

void GpuBlendWindowSurface::finishDrawing() {
    glUseProgram(0);
    glActiveTexture(GL_TEXTURE1);
    glBindTexture(GL_TEXTURE_2D, 0);
    // Unit 0 comes last because GL_TEXTURE_2D was enabled there, and because endSoftwarePass binds
    // its texture without choosing a unit.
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

void GpuBlendWindowSurface::blitSoftwareRect(const Rect& pixels) {
    if (pixels.isEmpty() || pixels.width() <= 0 || pixels.height() <= 0) return;
    log("[GPU-BLEND]Blitting Texture on %p %d %d %d %d\n", static_cast<void*>(this), pixels.xmin, pixels.ymin,
        pixels.xmax, pixels.ymax);
    if (!selectBlitProgram(BlitProgramKey::kTexture, nullptr, pixels)) return;
    // New pixels in a texture that is still being read would have to wait.
    glBindTexture(GL_TEXTURE_2D, source_);
    setTextureFilter(false);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, rowBytes() / 4);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, pixels.width(), pixels.height(), 0, GL_BGRA, GL_UNSIGNED_BYTE,
                 this->pixels() + ptrdiff_t{pixels.ymin} * rowBytes() + ptrdiff_t{pixels.xmin} * 4);
    // The texture is just as large as the rectangle, so all of it is drawn.
    drawRect(pixels, kWholeTexture);
}

void GpuBlendWindowSurface::blitSurface(const RasterTarget& picture, AcceleratedCopy& copy, const Rect& from,
                                        Point to, const BlendGroup* group) {
    // As large as the source: nothing is stretched, and the nearest texel will do.
    const Rect place{to.x, to.x + from.width(), to.y, to.y + from.height()};
    log("[GPU-BLEND]Blitting Surface %p on %p %d %d %d %d to %d %d %d %d\n",
        static_cast<const void*>(&picture), static_cast<void*>(this), from.xmin, from.ymin, from.xmax,
        from.ymax, place.xmin, place.ymin, place.xmax, place.ymax);
    if (!selectBlitProgram(BlitProgramKey::kTexture, group, place)) return;
    bindCopy(picture, copy, false);
    drawRect(place, cornersOf(from, 1 / float(picture.width()), 1 / float(picture.height())));
}

void GpuBlendWindowSurface::fillRect(const Rect& pixels, uint32_t argb, const BlendGroup* group) {
    log("[GPU-BLEND]Filling rect on %p %d %d %d %d with color %x\n", static_cast<void*>(this), pixels.xmin,
        pixels.ymin, pixels.xmax, pixels.ymax, argb);
    const GlFragmentProgram* program = selectBlitProgram(BlitProgramKey::kSolidColor, group, pixels);
    if (!program) return;
    // The fixed functions are chosen for kTexture alone, so this is a compiled program, and it is
    // in use, as glUniform4f requires.
    glUniform4f(program->constants[2], float(argb >> 16 & 255) / 255, float(argb >> 8 & 255) / 255,
                float(argb & 255) / 255, float(argb >> 24) / 255);
    drawRect(pixels, kWholeTexture);
}

// --- Turns with software

void GpuBlendWindowSurface::setClip(const Rect& pixels) {
    // Reaches OpenGL with the next useTarget.
    clip_ = pixels;
    hadSoftwarePass_ = false;
}

void GpuBlendWindowSurface::beginSoftwarePass(const Rect& pixels) {
    log("[GPU-BLEND]Blend disable 3D rendering on %p\n", static_cast<void*>(this));
    // Software paints on top of what the card has drawn, so it needs those pixels in memory first.
    readPixels(pixels, this->pixels() + ptrdiff_t{pixels.ymin} * rowBytes() + ptrdiff_t{pixels.xmin} * 4,
               rowBytes());
    ++disable3DCount;
    hadSoftwarePass_ = true;
}

void GpuBlendWindowSurface::endSoftwarePass(const Rect& pixels) {
    // Comes before the test of the context, so that the count also returns to its old value after
    // a failure.
    --disable3DCount;
    log("[GPU-BLEND]Blend re-enable 3D rendering on %p\n", static_cast<void*>(this));
    if (!context().use()) return;
    // What software painted belongs to the layer too; endLayer would leave it out otherwise.
    drawn_[depth_].unionWith(pixels, &drawn_[depth_]);
    glBindTexture(GL_TEXTURE_2D, target().texture());
    sendPixels(*this, pixels, {pixels.xmin, pixels.ymin});
    glBindTexture(GL_TEXTURE_2D, 0);
}

// --- Layers

void GpuBlendWindowSurface::beginLayer(const Rect& pixels) {
    if (!context().use()) return;
    // Targets stay for later layers of the same depth, and a new one is made only when the stack
    // grows deeper than before. A target that could not be created still has its place, so
    // target() finds one.
    if (++depth_ == targets_.size() && !targets_.emplace_back().create(width(), height(), true))
        context().fail();
    drawn_.resize(targets_.size());
    drawn_[depth_].setEmpty();
    log("[GPU-BLEND]Using %p as RT vp= %d %d %d %d\n", static_cast<void*>(&target()), 0, 0, width(),
        height());
    // A target that is used again holds an older layer, so the new one starts out transparent.
    clearTarget(pixels, 0);
}

void GpuBlendWindowSurface::endLayer(const Rect& clip, const BlendGroup& group) {
    if (depth_ == 0) return;  // it has failed to begin
    // Taken before depth_ goes down: the layer is the source, and the target below it is the one
    // that selectBlitProgram then draws into.
    const GlPicture& layer = target();
    Rect pixels;
    // If the clip runs from 0 to 100 and only 20 to 60 was drawn, just 20 to 60 is put down.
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
void GpuBlendWindowSurface::drawQuad3D(const ProjectedQuad& quad, const RasterTarget& picture,
                                       AcceleratedCopy& copy) {
    log("[GPU-BLEND]Drawing 3D Quad %p on %p\n", static_cast<const void*>(&quad), static_cast<void*>(this));
    const TextureMapping& mapping = quad.mapping();
    const float scale = quad.perspective().scale;
    // The bounds of the quad are not worked out, so the whole window counts as drawn.
    const Rect all{0, width(), 0, height()};
    if (quad.outline().size() < 3 || !selectBlitProgram(BlitProgramKey::kTexture, nullptr, all)) return;
    bindCopy(picture, copy, true);
    constexpr float kTexel = 65536;  // in the mapping's units
    std::vector<FloatPoint> outline;
    for (const Vector4& corner : quad.outline()) outline.push_back({corner.x / scale, corner.y / scale});
    drawOutline(outline, [&](FloatPoint p) {
        // Both count from the middle of a pixel.
        const float t = mapping.t.at(p.x - 0.5F, p.y - 0.5F);
        // Half a texel is added before the division, so it has to be multiplied by t: with 10
        // texels and t = 2, (10 + 1) / 2 is 5.5, the same as 10 / 2 + 0.5.
        const float u = mapping.u.at(p.x - 0.5F, p.y - 0.5F) / kTexel + 0.5F * t,
                    v = mapping.v.at(p.x - 0.5F, p.y - 0.5F) / kTexel + 0.5F * t;
        // Without a group the fixed functions draw, and they divide by the fourth coordinate.
        glMultiTexCoord4f(GL_TEXTURE0, u / float(picture.width()), v / float(picture.height()), 0, t);
    });
}

// --- Video

std::shared_ptr<GpuVideoSurface> GpuBlendWindowSurface::makeVideoSurface(int width, int height,
                                                                         VideoForm form) {
    // The video shares this context, and blitTransformed refuses it on any other.
    if (width <= 0 || height <= 0 || !context().use()) return nullptr;
    auto video = std::make_shared<GpuVideoSurface>(presenter_.sharedContext(), width, height, form);
    return video->prepare() ? video : nullptr;
}

// False: the video belongs to another context, or this one has failed. When there is merely
// nothing to see, the answer is true.
bool GpuBlendWindowSurface::blitTransformed(GpuVideoSurface& video, const Corners& corners,
                                            const BlendGroup* group) {
    if (&video.context() != &context()) return false;
    const FloatPoint origin = corners[0], across{corners[1].x - origin.x, corners[1].y - origin.y},
                     down{corners[2].x - origin.x, corners[2].y - origin.y};
    // Zero when the corners lie on one line. Nothing would be seen then, and the places in the
    // texture below are divided by it.
    const float area = across.x * down.y - across.y * down.x;
    if (area == 0) return true;
    Rect bounds;
    for (const FloatPoint& corner : corners)
        bounds.includePoint({int32_t(std::floor(corner.x)), int32_t(std::floor(corner.y))});
    // Rounding down can lose almost a pixel on the far sides, so they grow by two and the near
    // ones by one.
    bounds = {bounds.xmin - 1, bounds.xmax + 2, bounds.ymin - 1, bounds.ymax + 2};  // with the rim
    log("[GPU_VIDEO]Blitting Video texture %p on %p\n", static_cast<void*>(&video), static_cast<void*>(this));
    const GlFragmentProgram* program = selectBlitProgram(video.source(), group, bounds);
    if (!program) return !context().hasFailed();
    video.bindPlanes(*program);
    const FloatPoint end = video.textureEnd();
    // The corners come in the order of a strip, and the last two change places so that the outline
    // runs round instead of crossing itself.
    drawOutline({corners[0], corners[1], corners[3], corners[2]}, [&](FloatPoint p) {
        const float x = p.x - origin.x, y = p.y - origin.y;
        // Splits the way from the first corner into shares of across and down. With across (200,
        // 0), down (0, 100) and an area of 20000, the point (50, 75) gives 0.25 and 0.75. The end
        // scales them to the part of the texture that is shown.
        glMultiTexCoord2f(GL_TEXTURE0, end.x * (x * down.y - y * down.x) / area,
                          end.y * (y * across.x - x * across.y) / area);
    });
    video.unbindPlanes();
    return true;
}
