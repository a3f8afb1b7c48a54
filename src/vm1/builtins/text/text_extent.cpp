/*
 * Finds out how much room a text needs by laying it out in a temporary text field and reading the
 * sizes back. getTextExtent chooses the way by version: below 7 a field that is never placed, from
 * 7 on one placed briefly in the clip of the running code, which adds embedded fonts, wrapping and
 * the metrics of a line. Scripts get a new object with the lengths, in whole numbers below version
 * 8. An empty text measures zero throughout.
 */
#include <algorithm>
#include <cmath>
#include <optional>
#include <string>

#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/drawing/embedded_font.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/script_properties.h"
#include "text/classic/script_text_format.h"
#include "text/classic/set_text.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"
#include "vm1/builtins/native_call.h"
#include "vm1/builtins/text/text_field_class.h"
#include "vm1/builtins/text/text_format_class.h"
#include "vm1/code_place.h"
#include "vm1/guest_movies.h"
#include "vm1/ork1_machine.h"

// TextFormat.getTextExtent: the room that a text needs, found by setting it in a field that nobody sees.
namespace {

struct Extent {
    // All zero also stands for a text that could not be measured.
    double width = 0, height = 0, ascent = 0, descent = 0;  // pixels
};

bool isEmbedded(const Movie& movie, const TextFormatRecord& record, int version) {
    const char* name = record.name(version).c_str();
    const FontCharacter* font = movie.findFont(name, static_cast<uint8_t>(record.styleFlags), false);
    // A font entry without glyphs merely names a font and doesn't count as embedded; an export
    // under that name does. An empty name fails before either is looked at.
    return *name && (movie.findExport(name) || (font && font->glyphCount));
}

// Fonts that a movie has for its static texts lack most: beside them, fields use the device's.
bool hasLetters(const TextField& field, const TextFormatRecord& record, const std::string& text) {
    const std::optional<EmbeddedFont> font = findEmbeddedFont(field, record);
    return font && std::ranges::all_of(bytesToCodes(text, field.movieVersion()), [&](char16_t code) {
               // Codes below the space, such as line breaks, draw nothing and need no glyph. One
               // other character without a glyph is enough to send the whole text to the device's
               // fonts.
               return code < u' ' || font->glyphIndexOfChar(code) != EmbeddedFont::kNoGlyph;
           });
}

Extent measureInClip(Ork1Machine& machine, DisplayObject& clip, const ScriptTextFormat& format,
                     const std::string& text, int32_t wrapWidth) {
    constexpr int32_t kDepth = 0x104000, kHeight = 100;
    // The field really is a child of the clip for a while, so each way out after this must take it
    // away again. Without a wrap width it is 1 wide, which breaks no lines because word wrap is
    // then off.
    TextField* field =
        placeEmptyField(clip, machine.makeName("tempMetrics"), kDepth, wrapWidth ? wrapWidth : 1, kHeight);
    if (!field) return {};
    field->tellsRoom = true;
    TextFormatRecord record;
    format.applyToRecord(&record, machine.version());
    const Movie &own = *field->movie(), &main = mainMovieSeenFrom(clip.timeline, machine.player);
    // A font in the main movie is enough by itself. One found only in the clip's own movie must
    // also have the letters of this text.
    field->setFlag(TextField::kUseOutlines,
                   isEmbedded(main, record, machine.version()) ||
                       (isEmbedded(own, record, machine.version()) && hasLetters(*field, record, text)));
    field->setFlag(TextField::kWordWrap, wrapWidth != 0);
    // Set before the text, so that the text put in next takes on this format.
    setNewTextFormat(*field, format);
    setText(*field, text, false);

    // Ascent and descent are those of the first line, even when the text has several.
    const LineMetrics line = computeLineMetrics(*field, 0);
    const Extent extent{toPixels(*field, getTextWidth(*field)),
                        double(getTextHeight(*field)) / kTwipsPerPixel, toPixels(*field, line.ascent),
                        toPixels(*field, line.descent)};
    // Everything needed has been copied into extent by now; the field is not read after this.
    clip.removeChildAtDepth(kDepth);
    return extent;
}

// Older movies: in the device's fonts, and without wrapping.
Extent measureAlone(Ork1Machine& machine, Movie& movie, const ScriptTextFormat& format,
                    const std::string& text) {
    TextFormatRecord record;
    format.applyToRecord(&record, machine.version());
    // Never put on a display list, so there is nothing to remove; the garbage collector takes it
    // back. Ascent and descent stay 0 this way.
    auto* field = gcNew<TextField>(machine.player.gc, 0, movie, record);
    if (!field) return {};
    setText(*field, text, false);
    return {double(getTextWidth(*field)), double(getTextHeight(*field)) / kTwipsPerPixel};
}

}  // namespace

void getTextExtent(Ork1NativeCall& call) {
    constexpr double kGutters = 4;
    Ork1Machine& machine = call.machine();
    const ScriptTextFormat* format = textFormatOf(call.thisValue);
    // Without a format in this, or without a text, the result is left unset, and not an object
    // full of zeros.
    if (!format || call.argument(0).isUndefined() || call.argument(0).isNull()) return;
    const std::string text = bytesOf(machine, call.arguments[0]);
    const int32_t wrapWidth = machine.toInt32(call.argument(1));

    Timeline& clip = CodePlace(machine, call.clip).clip;
    Extent extent;
    if (!text.empty() && machine.version() < 7) {
        extent = measureAlone(machine, *clip.movie, *format, text);
    } else if (!text.empty() && clip.displayObject) {
        extent = measureInClip(machine, *clip.displayObject, *format, text, wrapWidth);
    }
    if (machine.version() < 8) {
        // Cuts before the gutters are added: a width of 12.75 becomes 12 in version 7 and gives a
        // field width of 16, while version 8 gives 16.75.
        for (double* const length : {&extent.width, &extent.height, &extent.ascent, &extent.descent})
            *length = std::trunc(*length);
    }

    Ork1Object* const result = machine.newPlainObject();
    if (!result) return;
    call.result = machine.objectAtom(result);
    result->setNumberMemberByName("width", extent.width);
    result->setNumberMemberByName("height", extent.height);
    if (machine.version() < 7) return;
    // A wrap width is already the width of the field and gets no gutters; the text's own width
    // needs them.
    const double fieldWidth = wrapWidth ? wrapWidth : extent.width + kGutters;
    // Nothing to show needs no field: 0, and not the bare gutters of 4.
    result->setNumberMemberByName("textFieldWidth", extent.width ? fieldWidth : 0);
    result->setNumberMemberByName("textFieldHeight", extent.height ? extent.height + kGutters : 0);
    result->setNumberMemberByName("ascent", extent.ascent);
    result->setNumberMemberByName("descent", extent.descent);
}
