#pragma once

#include "display/placement_record.h"
#include "player/movie/filter_list.h"
#include "player/movie/tag_reader.h"

class Movie;
class Timeline;

// What a placement tag asks for. The record is good as long as this lives.
struct PlacementTag {
    void read(Movie& movie, int code, TagReader& body);

    PlacementRecord record;
    bool importFailed = false;  // that of the character

  private:
    void readCharacter(const Movie& movie, TagReader& body);
    void readFields(Movie& movie, uint32_t flags, TagReader& body);

    MovieFilters filters_;
};

// The depth that a placement or removal is about, and how many more objects are there after it, at most.
// Other tags change nothing.
struct DepthChange {
    uint16_t depth = 0;
    int32_t added = 0;
};
DepthChange depthChangeOf(int code, TagReader body);

void placeObject(Timeline& timeline, int code, TagReader& body);
void removeObject(Timeline& timeline, int code, TagReader& body);
