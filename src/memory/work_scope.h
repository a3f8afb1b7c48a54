#pragma once

#include "memory/gc.h"
#include "memory/gc_observer.h"

// Shows a piece of the player's work under its label, as "[io]", in the samples of a running profiler. No
// script error may cross it.
class WorkScope {
  public:
    WorkScope(const GC* gc, const char* label) : hook_(gc->workHook) {
        if (hook_) hook_->enter(label);
    }
    ~WorkScope() {
        if (hook_) hook_->leave();
    }
    WorkScope(const WorkScope&) = delete;
    WorkScope& operator=(const WorkScope&) = delete;

  private:
    GCWorkHook* const hook_;
};
