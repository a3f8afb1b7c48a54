#pragma once

#include <optional>

#include "fonts/unicode/unicode.h"

namespace fonts {

// Atoms are what a cut leaves whole: a letter with its marks, a syllable of Hangul or of an Indic script, an
// emoji with all that it is joined from. Is shown the characters of a text one after the other.
class AtomFinder {
  public:
    bool beginsWith(std::optional<char32_t> code);  // none: what stands there is no character

  private:
    bool continuesEmoji(char32_t code);

    GraphemeClass before_ = GraphemeClass::kControl;
    Script viramaScript_ = Script::kUnresolved;
    bool isInEmoji_ = false, flagIsOpen_ = false, afterJoiner_ = false;
};

}  // namespace fonts
