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

    // Null as long as no filters exist: the reader then just passes over the list.
    DisplayObjectFilterList* read(TagReader& reader);

  private:
    DisplayObjectFilterList* list_ = nullptr;
};

uint8_t readBlendMode(TagReader& reader);
