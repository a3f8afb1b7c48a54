/*
 * Carries formats between scripts and the cells of a field. To read a range, each run of like
 * cells becomes a format with all properties set, and `keepCommon` unsets those in which the runs
 * differ. To write one, the set properties are laid over a copy of each cell's own formats, the
 * field interns the results, and the cells take their indexes; the lines are then laid out again.
 * The format for new text is kept apart, in the field's defaults, and goes through the same
 * conversions.
 */
#include "text/classic/script_text_format.h"

#include <algorithm>
#include <cmath>

#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/lines/scrolling.h"
#include "text/classic/link_writers.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

namespace {

// Reading, comparing and applying all loop over this table, so a style entered here takes part in
// all three.
constexpr struct {
    std::optional<bool> ScriptTextFormat::*property;
    uint32_t flag;
} kStyles[] = {{&ScriptTextFormat::bold, TextFormatRecord::kBold},
               {&ScriptTextFormat::italic, TextFormatRecord::kItalic},
               {&ScriptTextFormat::underline, TextFormatRecord::kUnderline},
               {&ScriptTextFormat::kerning, TextFormatRecord::kKerning}};

// The same for lengths: whole pixels on the script's side, twips in the paragraph.
constexpr struct {
    std::optional<int32_t> ScriptTextFormat::*pixels;
    int32_t ParagraphFormat::*twips;
} kLengths[] = {{&ScriptTextFormat::leftMargin, &ParagraphFormat::leftMargin},
                {&ScriptTextFormat::rightMargin, &ParagraphFormat::rightMargin},
                {&ScriptTextFormat::indent, &ParagraphFormat::indent},
                {&ScriptTextFormat::blockIndent, &ParagraphFormat::blockIndent},
                {&ScriptTextFormat::leading, &ParagraphFormat::leading}};

}  // namespace

int32_t roundedForFormat(double number) {
    // In the usual rounding mode halves go to the even neighbour: 2.5 becomes 2, and 3.5 becomes
    // 4.
    return doubleToInt32(std::nearbyint(number));
}

int32_t alignByName(const char* name) {
    // The place in `kAlignNames` is the value of `ParagraphFormat::Align`, so both must keep one
    // order: "center" gives 2, which is `kCenter`.
    for (int32_t align = 0; align < std::ssize(kAlignNames); ++align)
        if (equalsNoCase(name, kAlignNames[align])) return align;
    return -1;
}

int32_t storedFontSize(int64_t twips) {
    // Records hold the size as negative twips. With 20 to the point, 12 points are stored as -240,
    // 0 is raised to -20, and 200 points are cut to -2540.
    return -static_cast<int32_t>(std::clamp<int64_t>(twips, kTwipsPerPixel, 127 * kTwipsPerPixel));
}

int32_t twipsOfPixels(int32_t pixels) {
    // Multiplied in 64 bits, for 200,000,000 pixels would overflow 32; they end at the greatest
    // int32_t instead.
    return saturateToInt32(int64_t{pixels} * kTwipsPerPixel);
}

ScriptTextFormat ScriptTextFormat::of(const TextFormatRecord& record, const ParagraphFormat& paragraph,
                                      int movieVersion) {
    ScriptTextFormat format;
    format.font = bytesToCodes(record.name(movieVersion), movieVersion);
    format.url = bytesToCodes(record.url, movieVersion);
    format.target = bytesToCodes(record.target, movieVersion);
    format.size = record.points();
    // Scripts see no alpha; `applyToRecord` puts a full one back.
    format.color = record.color & 0xFFFFFF;
    // The division by a double keeps fractions, so 30 twips are 1.5 pixels here. The paragraph
    // lengths below are divided as integers, where 30 twips give 1.
    format.letterSpacing = record.letterSpacing / double{kTwipsPerPixel};
    for (const auto& style : kStyles) format.*style.property = bool(record.styleFlags & style.flag);

    format.align = paragraph.align;
    format.bullet = paragraph.bullet;
    format.tabStops = paragraph.tabStops;
    for (const auto& length : kLengths) format.*length.pixels = paragraph.*length.twips / kTwipsPerPixel;
    return format;
}

void ScriptTextFormat::setFontFromChars(std::u16string_view name) {
    constexpr size_t kLongest = 64;
    constexpr std::u16string_view kRefused = u"\"<>'\\\x7F";
    name = name.substr(0, kLongest);
    // Cuts, and does not skip: "Arial<b" becomes "Arial". A name that starts with a refused
    // character becomes empty; it then counts as set, but `applyToRecord` passes over it.
    font.emplace(name.begin(), std::ranges::find_if(name, [&](char16_t c) {
                     return c < u' ' || kRefused.find(c) != kRefused.npos;
                 }));
}

void ScriptTextFormat::setAlignFromName(const char* name) {
    if (const int32_t found = alignByName(name); found >= 0) align = found;
}

void ScriptTextFormat::keepCommon(const ScriptTextFormat& other) {
    // An unset property differs from a set one and stays unset, so once two runs disagree no later
    // run can bring the value back, and the order of the runs does not matter.
    const auto keep = [&](auto... properties) {
        ((this->*properties == other.*properties ? void() : (this->*properties).reset()), ...);
    };
    using F = ScriptTextFormat;
    keep(&F::font, &F::url, &F::target, &F::size, &F::color, &F::letterSpacing, &F::align, &F::bullet,
         &F::tabStops);
    for (const auto& style : kStyles) keep(style.property);
    for (const auto& length : kLengths) keep(length.pixels);
}

void ScriptTextFormat::applyToRecord(TextFormatRecord* record, int movieVersion,
                                     const LinkWriters* links) const {
    if (font && !font->empty()) record->setFontName(codesToBytes(*font, movieVersion), movieVersion);
    if (size) record->size = storedFontSize(twipsOfPixels(*size));
    for (const auto& style : kStyles) {
        if (const std::optional<bool>& on = this->*style.property)
            record->styleFlags = *on ? record->styleFlags | style.flag : record->styleFlags & ~style.flag;
    }
    if (letterSpacing) record->letterSpacing = roundToInt(*letterSpacing * kTwipsPerPixel);
    if (color) record->color = 0xFF000000 | *color;
    // Older movies cannot take a link away.
    const auto applies = [=](const auto& text) { return text && (!text->empty() || movieVersion >= 7); };
    if (applies(url)) {
        record->setUrl(codesToBytes(*url, movieVersion), movieVersion >= 8);
        // Looked up by the address as the record now holds it, hence after `setUrl`.
        if (links) record->linkWriter = links->of(record->url);
    }
    if (applies(target)) record->setTarget(codesToBytes(*target, movieVersion));
    record->clearExtras();
}

void ScriptTextFormat::applyToParagraphFormat(ParagraphFormat* paragraph) const {
    if (align) paragraph->align = *align;
    if (bullet) paragraph->bullet = *bullet;
    if (tabStops) paragraph->tabStops = *tabStops;
    for (const auto& length : kLengths) {
        if (const std::optional<int32_t>& pixels = this->*length.pixels)
            paragraph->*length.twips = twipsOfPixels(*pixels);
    }
}

// --- The formats of a field

ScriptTextFormat getTextFormatOfRange(const TextField& field, int32_t begin, int32_t end) {
    std::optional<ScriptTextFormat> common;
    const std::vector<TextCell> cells = field.copyCells(begin, end);
    for (const TextRange& run : field.formatRuns(begin, end)) {
        // Runs count from the start of the text, the copied cells from the start of the range:
        // with `begin` 5, a run at 9 has its first cell at 4. One cell speaks for its whole run.
        const TextCell& cell = cells[run.begin - std::max(begin, 0)];
        const ScriptTextFormat format = ScriptTextFormat::of(
            field.formats[cell.format], field.paragraphFormats[cell.paragraphFormat], field.movieVersion());
        if (common) {
            common->keepCommon(format);
        } else {
            common = format;
        }
    }
    // An empty range has no runs and gives a format with nothing set.
    return common.value_or(ScriptTextFormat());
}

namespace {

// Gives cells the formats that come of their own and a script's. Neighbours mostly share theirs.
class Restyler {
  public:
    Restyler(TextField& field, const ScriptTextFormat& format, const LinkWriters* links)
        : field_(field), format_(format), links_(links) {}

    // Answers whether the cell has other formats now.
    bool restyle(TextCell& cell) {
        const TextCell before = cell;
        // `old_` is the format met last and `new_` what became of it, so a run of a thousand like
        // cells is worked out and interned once. Character and paragraph formats are remembered
        // apart, as either may change without the other.
        if (cell.format != old_.format) {
            old_.format = cell.format;
            // A copy, since other cells may share the stored record and must not change with this
            // one.
            TextFormatRecord record = field_.formats[cell.format];
            format_.applyToRecord(&record, field_.movieVersion(), links_);
            new_.format = field_.internFormat(record);
        }
        if (cell.paragraphFormat != old_.paragraphFormat) {
            old_.paragraphFormat = cell.paragraphFormat;
            ParagraphFormat paragraph = field_.paragraphFormats[cell.paragraphFormat];
            format_.applyToParagraphFormat(&paragraph);
            new_.paragraphFormat = field_.internParagraphFormat(paragraph);
        }
        // A negative index means that there is no new format to take; the cell then keeps its own.
        if (new_.format >= 0) cell.format = static_cast<uint16_t>(new_.format);
        if (new_.paragraphFormat >= 0) cell.paragraphFormat = static_cast<uint16_t>(new_.paragraphFormat);
        return cell.format != before.format || cell.paragraphFormat != before.paragraphFormat;
    }

  private:
    TextField& field_;
    const ScriptTextFormat& format_;
    const LinkWriters* const links_;
    struct {
        // Cells hold unsigned 16-bit indexes, so -1 matches none of them and the first cell is
        // always worked out.
        int32_t format = -1, paragraphFormat = -1;
    } old_, new_;
};

}  // namespace

bool setTextFormatOfRange(TextField& field, const ScriptTextFormat& format, int32_t begin, int32_t end,
                          const LinkWriters* links) {
    begin = std::max(begin, 0);
    end = std::min(end, field.textLength());
    if (begin >= end) return false;
    const TextPosition first = field.findLineOfChar(begin), last = field.findLineOfChar(end - 1);
    // One for all lines, so that what it remembers carries over from line to line.
    Restyler restyler(field, format, links);
    bool changes = false;
    for (int32_t index = first.line; index <= last.line; ++index) {
        TextLine& line = field.line(index);
        const int32_t stop = index == last.line ? last.offset + 1 : line.cellCount();
        for (int32_t at = index == first.line ? first.offset : 0; at < stop; ++at)
            changes |= restyler.restyle(line.cells[at]);
        if (changes) line.invalidate();
    }
    // Formats that come out the same leave layout and scrolling alone.
    if (!changes) return false;
    relayoutLines(field, first.line, last.line);
    keepTextInView(field);
    return true;
}

ScriptTextFormat getNewTextFormat(const TextField& field) {
    return ScriptTextFormat::of(field.defaultFormat, field.defaultParagraphFormat, field.movieVersion());
}

void setNewTextFormat(TextField& field, const ScriptTextFormat& format, const LinkWriters* links) {
    format.applyToRecord(&field.defaultFormat, field.movieVersion(), links);
    format.applyToParagraphFormat(&field.defaultParagraphFormat);
    // Marks the format as given, not picked up by the caret; `setText` may reset only the latter
    // kind when it reads new HTML.
    field.formatFromSelection = false;
    // A place in the text that was to supply the format gives way to what the script has just
    // said.
    if (field.formatSource >= 0) field.formatSource = TextField::kFormatDecided;
    // An empty last line is as high as new text will be.
    field.line(field.lineCount() - 1).invalidate();
    field.invalidateExtent(field.lineCount() - 1);
}
