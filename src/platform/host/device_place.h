#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace host {

// A device by its name, and by how many of the same name come before it. Lists of devices have it at
// different numbers: the system's changes when others are plugged in or out, and each player has its own.
struct DevicePlace {
    // -1: it is not there now. Of too few with its name it is the last.
    int in(const std::vector<std::string>& names) const {
        int found = -1;
        for (size_t i = 0, seen = 0; i < names.size() && seen <= namesakes; ++i) {
            if (names[i] != name) continue;
            found = int(i);
            ++seen;
        }
        return found;
    }
    auto operator<=>(const DevicePlace&) const = default;

    std::string name;
    size_t namesakes;
};

}  // namespace host
