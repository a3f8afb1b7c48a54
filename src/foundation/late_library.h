#pragma once

#include <string>
#include <vector>

// Shared libraries that the program loads when it first calls one of their functions, because loading them
// costs more time than all else that a small movie needs. zindo_late_libraries in CMake makes such functions.
//
// Where a library is missing, all its functions answer 0, or -1 if CMake says so, and do nothing else. So
// whoever calls them must take that answer to the first call for a failure. They are for libraries that
// belong to the player; what it can do without is opened where it is used, like libavcodec.

struct MissingLibrary {
    std::string name;  // in the system's words
    bool isExtra;      // the player can do without it: a line in the log is enough
};

// What could not be loaded since the last call. Each library comes once.
std::vector<MissingLibrary> takeMissingLibraries();

// For whoever opens one itself.
void reportMissingExtra(std::string name);
