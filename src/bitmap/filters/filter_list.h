#pragma once

#include <memory>
#include <vector>

#include "bitmap/filters/filter.h"

class TagReader;

// The filters of a display object, in the order in which they work. A copy of the list has clones of them.
class DisplayObjectFilterList {
  public:
    DisplayObjectFilterList() = default;
    DisplayObjectFilterList(const DisplayObjectFilterList& other) { assign(other); }
    DisplayObjectFilterList& operator=(const DisplayObjectFilterList&) = delete;

    void read(TagReader& reader);  // appends a movie's list; what its tag lacks counts as 0
    void append(std::unique_ptr<BitmapFilter> filter) { filters_.push_back(std::move(filter)); }
    void assign(const DisplayObjectFilterList& other);
    void clear() { filters_.clear(); }
    bool equals(const DisplayObjectFilterList& other) const;
    bool readsBitmaps() const;     // other than the source: equal filters may give other pixels later
    bool countFromCorner() const;  // of the picture: a part of that would look otherwise

    bool empty() const { return filters_.empty(); }
    size_t size() const { return filters_.size(); }
    const BitmapFilter& operator[](size_t i) const { return *filters_[i]; }

    // As those of one filter, for all of them. `picture` is filtered as a whole.
    Rect generateFilterRect(Rect picture, int32_t unit, FilterScale scale) const;
    Rect influence(Rect changed, FilterScale scale) const;

  private:
    std::vector<std::unique_ptr<BitmapFilter>> filters_;
};
