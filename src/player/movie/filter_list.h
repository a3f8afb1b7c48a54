#pragma once

#include <cstdint>

class DisplayObjectFilterList;
class TagReader;

// A filter list on its way from a tag to a display object, which copies it.
class MovieFilters {
  public:
    MovieFilters() = default;
    ~MovieFilters();
    MovieFilters(const MovieFilters&) = delete;
    MovieFilters& operator=(const MovieFilters&) = delete;

    DisplayObjectFilterList* read(TagReader& reader);

  private:
    DisplayObjectFilterList* list_ = nullptr;
};

uint8_t readBlendMode(TagReader& reader);
