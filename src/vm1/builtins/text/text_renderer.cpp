/*
 * Lets scripts read and set the anti-aliasing mode, the highest level and the tables of cutoffs,
 * which belong to a movie, and the display mode, which belongs to the whole player. Natives check
 * or convert their arguments and pass the values to the text code; without a movie those that need
 * one do nothing. setTable is the longest path: it reads an array of script objects into rows and
 * hands them over in one go.
 */
#include <algorithm>
#include <functional>
#include <memory>
#include <string>

#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/aa/antialias_tables.h"
#include "text/classic/aa/glyph_render_context.h"
#include "vm1/builtins/native_call.h"
#include "vm1/ork1_machine.h"

// TextRenderer: how scripts tune advanced anti-aliasing, for the movie whose code runs.
namespace {

void readNumber(Ork1Machine& machine, Ork1Object* object, const char* name, float* out) {
    Ork1Atom value;
    // A member that is missing or no number leaves *out alone, so the row keeps its default. Texts
    // such as "12" are not converted.
    if (machine.getMemberByName(object, name, &value) && value.isNumber()) *out = float(value.number());
}

void setTable(Ork1NativeCall& call) {
    constexpr std::string_view kStyles[] = {"normal", "bold", "italic", "bolditalic"};
    Ork1Machine& machine = call.machine();
    Movie* movie = call.player.currentMovie;
    // The fourth argument is tested first: if it is an object, the three before it exist and can
    // be read directly.
    if (!movie || !call.argument(3).isObject() ||
        !std::all_of(call.arguments, call.arguments + 3, std::mem_fn(&Ork1Atom::isText)))
        return;
    const std::string name = bytesOf(machine, call.arguments[0]);
    // An unknown style is found at the end, index 4, and 4 % 4 makes it 0, "normal"; "italic"
    // gives 2.
    const uint32_t style =
        (std::ranges::find(kStyles, bytesOf(machine, call.arguments[1])) - kStyles) % std::size(kStyles);
    // Any text but "light" means dark text.
    const AntialiasColor color = bytesOf(machine, call.arguments[2]) == "light" ? kLightText : kDarkText;
    Ork1Object* table = call.arguments[3].object();
    std::vector<AntialiasRow> rows;
    // The length comes from the script and may be huge, so the loop also ends when the script's
    // time is up. The rows read until then are still set.
    for (int32_t i = 0, count = table->getLength(); i < count && !machine.isOutOfTime(); ++i) {
        Ork1Atom element;
        if (!machine.getMemberOrVariable(table, machine.indexName(i), &element) || !element.isObject())
            continue;
        // Made after the checks, so elements that are no objects leave no empty row behind.
        AntialiasRow& row = rows.emplace_back(AntialiasRow{.colorType = color});
        readNumber(machine, element.object(), "fontSize", &row.fontSize);
        readNumber(machine, element.object(), "insideCutoff", &row.insideCutoff);
        readNumber(machine, element.object(), "outsideCutoff", &row.outsideCutoff);
    }
    setAntialiasTableRows(*movie, name, style, std::move(rows));
}

void construct(Ork1NativeCall& call) {
    // Apart from dropping `this`, the constructor is setTable with the same four arguments.
    call.thisValue = Ork1Atom::undefined();
    setTable(call);
}

void getMode(Ork1NativeCall& call) {
    const Movie* movie = call.player.currentMovie;
    if (!movie) return;
    const int32_t mode = movie->antialiasMode;
    // A mode that is neither 1 nor the default reads as "off".
    call.result = call.machine().text(mode == 1                              ? "on"
                                      : mode == Movie::kDefaultAntialiasMode ? "default"
                                                                             : "off");
}

void setMode(Ork1NativeCall& call) {
    const std::string mode = bytesOf(call.machine(), call.argument(0));
    // The movie of the call's clip goes first; the current movie serves when there is no clip.
    Movie* movie = call.clip ? call.clip->movie : call.player.currentMovie;
    // "on" gives 1 and any other text but "default" gives 0, so unknown words switch the mode off.
    if (movie) setAntialiasMode(*movie, mode == "default" ? Movie::kDefaultAntialiasMode : mode == "on");
}

void getMaxLevel(Ork1NativeCall& call) {
    if (const Movie* movie = call.player.currentMovie)
        call.result = call.machine().integer(movie->antialiasMaxLevel);
}

void setMaxLevel(Ork1NativeCall& call) {
    // The fraction is cut off: 7.9 gives 7. The conversion is done before the movie is looked up,
    // as it may run a script.
    const int32_t level = truncToInt(call.machine().toNumber(call.argument(0)));
    if (Movie* movie = call.player.currentMovie) setAntialiasMaxLevel(*movie, level);
}

void getDisplayMode(Ork1NativeCall& call) {
    call.result = call.machine().text(getGlyphRenderContext(call.player).lcdDisplay ? "lcd" : "crt");
}

void setDisplayMode(Ork1NativeCall& call) {
    if (call.argumentCount != 1 || !call.arguments[0].isText()) return;
    // Every text but "crt" selects LCD.
    setLcdDisplay(call.player, bytesOf(call.machine(), call.arguments[0]) != "crt");
}

constexpr Ork1NativeMethod kMethods[] = {{0, construct},       {1, setTable},       {2, getMode},
                                         {3, setMode},         {4, getMaxLevel},    {5, setMaxLevel},
                                         {10, getDisplayMode}, {11, setDisplayMode}};

}  // namespace

// Two class numbers share one method table, so a change to it shows in both.
const Ork1NativeClass textRendererClass{2150, kMethods};
const Ork1NativeClass textRendererAliasClass{2151, kMethods};
