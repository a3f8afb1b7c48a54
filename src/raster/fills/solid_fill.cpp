// The fill of one colour.

#include "raster/scan/band_painter.h"
#include "raster/scan/compositing.h"

namespace {

// Writes pixels without blending. The top byte of 32-bit pixels is forced to 255, whatever alpha
// the colour has. An empty or reversed range writes nothing in either format.
void solidSpan(FillColorRecord& fill, const BandPainter& painter, int x0, int x1) {
    if (painter.raster.pixelFormat() == kPixels15) {
        std::fill_n(reinterpret_cast<uint16_t*>(painter.destRow) + x0, x1 - x0, packPixel15(fill.color));
    } else if (x0 < x1) {
        fillPixels(reinterpret_cast<uint32_t*>(painter.destRow) + x0, x1 - x0,
                   packPixel32(fill.color) | 0xFF000000);
    }
}

void solidColorRun(FillColorRecord& fill, const BandPainter&, int x0, int x1, ColorQuad* colors) {
    // A copy, so that the group's colours are applied afresh in each run and do not pile up in the
    // fill.
    ColorQuad color = fill.color;
    if (fill.blendMode > kBlendNormal) applyGroupColors(fill, &color, 1);
    blendSpan(&color, true, colors, x1 - x0, fill.blendMode, fill.shaderBlend);
}

bool prepareSolidFill(FillColorRecord& fill) {
    fill.spanProc = solidSpan;
    fill.colorRunProc = solidColorRun;
    return true;
}

}  // namespace

// The colour depends on neither x nor y, so both questions about rows are answered with true.
const FillKind solidFill = {.prepare = prepareSolidFill,
                            .repeatsByRow = [](const FillColorRecord&) { return true; },
                            .isEvenInRow = [](const FillColorRecord&) { return true; },
                            .blendedRun = solidColorRun};
