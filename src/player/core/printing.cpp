#include "player/core/printing.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "display/bitmap_cache.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/fading.h"
#include "display/drawing/mask_way.h"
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
#include "player/core/user_action.h"
#include "player/movie/movie.h"

std::unique_ptr<PrintSession> Player::choosePrinter(PageRange*) {
    return nullptr;
}

namespace {

// While it lives, movies stand still and the user cannot touch them. Scripts are not asked for the time that
// it takes: each page has as much as a picture in the window.
class Printing {
  public:
    explicit Printing(Player& player)
        : player_(player),
          wasPrinting_(std::exchange(player.lifetime.printing, true)),
          wasBlocked_(std::exchange(player.input.inputBlocked, true)) {
        if (!wasPrinting_) player.beginModal();
        patience::renew();
    }
    ~Printing() {
        if (!wasPrinting_) player_.endModal();
        player_.lifetime.printing = wasPrinting_;
        player_.input.inputBlocked = wasBlocked_;
    }

  private:
    Player& player_;
    const bool wasPrinting_, wasBlocked_;
};

bool isWholeMovie(const Timeline& clip) {
    return clip.movie && static_cast<const Timeline*>(clip.movie.get()) == &clip;
}

// Of what is printed, in its parent's twips, with the scroll rectangles that the page will show.
Rect boundsOf(DisplayObject& object) {
    Matrix toParent;
    toParent.setIdentity(object.player().version8RulesApply());
    Rect bounds;
    object.computeBounds(toParent, &bounds, false, false, ScrollFrames::kNow);
    return bounds;
}

Rect boundsOf(Timeline& clip) {
    return boundsOf(*clip.displayObject);
}

// What a loaded movie shows by itself, in its own twips. Null: it is a clip, scrolls or has no stage yet.
const Rect* frameOf(const DisplayObject& object) {
    const Timeline* const clip = object.timeline;
    if (!clip || !isWholeMovie(*clip) || scrollFrameOf(object, ScrollFrames::kNow)) return nullptr;
    const Rect& frame = clip->movie->frameRect;
    return frame.width() && frame.height() ? &frame : nullptr;
}

// As it is drawn: a layer of lines only, or in space, covers nothing.
bool coversNext(DisplayObject& layer) {
    if (layer.has3DTransform()) return false;
    if (layer.firstChild) return true;
    layer.freeRenderCache();
    layer.draw({}, nullptr, true, true);
    const bool hasOutlines = layer.fillRecords;
    layer.freeRenderCache();
    return hasOutlines;
}

// Masks only cut others.
bool mayShow(const DisplayObject& object) {
    const bool isMask = object.ext->clipDepth || object.hasFlag(DisplayObject::kIsMask);
    return object.hasFlag(DisplayObject::kVisible) && !isMask &&
           !hasPictureFadedAway(object, object.ext->colorTransform);
}

// What masks let through of a printed object, in its parent's twips.
//
// Of a clip they cut the bounds that scripts read: so all pages of a scrolled list begin at its side,
// wherever its lines do. A loaded movie has its stage for that, and what lies beside it counts only where it
// is seen: nothing that is parked there moves the rest.
class OpenPart {
  public:
    // `frame`: the stage of a loaded movie; null for a clip.
    OpenPart(DisplayObject& printed, const Rect* frame) : printed_(printed), frame_(frame) {
        everything_.setHuge();
    }

    Rect measure() const { return among(*printed_.parent, everything_); }

  private:
    // `view`: what the masks around it let through.
    Rect of(DisplayObject& object, Rect view) const;
    // Of the children. Those beside the printed object do not count, but layers among them may mask it.
    Rect among(DisplayObject& parent, const Rect& view) const;
    void lookThroughMask(DisplayObject& object, Rect* view) const;
    Rect placed(DisplayObject& object, const Rect& box) const;  // one in the object's own space
    Rect inSpace(DisplayObject& object, const Rect& corners) const;

    DisplayObject& printed_;
    const Rect* const frame_;
    Rect everything_;
};

void OpenPart::lookThroughMask(DisplayObject& object, Rect* view) const {
    DisplayObject* const mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask)) return;
    if (scrollFrameOf(*mask, ScrollFrames::kNow)) return;  // also what that hides lets through
    if (hasUnmaskedBackground(object) && mask->isRenderedThroughCache()) return;
    const bool isSoft = isMaskedSoftly(object);
    Rect outlines;
    includeBounds(*mask, printed_.parent, !isSoft, &outlines, ScrollFrames::kNow);
    Rect open = outlines;
    for (const DisplayObject* part = mask; part && isSoft; part = part->nextInTree(mask))
        if (part->isRenderedThroughCache())
            open.unionWith(part->ext->bitmapCache->withFilters(outlines, kTwipsPerPixel), &open);
    if (isSoft) open = object.ext->bitmapCache->withFilters(open, kTwipsPerPixel);  // they follow the mask
    view->intersect(open, view);
}

Rect OpenPart::placed(DisplayObject& object, const Rect& box) const {
    Rect placed;
    for (int i = 0; i < 4 && !box.isEmpty(); ++i) {
        Point corner = box.getCorner(i);
        localToSpaceAround(object, *printed_.parent, &corner);
        placed.includePoint(corner);
    }
    return placed;
}

// The corners of what is in it tell more than its bounds, if the eye sees them all.
Rect OpenPart::inSpace(DisplayObject& object, const Rect& corners) const {
    constexpr int32_t kRounding = kTwipsPerPixel;
    Rect box;
    object.ext->bitmapCache->place->boundsAround(object, false, ScrollFrames::kNow, &box);
    box = placed(*object.parent, box);
    Rect reach = box;
    reach.outset(kRounding);
    const bool isSame = Rect::nearlyEqualRaw(&box.xmin, &corners.xmin, kRounding, 4);
    return !isSame && reach.contains(corners) ? corners : box;
}

Rect OpenPart::of(DisplayObject& object, Rect view) const {
    lookThroughMask(object, &view);
    const bool hasBackground = object.isRenderedThroughCache() &&
                               (object.ext->bitmapCache->state.uses & BitmapCache::kOpaqueBackground);
    const bool isBox = hasBackground || scrollFrameOf(object, ScrollFrames::kNow) || object.isTextField() ||
                       object.player().stackExhausted();
    Rect part;
    if (isBox) {
        const Point scrolled = scrollOf(&object);
        object.computeBounds({}, &part, true, false, ScrollFrames::kNow);
        part.offset(scrolled.x, scrolled.y);
    } else {
        object.contentBounds(true, &part);
    }
    if (&object == &printed_ && frame_) part.unionWith(*frame_, &part);
    part = placed(object, part);
    if (!isBox) part.unionWith(among(object, frame_ ? view : everything_), &part);
    if (object.has3DTransform() && !planeAround(object) && !part.isEmpty()) part = inSpace(object, part);
    part.intersect(view, &part);
    return part;
}

Rect OpenPart::among(DisplayObject& parent, const Rect& view) const {
    struct Layer {
        int32_t lastDepth;
        Rect open;  // what it lets through, with those around it
    };
    std::vector<Layer> layers;  // the innermost last
    Rect all;
    for (DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        while (!layers.empty() && child->depth > layers.back().lastDepth) layers.pop_back();
        Rect open = layers.empty() ? view : layers.back().open;
        if (&parent == printed_.parent ? child == &printed_ : !frame_ || mayShow(*child))
            all.unionWith(of(*child, open), &all);
        if (!child->ext->clipDepth || !coversNext(*child)) continue;
        Rect outlines;
        includeBounds(*child, printed_.parent, false, &outlines, ScrollFrames::kNow);
        open.intersect(outlines, &open);
        layers.push_back({child->ext->clipDepth, open});
    }
    return all;
}

// A page may scroll what is longer than its movie's stage just by moving it up or to the left. `home`: where
// the frame has begun, as large as it is now. `placed`: where it stands now. `all`: with what lies beyond.
bool hasScrolled(const Matrix& place, const Rect& home, const Rect& placed, const Rect& all) {
    constexpr int32_t kEdge = 10 * kTwipsPerPixel;  // backgrounds reach a little beyond their stage
    if (place.isNotAxisAligned()) return false;
    if (place.ty < 0) return placed.xmin == home.xmin && all.ymax > std::max(placed.ymax + kEdge, home.ymin);
    return place.tx < 0 && placed.ymin == home.ymin && all.xmax > std::max(placed.xmax + kEdge, home.xmin);
}

// In its parent's twips. What has scrolled out of sight below a mask would push the rest off the page. A
// loaded movie's page is its frame, unless that has scrolled or a mask cuts it: then what shows may lie
// beside it.
Rect pageOf(DisplayObject& object) {
    const Movie* const mainMovie = object.player().rootMovie;
    if (mainMovie && object.timeline == mainMovie) return mainMovie->frameRect;
    const Rect* const frame = frameOf(object);
    Rect whole = boundsOf(object);
    if (frame) object.matrix.transformRect(*frame, &whole);
    const Rect open = OpenPart(object, frame).measure();
    if (open.isEmpty()) return whole;
    if (!frame || !open.contains(whole)) return open;
    Rect home = whole;
    home.offset(frame->xmin - whole.xmin, frame->ymin - whole.ymin);
    return hasScrolled(object.matrix, home, whole, open) ? home : whole;
}

// Scripts also print what is on no stage. While this lives, it is on the player's, as that is where things in
// space are seen from.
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
    DisplayObject* top_;  // null: it stands there already
};

// The paper is the plane of what is printed: when a clip, or what it stands in, is in space, it lies
// meanwhile where it is seen from afar. What it stands in just places it, without colours and pictures. Pages
// are measured like this, too, so that masks cut them where they cut what is drawn.
class LaidFlat {
  public:
    explicit LaidFlat(DisplayObject& printed) {
        for (DisplayObject* object = &printed; object; object = object->parent) {
            BitmapCache* const cache = object->ext->bitmapCache;
            saved_.push_back({*object, object->matrix, object->ext->colorTransform, cache, {}, {}});
            if (object != &printed) object->setColorTransform({});
            if (!cache) continue;
            cache->retain();  // without a use the update would drop it
            Saved& saved = saved_.back();
            saved.uses = cache->state.uses;
            if (object->has3DTransform()) {
                object->matrix = matrixFromAfar(*object);
                saved.place = std::move(cache->place);
                cache->state.setUse(BitmapCache::kInSpace, false);
            }
            if (object != &printed) cache->state.uses &= BitmapCache::kScrollRect;
        }
        // What is squeezed to nothing, or seen from its side, places nothing.
        constexpr double kLeastArea = 1e-6;  // that it leaves of a unit square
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
            saved.cache->releaseSurfaces();  // what is in the object has been drawn elsewhere
            saved.cache->place = std::move(saved.place);
            saved.cache->state.uses = saved.uses;
            saved.object.setCacheState(saved.cache);
            saved.cache->release();
        }
    }

  private:
    struct Saved {
        DisplayObject& object;
        Matrix matrix;
        ColorTransform colors;
        BitmapCache* cache;  // counted
        uint32_t uses;
        std::unique_ptr<PlaceInSpace> place;
    };
    std::vector<Saved> saved_;
};

// Prints an object even when the movie hides it.
bool printShown(PrintSession& session, DisplayObject& object, const Rect& area, Point size, bool asBitmap) {
    const uint32_t hidden = ~object.flags & DisplayObject::kVisible;
    object.flags |= DisplayObject::kVisible;
    const bool printed = session.addPage(object, area, size, asBitmap);
    object.flags &= ~hidden;
    return printed;
}

// --- Movies

std::vector<int32_t> pageFrames(Timeline& clip) {
    std::vector<int32_t> frames;
    for (int32_t frame = -1; (frame = clip.findFrameLabel("#p", frame + 1, false)) >= 0;)
        frames.push_back(frame);
    return frames;
}

// For all pages together.
Rect printedArea(PageView& view, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages) {
    const PlacedOnStage placed(*clip.displayObject);
    const LaidFlat flat(*clip.displayObject);
    if (options & kFitAllFrames) {
        Rect all = boundsOf(clip);
        for (const int32_t frame : pages) {
            view.show(frame);
            all.unionWith(boundsOf(clip), &all);
        }
        return all;
    }
    if (const int32_t frame = clip.findFrameLabel("#b", 0, false); frame >= 0) {
        view.show(frame);
        return boundsOf(clip);
    }
    return isWholeMovie(clip) ? pageOf(*clip.displayObject) : boundsOf(clip);
}

void printPages(PrintSession& session, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages,
                const std::vector<int32_t>& frames) {
    PageView view(clip);
    Rect area = printedArea(view, clip, options, pages);
    const PrintSession::Paper& paper = session.paper();
    for (const int32_t frame : frames) {
        patience::renew();
        view.show(frame);
        const PlacedOnStage placed(*clip.displayObject);
        const LaidFlat flat(*clip.displayObject);
        if (options & kFitEachFrame) area = boundsOf(clip);
        if (!printShown(session, *clip.displayObject, area, {paper.width, paper.height},
                        options & kPrintAsBitmap))
            break;  // sending it tells the user
    }
    session.send();
}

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
    std::vector<int32_t> pages = pageFrames(*clip);
    const bool onlyShown = pages.empty() && !(options & kPrintAllFrames);
    if (pages.empty())
        for (int32_t frame = 0; frame < clip->frameCount; ++frame) pages.push_back(frame);
    const PageRange shownPage{.first = clip->currentFrame + 1, .last = clip->currentFrame + 1};
    PageRange range{.first = 1, .last = int32_t(pages.size())};
    if (onlyShown && !(options & kOfferAllFrames)) range = shownPage;
    range.isForUser = options & kAskedByUser;
    {
        const Printing printing(player);
        const std::unique_ptr<PrintSession> session = player.choosePrinter(&range);
        if (asker) endDialog(player, !session);
        if (session && clip->displayObject)
            printPages(*session, *clip, options, pages,
                       onlyShown ? std::vector{clip->currentFrame} : wantedFrames(*session, pages, range));
    }
    player.devices.mouseIsDown = false;  // the dialog has swallowed the release
    player.paint(false);
}

// --- The print job of a script

// In dots. A pixel of the movie is a point on paper. Only whole ones count, of the longer side: what a short
// one has besides would make the last page of a list narrower than the others.
static Point pageFor(const Rect& area, const PrintSession::Paper& paper) {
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
    if (player.print && !player.print->owner) {  // objects that name each other may still be counted
        collections::collectNow(player);
        if (!player.print->known->get()) end(player);
    }
    if (player.print) return false;
    player.print = new PrintState(player, owner, outlastsRun);
    collections::ask(player, Collection::kSparing);  // most of those that are dropped go with this frame
    return true;
}

bool print_jobs::start(Player& player, const SecurityContext& asker) {
    PrintState& job = *player.print;
    job.owner = static_cast<GCRefCounted*>(job.known->get());
    if (!job.session && beginDialog(player, asker)) {
        constexpr int32_t kMostPages = 9999;
        PageRange pages{.first = 1, .last = kMostPages};
        {
            const Printing printing(player);
            job.session = player.choosePrinter(&pages);
        }
        endDialog(player, !job.session);
        job.lastActivity = Moment::now();
        if (job.session) return true;
    }
    end(player);  // cancelled, before as well, or started twice
    return false;
}

bool print_jobs::addPage(Player& player, DisplayObject& object, const Rect* area, bool asBitmap,
                         int32_t frame) {
    PrintState& job = *player.print;
    if (!job.session) return end(player), false;
    job.lastActivity = Moment::now();
    job.session->closeWaits.askAnew();
    if (!job.session->wantsPage(++job.pageCount)) return true;
    const Printing printing(player);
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
            printed = pageOf(object);
        }
        const Point size = pageFor(printed, job.session->paper());
        isWhole = printShown(*job.session, object, printed, size, asBitmap) && !patience::isLost();
    }
    if (!isWhole) return end(player), false;
    job.lastActivity = Moment::now();
    return true;
}

void print_jobs::end(Player& player) {
    const std::unique_ptr<PrintState> job(std::exchange(player.print, nullptr));
    if (!job) return;
    {
        const Printing printing(player);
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

// By more than the local variables of a running script.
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
    if (isIdle) job->clip = nullptr;  // its user has long gone on, and may be writing in another frame
    if (isIdle || (!job->owner && !isReferenced(job->known->get()))) end(player);
}
