#pragma once

#include <optional>

#include "fonts/unicode/unicode.h"

namespace fonts {

// Atoms are what a cut leaves whole: a letter with its marks, a syllable of Hangul or of an Indic script. Is
// shown the characters of a text one after the other.
class AtomFinder {
  public:
    bool beginsWith(std::optional<char32_t> code);  // none: what stands there is no character

  private:
    GraphemeClass before_ = GraphemeClass::kControl;
    Script viramaScript_ = Script::kUnresolved;
};

}  // namespace fonts
