#include <cstring>

#include "player/movie/character.h"

std::string FontCharacter::nameText() const {
    if (fontName) return fontName;
    if (!name) return {};
    // A NUL among the bytes ends the name.
    auto* text = reinterpret_cast<const char*>(name + 1);
    return {text, strnlen(text, name[0])};
}
