#pragma once

#include "vm2/exec/call_stack.h"

namespace ork2 {

// A CallObserver that also hears of each line that a method comes to, if the code has lines.
class LineObserver : public CallObserver {
  public:
    virtual void lineReached(CallStackNode& node) = 0;

    static bool exist() { return count_; }  // if none does, lines need not look for them

  protected:
    LineObserver() { ++count_; }
    ~LineObserver() { --count_; }

  private:
    static inline int count_ = 0;
};

// Somebody shows the arguments of calls. Methods that are prepared meanwhile are interpreted, since only
// those have registers to look at.
inline int argumentWatchers = 0;

// Tells the debugger and the observers. Only called while the core has any of them.
void announceLine(CallStackNode& node);

}  // namespace ork2
