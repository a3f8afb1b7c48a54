#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include "foundation/player_globals.h"

// What the scripts of a test's players trace.
class Traces {
  public:
    explicit Traces(PlayerGlobals* globals) {
        globals->traceSinkContext = this;
        globals->traceSink = [](void* to, const char* text) { static_cast<Traces*>(to)->text_ += text; };
    }
    Traces(const Traces&) = delete;

    // Since the last time, in one line.
    std::string taken() {
        std::ranges::replace(text_, '\n', ' ');
        return std::exchange(text_, {});
    }

  private:
    std::string text_;
};
