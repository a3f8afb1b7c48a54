/*
 * Prints what the player shows by writing a temporary PostScript file page by page and handing it
 * to the host together with the job. begin() makes the file, addPage() appends a page, send()
 * completes it, and the destructor removes it. A page is drawn either as paths or as one bitmap;
 * drawPaths() also falls back on drawPicture() for parts that have to be blended. Both borrow the
 * player's display list, so PrintingStage switches it over for the page and gives it back to the
 * window afterwards.
 */
#include "platform/shell/print/print_document.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <memory>
#include <vector>

#include "bitmap/filters/filter.h"
#include "bitmap/filters/filter_list.h"
#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "foundation/platform_path.h"
#include "platform/host/dialog.h"
#include "platform/shell/file_system.h"
#include "platform/shell/print/blended_parts.h"
#include "platform/shell/print/object_printer.h"
#include "player/core/player.h"
#include "raster/raster_target.h"

namespace {

PrintSession::Paper paperOf(const host::PrintJob& job) {
    auto dots = [&job](double points) { return roundToInt(points * job.dpi / host::kPointsPerInch); };
    return {dots(job.paperWidth), dots(job.paperHeight), job.quarterTurns % 2 == 0, double(job.dpi)};
}

// What an area covers of a page once it is as large as fits.
FloatPoint coveredPart(const Rect& area, Point size) {
    // At least 1, as an empty area would divide by zero. The smaller scale wins so that both sides
    // fit: an area of 200 by 100 on a page of 1000 by 1000 covers 1000 by 500.
    const float width = float(std::max(area.width(), 1)), height = float(std::max(area.height(), 1));
    const float scale = std::min(float(size.x) / width, float(size.y) / height);
    return {width * scale, height * scale};
}

// While it lives, the display list draws for the printer. The window's picture is made anew afterwards.
class PrintingStage {
  public:
    PrintingStage(DisplayList& list, DisplayObject& printed, bool asPaths) : list_(list) {
        // What the caches hold was drawn for the window. They are emptied again at the end, once
        // vectorOutput is off, so that nothing drawn for the printer is left in them.
        list_.freeAllRenderCaches();
        list_.vectorOutput = asPaths;
        list_.printTarget = &printed;
    }
    ~PrintingStage() {
        list_.vectorOutput = false;
        list_.printTarget = nullptr;
        // drawPicture() has taken the surface away and the layout was made for the page, so
        // target, layout and picture are all set up again.
        list_.raster->setTarget(list_.renderContext->surface, nullptr, 0);
        list_.freeAllRenderCaches();
        list_.player->recalcLayout();
        list_.invalidateAll();
    }

  private:
    DisplayList& list_;
};

// Filters that reckon in pixels look as in the window only with as many as there.
bool isFilteredByPixels(const DisplayObject& root, const Rect& dots) {
    for (const DisplayObject* object = &root; object; object = object->nextInTree(&root)) {
        // Must come first: the cache is reached through `ext` without a further check.
        if (!object->isRenderedThroughCache()) continue;
        const BitmapCache& cache = *object->ext->bitmapCache;
        const DisplayObjectFilterList* const filters = cache.filters();
        for (size_t i = 0; filters && i < filters->size(); ++i) {
            const BitmapFilter::Type type = (*filters)[i].filterType();
            if ((type == BitmapFilter::kConvolution || type == BitmapFilter::kShader) &&
                cache.shownArea.intersects(dots))
                return true;
        }
    }
    return false;
}

// While it lives, an object does not show, nor does what is drawn after it.
class HiddenFrom {
  public:
    explicit HiddenFrom(DisplayObject* first) {
        for (DisplayObject* object = first; object; object = object->nextSibling) hide(*object);
        // Whatever follows an ancestor is drawn later, too, but the ancestors themselves stay
        // visible. If a parent holds A, B and C, and B holds b1, b2 and b3, then hiding from b2
        // hides b2, b3 and C. With null nothing is hidden.
        for (DisplayObject* above = first ? first->parent.get() : nullptr; above; above = above->parent)
            for (DisplayObject* next = above->nextSibling; next; next = next->nextSibling) hide(*next);
    }
    ~HiddenFrom() {
        for (DisplayObject* object : hidden_) object->flags |= DisplayObject::kVisible;
    }

  private:
    void hide(DisplayObject& object) {
        // Objects that were invisible before are not remembered, or the destructor would make them
        // show. Masks keep their flag, as they still shape what remains.
        if (!object.hasFlag(DisplayObject::kVisible) || object.hasFlag(DisplayObject::kIsMask)) return;
        object.flags &= ~DisplayObject::kVisible;
        hidden_.push_back(&object);
    }

    std::vector<DisplayObject*> hidden_;
};

// A plain function, because the host also gets it as a callback, which knows no player.
void showFailure() {
    std::vector<host::Field> fields(1);
    fields[0].value = "The document could not be printed.";
    host::runForm(nullptr, "Zindo Player", fields, {"OK"});
}

}  // namespace

// out_ is built from paper_, so paper_ has to stay declared before it.
PrintDocument::PrintDocument(Player& player, host::PrintJob* job)
    : player_(player),
      job_(job),
      paper_(paperOf(*job)),
      out_({paper_.width, paper_.height, paper_.dotsPerInch, job->quarterTurns}) {}

std::unique_ptr<PrintDocument> PrintDocument::begin(Player& player, host::PrintJob* job) {
    // From here on the document owns the job, so each way out of this function that fails also
    // frees it.
    std::unique_ptr<PrintDocument> document(new PrintDocument(player, job));
    PlatformPath path;
    // The path is kept before the file is opened, so the destructor removes the file even when
    // opening fails.
    if (PlatformFileSystem().makeTempFilePath(path, ".ps")) document->path_ = path.native();
    if (!document->path_.empty() && document->out_.open(document->path_)) return document;
    document->tellFailure();
    return nullptr;
}

PrintDocument::~PrintDocument() {
    if (!path_.empty()) std::remove(path_.c_str());
}

void PrintDocument::send() {
    if (out_.pageCount() == 0) return;  // the user wanted none of them
    // If the file could not be completed, the job stays here and is freed with the document.
    // Otherwise the host takes it, whatever comes of it, and job_ is empty: neither wantsPage()
    // nor send() may be called after that.
    if (!out_.finish() || !host::printFile(job_.release(), path_.c_str(), showFailure)) tellFailure();
}

void PrintDocument::tellFailure() const {
    player_.beginModal();
    showFailure();
    player_.endModal();
}

bool PrintDocument::wantsPage(int32_t page) const {
    const std::vector<host::PrintJob::Range>& ranges = job_->ranges;
    // Without ranges every page is wanted. Both ends belong to a range: 2 to 3 and 7 to 7 want
    // page 3 and page 7, but not page 4.
    return ranges.empty() || std::ranges::any_of(ranges, [page](const host::PrintJob::Range& range) {
               return range.first <= page && page <= range.last;
           });
}

bool PrintDocument::addPage(DisplayObject& object, const Rect& area, Point size, bool asBitmap) {
    // Never reset, so one request for a bitmap decides for the pages after it as well.
    onlyPictures_ |= asBitmap;
    const View view{object, area, size};
    out_.beginPage();
    if (onlyPictures_) {
        const PrintingStage stage(player_.displayList, object, false);
        // A Rect is given as xmin, xmax, ymin, ymax, not corner by corner.
        drawPicture(view, {0, size.x, 0, size.y});
    } else {
        drawPaths(view);
    }
    out_.endPage();
    return !out_.hasFailed();
}

// A last dot that is covered only in part would show a line in the stage's colour.
Point PrintDocument::View::end(Point scaledSize) const {
    constexpr float kRounding = 0.05f;
    constexpr int32_t kNone = std::numeric_limits<int32_t>::max();
    const FloatPoint onPage = coveredPart(area, size), covered = coveredPart(area, scaledSize);
    // Whether the area fills the page is judged by the page's own size, so that paths and pictures
    // agree. An area of 3000 by 2999 on a page of 1000 by 1000 is 999.67 high there, which leaves
    // less than a dot, so the page ends at 999. An area that covers only half the height sets no
    // end. kRounding keeps 999.97 from losing a dot.
    return {float(size.x) - onPage.x < 1 ? int32_t(covered.x + kRounding) : kNone,
            float(size.y) - onPage.y < 1 ? int32_t(covered.y + kRounding) : kNone};
}

void PrintDocument::drawPaths(const View& view) {
    DisplayList& list = player_.displayList;
    const PrintingStage stage(list, view.object, true);
    auto layOut = [&] {
        list.layoutForPrint(&view.object, view.area, view.size, 0);
        list.flushTreeChanges();
    };
    // Draws a part as a bitmap while the paths are being written. drawPicture() lays the list out
    // for its own size, so the layout for paths is made again before the printing goes on. The
    // objects hidden from `end` on must show again by then, hence the inner block.
    BlendedParts blended({0, view.size.x, 0, view.size.y}, [&](const Rect& part, DisplayObject* end) {
        list.vectorOutput = false;
        list.freeAllRenderCaches();
        {
            const HiddenFrom hidden(end);
            drawPicture(view, part);
        }
        list.vectorOutput = true;
        list.freeAllRenderCaches();
        layOut();
    });
    layOut();
    const Point end = view.end(view.size);
    // Where View::end() sets no limit, its huge value leaves the page's size.
    const Point seen{std::min(view.size.x, end.x), std::min(view.size.y, end.y)};
    // Comes before save(), so that the clip to the page outlasts the restore() below.
    out_.fillPage(seen, list.backgroundColor & 0xFFFFFF);
    out_.save();
    // Printing begins at the parent, so the object must have one.
    DisplayObject& around = *view.object.parent;
    ObjectPrinter(out_, blended, {0, seen.x, 0, seen.y}).printChildren(around, DrawContext::inside(around));
    blended.printRest();
    out_.restore();
}

// Of a picture of that part of the page.
double PrintDocument::dotsPerPixel(const Rect& part) const {
    constexpr int64_t kMostBytes = 0x7FFFFF, kBytesOfDot = 3;
    constexpr int kNewest = 10;
    const DisplayList& list = player_.displayList;
    // Such a part gets one pixel for each pixel of the window, but never more than one for a dot.
    if (!onlyPictures_ && isFilteredByPixels(*list.printTarget, part))
        return std::max(list.printScale * kTwipsPerPixel, 1.0);
    int shift = 0;
    // The sides are halved until the picture is small enough. A whole page of 4960 by 7016 dots
    // would take 104398080 bytes, halved once 26099520, halved twice 6524880, which is below
    // kMostBytes. The result is then 4 dots for a pixel, unless the player allows less.
    auto fits = [&] {
        const int32_t width = part.width() >> shift, height = part.height() >> shift;
        if (!onlyPictures_) return player_.isBitmapSizeAllowed(width, height, kNewest);
        return int64_t{width} * height * kBytesOfDot <= kMostBytes &&
               player_.isBitmapSizeAllowed(width, height, player_.movieVersion());
    };
    while (!fits()) ++shift;
    return 1 << shift;
}

void PrintDocument::drawPicture(const View& view, const Rect& part) {
    constexpr int kAntialiasShift = 2;
    const double dots = dotsPerPixel(part);
    // What the shorter side lost would make the longer one smaller, too.
    auto toPixels = [dots](int32_t side, int32_t other) {
        constexpr double kRounding = 0.01;
        // With 4 dots for a pixel, 4961 by 7016 becomes 1241 by 1754. The small allowance keeps an
        // inexact 1240.000001 from being rounded up.
        return side < other ? int32_t(std::ceil(side / dots - kRounding)) : roundToInt(side / dots);
    };
    const Point size{toPixels(view.size.x, view.size.y), toPixels(view.size.y, view.size.x)};
    const Point end = view.end(size);
    // Rounded outwards so that the pixels cover the whole part: dots 10 to 21 at 4 for a pixel are
    // pixels 2 to 6, which go onto the page as dots 8 to 24.
    const Rect inPixels{int32_t(part.xmin / dots), std::min(int32_t(std::ceil(part.xmax / dots)), end.x),
                        int32_t(part.ymin / dots), std::min(int32_t(std::ceil(part.ymax / dots)), end.y)};
    if (inPixels.width() < 1 || inPixels.height() < 1) return;
    SoftwareSurface pixels(inPixels.width(), inPixels.height(), kPixels32);
    if (!pixels.allocate()) return;

    DisplayList& list = player_.displayList;
    player_.releaseSurface();
    list.setSurface(&pixels);
    list.layoutForPrint(&view.object, view.area, size, kAntialiasShift);
    // The layout counts in quarters of a pixel, so the offset is shifted likewise: a part that
    // begins at pixel 100 moves the stage by 400.
    list.stageMatrix.tx -= inPixels.xmin << kAntialiasShift;
    list.stageMatrix.ty -= inPixels.ymin << kAntialiasShift;
    list.invalidateAll();
    list.updateScreen();
    list.freeDirtyRects();
    // The surface is local and must not stay with the list when this function ends.
    list.setSurface(nullptr);
    out_.save();
    // The picture already holds everything below it and is opaque, so a clip left by an object
    // must not cut it. restore() brings that clip back.
    out_.unclip();
    // The surface has all rows, so image() asks for it once and the row can be ignored.
    out_.image({roundToInt(inPixels.xmin * dots), roundToInt(inPixels.xmax * dots),
                roundToInt(inPixels.ymin * dots), roundToInt(inPixels.ymax * dots)},
               {pixels.width(), pixels.height(), false, [&pixels](int32_t) { return &pixels; }});
    out_.restore();
}
