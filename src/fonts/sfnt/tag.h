#pragma once

#include <cstdint>

namespace fonts {

// Four letters that name a table, script, language, feature or baseline.
using Tag = uint32_t;

constexpr Tag tag(const char (&letters)[5]) {
    return Tag(letters[0]) << 24 | Tag(letters[1]) << 16 | Tag(letters[2]) << 8 | Tag(letters[3]);
}

constexpr Tag kDefaultScript = tag("DFLT"), kDefaultLanguage = tag("dflt");

}  // namespace fonts
