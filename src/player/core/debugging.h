#pragma once

#include <memory>
#include <vector>

#include "player/core/deferred_job.h"

// What a player keeps for a debugger, whatever movie is played.
struct Debugging {
    bool workerBusy = false;
    bool breakRequested = false;
    bool showScriptErrors = false;
    std::vector<std::unique_ptr<DeferredJob>> deferredJobs;  // in order
};
