#pragma once

// Codes of the movie format's tags, for example kTagShowFrame.
enum TagCode : int {
#define TAG(code, name, kind, version, place) kTag##name = code,
#include "player/movie/tags.def"
    kTagCodeCount
};
