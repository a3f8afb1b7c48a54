#pragma once

#include <cstdio>
#include <ctime>
#include <string>

// Prints one measure: what it took here and in the peer, both in the same unit, and the ratio. bench/all
// shows these lines. A goal is the ratio that is not to be exceeded; 0: nobody has set one.
inline void printRatio(const std::string& name, double ours, double theirs, double goal = 0) {
    std::printf("%-46s %10.2f %10.2f  ratio %5.2f", name.c_str(), ours, theirs, ours / theirs);
    if (goal > 0) std::printf("  goal %.2f%s", goal, ours / theirs > goal ? "  MISSED" : "");
    std::puts("");
    std::fflush(stdout);
}

inline double cpuMilliseconds() {  // of this thread
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return double(now.tv_sec) * 1e3 + double(now.tv_nsec) / 1e6;
}
