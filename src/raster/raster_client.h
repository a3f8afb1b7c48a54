#pragma once

#include "foundation/geometry/rect.h"
#include "raster/fills/gradient.h"

class EdgeRecordAllocator;
class GCWorkHook;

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

    GradientColorCache gradientColors;  // shared by all fills drawn for this owner

  protected:
    ~RasterClient() = default;
};
