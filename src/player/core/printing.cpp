#include "player/core/printing.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/page_view.h"
#include "display/stage_space.h"
#include "display/tree_walk.h"
#include "foundation/clock.h"
#include "foundation/numbers.h"
#include "foundation/patience.h"
#include "platform/host/print.h"
#include "player/core/collections.h"
#include "player/core/devices.h"
#include "player/core/input.h"
#include "player/core/lifetime.h"
#include "player/core/player.h"
#include "player/core/printed_area.h"
#include "player/core/user_action.h"
#include "player/movie/movie.h"

std::unique_ptr<PrintSession> Player::choosePrinter(PageRange*) {
    return nullptr;
}

namespace {

// While one lives, all movies stand still and the user cannot touch them. Printing may take long, and the
// time is not counted as that of the running script: each page may take as long as a picture in the window.
class PauseForPrinting {
  public:
    explicit PauseForPrinting(Player& player)
        : player_(player),
          wasPrinting_(std::exchange(player.lifetime.printing, true)),
          wasBlocked_(std::exchange(player.input.inputBlocked, true)) {
        if (!wasPrinting_) player.beginModal();
        patience::renew();
    }
    ~PauseForPrinting() {
        if (!wasPrinting_) player_.endModal();
        player_.lifetime.printing = wasPrinting_;
        player_.input.inputBlocked = wasBlocked_;
    }

  private:
    Player& player_;
    const bool wasPrinting_, wasBlocked_;
};

// --- How an object stands on its page

// Scripts also print objects that are on no stage. While one of these lives, such an object is on the
// player's stage. Without a stage there is no point from which things in space are seen.
class PlacedOnStage {
  public:
    explicit PlacedOnStage(DisplayObject& object) : list_(object.player().displayList), top_(&topOf(object)) {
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
    DisplayObject* top_;  // the object, or the outermost one around it. Null: it is on the stage anyway
};

// Lays a printed object flat on the paper while it lives. If the object, or one around it, is turned in
// space, it lies as if seen from far away, without perspective. What is in the object keeps its place in
// space.
//
// The objects around the printed one only place it: their colours, filters and backgrounds don't reach the
// paper.
//
// Pages are measured in this state, too: see printed_area.h.
class LaidFlat {
  public:
    explicit LaidFlat(DisplayObject& printed) {
        for (DisplayObject* object = &printed; object; object = object->parent) {
            BitmapCache* const cache = object->ext->bitmapCache;
            saved_.push_back({*object, object->matrix, object->ext->colorTransform, cache, {}, {}});
            if (object != &printed) object->setColorTransform({});
            if (!cache) continue;
            cache->retain();  // the display list drops a cache that has no use left
            Saved& saved = saved_.back();
            saved.uses = cache->state.uses;
            if (object->has3DTransform()) {
                object->matrix = matrixFromAfar(*object);
                saved.place = std::move(cache->place);
                cache->state.setUse(BitmapCache::kInSpace, false);
            }
            if (object != &printed) cache->state.uses &= BitmapCache::kScrollRect;
        }
        // An object around the printed one may be squeezed to nothing, or seen from its side. On the paper it
        // does not squeeze what is in it.
        constexpr double kLeastArea = 1e-6;  // of what becomes of a unit square
        for (DisplayObject* above = printed.parent; above; above = above->parent) {
            Matrix& m = above->matrix;
            if (std::abs(m.getA() * m.getD() - m.getB() * m.getC()) < kLeastArea) m.setIdentity(m.isFloat);
        }
    }
    ~LaidFlat() {
        for (Saved& saved : saved_) {
            saved.object.matrix = saved.matrix;
            saved.object.setColorTransform(saved.colors);
            if (!saved.cache) continue;
            saved.cache->releaseSurfaces();  // what is in the object was drawn into others meanwhile
            saved.cache->place = std::move(saved.place);
            saved.cache->state.uses = saved.uses;
            saved.object.setCacheState(saved.cache);
            saved.object.invalidate();
            saved.cache->release();
        }
    }

  private:
    struct Saved {
        DisplayObject& object;
        Matrix matrix;
        ColorTransform colors;
        BitmapCache* cache;  // retained
        uint32_t uses;
        std::unique_ptr<PlaceInSpace> place;
    };
    std::vector<Saved> saved_;
};

// Adds a page with the object, also if the movie hides it.
bool printEvenIfHidden(PrintSession& session, DisplayObject& object, const Rect& area, Point size,
                       bool asBitmap) {
    const uint32_t hidden = ~object.flags & DisplayObject::kVisible;
    object.flags |= DisplayObject::kVisible;
    const bool printed = session.addPage(object, area, size, asBitmap);
    object.flags &= ~hidden;
    return printed;
}

// --- Movies

// Authors choose the frames to print by this label. Empty: they have chosen none.
std::vector<int32_t> labelledPages(Timeline& clip) {
    std::vector<int32_t> frames;
    for (int32_t frame = -1; (frame = clip.findFrameLabel("#p", frame + 1, false)) >= 0;)
        frames.push_back(frame);
    return frames;
}

// The stage of the movie around a clip, on the stage of the player. That movie need not be the one that the
// clip's frames come from: clips are also imported.
Rect stageAround(const DisplayObject& clip) {
    DisplayObject* around = clip.parent;
    while (around && !(around->timeline && around->timeline == around->timeline->movie))
        around = around->parent;
    Rect stage;
    if (around) flatMatrixToStage(*around).transformRect(around->timeline->movie->frameRect, &stage);
    return stage;
}

// All parts of an object that reach onto a stage, whole. Others are parked beside it, or have yet to come in.
Rect partsOn(const Rect& stage, DisplayObject& object) {
    Rect all;
    for (DisplayObject* part = &object; part; part = part->nextInTree(&object)) {
        Rect drawing;
        part->contentBounds(true, &drawing);
        flatMatrixToStage(*part).transformRect(drawing, &drawing);
        if (drawing.intersects(stage)) all.unionWith(drawing, &all);
    }
    return all;
}

// A clip may stand on an empty frame or a title when it is printed, so all its pages count.
Rect areaOfPages(PageView& view, Timeline& clip, const std::vector<int32_t>& pages) {
    DisplayObject& object = *clip.displayObject;
    const Rect stage = stageAround(object);
    Rect all = pageAreaOf(object);
    const auto covers = [&](const Rect& seen) {
        Rect covered;
        flatMatrixToStage(*object.parent).transformRect(all, &covered);
        covered.outset(kTwipsPerPixel);  // scaling may cost one
        return covered.contains(seen);
    };
    if (covers(stage)) return all;
    // What a page has only parked beside the stage would make them all small. So would pages that have yet to
    // come in, as the one that is seen has done.
    const bool comeIn = std::ranges::count(pages, clip.currentFrame) && !partsOn(stage, object).isEmpty();
    for (const int32_t frame : pages) {
        patience::renew();
        view.show(frame);
        const Rect seen = partsOn(stage, object);
        if (seen.isEmpty() ? !comeIn : !covers(seen)) all.unionWith(pageAreaOf(object), &all);
    }
    return all;
}

// The area that all pages of a printed movie show.
Rect commonArea(PageView& view, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages) {
    DisplayObject& object = *clip.displayObject;
    const PlacedOnStage placed(object);
    const LaidFlat flat(object);
    if (options & kFitAllFrames) {
        Rect all = boundsOf(object);
        for (const int32_t frame : pages) {
            view.show(frame);
            all.unionWith(boundsOf(object), &all);
        }
        return all;
    }
    if (const int32_t frame = clip.findFrameLabel("#b", 0, false); frame >= 0) {
        view.show(frame);
        return boundsOf(object);
    }
    const bool isWholeMovie = &clip == clip.movie;
    return isWholeMovie ? pageAreaOf(object) : areaOfPages(view, clip, pages);
}

void printPages(PrintSession& session, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages,
                const std::vector<int32_t>& frames) {
    PageView view(clip);
    Rect area = options & kFitEachFrame ? Rect() : commonArea(view, clip, options, pages);
    const PrintSession::Paper& paper = session.paper();
    for (const int32_t frame : frames) {
        patience::renew();
        view.show(frame);
        const PlacedOnStage placed(*clip.displayObject);
        const LaidFlat flat(*clip.displayObject);
        if (options & kFitEachFrame) area = boundsOf(*clip.displayObject);
        if (!printEvenIfHidden(session, *clip.displayObject, area, {paper.width, paper.height},
                               options & kPrintAsBitmap))
            break;  // send() tells the user that it has failed
    }
    session.send();
}

// The frames of those pages that the user has chosen in the dialog.
std::vector<int32_t> wantedFrames(const PrintSession& session, const std::vector<int32_t>& pages,
                                  PageRange range) {
    std::vector<int32_t> frames;
    for (int32_t page = std::max(range.first, 1); page <= std::min(range.last, int32_t(pages.size())); ++page)
        if (session.wantsPage(page)) frames.push_back(pages[size_t(page) - 1]);
    return frames;
}

}  // namespace

void printMovie(Player& player, Timeline* clip, uint32_t options, const SecurityContext* asker) {
    if (!clip) clip = player.rootMovie;
    if (player.lifetime.printing || clip->status || !clip->bytes || !clip->displayObject || !clip->frameCount)
        return;
    if (asker && !beginDialog(player, *asker)) return;
    std::vector<int32_t> pages = labelledPages(*clip);
    const bool onlyShown = pages.empty() && !(options & kPrintAllFrames);
    if (pages.empty())
        for (int32_t frame = 0; frame < clip->frameCount; ++frame) pages.push_back(frame);
    const PageRange shownPage{.first = clip->currentFrame + 1, .last = clip->currentFrame + 1};
    PageRange range{.first = 1, .last = int32_t(pages.size())};
    if (onlyShown && !(options & kOfferAllFrames)) range = shownPage;
    range.isForUser = options & kAskedByUser;
    {
        const PauseForPrinting pause(player);
        const std::unique_ptr<PrintSession> session = player.choosePrinter(&range);
        if (asker) endDialog(player, !session);
        if (session && clip->displayObject)
            printPages(*session, *clip, options, pages,
                       onlyShown ? std::vector{clip->currentFrame} : wantedFrames(*session, pages, range));
    }
    player.devices.mouseIsDown = false;  // the player has not seen the release over the dialog
    player.paint(false);
}

// --- The print job of a script

// How large an area becomes on paper, in dots of the printer. A pixel of the movie is one point.
//
// The longer side is cut to whole pixels, and the shorter one follows in proportion. If both were cut, the
// last, short page of a scaled list would be narrower than the others, and its columns would not line up.
static Point sizeOnPaper(const Rect& area, const PrintSession::Paper& paper) {
    const int32_t longer = std::max({area.width(), area.height(), 1});
    const int32_t most = roundToInt(longer / kTwipsPerPixel * paper.dotsPerInch / host::kPointsPerInch);
    auto dots = [=](int32_t twips) { return int32_t(std::ceil(double(twips) * most / longer)); };
    return {dots(area.width()), dots(area.height())};
}

PrintState::PrintState(Player& player, GCRefCounted& owner, bool outlastsRun)
    : GCRootRegion(player.gc),
      known(GC::getWeakRef(&owner)),
      owner(outlastsRun ? nullptr : &owner),
      outlastsRun(outlastsRun) {}

bool print_jobs::begin(Player& player, GCRefCounted& owner, bool outlastsRun) {
    // Scripts may have dropped the object of the last job. If it is in a circle of references, only a
    // collection finds that out.
    if (player.print && !player.print->owner) {
        collections::collectNow(player);
        if (!player.print->known->get()) end(player);
    }
    if (player.print) return false;
    player.print = new PrintState(player, owner, outlastsRun);
    collections::ask(player, Collection::kSparing);  // most jobs that are dropped then end with this frame
    return true;
}

bool print_jobs::start(Player& player, const SecurityContext& asker) {
    PrintState& job = *player.print;
    job.owner = static_cast<GCRefCounted*>(job.known->get());
    if (!job.session && beginDialog(player, asker)) {
        constexpr int32_t kMostPages = 9999;
        PageRange pages{.first = 1, .last = kMostPages};
        {
            const PauseForPrinting pause(player);
            job.session = player.choosePrinter(&pages);
        }
        endDialog(player, !job.session);
        job.lastActivity = Moment::now();
        if (job.session) return true;
    }
    end(player);  // the user has cancelled, or the script has started the job twice
    return false;
}

bool print_jobs::addPage(Player& player, DisplayObject& object, const Rect* area, bool asBitmap,
                         int32_t frame) {
    PrintState& job = *player.print;
    if (!job.session) return end(player), false;
    job.lastActivity = Moment::now();
    job.session->closeWaits.askAnew();
    if (!job.session->wantsPage(++job.pageCount)) return true;
    const PauseForPrinting pause(player);
    Timeline* const clip = object.timeline;
    if (!job.clip && clip) {
        job.clip = clip;
        job.shownFrame = clip->currentFrame;
    }
    std::optional<PageView> view;
    if (clip && clip->displayObject && frame >= 0) view.emplace(*clip).show(frame);

    bool isWhole;
    {
        const PlacedOnStage placed(object);
        const LaidFlat flat(object);
        Rect printed;
        if (area) {
            object.matrix.transformRect(*area, &printed);
        } else {
            printed = pageAreaOf(object);
        }
        const Point size = sizeOnPaper(printed, job.session->paper());
        isWhole = printEvenIfHidden(*job.session, object, printed, size, asBitmap) && !patience::isLost();
    }
    if (!isWhole) return end(player), false;
    job.lastActivity = Moment::now();
    return true;
}

void print_jobs::end(Player& player) {
    const std::unique_ptr<PrintState> job(std::exchange(player.print, nullptr));
    if (!job) return;
    {
        const PauseForPrinting pause(player);
        if (job->session) job->session->send();
        if (player.lifetime.closing || player.lifetime.resetting) return;
        if (Timeline* clip = job->clip; clip && clip->displayObject && clip->currentFrame != job->shownFrame)
            PageView(*clip).endAt(job->shownFrame);
    }
    player.paint(false);
}

void print_jobs::runEnded(Player& player) {
    if (player.print && !player.print->outlastsRun) end(player);
}

// Whether something still holds the job's object. References from local variables of a running script are not
// counted.
static bool isReferenced(const GCFinalizable* object) {
    constexpr uint32_t kUnreferenced = 1;
    return object && (static_cast<const GCRefCounted*>(object)->countWord() & GCRefCounted::kCountMask) !=
                         kUnreferenced;
}

void print_jobs::endIdle(Player& player) {
    constexpr int32_t kLongestPause = 15000;
    PrintState* const job = player.print;
    if (!job) return;
    const bool isIdle = job->session && millisecondsSince(job->lastActivity) >= kLongestPause;
    // end() would take the clip back to the frame of its first page. By now the user may be writing in
    // another.
    if (isIdle) job->clip = nullptr;
    if (isIdle || (!job->owner && !isReferenced(job->known->get()))) end(player);
}
