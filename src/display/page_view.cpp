#include "display/page_view.h"

#include <algorithm>
#include <utility>

#include "display/bitmap_cache.h"
#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/placement_tags.h"
#include "player/movie/tags.h"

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

PageView::PageView(Timeline& timeline)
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

bool PageView::isOnlyShown(const DisplayObject& object) {
    if (!object.player().displayList.page) return false;
    for (const DisplayObject* o = &object; o; o = o->parent) {
        const PageView* const view = of(o->parent);
        if (view && !view->isForGood_ && !view->keeps(*o)) return true;
    }
    return false;
}

void PageView::show(int32_t frame) {
    if (frame == timeline_.currentFrame) return;
    putBack();
    frame = std::min(frame, timeline_.framesLoaded() - 1);
    noteWhatLeaves(frame);
    timeline_.seekFrame(frame);
}

void PageView::endAt(int32_t frame) {
    isForGood_ = true;
    own_.clear();
    emptyAt_.clear();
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

// A report's last page has thousands of objects before it. Most have left when it is reached, and need not be
// placed at all: see lacks().
void PageView::noteWhatLeaves(int32_t frame) {
    emptyAt_.clear();
    if (!timeline_.bytes) return;
    std::vector<int32_t> objects;  // by depth; up to version 5 there may be several
    const auto countIn = [&objects](size_t depth) -> int32_t& {
        if (depth >= objects.size()) objects.resize(depth + 1);
        return objects[depth];
    };
    TagReader tags = timeline_.firstTag();
    int32_t framesToRun = frame + 1;
    int32_t highestBelow = -1;  // of what stands below a child that a script has listed
    if (const Timeline::Playhead now = timeline_.playhead(); frame > now.frame) {
        tags.position = now.position;
        framesToRun = frame - now.frame + now.isInFrame;
        for (const DisplayObject* child = clip_->firstChild; child; child = child->nextSibling) {
            if (child->depth == DisplayObject::kScriptListDepth) highestBelow = int32_t(objects.size()) - 1;
            if (child->depth >= 0 && child->depth <= UINT16_MAX) ++countIn(size_t(child->depth));
        }
    }
    // What comes for the first time is placed all the same. It may leave more than itself, such as the first
    // value of a text's variable.
    const uint32_t end = timeline_.furthestPosition();
    while (framesToRun > 0 && tags.position < end) {
        const int code = tags.readTagHeader(timeline_.bytes->size());
        if (code <= 0) return;
        if (code == kTagShowFrame) --framesToRun;
        const auto [depth, added] = depthChangeOf(code, tags.tagBody());
        tags.position = tags.tagEnd;
        if (!added) continue;
        // What comes stands below the first that has a higher depth. When that stands below a listed one, the
        // order depends on all that has come and gone there.
        while (highestBelow >= 0 && !objects[size_t(highestBelow)]) --highestBelow;
        if (added > 0 && depth <= highestBelow) return emptyAt_.clear();
        int32_t& count = countIn(depth);
        count = std::max(count + added, 0);
        if (count) continue;
        if (depth >= emptyAt_.size()) emptyAt_.resize(depth + 1);
        emptyAt_[depth] = tags.position;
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
