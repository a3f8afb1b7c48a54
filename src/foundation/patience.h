#pragma once

#include <atomic>
#include <cstdint>

// How long a movie may keep its user waiting: the clock of all loops in the engines whose length movies
// decide, as painting, filters and setting text. (Other natives ask their script machine.)
//
//     while (...) {
//         if (patience::isLost()) return;  // as if there were nothing more to do
//
// What has been made by then is not whole. So whoever began the work asks `lost` when it is back, and ends
// the script or the movie.
namespace patience {

inline uint64_t limit = 15'000'000;             // microseconds
inline std::atomic<uint64_t> end = UINT64_MAX;  // until a movie plays
inline std::atomic<bool> lost = false;
inline uint32_t questions = 0;

// For what takes a moment by itself. Also true when the user wants to close the window.
bool look();

// For short steps: costs a few instructions, and the clock is read now and then.
inline bool isLost() {
    return lost.load(std::memory_order_relaxed) || (++questions % 64 == 0 && look());
}

// For engines whose half-done work nobody can use: throws Lost, which the engine's face catches.
struct Lost {};
inline void keep() {
    if (isLost()) throw Lost();
}

// The above are for the script thread, this for those that do a share of its work.
bool isOver();

// Another script, picture or tick begins. Scripts have a limit of their own.
void renew(uint64_t microseconds = limit);
inline void renewUntil(uint64_t time) {
    end.store(time, std::memory_order_relaxed);
    lost.store(false, std::memory_order_relaxed);
}

}  // namespace patience
