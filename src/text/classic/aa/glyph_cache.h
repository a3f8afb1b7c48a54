#pragma once

#include <cstddef>
#include <list>
#include <memory>
#include <string_view>
#include <unordered_map>

// Keeps what was asked for last, up to a number of bytes. What it drops lives on while somebody holds it.
// Keys are compared by their bytes, so they must have no padding. It takes no lock.
template <class Key, class Value>
class GlyphHashCache {
  public:
    explicit GlyphHashCache(size_t byteLimit) : byteLimit_(byteLimit) {}

    std::shared_ptr<const Value> lookup(const Key& key) {  // null: it is not there
        const auto found = index_.find(bytesOf(key));
        if (found == index_.end()) return nullptr;
        entries_.splice(entries_.begin(), entries_, found->second);
        return found->second->value;
    }

    // After a lookup that has missed. What is larger than the whole cache stays out.
    void insert(const Key& key, std::shared_ptr<const Value> value, size_t bytes) {
        bytes += sizeof(Entry);
        if (bytes > byteLimit_) return;
        entries_.push_front({key, std::move(value), bytes});
        index_.emplace(bytesOf(entries_.front().key), entries_.begin());
        for (bytesUsed_ += bytes; bytesUsed_ > byteLimit_; entries_.pop_back()) {
            bytesUsed_ -= entries_.back().bytes;
            index_.erase(bytesOf(entries_.back().key));
        }
    }

  private:
    struct Entry {
        Key key;
        std::shared_ptr<const Value> value;
        size_t bytes;
    };
    static std::string_view bytesOf(const Key& key) {
        return {reinterpret_cast<const char*>(&key), sizeof key};
    }

    const size_t byteLimit_;
    size_t bytesUsed_ = 0;
    std::list<Entry> entries_;  // the newest first
    std::unordered_map<std::string_view, typename std::list<Entry>::iterator> index_;
};
