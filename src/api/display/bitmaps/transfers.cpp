// BitmapData: the methods that take a rectangle of a source to a point.

#include <algorithm>

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/filters/filter.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "bitmap/data/color_ops.h"
#include "bitmap/data/pixel_noise.h"
#include "bitmap/data/pixel_ops.h"
#include "player/core/player.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {

namespace {

// The three arguments that all of them begin with. Making it checks all but whether the source has pixels.
class Block {
  public:
    // Keeps plain pointers to both objects, so a Block is for use within one native call. The
    // order of the checks decides which error a script sees when several arguments are wrong.
    Block(BitmapDataObject* self, BitmapDataObject* source, ScriptObject* rectangle, ScriptObject* point)
        : self_(self), source_(source) {
        PlayerToplevel& top = PlayerToplevel::of(self);
        self->valid();
        top.checkNullArgument(source, "sourceBitmapData");
        top.checkNullArgument(rectangle, "sourceRect");
        top.checkNullArgument(point, "destPoint");
        sourceRect = toIntRect(rectangle);
        destPoint = toIntPoint(point);
    }

    // operation(source, destination) gives the rectangle that it has changed.
    template <class Operation>
    void run(Operation operation) const {
        // The pixels are asked for only now, after the arguments are converted, and a disposed
        // source raises its error here. Source and destination may be the same bitmap, since
        // nothing rules that out.
        const RasterTarget& from = source_->target();
        // Only the rectangle that the operation returns is invalidated, so it has to cover every
        // pixel written.
        self_->valid().invalidateRect(operation(from, self_->target()));
    }

    // For operations that leave the placing to Transfer: it takes both rasters, the rectangle and
    // the point, and its area is reported as changed.
    template <class Operation>
    void transfer(Operation operation) const {
        run([&](const RasterTarget& source, RasterTarget& destination) {
            const Transfer transfer(source, destination, sourceRect, destPoint);
            operation(transfer);
            return transfer.area();
        });
    }

    Rect sourceRect;
    Point destPoint;

  private:
    BitmapDataObject *self_, *source_;
};

void readPalette(OrkCore& core, ArrayObject* array, PaletteMap::Table* table) {
    // Without an array the table keeps what PaletteMap was made with.
    if (!array) return;
    // An array replaces the whole table, so entries past its end are 0: with 10 elements, those
    // from index 10 on.
    table->fill(0);
    // The length is asked for again at each step, so an array that shrinks meanwhile is not read
    // past its end.
    for (uint32_t i = 0; i < std::min<size_t>(array->length(), table->size()); ++i) {
        (*table)[i] = core.toUint32(array->getUintProperty(i));
    }
}

}  // namespace

void BitmapDataNatives::copyPixels(NativeCall&, BitmapDataObject* self, BitmapDataObject* source,
                                   ScriptObject* sourceRect, ScriptObject* destPoint, BitmapDataObject* alpha,
                                   ScriptObject* alphaPoint, bool mergeAlpha) {
    const Block block(self, source, sourceRect, destPoint);
    // The two flags are opposites: merging blends by alpha, and without it the source's alpha is
    // copied along.
    CopyOptions options{.copyAlpha = !mergeAlpha, .workers = self->workers()};
    // An opaque alpha bitmap is ignored as if none were given, while a disposed one raises 2015.
    // The options only point to its raster, which has to last until the copy below is done.
    if (alpha && isTransparent(alpha->target())) options.alpha = &alpha->target();
    if (alphaPoint) options.alphaPoint = toIntPoint(alphaPoint);
    // Uses run, not transfer, because the global copyPixels takes the rectangle and point itself
    // and returns what it changed.
    block.run([&](const RasterTarget& from, RasterTarget& to) {
        return ::copyPixels(from, to, block.sourceRect, block.destPoint, options);
    });
}

void BitmapDataNatives::copyChannel(NativeCall&, BitmapDataObject* self, BitmapDataObject* source,
                                    ScriptObject* sourceRect, ScriptObject* destPoint, uint32_t sourceChannel,
                                    uint32_t destChannel) {
    // The unnamed Block lives until the end of the whole statement, so it outlasts the operation
    // it runs.
    Block(self, source, sourceRect, destPoint).transfer([=](const Transfer& transfer) {
        ::copyChannel(transfer, int32_t(sourceChannel), int32_t(destChannel));
    });
}

void BitmapDataNatives::merge(NativeCall&, BitmapDataObject* self, BitmapDataObject* source,
                              ScriptObject* sourceRect, ScriptObject* destPoint, uint32_t red, uint32_t green,
                              uint32_t blue, uint32_t alpha) {
    Block(self, source, sourceRect, destPoint).transfer([=](const Transfer& transfer) {
        ::merge(transfer, {red, green, blue, alpha});
    });
}

void BitmapDataNatives::paletteMap(NativeCall& call, BitmapDataObject* self, BitmapDataObject* source,
                                   ScriptObject* sourceRect, ScriptObject* destPoint, ArrayObject* red,
                                   ArrayObject* green, ArrayObject* blue, ArrayObject* alpha) {
    const Block block(self, source, sourceRect, destPoint);
    PaletteMap map;
    // All four tables are filled before transfer asks for the pixels, so nothing done while
    // converting the elements can leave it with an old raster.
    readPalette(call.core, red, &map.red);
    readPalette(call.core, green, &map.green);
    readPalette(call.core, blue, &map.blue);
    readPalette(call.core, alpha, &map.alpha);
    block.transfer([&](const Transfer& transfer) { ::paletteMap(transfer, map); });
}

uint32_t BitmapDataNatives::threshold(NativeCall& call, BitmapDataObject* self, BitmapDataObject* source,
                                      ScriptObject* sourceRect, ScriptObject* destPoint, String* sign,
                                      uint32_t threshold, uint32_t color, uint32_t mask, bool copySource) {
    const Block block(self, source, sourceRect, destPoint);
    PlayerToplevel::of(call).checkNullArgument(sign, "operationStr");
    // Block leaves the source unchecked until run. Checking here makes a disposed source come
    // before an unknown operation when both are wrong.
    source->valid();
    const auto operation = ThresholdTest::operationNamed(sign->toUTF8());
    if (!operation) call.toplevel().throwArgumentError(ErrorId::kParameterType, "0", "Operation");
    // Lives outside the callback because transfer returns nothing; the callback stores the number
    // here for the script.
    uint32_t count = 0;
    block.transfer([&](const Transfer& transfer) {
        // Only the colour is premultiplied, to match stored pixels; the threshold and the mask go
        // in as the script gave them.
        count = ::threshold(transfer, {*operation, threshold, mask, premultiplyPixel(color), copySource});
    });
    return count;
}

int32_t BitmapDataNatives::pixelDissolve(NativeCall& call, BitmapDataObject* self, BitmapDataObject* source,
                                         ScriptObject* sourceRect, ScriptObject* destPoint, int32_t seed,
                                         int32_t numPixels, uint32_t fillColor) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Block block(self, source, sourceRect, destPoint);
    top.checkNonNegative(numPixels, "numPixels");
    // Movies up to version 9 have their fill colour stored just as given, without premultiplying.
    if (top.player().movieVersion() > 9) fillColor = premultiplyPixel(fillColor);
    block.run([&](const RasterTarget& from, RasterTarget& to) {
        const Dissolved result =
            ::pixelDissolve(from, to, block.sourceRect, block.destPoint, seed, numPixels, fillColor);
        // Overwrites the parameter, which is then returned. A script that passes it to the next
        // call goes on from where this one stopped.
        seed = int32_t(result.seed);
        return result.changed;
    });
    return seed;
}

void BitmapDataNatives::applyFilter(NativeCall& call, BitmapDataObject* self, BitmapDataObject* source,
                                    ScriptObject* sourceRect, ScriptObject* destPoint,
                                    BitmapFilterObject* filter) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const Block block(self, source, sourceRect, destPoint);
    top.checkNullArgument(filter, "filterObject");
    // Done before run fetches the rasters, so the references it hands out are taken after the
    // filter is ready.
    filter->prepare();
    bool applied = false;
    block.run([&](const RasterTarget& from, RasterTarget& to) {
        FilterJob job(from, block.sourceRect, to, block.destPoint);
        job.setPlayer(top.player());
        // Filled in by the filter and given to run, which invalidates it even if apply reports
        // failure.
        Rect written;
        applied = filter->filter->apply(job, &written);
        return written;
    });
    top.vm().checkPatience();
    // Held back until run has finished, so that whatever was written is invalidated before the
    // error leaves.
    if (!applied) top.throwIllegalOperationError(ErrorId::kFilterInputs);
}

ScriptObject* BitmapDataNatives::generateFilterRect(NativeCall& call, BitmapDataObject* self,
                                                    ScriptObject* sourceRect, BitmapFilterObject* filter) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    // Taken first, so a disposed bitmap is reported ahead of null arguments.
    const Rect bounds = self->valid().bounds();
    top.checkNullArgument(sourceRect, "sourceRect");
    top.checkNullArgument(filter, "filterObject");
    const Rect area = self->clipped(sourceRect);
    // A rectangle wholly outside the bitmap comes back empty without asking the filter, which
    // could otherwise widen it into one with a size.
    return newRectangle(top, area.isEmpty() ? area : filter->filter->generateFilterRect(bounds, area));
}

}  // namespace ork2
