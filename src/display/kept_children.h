#pragma once

#include "memory/member.h"

class DisplayObject;

// While it lives, a clip shows other frames for a moment, as for a printer. What these lack does not leave
// the clip: it waits here, and is there again with its frame, as the user has left it. Only on the stack.
class KeptChildren {
  public:
    explicit KeptChildren(DisplayObject& clip);
    ~KeptChildren();  // what has not come back leaves now
    KeptChildren(const KeptChildren&) = delete;
    KeptChildren& operator=(const KeptChildren&) = delete;

    static KeptChildren* of(const DisplayObject* clip);  // or null

    void take(Member<DisplayObject>* children);     // in the order of their depths, all of them
    void putBack(Member<DisplayObject>* children);  // among these, before others of the same depth

  private:
    static inline KeptChildren* innermost_ = nullptr;

    DisplayObject& clip_;
    KeptChildren* const outer_;
    Member<DisplayObject> first_;
};
