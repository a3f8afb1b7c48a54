/*
 * Holds a press on a close button in one record until a timer turns it into the window's close
 * event; while a script keeps the loop from running, `isCloseAsked` compares that record with the
 * innermost working window and the clock.
 */
#include "platform/headless/closing.h"

#include <cassert>
#include <utility>

#include "memory/script_thread.h"
#include "platform/headless/headless.h"
#include "platform/host/clock.h"
#include "platform/host/closing.h"
#include "platform/host/loop.h"

namespace host {
namespace {

struct Press {
    Window* window = nullptr;
    uint64_t due = 0;  // microseconds
    Timer* timer = nullptr;
} press;

}  // namespace

bool isCloseAsked() {
    assert(script_thread::isCurrent());
    const WorkingWindow* const working = WorkingWindow::innermost_;
    return working && !WorkingWindow::mustFinish() && press.window && working->window_ == press.window &&
           microseconds() >= press.due;
}

void closeLater(Window* window, int ms) {
    const auto fire = [](void*) {
        // The timer is periodic, so it is stopped at its first firing; the loop deletes it once
        // this returns.
        stopTimer(press.timer);
        // The record is emptied before the event goes out, so a handler may already plan another
        // press.
        sendClose(std::exchange(press, {}).window);
    };
    press = {window, microseconds() + uint64_t(ms) * 1000, startTimer(ms, ms, fire, nullptr)};
}

}  // namespace host
