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

// --- Which area a page shows

bool isWholeMovie(const Timeline& clip) {
    return clip.movie && static_cast<const Timeline*>(clip.movie.get()) == &clip;
}

// The bounds of a printed object in its parent's twips. A scroll rectangle that a script has just set counts,
// as the page will show it.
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

// The stage of a loaded movie, in the movie's own twips. Null for all other objects, and for a movie that
// shows something else than its stage: it has a scroll rectangle, or has not loaded its header yet.
const Rect* ownStageOf(const DisplayObject& object) {
    const Timeline* const clip = object.timeline;
    if (!clip || !isWholeMovie(*clip) || scrollFrameOf(object, ScrollFrames::kNow)) return nullptr;
    const Rect& stage = clip->movie->frameRect;
    return stage.width() && stage.height() ? &stage : nullptr;
}

// Whether an object is a layer that masks the siblings above it. A drawing of lines only masks nothing, nor
// does a layer that stands in space: then the siblings are drawn whole.
bool isMaskingLayer(DisplayObject& object) {
    if (!object.ext->clipDepth || object.has3DTransform()) return false;
    if (object.firstChild) return true;
    object.freeRenderCache();
    object.draw({}, nullptr, true, true);
    const bool hasFills = object.fillRecords;
    object.freeRenderCache();
    return hasFills;
}

// Whether anything of the object can be seen. A mask only cuts others and is never seen itself.
bool mayBeSeen(const DisplayObject& object) {
    const bool isMask = object.ext->clipDepth || object.hasFlag(DisplayObject::kIsMask);
    return object.hasFlag(DisplayObject::kVisible) && !isMask &&
           !hasPictureFadedAway(object, object.ext->colorTransform);
}

// Whether a mask, or something in it, has a scroll rectangle. Masks also let through what that hides, so the
// bounds of such a mask tell nothing.
bool scrollsInside(DisplayObject& mask) {
    const DisplayObject* part = &mask;
    while (part && !scrollFrameOf(*part, ScrollFrames::kNow)) part = part->nextInTree(&mask);
    return part;
}

// Measures the part of a printed object that its masks let through. All areas are in the twips of the printed
// object's parent.
//
// For a clip, this is its bounds, as scripts read them, cut by its masks. The bounds include all that is in
// the clip, also what the masks hide. So all pages of a scrolled list begin at the list's left side, even if
// the lines on a page are indented.
//
// For a loaded movie, its stage takes the place of these bounds. Movies often park things beside their stage,
// and those must not move or enlarge the page. So what lies there counts only where it is really seen.
class UnmaskedArea {
  public:
    // `stage`: that of a loaded movie, in its own twips. Null for a clip.
    UnmaskedArea(DisplayObject& printed, const Rect* stage) : printed_(printed), stage_(stage) {
        everything_.setHuge();
    }

    // It begins with the parent, because layers beside the printed object may mask it.
    Rect measure() const { return ofChildren(*printed_.parent, everything_); }

  private:
    // `open` is the area that the masks around the object, or around the children, let through.
    Rect of(DisplayObject& object, Rect open) const;
    Rect ofChildren(DisplayObject& parent, const Rect& open) const;
    Rect ofPlane(DisplayObject& plane, const Rect& corners) const;

    void cutByScriptMask(DisplayObject& object, Rect* open) const;
    Rect softMaskReach(DisplayObject& object, const Rect& outlines) const;
    Rect outlinesOf(DisplayObject& mask, bool onlyFills) const;
    Matrix flatMatrixOf(const DisplayObject& object) const;
    Rect toParentOfPrinted(DisplayObject& object, const Rect& box) const;  // from the object's own twips

    DisplayObject& printed_;
    const Rect* const stage_;
    Rect everything_;
};

Rect UnmaskedArea::outlinesOf(DisplayObject& mask, bool onlyFills) const {
    Rect outlines;
    for (DisplayObject* part = &mask; part; part = part->nextInTree(&mask)) {
        Rect drawing;
        part->contentBounds(!onlyFills, &drawing);
        outlines.unionWith(toParentOfPrinted(*part, drawing), &outlines);
    }
    return outlines;
}

// A soft mask lets through what its picture covers. Filters may make that picture larger than its outlines.
// The filters of the masked object come after the mask, so they reach further still.
Rect UnmaskedArea::softMaskReach(DisplayObject& object, const Rect& outlines) const {
    const DisplayObject* const mask = object.ext->maskLink;
    Rect reach = outlines;
    for (const DisplayObject* part = mask; part; part = part->nextInTree(mask))
        if (part->isRenderedThroughCache())
            reach.unionWith(part->ext->bitmapCache->withFilters(outlines, kTwipsPerPixel), &reach);
    return object.ext->bitmapCache->withFilters(reach, kTwipsPerPixel);
}

// Cuts the area by the mask that a script has given to the object. A soft mask leaves an opaque background
// whole.
void UnmaskedArea::cutByScriptMask(DisplayObject& object, Rect* open) const {
    DisplayObject* const mask = object.ext->maskLink;
    if (!mask || object.hasFlag(DisplayObject::kIsMask) || scrollsInside(*mask)) return;
    if (hasUnmaskedBackground(object) && mask->isRenderedThroughCache()) return;
    const bool isSoft = isMaskedSoftly(object);
    const Rect outlines = outlinesOf(*mask, !isSoft);
    open->intersect(isSoft ? softMaskReach(object, outlines) : outlines, open);
}

// From an object's own twips to those of the printed object's parent. Nothing on that way may stand in space.
//
// The matrices are multiplied from the outside in, as for the bounds that scripts read. In another order the
// page may come out a twip smaller than those bounds. Then a form that its script has made as wide as the
// page loses a whole pixel.
Matrix UnmaskedArea::flatMatrixOf(const DisplayObject& object) const {
    std::vector<const DisplayObject*> way;
    for (const DisplayObject* part = &object; part != printed_.parent; part = part->parent)
        way.push_back(part);
    Matrix toParent;
    toParent.setIdentity(object.player().version8RulesApply());
    Point scrolled{};  // in the object around the current one
    for (; !way.empty(); way.pop_back()) {
        Matrix own = way.back()->matrix;
        own.tx -= scrolled.x;
        own.ty -= scrolled.y;
        own.concat(toParent, &toParent);
        scrolled = scrollOf(way.back());
    }
    return toParent;
}

Rect UnmaskedArea::toParentOfPrinted(DisplayObject& object, const Rect& box) const {
    Rect placed;
    DisplayObject& parent = *printed_.parent;
    const bool isInParent = object.isSelfOrDescendantOf(&parent);  // a mask may lie elsewhere
    if (isInParent && !object.has3DTransform() && !planeAround(object)) {
        const Point scrolled = scrollOf(&object);
        placed = box;
        placed.offset(-scrolled.x, -scrolled.y);
        flatMatrixOf(object).transformRect(placed, &placed);
        return placed;
    }
    for (int i = 0; i < 4 && !box.isEmpty(); ++i) {
        Point corner = box.getCorner(i);
        if (isInParent) {
            localToSpaceAround(object, parent, &corner);
        } else {
            localToStage(object, &corner);
            stageToLocal(parent, &corner);
        }
        placed.includePoint(corner);
    }
    return placed;
}

// The area of an object in space, as it is seen in perspective. `corners` is the area around the corners of
// all that is in the object. It fits more tightly than the bounds of the object's picture. But corners behind
// the eye end up anywhere, so `corners` is taken only where it lies within those bounds.
Rect UnmaskedArea::ofPlane(DisplayObject& plane, const Rect& corners) const {
    constexpr int32_t kRounding = kTwipsPerPixel;
    Rect bounds;
    plane.ext->bitmapCache->place->boundsAround(plane, false, ScrollFrames::kNow, &bounds);
    bounds = toParentOfPrinted(*plane.parent, bounds);
    Rect reach = bounds;
    reach.outset(kRounding);
    const bool isSame = Rect::nearlyEqualRaw(&bounds.xmin, &corners.xmin, kRounding, 4);
    return !isSame && reach.contains(corners) ? corners : bounds;
}

Rect UnmaskedArea::of(DisplayObject& object, Rect open) const {
    cutByScriptMask(object, &open);
    const bool hasBackground = object.isRenderedThroughCache() &&
                               (object.ext->bitmapCache->state.uses & BitmapCache::kOpaqueBackground);
    // These show as one box, whatever is in them. Where the tree is too deep, a box has to do.
    const bool isBox = hasBackground || scrollFrameOf(object, ScrollFrames::kNow) || object.isTextField() ||
                       object.player().stackExhausted();
    Rect area;
    if (isBox) {
        const Point scrolled = scrollOf(&object);
        object.computeBounds({}, &area, true, false, ScrollFrames::kNow);
        area.offset(scrolled.x, scrolled.y);
    } else {
        object.contentBounds(true, &area);
    }
    if (&object == &printed_ && stage_) area.unionWith(*stage_, &area);
    area = toParentOfPrinted(object, area);
    // In a loaded movie each child is cut by itself, so that a parked one does not count. In a clip all are
    // cut together, further down.
    if (!isBox) area.unionWith(ofChildren(object, stage_ ? open : everything_), &area);
    if (object.has3DTransform() && !planeAround(object) && !area.isEmpty()) area = ofPlane(object, area);
    area.intersect(open, &area);
    return area;
}

// Of the printed object's siblings only the layers matter, as they may mask it.
Rect UnmaskedArea::ofChildren(DisplayObject& parent, const Rect& open) const {
    struct Layer {
        int32_t lastDepth;  // up to which it masks
        Rect open;          // what it lets through, together with the layers around it
    };
    std::vector<Layer> layers;  // that mask the current child; the innermost is the last
    Rect all;
    for (DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        while (!layers.empty() && child->depth > layers.back().lastDepth) layers.pop_back();
        Rect openHere = layers.empty() ? open : layers.back().open;
        const bool counts = &parent == printed_.parent ? child == &printed_ : !stage_ || mayBeSeen(*child);
        if (counts) all.unionWith(of(*child, openHere), &all);
        if (!isMaskingLayer(*child) || scrollsInside(*child)) continue;
        openHere.intersect(outlinesOf(*child, false), &openHere);
        layers.push_back({child->ext->clipDepth, openHere});
    }
    return all;
}

// Whether a page has scrolled a loaded movie by moving it up or to the left. That is how pages scroll a movie
// whose content is longer than its stage.
//
// `atHome`: the movie's stage, as it was before the page moved it. `placed`: the same where it is now. `all`:
// `placed` with all that is seen beside it.
bool isScrolledByItsPage(const Matrix& place, const Rect& atHome, const Rect& placed, const Rect& all) {
    constexpr int32_t kEdge = 10 * kTwipsPerPixel;  // a background may reach so far beyond its stage
    if (place.isNotAxisAligned()) return false;
    if (place.ty < 0)
        return placed.xmin == atHome.xmin && all.ymax > std::max(placed.ymax + kEdge, atHome.ymin);
    return place.tx < 0 && placed.ymin == atHome.ymin &&
           all.xmax > std::max(placed.xmax + kEdge, atHome.xmin);
}

// The area that a page shows of an object, if the script gives none. It is in the twips of the object's
// parent. What masks hide is left out: else the long hidden part of a scrolled list would push the part that
// is seen off the paper.
Rect pageAreaOf(DisplayObject& object) {
    const Movie* const mainMovie = object.player().rootMovie;
    if (mainMovie && object.timeline == mainMovie) return mainMovie->frameRect;
    const Rect* const stage = ownStageOf(object);
    Rect whole = boundsOf(object);
    if (stage) object.matrix.transformRect(*stage, &whole);
    const Rect unmasked = UnmaskedArea(object, stage).measure();
    if (unmasked.isEmpty()) return whole;
    const bool isStageCut = stage && !unmasked.contains(whole);
    if (!stage || isStageCut) return unmasked;
    // The page is the stage. If the movie has been scrolled, it is what now shows in the stage's old place.
    Rect atHome = whole;
    atHome.offset(stage->xmin - whole.xmin, stage->ymin - whole.ymin);
    return isScrolledByItsPage(object.matrix, atHome, whole, unmasked) ? atHome : whole;
}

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
// Pages are measured in this state, too. Else masks would cut the page elsewhere than what is drawn on it.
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

// The area that all pages of a printed movie show.
Rect commonArea(PageView& view, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages) {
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
    return isWholeMovie(clip) ? pageAreaOf(*clip.displayObject) : boundsOf(clip);
}

void printPages(PrintSession& session, Timeline& clip, uint32_t options, const std::vector<int32_t>& pages,
                const std::vector<int32_t>& frames) {
    PageView view(clip);
    Rect area = commonArea(view, clip, options, pages);
    const PrintSession::Paper& paper = session.paper();
    for (const int32_t frame : frames) {
        patience::renew();
        view.show(frame);
        const PlacedOnStage placed(*clip.displayObject);
        const LaidFlat flat(*clip.displayObject);
        if (options & kFitEachFrame) area = boundsOf(clip);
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
