#pragma once

#include <cstdint>

class Player;

// Where the scripts of a debugged movie would run if they had a thread of their own.
//
// They have none: a run happens at once, and a script that a debugger stops waits inside callAndWait(), which
// goes on handling events. What the player asks here tells it how much it may do meanwhile.
class PlayerWorker {
  public:
    explicit PlayerWorker(Player* player) : player_(player) {}

    bool isRunning() const;                                         // a debugger is attached
    bool isCurrentThread() const { return running_ && !waiting_; }  // the code that asks belongs to a run

    void postRun(bool nested);  // of the queued scripts

    // Waits for the answer with that key; 0 when the player ends first.
    int32_t callAndWait(int32_t key);
    void post(int32_t value, int32_t key);
    void endWait();

    static bool waits() { return waitCount_ != 0; }  // any player's script does

  private:
    Player* player_;
    bool running_ = false, waiting_ = false;
    bool answered_ = false;
    int32_t key_ = 0, answer_ = 0;

    static inline int32_t waitCount_ = 0;
};
