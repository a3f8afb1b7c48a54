#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

// What the files of this folder share.
namespace host {

// Runs `call` at the start of the next step: what a desktop would tell the player from its event loop.
void later(std::function<void()> call);

// True on the thread that called `start`, or without a start on the first one that asks.
bool isMainThread();
void becomeMainThread();

void pullSound();  // one millisecond of it

void noteShown(std::string text);  // for `shown`

struct Answer {  // of a test to the next dialog
    int button = -1;
    std::vector<std::string> values;
};
Answer takeAnswer();

void moveClock(uint64_t microseconds);

}  // namespace host
