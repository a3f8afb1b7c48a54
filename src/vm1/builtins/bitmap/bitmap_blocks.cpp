/*
 * Runs the script methods that read or change a rectangle of pixels. Most take a source bitmap, a
 * rectangle and a destination point: Block::read converts these three, the method converts its
 * remaining arguments, and Block::run or Block::transfer then checks both bitmaps again, does the
 * work and marks the changed area. colorTransform, generateFilterRect and hitTest take other
 * arguments but keep the same order, with self() asked for after the conversions. Failures come
 * back as negative numbers, whose meaning differs from method to method.
 */
#include <algorithm>

#include "bitmap/data/color_ops.h"
#include "bitmap/data/pixel_noise.h"
#include "bitmap/data/pixel_ops.h"
#include "bitmap/data/pixel_search.h"
#include "bitmap/filters/filter.h"
#include "vm1/builtins/bitmap/bitmap_call.h"
#include "vm1/builtins/bitmap/filters.h"
#include "vm1/builtins/clip/color_transform.h"
#include "vm1/builtins/geometry_objects.h"

// BitmapData: the methods that work on a rectangle, mostly from a source bitmap, and the hit test.
namespace {

using enum BitmapCall::Result;

// On failure a fresh Point is returned and not `point`, so nothing that the reader may have
// written there gets through.
Point pointOrOrigin(BitmapCall& c, uint32_t argument) {
    Point point;
    return readPointObject(c.machine, c[argument], &point) ? point : Point();
}

// The arguments sourceBitmap, sourceRect and destPoint.
class Block {
  public:
    // Stops at the first argument that fails, so the answer tells of the earliest one: -2 for no
    // bitmap object, -3 for one without valid pixels, -4 for a bad rectangle. An unreadable
    // destPoint is no failure. A method's further arguments are converted between this and run().
    bool read(BitmapCall& c) {  // false: the call has its answer
        source_ = ork1BitmapDataOfAtom(c[0]);
        if (!source_) return refuse(c, kBadSource);
        if (!source_->isValid()) return refuse(c, kInvalidSource);
        if (!readRectangleObject(c.machine, c[1], &sourceRect)) return refuse(c, kBadRectangle);
        destPoint = pointOrOrigin(c, 2);
        return true;
    }

    // operation(source, destination) gives the rectangle that it has changed.
    template <class Operation>
    void run(BitmapCall& c, Operation operation) const {
        // Both bitmaps are checked here and not just in read(), because arguments converted in
        // between may have disposed of either. A lost source answers -3; a lost self leaves the
        // kNothing that native() has set.
        BitmapData* const self = c.self();
        if (!source_->isValid()) return c.answer(kInvalidSource);
        if (self) self->invalidateRect(operation(*source_->target(), *self->target()));
    }

    // What gets marked as changed is the Transfer's area(), not sourceRect. Nothing is answered
    // here, so copyChannel, merge and paletteMap give -1 even when they have done their work.
    template <class Operation>
    void transfer(BitmapCall& c, Operation operation) const {
        run(c, [&](const RasterTarget& source, RasterTarget& destination) {
            const Transfer transfer(source, destination, sourceRect, destPoint);
            operation(transfer);
            return transfer.area();
        });
    }

    // Filled in by read(), and of use only after it has returned true. copyPixels, pixelDissolve
    // and applyFilter hand them on directly, without a Transfer.
    Rect sourceRect;
    Point destPoint;

  private:
    // The result is always false, so that read() can answer and leave in one statement.
    static bool refuse(BitmapCall& c, BitmapCall::Result result) {
        c.answer(result);
        return false;
    }

    // Shared, so that the BitmapData outlives a script that drops its object during a conversion.
    // Its pixels can still go, hence the second isValid() in run().
    std::shared_ptr<BitmapData> source_;
};

void copyPixels(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    const std::shared_ptr<BitmapData> alpha = ork1BitmapDataOfAtom(c[3]);
    CopyOptions options{.workers = c.workers()};
    // Argument 4 is converted only if argument 3 is a bitmap object.
    if (alpha) options.alphaPoint = pointOrOrigin(c, 4);
    // The flag is inverted: when argument 5 is absent it counts as false, and copyAlpha becomes
    // true.
    options.copyAlpha = !c.boolean(5);
    // Checked after the last conversion, which may have disposed of this bitmap too. An invalid or
    // opaque one is ignored and the copy goes on without it. `alpha` keeps the target's owner
    // alive until run() is through.
    if (alpha && alpha->isValid() && isTransparent(*alpha->target())) options.alpha = alpha->target();
    block.run(c, [&](const RasterTarget& source, RasterTarget& destination) {
        // Answered inside the operation, so kDone appears only if both bitmaps still had their
        // pixels.
        c.answer(kDone);
        return ::copyPixels(source, destination, block.sourceRect, block.destPoint, options);
    });
}

void copyChannel(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    const int32_t from = c.integer(3), to = c.integer(4);
    // The leading :: names the pixel operation and not this native of the same name.
    block.transfer(c, [=](const Transfer& transfer) { ::copyChannel(transfer, from, to); });
}

void merge(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    // Clamped to 0..256: 300 becomes 256 and -5 becomes 0. Since native() asks for six arguments,
    // only argument 6 can be absent, and it then counts as 256.
    auto share = [&](uint32_t argument) { return uint32_t(std::clamp(c.integer(argument, 256), 0, 256)); };
    // Braces evaluate from left to right, so the conversions run in the order of the arguments.
    const MergeMultipliers multipliers{share(3), share(4), share(5), share(6)};
    block.transfer(c, [&](const Transfer& transfer) { ::merge(transfer, multipliers); });
}

// Without elements the table stays as it is.
void readPalette(BitmapCall& c, uint32_t argument, PaletteMap::Table* table) {
    Ork1Object* const array = c.object(argument);
    Ork1Atom length;
    if (!array || !c.machine.getMemberByName(array, "length", &length)) return;
    // The length is read once and capped at the table's size; zero or less leaves the table
    // untouched. With a length of 3 the whole table is zeroed, entries 0 to 2 are read, and the
    // rest stay 0.
    const int32_t count = std::min<int32_t>(c.machine.toInt32(length), table->size());
    if (count > 0) table->fill(0);
    for (int32_t i = 0; i < count; ++i) {
        Ork1Atom element;
        if (array->getElement(i, &element)) (*table)[i] = c.machine.toInt32(element);
    }
}

void paletteMap(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    PaletteMap map;
    uint32_t argument = 3;
    // Arguments 3 to 6 in this order. native() asks for four, so the last three may be absent, and
    // their tables then stay as PaletteMap made them.
    for (PaletteMap::Table* table : {&map.red, &map.green, &map.blue, &map.alpha})
        readPalette(c, argument++, table);
    block.transfer(c, [&](const Transfer& transfer) { ::paletteMap(transfer, map); });
}

void threshold(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    // Read in its turn but tested only after the other arguments, so their conversions run even
    // for an unknown name. Such a name answers 0 and changes no pixel.
    const auto operation = ThresholdTest::operationNamed(bytesOf(c.machine, c[3]));
    ThresholdTest test;
    test.threshold = c.integer(4);
    test.color = c.integer(5);
    if (c.machine.version() >= 9) test.color = premultiplyPixel(test.color);
    // An absent mask is -1, which has all bits set.
    test.mask = c.integer(6, -1);
    test.copySource = c.boolean(7);
    if (!operation) return c.answer(0);
    test.operation = *operation;
    block.transfer(c, [&](const Transfer& transfer) { c.answer(::threshold(transfer, test)); });
}

void pixelDissolve(BitmapCall& c) {
    Block block;
    if (!block.read(c)) return;
    const int32_t seed = c.integer(3), count = c.integer(4), fillColor = c.integer(5);
    block.run(c, [&](const RasterTarget& source, RasterTarget& destination) {
        const Dissolved result =
            ::pixelDissolve(source, destination, block.sourceRect, block.destPoint, seed, count, fillColor);
        // The answer is the seed that the operation hands back, not kDone.
        c.answer(int32_t(result.seed));
        return result.changed;
    });
}

void colorTransform(BitmapCall& c) {
    // These numbers are the method's own: -2 means a bad rectangle here, while Block answers -4
    // for that. Success keeps the -1 set by native().
    constexpr int32_t kNoRectangle = -2, kNoTransform = -3;
    Rect area;
    ColorTransform transform;
    if (!readRectangleObject(c.machine, c[0], &area)) return c.answer(kNoRectangle);
    if (!readColorTransform(c[1], &transform)) return c.answer(kNoTransform);
    BitmapData* const self = c.self();
    if (!self) return;
    ::colorTransform(*self->target(), area, transform, c.workers());
    self->invalidateRect(area);
}

void applyFilter(BitmapCall& c) {
    constexpr int32_t kNoFilter = -5, kFilterFailed = -6;
    Block block;
    if (!block.read(c)) return;
    const std::shared_ptr<BitmapFilter> filter = ork1FilterOfAtom(c[3]);
    if (!filter) return c.answer(kNoFilter);
    // The area marked as changed is what the filter reports in `written`, whether apply()
    // succeeded or not.
    block.run(c, [&](const RasterTarget& source, RasterTarget& destination) {
        FilterJob job(source, block.sourceRect, destination, block.destPoint);
        job.setPlayer(c.call.player);
        Rect written;
        c.answer(filter->apply(job, &written) ? int32_t{kDone} : kFilterFailed);
        return written;
    });
}

void generateFilterRect(BitmapCall& c) {
    constexpr int32_t kNoFilter = -2;
    Rect area;
    // A bad rectangle has no number of its own here; the answer stays -1.
    if (!readRectangleObject(c.machine, c[0], &area)) return;
    const std::shared_ptr<BitmapFilter> filter = ork1FilterOfAtom(c[1]);
    if (!filter) return c.answer(kNoFilter);
    const BitmapData* self = c.self();
    if (!self) return;
    // The filter is asked only about the part inside the bitmap. If nothing is left, the answer is
    // a rectangle of zeros.
    area.intersect(self->bounds(), &area);
    area.normalize();
    c.answer(area.isEmpty() ? Rect{0, 0, 0, 0} : filter->generateFilterRect(self->bounds(), area));
}

void hitTest(BitmapCall& c) {
    constexpr int32_t kNoFirstPoint = -2, kNoSecondPoint = -4;
    // An absent threshold is 1, and others are clamped to 0..255, so 300 counts as 255.
    auto alphaThreshold = [&](uint32_t argument) {
        return uint32_t(std::clamp(c.integer(argument, 1), 0, 255));
    };
    Point position;
    if (!readPointObject(c.machine, c[0], &position)) return c.answer(kNoFirstPoint);
    const uint32_t threshold = alphaThreshold(1);
    // Replaces the number with a boolean. self() is asked for as late as this because all
    // conversions have then been made; without pixels the answer stays -1.
    auto answer = [&](auto test, const auto& other) {
        if (const BitmapData* self = c.self())
            c.call.result = Ork1Atom::boolean(test({*self->target(), threshold, position}, other));
    };
    Rect rect;
    Point point;
    // Argument 2 is tried as a rectangle, a point and a bitmap, and this order decides for an
    // object that could pass as more than one.
    if (readRectangleObject(c.machine, c[2], &rect)) return answer(hitTestRect, rect);
    if (readPointObject(c.machine, c[2], &point)) return answer(hitTestPoint, point);

    const std::shared_ptr<BitmapData> other = ork1BitmapDataOfAtom(c[2]);
    if (!other || !other->isValid()) return c.answer(kInvalidSource);
    Point otherPosition;
    // An absent second point leaves the default, but one that is given and unreadable answers -4.
    if (c.has(3) && !readPointObject(c.machine, c[3], &otherPosition)) return c.answer(kNoSecondPoint);
    const uint32_t otherThreshold = alphaThreshold(4);
    // Asked again, since converting arguments 3 and 4 may have disposed of `other`.
    if (!other->isValid()) return c.answer(kInvalidSource);
    answer(hitTestBitmap, HitShape{*other->target(), otherThreshold, otherPosition});
}

// Each entry pairs a method's number with its native. The template's number is the least count of
// arguments: copyPixels called with two answers -1 and is never entered.
constexpr Ork1NativeMethod kMethods[] = {
    {4, BitmapCall::native<copyPixels, 3>},      {5, BitmapCall::native<applyFilter, 4>},
    {7, BitmapCall::native<threshold, 5>},       {9, BitmapCall::native<pixelDissolve, 5>},
    {15, BitmapCall::native<colorTransform, 2>}, {16, BitmapCall::native<hitTest, 3>},
    {17, BitmapCall::native<paletteMap, 4>},     {18, BitmapCall::native<merge, 6>},
    {20, BitmapCall::native<copyChannel, 5>},    {23, BitmapCall::native<generateFilterRect, 2>},
};

}  // namespace

// bitmapDataClass and bitmapPaintingClass carry the same class number, and no method number occurs
// in more than one of the three tables.
const Ork1NativeClass bitmapBlocksClass{1100, kMethods};
