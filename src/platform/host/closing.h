#pragma once

#include <atomic>
#include <cstdint>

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
    static bool mustFinish() {  // or else what waits for it
        for (const WorkingWindow* work = innermost_; work; work = work->outer_)
            if (work->closeWaits_) return true;
        return false;
    }

    Window* const window_;
    const bool keysClose_;
    WorkingWindow* const outer_;
    const uint64_t number_ = ++count_;
    int closeWaits_ = 0;
    static inline uint64_t count_ = 0;
    static inline WorkingWindow* innermost_ = nullptr;
    friend class CloseWaits;
    friend bool isCloseAsked();
};

// The user may close a window before it has drawn all that he wants on paper. While one of these lives, the
// work in which it was made is not broken off for that. Later work is, unless it asks anew.
class CloseWaits {
  public:
    CloseWaits() {
        ++living_;
        askAnew();
    }
    ~CloseWaits() {
        --living_;
        for (WorkingWindow* work = WorkingWindow::innermost_; work; work = work->outer_)
            if (work->number_ == work_) --work->closeWaits_;
    }
    CloseWaits(const CloseWaits&) = delete;
    CloseWaits& operator=(const CloseWaits&) = delete;

    void askAnew() {
        if (!WorkingWindow::innermost_ || WorkingWindow::mustFinish()) return;
        work_ = WorkingWindow::innermost_->number_;
        ++WorkingWindow::innermost_->closeWaits_;
    }

    static bool isAnyAlive() { return living_; }  // also for signal handlers

  private:
    uint64_t work_ = 0;
    static inline std::atomic<int> living_ = 0;
};

// Whether the user has asked to close the window whose movie works, or to quit. The event waits: the loop
// handles it as soon as the work ends, which should then be at once. Cheap enough for loops that call it now
// and then: it looks at what waits a few times a second.
bool isCloseAsked();

}  // namespace host
