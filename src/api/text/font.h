// Fonts as scripts list them, and those that they have registered for all movies of their security domain.
#pragma once

#include <string_view>

#include "api/integration/toplevel.h"

struct FontCharacter;

namespace ork2 {

// The bits of FontCharacter::flags.
inline constexpr Choice<uint8_t> kFontStyles[] = {
    {"regular", 0}, {"bold", 1}, {"italic", 2}, {"boldItalic", 3}};

class FontObject final : public ScriptObject {
  public:
    FontObject(VTable* vtable, ScriptObject* prototype);  // takes the font that its class is linked to

    void setCharacter(FontCharacter* font);

    // Either, or neither.
    FontCharacter* character = nullptr;
    Member<String> deviceFamily;

  private:
    Member<Movie> movie_;  // owns the character
};

enum class FontTechnique { kClassic, kCff };
FontCharacter* findRegisteredFont(PlayerToplevel& top, const char* name, uint8_t style,
                                  FontTechnique technique);

}  // namespace ork2
