#pragma once

// How a user gets rid of a movie that does not come back to the event loop. Main thread only.
namespace host {

struct Window;

// The movie of a window works while one of these lives. `keysClose`: Ctrl+W and Ctrl+Q are not the movie's.
class WorkingWindow {
  public:
    WorkingWindow(Window* window, bool keysClose)
        : window_(window), keysClose_(keysClose), outer_(innermost_) {
        innermost_ = this;
    }
    ~WorkingWindow() { innermost_ = outer_; }
    WorkingWindow(const WorkingWindow&) = delete;
    WorkingWindow& operator=(const WorkingWindow&) = delete;

  private:
    Window* const window_;
    const bool keysClose_;
    WorkingWindow* const outer_;
    static inline WorkingWindow* innermost_ = nullptr;
    friend bool isCloseAsked();
};

// The user may close a window before it has drawn all that he wants on paper. While one of these lives, no
// work is broken off for that.
class CloseWaits {
  public:
    CloseWaits() { ++count_; }
    ~CloseWaits() { --count_; }
    CloseWaits(const CloseWaits&) = delete;
    CloseWaits& operator=(const CloseWaits&) = delete;

  private:
    static inline int count_ = 0;
    friend bool isCloseAsked();
};

// Whether the user has asked to close the window whose movie works, or to quit. The event waits: the loop
// handles it as soon as the work ends, which should then be at once. Cheap enough for loops that call it now
// and then: it looks at what waits a few times a second.
bool isCloseAsked();

}  // namespace host
