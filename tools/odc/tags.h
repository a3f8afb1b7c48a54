#pragma once

// The codes of movie tags by name.
namespace odc::tag {

enum Code : int {
#define TAG(code, name, kind, version, place) name = code,
#include "player/movie/tags.def"
};

}  // namespace odc::tag
