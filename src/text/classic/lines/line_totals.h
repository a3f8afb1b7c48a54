#pragma once

#include <cstdint>
#include <vector>

// The sum or the greatest of something in the lines up to each, as far as it has been asked for. What is
// added to a long text changes nothing of the lines before it, so a log can grow and be asked after each.
template <class T>
class LineTotals {
  public:
    // `add(total, line)` takes in one more.
    template <class Add>
    T upTo(int32_t count, Add add) {
        for (auto line = static_cast<int32_t>(totals_.size()); line < count; ++line)
            totals_.push_back(add(totals_.empty() ? T() : totals_.back(), line));
        return count > 0 ? totals_[count - 1] : T();
    }
    void forgetFrom(int32_t line) {
        if (line < std::ssize(totals_)) totals_.resize(line);
    }

  private:
    std::vector<T> totals_;
};
