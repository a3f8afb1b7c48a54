#pragma once

#include <memory>

class GC;
class PointerTrace;

// Finds out what can be reached, and frees nothing. What only running code knows is not reached. Lives on the
// stack, while nothing is allocated or changed.
class GCSurvey {
  public:
    explicit GCSurvey(const GC& gc);
    ~GCSurvey();

    void leaveOut(const void* block);  // before others: what it names is not reached by that
    void reachFromRoots();
    void reach(const void* block);  // and all that it names
    bool isReached(const void* block) const;

  private:
    const GC& gc_;
    const std::unique_ptr<PointerTrace> trace_;
};
