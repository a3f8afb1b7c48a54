#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace peer {

// Owns objects under numbers of its choice, from 2 up. A number that has been freed comes again only after
// all others: a late packet must not find a new owner.
template <typename T>
class IdTable {
  public:
    uint32_t add(std::shared_ptr<T> object) {
        do ++lastId_;
        while (lastId_ < kFirstId || objects_.contains(lastId_));
        objects_.emplace(lastId_, std::move(object));
        return lastId_;
    }
    void remove(uint32_t id) { objects_.erase(id); }

    T* find(uint64_t id) const {
        const auto found = objects_.find(id);
        return found == objects_.end() ? nullptr : found->second.get();
    }
    size_t size() const { return objects_.size(); }

    // A copy, for walks in which the table may change.
    std::vector<std::shared_ptr<T>> all() const {
        std::vector<std::shared_ptr<T>> copy;
        for (const auto& entry : objects_) copy.push_back(entry.second);
        return copy;
    }

  private:
    static constexpr uint32_t kFirstId = 2;

    std::map<uint64_t, std::shared_ptr<T>> objects_;
    uint32_t lastId_ = 0;
};

}  // namespace peer
