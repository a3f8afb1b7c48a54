// How scripts tune advanced anti-aliasing, for the movie whose code runs.
#include "api/text/font.h"
#include "api/text/text_renderer.natives.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/aa/antialias_tables.h"
#include "text/classic/aa/glyph_render_context.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

// Each pair ties a name that scripts use to the value kept by the player. The two tables below are
// read in both directions, by enumValue in setters and by enumName in getters, so a value that a
// getter can meet needs a name there.
constexpr Choice<AntialiasColor> kColorTypes[] = {{"dark", kDarkText}, {"light", kLightText}};
constexpr Choice<bool> kLcdDisplays[] = {{"crt", false}, {"lcd", true}};
constexpr Choice<int32_t> kModes[] = {{"off", 0}, {"on", 1}, {"default", Movie::kDefaultAntialiasMode}};

}  // namespace

void TextRendererNatives::setAdvancedAntialiasingTable(NativeCall& call, AbstractClass*, String* fontName,
                                                       String* fontStyle, String* colorType,
                                                       ArrayObject* table) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    Movie& movie = top.currentMovie();
    top.checkNullArgument(fontName, "fontName");
    const uint8_t style = top.enumValue(kFontStyles, "fontStyle", fontStyle);
    const AntialiasColor color = top.enumValue(kColorTypes, "colorType", colorType);
    // A null table changes nothing, but comes after the checks of the other arguments, so a
    // missing font name is still reported. An empty table is not null and passes on a list of no
    // rows.
    if (!table) return;
    // All rows are gathered before the movie gets any, so a wrong entry in the middle throws and
    // leaves the movie's tables as they were.
    Unwound<std::vector<AntialiasRow>> rows;
    for (uint32_t i = 0; i < table->length(); ++i) {
        const Atom row = table->getUintProperty(i);
        // The type is checked before any property of the row is read. The "4" is the position of
        // the table among the script's arguments.
        if (!top.vm().isA(row, CSMSettingsNatives::kClass))
            top.throwArgumentError(ErrorId::kParameterType, "4", "CSMSettings");
        // Reads a public property by name, converts it to a number and narrows it to float.
        const auto read = [&](String* name) {
            return float(call.core.number(top.getPublicProperty(row, name)));
        };
        // Braces evaluate from left to right, so the font size is read first, then the inside and
        // the outside cutoff. The color comes from the call and is the same in each row.
        rows->push_back({read(top.vm().name<"fontSize">()), color, read(top.vm().name<"insideCutoff">()),
                         read(top.vm().name<"outsideCutoff">())});
    }
    setAntialiasTableRows(movie, fontName->toUTF8(), style, std::move(*rows));
}

int32_t TextRendererNatives::get_maxLevel(NativeCall& call, AbstractClass*) {
    return PlayerToplevel::of(call).currentMovie().antialiasMaxLevel;
}

void TextRendererNatives::set_maxLevel(NativeCall& call, AbstractClass*, int32_t value) {
    // Goes through a function, although the getter reads the movie's field directly, so other code
    // should not simply write that field.
    setAntialiasMaxLevel(PlayerToplevel::of(call).currentMovie(), value);
}

String* TextRendererNatives::get_displayMode(NativeCall& call, AbstractClass*) {
    const PlayerToplevel& top = PlayerToplevel::of(call);
    // This setting is kept in the glyph render context found through the player, whereas the mode
    // and the highest level are read from the current movie.
    return top.enumName(kLcdDisplays, "displayMode", getGlyphRenderContext(top.player()).lcdDisplay);
}

void TextRendererNatives::set_displayMode(NativeCall& call, AbstractClass*, String* value) {
    const PlayerToplevel& top = PlayerToplevel::of(call);
    setLcdDisplay(top.player(), top.enumValue(kLcdDisplays, "displayMode", value));
}

String* TextRendererNatives::get_antialiasMode(NativeCall& call, AbstractClass*) {
    const PlayerToplevel& top = PlayerToplevel::of(call);
    // Looks the stored number up in the table the setter uses, so "on" is stored as 1 and read
    // back as "on".
    return top.enumName(kModes, "antialiasMode", top.currentMovie().antialiasMode);
}

void TextRendererNatives::set_antialiasMode(NativeCall& call, AbstractClass*, String* value) {
    const PlayerToplevel& top = PlayerToplevel::of(call);
    setAntialiasMode(top.currentMovie(), top.enumValue(kModes, "antialiasMode", value));
}

}  // namespace ork2
