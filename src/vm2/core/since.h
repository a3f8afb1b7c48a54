#pragma once

#include <cstdint>

namespace ork2 {

// Since when the player's library has a definition. Movies of all versions share one library, but code of
// older ones does not find what came later: it may use such a name for something of its own.
enum class Since : uint8_t { kAlways, kVersion10 };

}  // namespace ork2
