#pragma once

#include <cstdint>

namespace ork2 {

// Since when the player's library has a definition. Movies of all versions share one library, but code of
// older ones does not find what came later: it may use such a name for something of its own.
enum class Since : uint8_t { kAlways, kVersion10 };

// Whose code a KOB file is: one of the program's own libraries, or that of a movie, old before version 10. An
// old one may be a part of a newer movie, which has loaded it into its own domain, with tweens or components.
// It has to reach all members of what it is handed; only what it defines itself is bound as in its version.
enum class CodeOf : uint8_t { kLibrary, kMovie, kOldMovie, kOldPart };

}  // namespace ork2
