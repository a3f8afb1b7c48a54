// A Timer. While it runs, the player's timers keep it alive; it stops with the movie that has started it.
#pragma once

#include "api/events/dispatcher.h"

namespace ork2 {

class TimerObject final : public EventDispatcherObject {
  public:
    using EventDispatcherObject::EventDispatcherObject;

    bool isRunning() const { return ticker_; }
    void schedule();  // the delay begins now
    void stop();

    double delay = 0;     // milliseconds
    int32_t repeats = 0;  // 0: for ever
    int32_t count = 0;

  private:
    class Ticker;

    void tick();

    const Ticker* ticker_ = nullptr;
    int32_t timerId_ = 0;
};

}  // namespace ork2
