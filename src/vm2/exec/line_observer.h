#pragma once

#include <utility>

#include "vm2/exec/call_stack.h"

namespace ork2 {

// A CallObserver that also hears of each line that a method comes to, if the code has lines.
class LineObserver : public CallObserver {
  public:
    virtual void lineReached(CallStackNode& node) = 0;

    static bool exist() { return first_; }                     // if none does, lines need not look for them
    static LineObserver* from(const CallObserver* observer) {  // null for another kind
        LineObserver* found = first_;
        while (found && found != observer) found = found->nextOfKind_;
        return found;
    }

  protected:
    LineObserver() : nextOfKind_(std::exchange(first_, this)) {}
    ~LineObserver() {
        LineObserver** link = &first_;
        while (*link != this) link = &(*link)->nextOfKind_;
        *link = nextOfKind_;
    }

  private:
    static inline LineObserver* first_ = nullptr;  // of all players'
    LineObserver* nextOfKind_;
};

// Somebody shows the arguments of calls. Methods that are prepared meanwhile are interpreted, since only
// those have registers to look at.
inline int argumentWatchers = 0;

// Tells the debugger and the observers. Only called while the core has any of them.
void announceLine(CallStackNode& node);

}  // namespace ork2
