#pragma once

// What the files of this folder need of the event loop.
namespace host {

// While one of these lives, the loop may run inside a call of the player's: timers wait, and what the user
// does is kept for later. A dialog that opens meanwhile is not quiet: its user must be heard.
class QuietLoop {
  public:
    explicit QuietLoop(bool isQuiet = true);
    ~QuietLoop();
    QuietLoop(const QuietLoop&) = delete;
    QuietLoop& operator=(const QuietLoop&) = delete;

  private:
    const bool before_;
};

struct Window;

bool isQuitting();  // from quit() on: no dialog asks the user any more

// Ends every open dialog, or those of a window, as if the user had closed it.
void cancelDialogs(Window* of = nullptr);

}  // namespace host
