#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <unordered_map>
#include <vector>

#include "memory/member.h"

class DisplayObject;
class MovieThread;
class TimelineThread;

// While it lives, a clip shows other frames for a moment, as for a printer. These run no scripts and have no
// sounds. What they lack does not leave the clip: it waits here, and is there again with its frame, as the
// user has left it. At the end the clip stands and plays as before.
//
// A timeline places anew what its frames have. Where scripts have moved, removed or sent elsewhere what it
// had placed in the clip's own frame, that is overruled on all pages: what they have made of it shows there.
// What comes in another frame, though it may look the same, is not.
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

    // --- For seeks. The clip holds what its timeline has placed for the frame, `old` all others.
    using StaysInPlaceOf = std::function<bool(DisplayObject& old, DisplayObject& placed)>;
    void notePlaced(const DisplayObject& child);
    void leaveOutOverruled(DisplayObject* old, const StaysInPlaceOf& staysInPlaceOf);
    bool holdsPlace(const DisplayObject& old) const;  // whatever the timeline has there
    bool shows(const DisplayObject& old) const;       // though the timeline has nothing there
    // The own frame has its children back, as they were; all others leave. On other pages: nothing.
    void arrange(Member<DisplayObject>* old, Member<DisplayObject>* leaving);

  private:
    struct Overruled {
        int32_t depth, frame;  // in which it is placed
        std::string name;
        const MovieThread* movie;  // and its character's number
        uint16_t character;
        DisplayObject* instead;  // null: nothing
    };

    bool isOwnFrame() const;
    void compare(DisplayObject* old, const StaysInPlaceOf& staysInPlaceOf);
    DisplayObject* findOwn(DisplayObject* first, int32_t depth) const;  // among these siblings
    const Overruled* findOverruled(const DisplayObject& placed);

    TimelineThread& timeline_;
    DisplayObject* const clip_;  // also when it has left meanwhile
    PageView* const outer_;
    const uint32_t played_;
    int32_t lastFrame_;
    bool keeps_ = true, hasCompared_ = false;
    Member<DisplayObject> first_;
    std::unordered_map<const DisplayObject*, size_t> own_;  // the own frame's children, with their places
    std::unordered_map<const DisplayObject*, int32_t> framesOfPlaced_;
    std::vector<Overruled> overruled_;
    std::vector<const DisplayObject*> overruling_;  // on this page
};
