#pragma once

#include <array>
#include <functional>

#include "fonts/system_fonts.h"
#include "player/movie/character.h"
#include "text/layout/formats.h"

namespace layout {

// The fonts that text lines are set in, for all players of the process. Script thread only.
class EngineFonts {
  public:
    static EngineFonts& get();

    // Finds a font of tag 91 by its name and exactly this style (FontCharacter::Flag); null for none.
    using FindEmbedded = std::function<FontCharacter*(const std::string& name, uint8_t style)>;
    // The first that is found of the names, else, of those installed, the serif one; when there is none, a
    // font that shows boxes and leaves all characters to the fallback fonts.
    const fonts::SfntFont& resolve(const FontDescriptionRecord& description,
                                   const FindEmbedded& findEmbedded);

    fonts::SystemFontCache systemFonts;
    fonts::FallbackFontTable fallbacks{systemFonts};  // for characters that a text's own font lacks

  private:
    EngineFonts();

    struct Boxes : FontCharacter {
        Boxes() : FontCharacter(nullptr, 0, 0) {}
    };
    std::array<Boxes, 4> boxes_;  // by style: letters that other fonts supply have it too
};

// The family for "_sans", "_serif" and "_typewriter"; any other name stays.
std::string_view genericFontFamily(std::string_view name);

}  // namespace layout
