#include "display/page_view.h"

#include <algorithm>
#include <utility>

#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "player/core/player.h"

// In its parent's plane. What scripts have put elsewhere no timeline moves.
static Matrix placeOf(const DisplayObject& child) {
    if (!child.has3DTransform()) return child.matrix;
    const float* const m = child.ext->bitmapCache->place->matrix.m;
    Matrix flat;
    flat.set(m[0], m[1], m[4], m[5], m[12], m[13], true);
    return flat;
}

static void setPlace(DisplayObject& child, const Matrix& matrix) {
    child.matrix = matrix;
    child.decomposeMatrix();
    if (child.has3DTransform()) child.ext->bitmapCache->place->takePlace(child);
}

static void giveBack(DisplayObject& child, const DisplayObject& asItWas) {
    if (!child.hasFlag(DisplayObject::kScriptControlled)) setPlace(child, asItWas.matrix);
    child.setRatio(asItWas.ext->ratio);
    child.takeFromRebuilt(asItWas);
    DisplayObject* const other = asItWas.ext->maskLink;
    if (other && other != child.ext->maskLink)
        asItWas.hasFlag(DisplayObject::kIsMask) ? other->setMask(&child) : child.setMask(other);
    child.invalidate();
}

PageView::PageView(TimelineThread& timeline)
    : timeline_(timeline),
      clip_(timeline.displayObject),
      outer_(std::exchange(timeline.player->displayList.page, this)),
      playhead_(timeline.playhead()),
      mouseButton_(timeline.player->displayList.mouseButton),
      keyButton_(timeline.player->displayList.keyButton),
      instanceCounter_(timeline.player->displayList.instanceCounter),
      held_(timeline.player->gc, nullptr, 0) {
    note();
}

PageView::~PageView() {
    if (!isForGood_) putBack();
    timeline_.player->displayList.page = outer_;
}

PageView* PageView::of(const DisplayObject* clip) {
    PageView* view = clip ? clip->player().displayList.page : nullptr;
    while (view && view->clip_ != clip) view = view->outer_;
    return view;
}

void PageView::show(int32_t frame) {
    if (frame == timeline_.currentFrame) return;
    putBack();
    timeline_.seekFrame(std::min(frame, timeline_.framesLoaded() - 1));
}

void PageView::endAt(int32_t frame) {
    isForGood_ = true;
    own_.clear();
    timeline_.seekFrame(frame);
}

void PageView::note() {
    for (DisplayObject* child = clip_->firstChild; child; child = child->nextSibling) {
        auto* const copy = gcNew<DisplayObject>(timeline_.player->gc, 0);
        if (!copy) continue;
        copy->setRenderContext(child->renderContext);
        copy->matrix = placeOf(*child);
        copy->setRatio(child->ext->ratio);
        copy->takeFromRebuilt(*child);
        copy->setMaskLink(child->ext->maskLink);
        copy->flags |= child->flags & DisplayObject::kIsMask;
        noted_.push_back({child, copy});
        held_.setRange(noted_.data(), noted_.data() + noted_.size());
        own_.insert(child);
    }
}

void PageView::putBack() {
    if (timeline_.playhead().moves == playhead_.moves) return;
    DisplayList& list = timeline_.player->displayList;
    for (Member<DisplayObject>* link = &clip_->firstChild; *link;) {
        if (keeps(**link))
            link = &(*link)->nextSibling;
        else
            list.unlinkChild(link);
    }
    if (timeline_.displayObject != clip_) return;  // it has left meanwhile
    Member<DisplayObject>* link = &clip_->firstChild;
    for (const auto& [child, asItWas] : noted_) {
        if (child->parent != clip_) continue;  // a script has taken it
        giveBack(*child, *asItWas);
        child->nextSibling = nullptr;
        *link = child;
        link = &child->nextSibling;
    }
    clip_->flags |= DisplayObject::kChildrenChanged;
    list.lastFound = {};
    list.mouseButton = mouseButton_;
    list.keyButton = keyButton_;
    list.instanceCounter = instanceCounter_;
    timeline_.returnTo(playhead_);
}
