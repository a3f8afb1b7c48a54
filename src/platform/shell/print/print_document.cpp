#include "platform/shell/print/print_document.h"

#include <cstdio>
#include <memory>
#include <utility>
#include <vector>

#include "bitmap/cache/cache_3d_state.h"
#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "foundation/numbers.h"
#include "foundation/platform_path.h"
#include "platform/host/dialog.h"
#include "platform/shell/file_system.h"
#include "platform/shell/print/object_printer.h"
#include "player/core/player.h"
#include "raster/raster_target.h"

namespace {

constexpr double kPointsPerInch = 72;

PrintSession::Paper paperOf(const host::PrintJob& job) {
    auto dots = [&job](double points) { return roundToInt(points * job.dpi / kPointsPerInch); };
    return {dots(job.paperWidth), dots(job.paperHeight), !job.landscape, double(job.dpi)};
}

// Paper shows no depth, and nothing is drawn by way of a picture for it. While this lives, what is in space
// lies where it is seen from afar.
class LaidFlat {
  public:
    explicit LaidFlat(DisplayObject& root) {
        for (DisplayObject* object = &root; object; object = object->nextInTree(&root)) {
            if (!object->has3DTransform()) continue;
            BitmapCache& cache = *object->ext->bitmapCache;
            const float* m = Cache3DState::of(*object).matrix.m;
            cache.retain();  // without a use the update would drop it
            saved_.push_back({*object, object->matrix, &cache, std::move(cache.place)});
            cache.state.setUse(BitmapCache::kInSpace, false);
            object->matrix.set(m[0], m[1], m[4], m[5], m[12], m[13], true);
        }
    }
    ~LaidFlat() {
        for (Saved& saved : saved_) {
            saved.cache->releaseSurfaces();  // what is in the object has been drawn elsewhere
            saved.cache->place = std::move(saved.place);
            saved.cache->state.setUse(BitmapCache::kInSpace, true);
            saved.object.setCacheState(saved.cache);
            saved.object.matrix = saved.matrix;
            saved.cache->release();
        }
    }

  private:
    struct Saved {
        DisplayObject& object;
        Matrix matrix;
        BitmapCache* cache;  // counted
        std::unique_ptr<PlaceInSpace> place;
    };
    std::vector<Saved> saved_;
};

// While it lives, the display list draws for the printer. The window's picture is made anew afterwards.
class PrintingStage {
  public:
    PrintingStage(DisplayList& list, bool asPaths) : list_(list), flat_(*list.stageRoot) {
        list_.freeAllRenderCaches();
        list_.vectorOutput = asPaths;
        list_.printing = true;
    }
    ~PrintingStage() {
        list_.vectorOutput = list_.printing = false;
        list_.freeAllRenderCaches();
        list_.player->recalcLayout();
        list_.invalidateAll();
    }

  private:
    DisplayList& list_;
    const LaidFlat flat_;
};

// Scripts also print what is on no stage. While this lives, it is on the player's.
class PlacedOnStage {
  public:
    explicit PlacedOnStage(DisplayObject& object) : list_(object.player().displayList), top_(&object) {
        while (top_->parent) top_ = top_->parent;
        if (top_ == list_.stageRoot) top_ = nullptr;
        if (top_) list_.insertChild(list_.stageRoot, top_);
    }
    ~PlacedOnStage() {
        if (!top_) return;
        *list_.findChild(list_.stageRoot, top_) = top_->nextSibling.get();
        top_->parent = top_->nextSibling = nullptr;
        list_.stageRoot->flags |= DisplayObject::kChildrenChanged;
    }

  private:
    DisplayList& list_;
    DisplayObject* top_;  // null: it stands there already
};

}  // namespace

PrintDocument::PrintDocument(Player& player, host::PrintJob* job)
    : player_(player),
      job_(job),
      paper_(paperOf(*job)),
      out_({paper_.width, paper_.height, paper_.dotsPerInch}) {}

std::unique_ptr<PrintDocument> PrintDocument::begin(Player& player, host::PrintJob* job) {
    std::unique_ptr<PrintDocument> document(new PrintDocument(player, job));
    PlatformPath path;
    if (!PlatformFileSystem().makeTempFilePath(path, ".ps")) return nullptr;
    document->path_ = path.native();
    return document->out_.open(document->path_) ? std::move(document) : nullptr;
}

PrintDocument::~PrintDocument() {
    if (!path_.empty()) std::remove(path_.c_str());
}

bool PrintDocument::send() {
    if (out_.finish() && host::printFile(job_.get(), path_.c_str())) return true;
    std::vector<host::Field> fields(1);
    fields[0].value = "The document could not be printed.";
    player_.beginModal();
    host::runForm(nullptr, "Zindo Player", fields, {"OK"});
    player_.endModal();
    return false;
}

bool PrintDocument::addPage(DisplayObject& object, const Rect& area, Point size, bool asBitmap) {
    onlyPictures_ |= asBitmap;
    const PlacedOnStage placed(object);
    out_.beginPage();
    const Rect page{0, size.x, 0, size.y};
    (this->*(onlyPictures_ ? &PrintDocument::drawPicture : &PrintDocument::drawPaths))(object, area, page);
    out_.endPage();
    return !out_.hasFailed();
}

void PrintDocument::drawPaths(DisplayObject& object, const Rect& area, const Rect& page) {
    DisplayList& list = player_.displayList;
    const PrintingStage stage(list, true);
    list.layoutForPrint(&object, area, page, 0);
    list.flushTreeChanges();
    out_.fillPage(page, list.backgroundColor & 0xFFFFFF);
    out_.save();
    ObjectPrinter(out_, object, page)
        .print(*list.stageRoot, {list.stageMatrix, list.stageColorTransform, {}});
    out_.restore();
}

void PrintDocument::drawPicture(DisplayObject& object, const Rect& area, const Rect& page) {
    constexpr int64_t kMostBytes = 0x7FFFFF, kBytesOfDot = 3;
    constexpr int kAntialiasShift = 2;
    int32_t width = page.width(), height = page.height();
    while (int64_t{width} * height * kBytesOfDot > kMostBytes ||
           !player_.isBitmapSizeAllowed(width, height, player_.movieVersion())) {
        width /= 2;
        height /= 2;
    }
    if (width < 1 || height < 1) return;
    SoftwareSurface pixels(width, height, kPixels32);
    if (!pixels.allocate()) return;

    DisplayList& list = player_.displayList;
    const PrintingStage stage(list, false);
    player_.releaseSurface();
    list.setSurface(&pixels);
    list.layoutForPrint(&object, area, {0, width, 0, height}, kAntialiasShift);
    list.printTarget = &object;
    list.invalidateAll();
    list.updateScreen();
    list.printTarget = nullptr;
    list.freeDirtyRects();
    list.setSurface(nullptr);
    out_.save();
    out_.image(page, pixels, false);
    out_.restore();
}
