#pragma once

#include <algorithm>
#include <string>
#include <vector>

// A device by its place in the system's list. That changes when others are plugged in or out, so the name has
// to be right as well.
class DevicePlace {
  public:
    DevicePlace(int index, const std::vector<std::string>& names)
        : index_(index), name_(size_t(index) < names.size() ? names[size_t(index)] : "") {}

    int in(const std::vector<std::string>& names) const {  // no place at all: it is not there now
        const bool isWhereItWas = size_t(index_) < names.size() && names[size_t(index_)] == name_;
        return isWhereItWas ? index_ : int(std::ranges::find(names, name_) - names.begin());
    }

  private:
    int index_;
    std::string name_;
};
