#pragma once

#include <cstdint>
#include <unordered_set>
#include <vector>

#include "display/display_list.h"
#include "memory/root_region.h"
#include "player/movie/timeline.h"

class DisplayObject;

// While it lives, a clip shows other frames for a moment, as for a printer: each as it would look if the clip
// went there now, but without its scripts and sounds. Whatever that moves, removes or brings, the clip is
// then again as it was, with all that the user has written in it.
//
// Only on the stack: `DisplayList::page` names the innermost. A page's new clips may print, too.
class PageView {
  public:
    explicit PageView(Timeline& timeline);
    ~PageView();
    PageView(const PageView&) = delete;
    PageView& operator=(const PageView&) = delete;

    void show(int32_t frame);
    void endAt(int32_t frame);  // the clip goes there for good: what that frame lacks leaves as always

    // --- For whoever changes the clip's children
    static PageView* of(const DisplayObject* clip);  // null: it shows no page
    // It, or what it is in, only shows for a moment: no script ever knows it.
    static bool isOnlyShown(const DisplayObject& object);
    bool keeps(const DisplayObject& child) const { return own_.contains(&child); }  // it comes back
    // What the tag at that position places or moves has left before the page is reached.
    bool lacks(uint16_t depth, uint32_t position) const {
        return depth < emptyAt_.size() && position < emptyAt_[depth];
    }

  private:
    struct Noted {
        DisplayObject* child;
        DisplayObject* asItWas;  // has what timelines change of it
    };

    void note();
    void noteWhatLeaves(int32_t frame);
    void putBack();

    Timeline& timeline_;
    DisplayObject* const clip_;
    PageView* const outer_;
    const Timeline::Playhead playhead_;
    const TrackedButton mouseButton_, keyButton_;  // a page may place them anew
    const int32_t instanceCounter_;
    bool isForGood_ = false;
    std::vector<Noted> noted_;  // in the order of the clip's children
    std::unordered_set<const DisplayObject*> own_;
    std::vector<uint32_t> emptyAt_;  // by depth: where it is last empty on the way to the page
    GCRootRegion held_;
};
