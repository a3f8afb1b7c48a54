#pragma once

#include <cstdint>

#include "memory/member.h"

class DisplayObject;
class TimelineThread;

// While it lives, a clip shows other frames for a moment, as for a printer. These run no scripts and have no
// sounds. What they lack does not leave the clip: it waits here, and is there again with its frame, as the
// user has left it. At the end the clip stands and plays as before.
//
// Only on the stack: `DisplayList::page` names the innermost. A page's new clips may print, too.
class PageView {
  public:
    explicit PageView(TimelineThread& timeline);
    ~PageView();  // what has not come back leaves now
    PageView(const PageView&) = delete;
    PageView& operator=(const PageView&) = delete;

    void show(int32_t frame);
    // The clip goes there for good: what that frame lacks leaves as always.
    void endAt(int32_t frame);

    // --- For seeks and removals
    static PageView* of(const DisplayObject* clip);  // that keeps what the clip's frames lack; or null
    void take(Member<DisplayObject>* children);      // in the order of their depths, all of them
    void putBack(Member<DisplayObject>* children);   // among these, before others of the same depth

  private:
    TimelineThread& timeline_;
    const DisplayObject* const clip_;  // also when it has left meanwhile
    PageView* const outer_;
    const uint32_t played_;
    int32_t lastFrame_;
    bool keeps_ = true;
    Member<DisplayObject> first_;
};
