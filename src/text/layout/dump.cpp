/*
 * Writes laid-out lines as indented XML: the records of their glyph runs, the boundaries between
 * these, and the carets. An element is put together in steps: begin() leaves its tag unfinished,
 * attributes are added, and then either empty() ends it or open() starts its content, which
 * close() must end with the same name. All of it gathers in one string that take() hands over at
 * the end. Groups inside a run or a caret table are written by recursion.
 */
#include "text/layout/dump.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "fonts/layout/line_finisher.h"
#include "text/layout/engine_fonts.h"

namespace layout {

using namespace fonts;

namespace {

class Dump {
  public:
    Dump() { text_ = "<?xml version='1.0' encoding='UTF-8'?>\n"; }

    std::string take() { return std::move(text_); }

    // `paragraph` may be null only if there are no lines.
    void addBlock(Paragraph* paragraph, const std::vector<Line>& lines) {
        begin("block").open();
        for (const Line& line : lines) addLine(*paragraph, line);
        // Records behind the last line's end, or all of them if there are no lines, follow as a
        // bare run.
        const int rest = lines.empty() ? 0 : lines.back().end;
        if (paragraph && paragraph->count() > rest) addRun(paragraph->run(), rest, paragraph->count());
        close("block");
    }

    void addLine(Paragraph& paragraph, const Line& line) {
        GlyphRun& run = paragraph.run();
        // Both attributes are indexes of records: `l` is where the line's trailing part starts,
        // not a length. That part is left out of the run and of the carets.
        begin("line").number("s", line.start).number("l", line.trailingStart).open();
        addRun(run, line.start, line.trailingStart);
        begin("carets").open();
        addCarets(AtomTable::build(run, line.start, line.trailingStart));
        close("carets");
        close("line");
    }

  private:
    // --- Elements and attributes

    Dump& begin(const char* name) {
        text_.append(2 * size_t(depth_), ' ').append("<").append(name);
        return *this;
    }
    void open() {
        text_ += ">\n";
        ++depth_;
    }
    void empty() { text_ += "/>\n"; }
    void close(const char* name) {
        // The depth goes down first, so that the closing tag stands under its opening one.
        --depth_;
        text_.append(2 * size_t(depth_), ' ').append("</").append(name).append(">\n");
    }

    Dump& attribute(const char* name, std::string_view value) {
        text_.append(" ").append(name).append("='").append(value).append("'");
        return *this;
    }
    Dump& number(const char* name, int64_t value) { return attribute(name, std::to_string(value)); }
    Dump& flag(const char* name, bool value) { return attribute(name, value ? "y" : "n"); }
    Dump& hexadecimal(const char* name, uint32_t value, int digits) {
        char text[16];
        std::snprintf(text, sizeof text, "%0*X", digits, value);
        return attribute(name, text);
    }
    // One unit is 1/2048 pixel, which has exactly 11 decimal places. For -3072 the whole part is 1
    // and the rest 1024 * 48828125 = 50000000000, which gives -1.50000000000. The sign is written
    // separately, since a value between -1 and 0 has a whole part of 0 that would lose it. The
    // product needs more than 32 bits.
    Dump& length(const char* name, int32_t value) {    // in pixels, without rounding
        constexpr long long kDigitsOfUnit = 48828125;  // 10^11 / 2048
        const long long size = std::llabs(value);
        char text[40];
        std::snprintf(text, sizeof text, "%s%lld.%011lld", value < 0 ? "-" : "", size / kFix11One,
                      size % kFix11One * kDigitsOfUnit);
        return attribute(name, text);
    }

    // --- Records

    void addRun(const GlyphRun& run, int start, int end) {
        // A boundary comes before each record and one more behind the last, so an empty range
        // still writes one.
        begin("run").number("s", start).number("l", end).open();
        for (int i = start; i < end; ++i) {
            addBoundary(run.boundary(i));
            addRecord(run, i);
        }
        addBoundary(run.boundary(end));
        close("run");
    }

    void addBoundary(const GlyphBoundary& boundary) {
        begin("inter");
        // The index is written only where an atom begins or ends.
        if (boundary.atom) number("cursor", boundary.index);
        flag("tcb", boundary.atom).flag("wb", boundary.word).number("lbo", int(boundary.breakOpportunity));
        flag("lb", boundary.lineEnd).empty();
    }

    void addRecord(const GlyphRun& run, int i) {
        const GlyphRecord& record = run[i];
        switch (record.kind) {
            case RecordKind::kCharacter:
                // A record that is still a character has no font or metrics written, just its code
                // and format.
                begin("char").hexadecimal("usv", record.code, 4);
                addFormat(record);
                return empty();
            case RecordKind::kGlyph:
            case RecordKind::kSpace:
                begin("glyph").attribute("font", fontName(*record.font)).number("gid", record.code);
                addMetrics(record);
                flag("attached", run.boundary(i).cursiveLink);
                addFormat(record);
                return empty();
            case RecordKind::kGraphic: {
                const InlineBox& box = record.extras->box;
                begin("fo").number("id", record.code);
                addMetrics(record);
                length("lb", box.left).length("rb", box.right).length("tb", box.top).length("bb", box.bottom);
                addFormat(record);
                return empty();
            }
            // The group has a run of its own, whose indexes start again at 0.
            case RecordKind::kGroup:
                begin("embeddedRun");
                addMetrics(record);
                open();
                addRun(*record.group(), 0, record.group()->count());
                return close("embeddedRun");
        }
    }

    static std::string fontName(const SfntFont& font) {
        const SystemFontCache::Request* const request = EngineFonts::get().systemFonts.findByFont(font);
        char text[32];
        if (!request) {
            // A font that the system's cache does not know is named by its address. That tells
            // fonts apart within a dump, but can differ each time the program runs.
            std::snprintf(text, sizeof text, "Embedded-%llx",
                          (unsigned long long)reinterpret_cast<uintptr_t>(&font));
            return text;
        }
        std::string name;
        for (const char byte : request->name) {
            // Bytes outside printable ASCII become a percent sign and two hexadecimal digits: C3
            // A9 is written as %C3%A9. The cast is needed because a plain char may be negative and
            // would print as more digits.
            std::snprintf(text, sizeof text, byte >= 0x20 && byte < 0x7F ? "%c" : "%%%02X", uint8_t(byte));
            name += text;
        }
        return name + (request->style & host::kBold ? ",bold" : "") +
               (request->style & host::kItalic ? ",italic" : "");
    }

    void addMetrics(const GlyphRecord& record) {
        // Space added around a glyph counts towards its advance, and the part before it also
        // shifts its placement.
        const std::pair<const char*, int32_t> metrics[] = {
            {"xa", record.xAdvance + record.spaceBefore + record.spaceAfter},
            {"ya", record.yAdvance},
            {"xp", record.xPlacement + record.spaceBefore},
            {"yp", record.yPlacement + record.baselineOffset}};
        for (const auto& [name, value] : metrics) {
            if (record.isText()) {
                // Text is given in the font's own units, so its numbers do not depend on the size.
                // An advance of half the font size at 1000 units per em gives 1000 * 2048 / 2 =
                // 1024000, and (1024000 + 1024) >> 11 = 500. Adding half a unit before the shift
                // rounds to the nearest; in 64 bits the sum cannot overflow.
                const int32_t units =
                    fix11MulDiv(value, record.font->unitsPerEm() * kFix11One, record.fontSize);
                number(name, (int64_t(units) + kFix11One / 2) >> 11);
            } else {
                length(name, value);
            }
        }
        // The pen's place is written in pixels for text, too.
        length("xP", record.penX).length("yP", record.penY);
    }

    void addFormat(const GlyphRecord& record) {
        // Lists the text indexes of the record's components, parted by blanks, as in '4 5'.
        // Without components the attribute is missing.
        if (record.isText() && !record.components().empty()) {
            std::string indices;
            for (const TextPosition& component : record.components())
                indices += (indices.empty() ? "" : " ") + std::to_string(component.index);
            attribute("itcbo", indices);
        }
        number("bl", record.embeddingLevel).number("sc", int(record.script));
        if (record.isText()) number("bs", int(record.punctuationWidth));
        number("r", int(record.rotation)).hexadecimal("color", record.color, 8);
    }

    // --- Carets

    void addCarets(const AtomTable& table) {
        // The groups are kept apart from the atoms, in the same order. The iterator moves on once
        // for each atom that is a group, and only after its last use, in the recursive call.
        auto group = table.groups.begin();
        for (const AtomTable::Atom& atom : table.atoms) {
            begin("cursor").length("x", atom.left).empty();
            begin("cluster").length("c", atom.center);
            if (atom.isGroup) {
                number("bidi", 0).number("r", int(group->rotation));
                length("xP", group->penX)
                    .length("yP", group->penY)
                    .length("a", group->top)
                    .length("d", group->bottom);
                open();
                addCarets(*group++);
                close("cluster");
                continue;
            }
            // Odd levels run from right to left, so the two ends of the text change places: an
            // atom from 3 to 4 is written with s 4 and l 3.
            const bool backward = atom.level & 1;
            number("bidi", atom.level).number("s", backward ? atom.textEnd : atom.textBegin);
            number("l", backward ? atom.textBegin : atom.textEnd).empty();
        }
        // Each atom wrote the cursor at its left edge; this one closes the row at the right.
        begin("cursor").length("x", table.right).empty();
    }

    std::string text_;
    int depth_ = 0;
};

}  // namespace

std::string dumpLine(Paragraph& paragraph, const Line& line) {
    // Lines that were broken again since may have made the paragraph shorter: each hyphen adds records.
    Line present = line;
    // A line that reached to record 12 of a paragraph that now has 10 is written up to 10. The
    // limits are changed in a copy, so the caller's line stays as it was.
    for (int* const place : {&present.start, &present.trailingStart, &present.end})
        *place = std::min(*place, paragraph.count());
    Dump dump;
    dump.addLine(paragraph, present);
    return dump.take();
}

std::string dumpBlock(Paragraph* paragraph, const std::vector<Line>& lines) {
    Dump dump;
    dump.addBlock(paragraph, lines);
    return dump.take();
}

}  // namespace layout
