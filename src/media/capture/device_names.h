#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/host/device_place.h"

// The devices that scripts can choose from. One that comes later takes the number of one that has gone, else
// the next.
class DeviceNames {
  public:
    // Only the first question of a movie waits for what there is now; later ones may come in each frame.
    const std::vector<std::string>& update(std::vector<std::string> (*search)(bool afresh)) {
        const std::vector<std::string>& found = found_.emplace(search(!found_));
        for (const std::string& name : found) {
            if (std::ranges::count(names_, name) >= std::ranges::count(found, name)) continue;
            const auto gone = std::ranges::find_if(names_, [&](const std::string& known) {
                return std::ranges::count(found, known) < std::ranges::count(names_, known);
            });
            if (gone == names_.end()) {
                names_.push_back(name);
            } else {
                *gone = name;
            }
        }
        return names_;
    }
    host::DevicePlace at(int index) const {
        const std::string& name = names_[size_t(index)];
        return {name, size_t(std::count(names_.begin(), names_.begin() + index, name))};
    }
    int indexOf(const host::DevicePlace& place) const { return place.in(names_); }

    // The number of the one that the user has chosen, else of the first that is there.
    int chosenIndex(const std::string& chosen) const {
        auto found = std::ranges::find(names_, chosen);
        if (found == names_.end() || !isThere(chosen)) {
            found = std::ranges::find_if(names_, [&](const std::string& name) { return isThere(name); });
        }
        return int(found - names_.begin());
    }
    // The number of the default device of a movie, which has `clients`. It stays the same while it is there
    // and in use; but one that the user has chosen and the movie had before takes over when it comes back.
    template <class Client>
    int defaultIndex(const std::vector<std::unique_ptr<Client>>& clients, const std::string& chosen) const {
        for (const auto& each : clients) {
            const host::DevicePlace& place = each->device().place;
            const bool isKept = each->hasAnybody() || place.name == chosen;
            if (each->createdAsDefault && isKept && isThere(place.name)) return indexOf(place);
        }
        return chosenIndex(chosen);
    }

  private:
    // While there is none at all, each may come back.
    bool isThere(const std::string& name) const {
        return found_->empty() || std::ranges::find(*found_, name) != found_->end();
    }

    std::vector<std::string> names_;
    std::optional<std::vector<std::string>> found_;  // by the system, last
};
