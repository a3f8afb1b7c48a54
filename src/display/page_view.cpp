#include "display/page_view.h"

#include <algorithm>
#include <utility>

#include "display/clip_names.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/same_character.h"
#include "player/core/player.h"
#include "player/movie/timeline_thread.h"

PageView::PageView(TimelineThread& timeline)
    : timeline_(timeline),
      clip_(timeline.displayObject),
      outer_(std::exchange(timeline.player->displayList.page, this)),
      played_(timeline.state & TimelineThread::kPlaying),
      lastFrame_(timeline.currentFrame) {}

PageView::~PageView() {
    show(lastFrame_);
    timeline_.state |= played_;  // play() may begin anew
    while (first_) timeline_.player->displayList.unlinkChild(&first_);
    timeline_.player->displayList.page = outer_;
}

PageView* PageView::of(const DisplayObject* clip) {
    PageView* view = clip ? clip->player().displayList.page : nullptr;
    while (view && (view->clip_ != clip || !view->keeps_)) view = view->outer_;
    return view;
}

void PageView::show(int32_t frame) {
    if (frame == timeline_.currentFrame) return;
    if (keeps_ && !hasCompared_) timeline_.showPage(lastFrame_);
    timeline_.showPage(frame);
}

void PageView::endAt(int32_t frame) {
    keeps_ = false;
    lastFrame_ = frame;
}

void PageView::take(Member<DisplayObject>* children) {
    first_ = *children;
    *children = nullptr;
}

void PageView::putBack(Member<DisplayObject>* children) {
    while (DisplayObject* const child = first_) {
        first_ = child->nextSibling;
        while (*children && (*children)->depth < child->depth) children = &(*children)->nextSibling;
        child->nextSibling = *children;
        *children = child;
        children = &child->nextSibling;
        child->invalidate();
    }
}

// --- What scripts have made of the own frame

bool PageView::isOwnFrame() const {
    return timeline_.currentFrame == lastFrame_;
}

void PageView::notePlaced(const DisplayObject& child) {
    framesOfPlaced_[&child] = timeline_.currentFrame;
}

void PageView::leaveOutOverruled(DisplayObject* old, const StaysInPlaceOf& staysInPlaceOf) {
    if (!hasCompared_) compare(old, staysInPlaceOf);
    overruling_.clear();
    DisplayObject* nextOwn = old;
    for (Member<DisplayObject>* link = &clip_->firstChild; *link;) {
        DisplayObject* const placed = *link;
        const Overruled* const found = findOverruled(*placed);
        DisplayObject* own = found || !isOwnFrame() ? nullptr : findOwn(nextOwn, placed->depth);
        if (!found && !own && isOwnFrame())
            own = findOwn(old, placed->depth);  // what scripts list mixes them
        if (!found && !own) {
            link = &placed->nextSibling;
            continue;
        }
        if (found && found->instead) overruling_.push_back(found->instead);
        if (own) {  // though another page may have brought its like
            staysInPlaceOf(*own, *placed);
            nextOwn = own->nextSibling;
        }
        *link = placed->nextSibling;
        placed->nextSibling = nullptr;
        placed->destroyChildren();
        placed->dispose();
    }
    framesOfPlaced_.clear();
}

// The first frame that is built anew is the clip's own.
void PageView::compare(DisplayObject* old, const StaysInPlaceOf& staysInPlaceOf) {
    hasCompared_ = true;
    std::vector<DisplayObject*> changed;  // by scripts
    std::vector<DisplayObject*> inVain;
    DisplayObject* placed = clip_->firstChild;
    for (; old; old = old->nextSibling) {
        own_.emplace(old, own_.size());
        const bool isListed = old->depth == DisplayObject::kScriptListDepth;
        while (!isListed && placed && placed->depth < old->depth) {
            inVain.push_back(placed);
            placed = placed->nextSibling;
        }
        const bool stays =
            !isListed && placed && placed->depth == old->depth && staysInPlaceOf(*old, *placed);
        if (stays)
            placed = placed->nextSibling;
        else
            changed.push_back(old);
    }
    for (; placed; placed = placed->nextSibling) inVain.push_back(placed);

    for (const DisplayObject* object : inVain) {
        const auto isIt = [object](const DisplayObject* o) {
            return isSameCharacter(o->character, object->character) && firstName(*o) == firstName(*object);
        };
        const auto isItThere = [&](const DisplayObject* o) { return o->depth == object->depth && isIt(o); };
        auto found = std::ranges::find_if(changed, isItThere);
        if (found == changed.end()) found = std::ranges::find_if(changed, isIt);
        DisplayObject* const instead = found == changed.end() ? nullptr : *found;
        if (instead) changed.erase(found);
        overruled_.push_back({object->depth, framesOfPlaced_[object], firstName(*object),
                              object->character->movie, object->character->id, instead});
    }
}

const PageView::Overruled* PageView::findOverruled(const DisplayObject& placed) {
    const int32_t frame = framesOfPlaced_[&placed];
    const auto found = std::ranges::find_if(overruled_, [frame, &placed](const Overruled& o) {
        return o.depth == placed.depth && o.frame == frame && o.character == placed.character->id &&
               o.movie == placed.character->movie && o.name == firstName(placed);
    });
    return found == overruled_.end() ? nullptr : &*found;
}

DisplayObject* PageView::findOwn(DisplayObject* first, int32_t depth) const {
    while (first && (first->depth != depth || !own_.contains(first))) first = first->nextSibling;
    return first;
}

bool PageView::holdsPlace(const DisplayObject& old) const {
    return isOwnFrame() ? own_.contains(&old) : std::ranges::count(overruling_, &old) != 0;
}

bool PageView::shows(const DisplayObject& old) const {
    return old.hasFlag(DisplayObject::kPlacedByScript) || holdsPlace(old);
}

void PageView::arrange(Member<DisplayObject>* old, Member<DisplayObject>* leaving) {
    if (!isOwnFrame()) return;
    std::vector<DisplayObject*> own;
    while (DisplayObject* const child = *old) {
        if (!own_.contains(child)) child->invalidateMasked();  // while they still follow it
        *old = child->nextSibling;
        child->nextSibling = nullptr;
        if (own_.contains(child)) {
            own.push_back(child);
        } else {
            *leaving = child;
            leaving = &child->nextSibling;
        }
    }
    std::ranges::sort(own, {}, [this](const DisplayObject* child) { return own_.at(child); });
    Member<DisplayObject>* link = &clip_->firstChild;
    for (DisplayObject* const child : own) {
        child->nextSibling = *link;
        *link = child;
        link = &child->nextSibling;
    }
}
