#pragma once

#include "display/placement_record.h"
#include "player/movie/filter_list.h"

class MovieThread;
class TagReader;
class TimelineThread;

// What a placement tag asks for. The record is good as long as this lives.
struct PlacementTag {
    void read(MovieThread& movie, int code, TagReader& body);

    PlacementRecord record;
    bool importFailed = false;  // that of the character

  private:
    void readCharacter(const MovieThread& movie, TagReader& body);
    void readFields(MovieThread& movie, uint32_t flags, TagReader& body);

    MovieFilters filters_;
};

void placeObject(TimelineThread& timeline, int code, TagReader& body);
void removeObject(TimelineThread& timeline, int code, TagReader& body);
