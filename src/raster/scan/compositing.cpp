/*
 * Mixes the layers of a run of pixels, or of a single pixel, into final colours. Layers come
 * topmost first and are drawn from the last one up, so `count` is always how many are still to be
 * drawn. compositeLayers() cuts a run into pieces of at most kSpanPixels, starts each from the
 * lowest layers or the background, and stores it when all are mixed. Layers with a blend stack go
 * through drawGroup(), which calls itself for nested groups, each on a surface of its own. Fill
 * records serve as scratch space on the way, so a record must not be drawn by two threads at once.
 */
#include "raster/scan/compositing.h"

#include <algorithm>

#include "raster/kernels/lanes.h"
#include "raster/kernels/span_kernels.h"
#include "raster/scan/band_painter.h"
#include "shader/engine/program.h"

namespace {

bool changesAlphaBelow(const BlendGroup& group) {
    return group.mode == kBlendAlpha || group.mode == kBlendErase;
}

// All other modes show over nothing what they blend, as it is.
bool changesOverNothing(const BlendGroup& group) {
    return changesAlphaBelow(group) || group.mode == kBlendSubtract || group.mode == kBlendInvert ||
           group.mode == kBlendShader;
}

// Some colours and what can be done with them; a run of pixels and a single one differ in their arithmetic
// only.
struct RunSurface {
    const BandPainter& painter;
    int x0, x1;
    ColorQuad* colors;

    ShaderBlend shaderBlend(const BlendGroup& group) const { return {group.shader, x0, painter.destY}; }

    // Draws one group, or one layer of it, on a surface of its own and then onto this one.
    template <class Draw>
    void blendGroup(const BlendGroup& group, Draw draw) {
        // Holds one piece of a run, so x1 - x0 may not exceed kSpanPixels; compositeLayers() sees
        // to that.
        alignas(64) ColorQuad inner[kSpanPixels];
        const int count = x1 - x0;
        // The group starts on transparent pixels. Its colour transform is applied to the finished
        // group, before that meets what lies below.
        spanKernels().fill({0, 0, 0, 0}, inner, count);
        draw(RunSurface{painter, x0, x1, inner});
        if (group.lut) group.lut->applyToSpan(inner, count);
        blendSpan(inner, false, colors, count, group.mode, shaderBlend(group));
    }

    // In the fill's current blend mode.
    void drawLayer(FillColorRecord& fill) {
        if (fill.colorRunProc) fill.colorRunProc(fill, painter, x0, x1, colors);
    }
};

struct PixelSurface {
    const BandPainter& painter;
    int x;
    ColorQuad* color;

    ShaderBlend shaderBlend(const BlendGroup& group) const { return {group.shader, x, painter.destY}; }

    template <class Draw>
    void blendGroup(const BlendGroup& group, Draw draw) {
        ColorQuad inner{};
        draw(PixelSurface{painter, x, &inner});
        if (group.lut) group.lut->applyToSpan(&inner, 1);
        blendPixel(inner, color, group.mode, shaderBlend(group));
    }

    void drawLayer(FillColorRecord& fill) {
        if (fill.kind == kLcdGlyphFill) {  // it needs to know what lies below each letter
            // The colour below is handed over in the record itself. The key is reset so that
            // pixelColor() computes afresh, and the result already contains what lies below, so it
            // replaces the colour and is not blended.
            fill.color = *color;
            fill.pixelKey = FillColorRecord::kNoPixel;
            *color = pixelColor(fill, painter, x);
            return;
        }
        ColorQuad source = pixelColor(fill, painter, x);
        // Only the groups from the fill's blendLevel inwards; blendGroup() does those further out
        // on their own surfaces.
        applyGroupColors(fill, &source, 1);
        blendPixel(source, color, fill.blendMode, fill.shaderBlend);
    }
};

// Draws the layers of the group that the lowest layer belongs to, up to the first of another group. `level`:
// the group whose surface this is, -1 outside all groups. Returns how many layers are left above.
template <class Surface>
int drawGroup(Surface surface, FillColorRecord* const* layers, int count, int level) {
    // Stays the same while `count` shrinks: the group is the one this layer belongs to. At level
    // -1 the layers are compared by their outermost group.
    const FillColorRecord& lowest = *layers[count - 1];
    while (count > 0 && shareGroup(*layers[count - 1], lowest, std::max(level, 0))) {
        FillColorRecord& fill = *layers[count - 1];
        const std::vector<BlendGroup>& groups = fill.blendStack->groups;
        size_t next = level + 1;  // the group to open: normal ones need no surface
        while (next < groups.size() && groups[next].mode == kBlendNormal) ++next;

        // Where a member of a group is alone it looks as it does above transparent pixels of others.
        const bool needsSurface =
            next < groups.size() && std::any_of(groups.begin() + next + 1, groups.end(), changesOverNothing);

        // Outside all groups, alpha and erase would change the target's own alpha, which only a
        // raster with erasesTarget wants. Deeper in the stack this layer is the lowest of its
        // group, with nothing under it to cut from. It is left out in both cases.
        if (level < 0 && !surface.painter.raster.erasesTarget &&
            std::any_of(groups.begin() + next, groups.end(), changesAlphaBelow)) {
            --count;
        } else if (needsSurface || (count > 1 && shareGroup(*layers[count - 2], fill, next))) {
            // The inner call draws as many layers as belong to the opened group, at least one, and
            // `count` goes on from what it leaves. So the loop comes to an end.
            surface.blendGroup(groups[next],
                               [&](Surface inner) { count = drawGroup(inner, layers, count, int(next)); });
        } else {  // a single layer is its whole group
            // The record takes on the group's mode just for this drawing. It must be put back,
            // since drawLowestLayers() reads blendMode again for the next piece of the run.
            const uint8_t mode = fill.blendMode;
            const BlendGroup* group = groupAt(fill, next);
            fill.blendMode = group ? group->mode : kBlendNormal;
            if (group) fill.shaderBlend = surface.shaderBlend(*group);
            fill.blendLevel = uint8_t(next);
            surface.drawLayer(fill);
            fill.blendMode = mode;
            --count;
        }
    }
    return count;
}

bool isPlainColor(const FillColorRecord& fill) {
    return fill.kind == kSolidFill && !fill.blendStack;
}

// Draws the lowest layers of a run and returns how many are left above.
int drawLowestLayers(const BandPainter& painter, int x0, int x1, FillColorRecord* const* layers, int count,
                     ColorQuad* colors) {
    FillColorRecord& lowest = *layers[count - 1];
    // Only such a layer can fill the piece without knowing what was there. Even an opaque one
    // inside a blend group, or one of letters, first needs the background.
    const bool covers = lowest.blendMode == kBlendOpaque && !lowest.blendStack &&
                        lowest.kind != kLcdGlyphFill && lowest.colorRunProc;
    if (!covers) {
        painter.fetchBackground(x0, x1, colors);
        return count;
    }
    if (lowest.kind != kSolidFill) {
        lowest.colorRunProc(lowest, painter, x0, x1, colors);
        return count - 1;
    }
    // Plain colours directly above a plain one are mixed as a single colour, and the piece is
    // filled once. With two translucent plain colours over an opaque one, all three are used up
    // and 0 is returned; a gradient among them ends the loop and is left to the caller.
    ColorQuad color = lowest.color;
    for (--count; count > 0 && isPlainColor(*layers[count - 1]); --count)
        color = shiftQuad(overQuad(layers[count - 1]->color, color), 0);
    spanKernels().fill(color, colors, x1 - x0);
    return count;
}

}  // namespace

ColorQuad pixelColor(FillColorRecord& fill, const BandPainter& painter, int x) {
    // Names the pixel: row 2 and x 5 give 0x20005. A fill asked again for the same pixel answers
    // with the colour it has kept. Whoever changes fill.color in between must reset pixelKey, as
    // drawLayer() does for letters.
    const uint32_t key = uint32_t(painter.destY) << 16 | uint16_t(x);
    const PixelColorProc colorAt = fillKinds[fill.kind]->colorAt;
    if (colorAt && fill.pixelKey != key) {
        colorAt(fill, painter, x);
        fill.pixelKey = key;
    }
    return fill.color;
}

void compositeLayers(const BandPainter& painter, int x0, int x1, FillColorRecord* const* layers,
                     int layerCount) {
    alignas(64) ColorQuad colors[kSpanPixels];
    const bool is32 = painter.raster.pixelFormat() != kPixels15;
    for (int end; x0 < x1; x0 = end) {
        end = std::min(x0 + kSpanPixels, x1);
        // If the topmost layer can offer finished 32-bit pixels they are copied as they are, and
        // the layers below are not looked at.
        const uint32_t* const pixels = is32 ? opaquePixels(*layers[0], painter, x0, end) : nullptr;
        if (pixels) {
            std::copy_n(pixels, end - x0, reinterpret_cast<uint32_t*>(painter.destRow) + x0);
            continue;
        }
        int count = drawLowestLayers(painter, x0, end, layers, layerCount, colors);
        while (count > 0) {
            FillColorRecord& fill = *layers[count - 1];
            if (fill.blendStack) {
                count = drawGroup(RunSurface{painter, x0, end, colors}, layers, count, -1);
            } else if (fill.kind == kSolidFill) {
                // Neighbouring plain colours are collected, lowest first, and laid over the piece
                // in one pass. At least one is taken each time, as the branch has just tested for
                // it; any beyond kMaxFillDepth wait for the next round.
                ColorQuad sources[kMaxFillDepth];
                int n = 0;
                for (; n < kMaxFillDepth && count > 0 && isPlainColor(*layers[count - 1]); --count)
                    sources[n++] = layers[count - 1]->color;
                spanKernels().colorsOver(sources, n, colors, end - x0);
            } else {
                if (fill.colorRunProc) fill.colorRunProc(fill, painter, x0, end, colors);
                --count;
            }
        }
        painter.storeSpan(x0, end, colors, false);
    }
}

void compositeOverBackground(const BandPainter& painter, int x0, int x1, const ColorQuad* source) {
    // There is a single buffer and no loop, so the run may be at most kSpanPixels long.
    alignas(64) ColorQuad colors[kSpanPixels];
    painter.fetchBackground(x0, x1, colors);
    spanKernels().over(source, colors, x1 - x0);
    painter.storeSpan(x0, x1, colors, false);
}

ColorQuad compositePixelLayers(const BandPainter& painter, int x, FillColorRecord* const* layers, int count,
                               ColorQuad color) {
    const PixelSurface surface{painter, x, &color};
    while (count > 0) {
        FillColorRecord& fill = *layers[count - 1];
        if (fill.blendStack) {
            count = drawGroup(surface, layers, count, -1);
        } else {
            // `surface` is const and drawLayer() is not, hence the copy. It points to the same
            // colour.
            PixelSurface(surface).drawLayer(fill);
            --count;
        }
    }
    return color;
}

void applyGroupColors(const FillColorRecord& fill, ColorQuad* colors, int count) {
    if (!fill.blendStack) return;
    const std::vector<BlendGroup>& groups = fill.blendStack->groups;
    // From the innermost group outwards, down to blendLevel. With three groups and a blendLevel of
    // 1, group 2 is applied and then group 1; a blendLevel of 3 applies none.
    for (size_t level = groups.size(); level-- > fill.blendLevel;)
        if (groups[level].lut) groups[level].lut->applyToSpan(colors, count);
}

void compositeRun(FillColorRecord& fill, ColorQuad* source, ColorQuad* colors, int count) {
    // Changes `source` in place, so the caller cannot use it again as it was. For kBlendNormal and
    // below the colours are taken as they come.
    if (fill.blendMode > kBlendNormal) applyGroupColors(fill, source, count);
    blendSpan(source, false, colors, count, fill.blendMode, fill.shaderBlend);
}

namespace {

// The program's first texture is what lies below, its second what comes.
void blendWithShader(const ShaderBlend& shader, const ColorQuad* source, bool single, ColorQuad* colors,
                     int count) {
    // Texture 0 and the target are the same memory: the program reads each colour below from where
    // its result goes.
    const ShaderImage target{
        .pixels = colors, .width = count, .height = 1, .format = ShaderImage::kWords, .inStep = true};
    ShaderImage images[kMostShaderTextures];
    shader.program->readTextures(images);
    // After readTextures(), so that these two replace whatever it put in the first two places.
    images[0] = images[1] = target;
    images[1].pixels = const_cast<ColorQuad*>(source);  // only read
    images[1].single = single;
    // Coordinates are those of pixel centres: a run from x 10 in row 3 starts at 10.5, 3.5 and
    // moves by 1, 0 for each pixel.
    shader.program->renderSpan(target, images, static_cast<float>(shader.x) + 0.5f,
                               static_cast<float>(shader.y) + 0.5f, 1, 0, count, 1);
}

}  // namespace

void blendSpan(const ColorQuad* source, bool single, ColorQuad* colors, int count, uint8_t mode,
               const ShaderBlend& shader) {
    // With `single`, `source` is one colour for the whole run, otherwise one for each pixel. A
    // mode that has no kernel of its own is laid over like a normal one.
    const SpanKernels& kernels = spanKernels();
    if (mode == kBlendShader && shader.program) {
        blendWithShader(shader, source, single, colors, count);
    } else if (mode < std::size(kernels.blend) && kernels.blend[mode]) {
        kernels.blend[mode](source, single, colors, count);
    } else if (single) {
        kernels.colorsOver(source, 1, colors, count);
    } else {
        kernels.over(source, colors, count);
    }
}

void blendPixel(ColorQuad source, ColorQuad* color, uint8_t mode, const ShaderBlend& shader) {
    if (mode == kBlendAlpha || mode == kBlendErase) {
        // Stretches 0..255 to 0..256 so that the shift by 8 is exact at both ends: 255 gives 65536
        // >> 8 = 256 and leaves the colour as it is, 0 gives 0 and clears it. Erase uses the
        // opposite alpha, so an opaque source clears all.
        const int alpha = mode == kBlendAlpha ? source.alpha : 255 - source.alpha;
        *color = shiftQuad(scaleQuad(*color, (257 * alpha + 1) >> 8), 8);
    } else if (mode == kBlendShader && !shader.program) {
        *color = {255, 255, 0, 0};
    } else {
        blendSpan(&source, true, color, 1, mode, shader);
    }
}
