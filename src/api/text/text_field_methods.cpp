// TextField: selection, formats and lines.
#include "api/geom/values.h"
#include "api/text/font.h"
#include "api/text/text_field.h"
#include "api/text/text_field.natives.h"
#include "api/text/text_format.h"
#include "player/core/input.h"
#include "player/core/player.h"
#include "player/movie/movie.h"
#include "text/classic/editing/selection.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/script_properties.h"
#include "text/classic/text_hit_test.h"
#include "text/classic/text_insertion.h"
#include "vm2/classes/arrays/array.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using Self = TextFieldObject;

// From the anchor to the caret. Without the focus the saved pair counts.
TextRange selectionOf(const TextField& field) {
    // With the focus, the live selection of the field counts. Otherwise the saved pair is clamped
    // on reading, since the text may have become shorter since it was saved: 3 to 10 in a text of
    // 6 characters reads as 3 to 6.
    if (field.displayObject && field.player.input.focus.object == field.displayObject)
        return {field.selectionStart, field.selectionEnd};
    return {std::clamp(field.savedSelectionStart, 0, field.textLength()),
            std::clamp(field.savedSelectionEnd, 0, field.textLength())};
}

// Whatever sets a selection from script must save it here too, or a field without the focus would
// go on reporting the old one.
void saveSelection(TextField& field, TextRange selection) {
    field.savedSelectionStart = selection.begin;
    field.savedSelectionEnd = selection.end;
}

// The gate for methods that change text or formats: a field with a style sheet refuses them with
// an error. It also brings the layout up to date, so take the field from here before changing it.
TextField& unstyledField(NativeCall& call, const Self* self) {
    if (self->field().styleSheet)
        PlayerToplevel::of(call).throwIllegalOperationError(ErrorId::kHasStyleSheet);
    validateLayout(self->field());
    return self->field();
}

// No begin: all text. No end: one character.
TextRange rangeOf(NativeCall& call, const TextField& field, int32_t begin, int32_t end) {
    // A begin of -1 wins over any end: -1 and 3 still mean all text.
    if (begin == -1) return {0, field.textLength()};
    // The sum is made in 64 bits, because begin may be the greatest int32_t. Begin 4 without an
    // end gives 4 to 5, which a text of 4 characters refuses.
    const int64_t last = end == -1 ? int64_t{begin} + 1 : end;
    // Equal begin and end pass, even at the very end of the text, and give an empty range. Nothing
    // is clamped: indexes out of order or past the text raise a RangeError.
    if (begin < 0 || begin > last || last > field.textLength())
        call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    return {begin, int32_t(last)};
}

// Lays out before comparing, since the layout decides how many lines there are. Valid lines run
// from 0 to lineCount() - 1.
TextField& fieldWithLine(NativeCall& call, const Self* self, int32_t line) {
    TextField& field = self->laidOutField();
    if (line < 0 || line >= field.lineCount()) call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    return field;
}

}  // namespace

// --- Selection

int32_t TextFieldNatives::get_selectionStart(NativeCall&, Self* self) {
    return selectionOf(self->field()).begin;
}

int32_t TextFieldNatives::get_selectionEnd(NativeCall&, Self* self) {
    return selectionOf(self->field()).end;
}

void TextFieldNatives::setSelection(NativeCall&, Self* self, int32_t start, int32_t end) {
    TextField& field = self->laidOutField();
    ::setSelection(field, start, end);
    takeWaitingFormat(field);
    // Saved from the field rather than from the arguments, so that the saved pair agrees with what
    // the field made of them.
    saveSelection(field, {field.selectionStart, field.selectionEnd});
    self->show();
}

void TextFieldNatives::replaceSel(NativeCall& call, Self* self, String* text) {
    PlayerToplevel::of(call).checkNullArgument(text, "text");
    TextField& field = unstyledField(call, self);
    // A field without the focus has its saved selection made live first, because replaceSelection
    // works on the live one. kNoScroll keeps this step from moving the view.
    const TextRange selection = selectionOf(field);
    ::setSelection(field, selection.begin, selection.end, kNoScroll | kTakeFormat);
    replaceSelection(field, text->view());
    // The text has changed under the old pair, so the selection that the replacement left is
    // saved.
    saveSelection(field, {field.selectionStart, field.selectionEnd});
    self->show();
}

void TextFieldNatives::replaceText(NativeCall& call, Self* self, int32_t begin, int32_t end, String* text) {
    PlayerToplevel::of(call).checkNullArgument(text, "text");
    TextField& field = unstyledField(call, self);
    // Read before the text changes and saved as it was afterwards, so a replacement elsewhere does
    // not move the saved selection. Its indexes may then lie past a shortened text; selectionOf
    // clamps them when they are read.
    const TextRange selection = selectionOf(field);
    ::replaceText(field, begin, end, text->view());
    saveSelection(field, selection);
    self->show();
}

// --- Formats

TextFormatObject* TextFieldNatives::getTextFormat(NativeCall& call, Self* self, int32_t begin, int32_t end) {
    // Reading formats is allowed with a style sheet, so unstyledField is not used here.
    const TextRange range = rangeOf(call, self->field(), begin, end);
    TextFormatObject* const made = TextFormatObject::make(PlayerToplevel::of(call));
    made->format = getTextFormatOfRange(self->field(), range.begin, range.end);
    return made;
}

void TextFieldNatives::setTextFormat(NativeCall& call, Self* self, TextFormatObject* format, int32_t begin,
                                     int32_t end) {
    PlayerToplevel::of(call).checkNullArgument(format, "format");
    TextField& field = unstyledField(call, self);
    const TextRange range = rangeOf(call, field, begin, end);
    // The field is shown again only if the call reports a change.
    if (setTextFormatOfRange(field, format->format, range.begin, range.end)) self->show();
}

TextFormatObject* TextFieldNatives::getNewTextFormat(NativeCall& call, Self* self) {
    TextFormatObject* const made = TextFormatObject::make(PlayerToplevel::of(call));
    // The leading :: is needed here and in similar calls: without it the name would find the
    // member function itself, not the function of classic text.
    made->format = ::getNewTextFormat(self->field());
    return made;
}

// New text formats are refused as well while the field has a style sheet, although no present text
// would change.
void TextFieldNatives::setNewTextFormat(NativeCall& call, Self* self, TextFormatObject* format) {
    PlayerToplevel::of(call).checkNullArgument(format, "format");
    ::setNewTextFormat(unstyledField(call, self), format->format);
    self->show();
}

bool TextFieldNatives::isFontCompatible(NativeCall& call, ClassClosure*, String* fontName,
                                        String* fontStyle) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(fontName, "fontName");
    const uint8_t style = top.enumValue(kFontStyles, "fontStyle", fontStyle);
    const Movie& movie = top.currentMovie();
    const std::string name = fontName->toUTF8();
    // The movie's own font counts only if it has glyphs; one without them still leaves the
    // registered fonts to be tried. Those are searched for classic fonts alone, so a registered
    // CFF font of the same name does not make the answer true.
    const FontCharacter* const own = movie.findFont(name.c_str(), style, false);
    return (own && own->glyphCount > 0) ||
           findRegisteredFont(top, name.c_str(), style, FontTechnique::kClassic);
}

// --- Lines and paragraphs

int32_t TextFieldNatives::get_lineCount(NativeCall&, Self* self) {
    return self->laidOutField().lineCount();
}

// The index is passed on unchecked, unlike the line numbers below, which go through fieldWithLine
// and raise a RangeError.
int32_t TextFieldNatives::lineOfChar(NativeCall&, Self* self, int32_t index) {
    return self->laidOutField().lineOfChar(index);
}

int32_t TextFieldNatives::lineStart(NativeCall& call, Self* self, int32_t line) {
    return fieldWithLine(call, self, line).lineStart(line);
}

int32_t TextFieldNatives::lineLength(NativeCall& call, Self* self, int32_t line) {
    return fieldWithLine(call, self, line).lineLength(line);
}

String* TextFieldNatives::lineText(NativeCall& call, Self* self, int32_t line) {
    return call.core.newString(fieldWithLine(call, self, line).lineText(line));
}

int32_t TextFieldNatives::getFirstCharInParagraph(NativeCall&, Self* self, int32_t index) {
    return self->laidOutField().getFirstCharInParagraph(index);
}

int32_t TextFieldNatives::getParagraphLength(NativeCall&, Self* self, int32_t index) {
    return self->laidOutField().getParagraphLength(index);
}

Atom TextFieldNatives::getLineMetrics(NativeCall& call, Self* self, int32_t line) {
    // No range check is needed before the call: a line that does not exist yields no metrics, and
    // that raises the RangeError.
    const std::optional<PixelLineMetrics> found = ::getLineMetrics(self->laidOutField(), line);
    if (!found) call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    const std::pair<const char*, double> values[] = {
        {"x", found->x},           {"width", found->width},     {"height", found->height},
        {"ascent", found->ascent}, {"descent", found->descent}, {"leading", found->leading}};
    ScriptObject* const metrics = call.toplevel().newObject();
    for (const auto& [name, value] : values)
        metrics->setAtomProperty(call.core.internStringUTF8(name)->atom(), call.core.doubleToAtom(value));
    return metrics->atom();
}

ScriptObject* TextFieldNatives::getCharBoundaries(NativeCall& call, Self* self, int32_t index) {
    // The box is in twips, 20 to a pixel: an xmin of 40 and a width of 200 become 2 and 10. A
    // character without a box gives null, not an error.
    const std::optional<Rect> box = ::getCharBoundaries(self->laidOutField(), index);
    return box ? newRectangle(PlayerToplevel::of(call), twipsToPixels(box->xmin), twipsToPixels(box->ymin),
                              twipsToPixels(box->width()), twipsToPixels(box->height()))
               : nullptr;
}

int32_t TextFieldNatives::getLineIndexAtPoint(NativeCall&, Self* self, double x, double y) {
    return ::getLineIndexAtPoint(self->laidOutField(), x, y);
}

int32_t TextFieldNatives::getCharIndexAtPoint(NativeCall&, Self* self, double x, double y) {
    return ::getCharIndexAtPoint(self->laidOutField(), x, y);
}

// --- For the rich text of the class's script

void TextFieldNatives::exchangeRichTextBy(NativeCall& call, ClassClosure*, ClassClosure* copy,
                                          ClassClosure* paste) {
    // The pair is kept once per toplevel, not per field, so a later call replaces both functions
    // for all fields there.
    RichTextExchange& exchange = PlayerToplevel::of(call).state<RichTextExchange>();
    exchange.copy = copy;
    exchange.paste = paste;
}

ArrayObject* TextFieldNatives::formatRunEnds(NativeCall& call, Self* self, int32_t begin, int32_t end) {
    ArrayObject* const ends = ArrayObject::make(call.toplevel());
    Unwound<std::vector<TextRange>> runs(self->field().formatRuns(begin, end));
    // Just the ends are handed over; where each run begins is not part of the result.
    for (const TextRange& run : *runs) ends->push(call.core.intToAtom(run.end));
    return ends;
}

void TextFieldNatives::insertTyped(NativeCall&, Self* self, String* text) {
    // Inserts as the user's typing would, marked by kUser. Unlike replaceSel, this path does not
    // refuse a field with a style sheet and does not save the selection.
    insertText(self->laidOutField(), text->view(), TextSource::kUser);
}

}  // namespace ork2
