#pragma once

#include <memory>

class GC;
class PointerTrace;

// Finds out what can be reached, and frees nothing. What only running code knows is not reached. Lives on the
// stack, while nothing is allocated or changed.
class GCSurvey {
  public:
    enum class From { kRoots, kNothing };
    GCSurvey(const GC& gc, From from);
    ~GCSurvey();

    void reach(const void* block);  // and all that it names
    bool isReached(const void* block) const;

  private:
    const std::unique_ptr<PointerTrace> trace_;
};
