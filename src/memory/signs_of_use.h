#pragma once

#include <cstdint>

// Whether scripts seem to run, for a collector at rest. The only sign is that its table of unreferenced
// objects changes between two reaps; a script that just clears a variable gives none.
class SignsOfUse {
  public:
    void beforeReap(uint32_t entries) {
        if (entries != kept_) markingsSince_ = 0;
        kept_ = entries;
    }
    void afterReap(uint32_t entries) { kept_ = entries; }
    void beginMarking() { ++markingsSince_; }
    int markingsSince() const { return markingsSince_; }  // the last sign

  private:
    uint32_t kept_ = 0;
    int markingsSince_ = 0;
};
