// Which records of a method are needed, and for how long: one pass from the last record to the first.
#pragma once

#include <vector>

#include "vm2/jit/mir/mir.h"

namespace ork2 {
class PrintWriter;
}

namespace ork2::jit {

class Liveness {
  public:
    // With `dropDead`, a record is dead when nothing needed reads it and it does nothing else, and so is a
    // "def" that no "use" can see.
    Liveness(const Mir& mir, bool dropDead, PrintWriter* listing);

    bool isDead(Ref ref) const { return lastUse_[ref] == 0; }
    Ref lastUse(Ref ref) const { return lastUse_[ref]; }  // the record itself when it is needed but not read
    uint32_t longestSpan() const;                         // of records between one and its last use
    uint32_t deadCount() const { return deadCount_; }

  private:
    std::vector<Ref> lastUse_;
    uint32_t deadCount_ = 0;
};

}  // namespace ork2::jit
