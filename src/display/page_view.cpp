#include "display/page_view.h"

#include <utility>

#include "display/display_list.h"
#include "display/display_object.h"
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
