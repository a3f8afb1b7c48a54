#pragma once

#include <memory>

#include "foundation/geometry/rect.h"

class EdgeRecordAllocator;
class GCWorkHook;
class GradientColorCache;

// What the renderer asks of its owner: the player. The first machine's movie version decides details of many
// drawing operations, so it is asked for again whenever drawing starts, never kept longer.
class RasterClient {
  public:
    virtual int movieVersion() const = 0;  // of the movie whose code runs
    bool version8RulesApply() const { return movieVersion() > 7; }

    virtual EdgeRecordAllocator& edgeRecords() = 0;      // of records that hold a RasterEdge
    virtual bool vectorOutput() const { return false; }  // edges go to a printer: curves stay whole

    virtual void reportEdgeWithoutFill() = 0;  // bad content

    virtual GCWorkHook* workHook() const { return nullptr; }  // is told of painting, under "[render]"

    virtual void gpuBlendLog(const char* line) { (void)line; }

    // Shared by all fills drawn for this owner.
    GradientColorCache& gradientColors() { return *gradientColors_; }

  protected:
    RasterClient();
    ~RasterClient();

  private:
    const std::unique_ptr<GradientColorCache> gradientColors_;
};
