#pragma once

class Player;

// Work that scripts would disturb while one of them waits for the debugger; it is done when that one has
// ended. Without a debugger it is dropped.
class DeferredJob {
  public:
    virtual ~DeferredJob() = default;
    virtual void run(Player& player) = 0;
};
