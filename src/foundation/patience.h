#pragma once

#include <cstdint>

// How long a movie may keep its user waiting: the clock of all loops in the engines whose length movies
// decide, as painting and setting text. (Natives ask their script machine.) Script thread only.
//
//     while (...) {
//         if (patience::isLost()) return;  // as if there were nothing more to do
namespace patience {

inline uint64_t limit = 15'000'000;  // microseconds, as for scripts
inline uint32_t questions = 0;
inline bool lost = false, renewed = false;

bool look();

// Also when the user wants to close the window. Costs a few instructions; the clock is read now and then.
inline bool isLost() {
    return lost || (++questions % 64 == 0 && look());
}

// Another script, picture or tick begins.
inline void renew() {
    lost = false;
    renewed = true;
}

}  // namespace patience
