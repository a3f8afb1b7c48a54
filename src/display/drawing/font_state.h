#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "display/drawing/engine_font.h"
#include "player/movie/character.h"

struct AntialiasTable;

// What has been worked out about a font of a movie, each thing when it was first needed. Script thread only.
struct FontState : CharacterAttachment {
    static FontState& of(FontCharacter& font) {
        if (!font.attachment) font.attachment = std::make_unique<FontState>();
        return static_cast<FontState&>(*font.attachment);
    }

    using KerningTable = std::unordered_map<uint32_t, int16_t>;  // by code << 16 | next code
    std::optional<KerningTable> kerning;
    uint32_t hash = 0;
    const AntialiasTable* cachedAntialiasTable = nullptr;
    std::unique_ptr<EngineFont> engineFont;
};
