/*
 * Turns the cells of a field back into HTML or plain bytes. For HTML the cells are cut at hard
 * breaks into paragraphs, the paragraphs into runs of one character format, and a run becomes tags
 * around its escaped bytes. The FONT elements still open are kept on a stack that lasts for one
 * paragraph, so a later run names just the font attributes in which it differs from the text
 * before it. The movie's version decides which elements appear and where pictures stand.
 */
#include "text/classic/html/html_writer.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "text/classic/text_bytes.h"
#include "text/classic/text_field.h"

// Replaces the quote, which would end the value early, and '<'; other characters, '&' included,
// pass as they are. An empty value still writes the name with an empty pair of quotes.
void appendHtmlAttribute(const char* name, std::string_view value, std::string* out) {
    out->append(" ").append(name).append("=\"");
    for (const char c : value) {
        if (c == '"') {
            *out += "&quot;";
        } else if (c == '<') {
            *out += "&lt;";
        } else {
            *out += c;
        }
    }
    *out += '"';
}

namespace {

// Opened in this order and closed in the reverse one, so that the elements of a run nest: B opens
// before U, and U closes before B.
constexpr struct {
    uint32_t flag;
    const char *open, *close;
} kStyleTags[] = {{TextFormatRecord::kBold, "<B>", "</B>"},
                  {TextFormatRecord::kItalic, "<I>", "</I>"},
                  {TextFormatRecord::kUnderline, "<U>", "</U>"}};

// Null means that the byte is written as it is.
const char* entityOf(char c) {
    switch (c) {
        case '&':
            return "&amp;";
        case '"':
            return "&quot;";
        case '\'':
            return "&apos;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return nullptr;
    }
}

// Each paragraph stands for itself. FONT elements nest and name only what changes; the other elements of a
// character format are closed and opened at each change.
class HtmlWriter {
  public:
    explicit HtmlWriter(const TextField& field) : field_(field), version_(field.movieVersion()) {}

    // A break belongs to the paragraph that it ends. Without one the search stops at the end, and
    // the minimum takes back the extra 1: "ab", a break and "cd" give the lengths 3 and 2. So a
    // text that ends in a break gets no empty paragraph behind it. The result is moved out, which
    // makes a writer good for one call.
    std::string write(TextCells cells) {
        while (!cells.empty()) {
            const auto end = std::ranges::find_if(cells, isHardBreak, &TextCell::code);
            const size_t length = std::min<size_t>(end - cells.begin() + 1, cells.size());
            writeParagraph(cells.first(length));
            cells = cells.subspan(length);
        }
        return std::move(out_);
    }

  private:
    // Needs at least one cell, as the first one's paragraph format speaks for them all. Below
    // version 6 there is neither TEXTFORMAT nor LI, and a paragraph with a bullet becomes a plain
    // P.
    void writeParagraph(TextCells cells) {
        constexpr const char* kAligns[] = {"LEFT", "RIGHT", "CENTER", "JUSTIFY"};
        const ParagraphFormat& paragraph = field_.paragraphFormats[cells[0].paragraphFormat];
        const bool hasLayout = version_ >= 6 && openLayout(paragraph);
        const bool isItem = version_ >= 6 && paragraph.bullet;
        if (isItem) {
            out_ += "<LI>";
        } else {
            out_ += "<P";
            // The cast makes a negative alignment a huge number, so one comparison catches both
            // ends of the range; such a value gives an empty ALIGN.
            attribute("ALIGN",
                      uint32_t(paragraph.align) < std::size(kAligns) ? kAligns[paragraph.align] : "");
            out_ += '>';
        }
        writeRuns(cells);
        // The fonts were opened inside the paragraph's element and have to end before it does. The
        // next paragraph also counts on an empty stack, since it names all its font attributes
        // anew.
        closeFonts(0);
        out_ += isItem ? "</LI>" : "</P>";
        if (hasLayout) out_ += "</TEXTFORMAT>";
    }

    // False: there is nothing to say.
    bool openLayout(const ParagraphFormat& paragraph) {
        const std::pair<const char*, int32_t> lengths[] = {{"LEFTMARGIN", paragraph.leftMargin},
                                                           {"RIGHTMARGIN", paragraph.rightMargin},
                                                           {"INDENT", paragraph.indent},
                                                           {"LEADING", paragraph.leading},
                                                           {"BLOCKINDENT", paragraph.blockIndent}};
        std::string attributes, stops;
        // The twips are tested, not the pixels: a length of less than one pixel is still named,
        // with the value 0.
        for (const auto& [name, twips] : lengths)
            if (twips) appendHtmlAttribute(name, std::to_string(twips / kTwipsPerPixel), &attributes);
        // Stops are joined as they are stored, without the division that the lengths get: 100 and
        // 200 give "100,200".
        for (const int32_t stop : paragraph.tabStops)
            stops += (stops.empty() ? "" : ",") + std::to_string(stop);
        if (!stops.empty()) appendHtmlAttribute("TABSTOPS", stops, &attributes);
        if (attributes.empty()) return false;
        out_ += "<TEXTFORMAT" + attributes + '>';
        return true;
    }

    // The text behind a picture goes on in the fonts before it: what holds a whole paragraph tells the height
    // of its last line.
    void writeRuns(TextCells cells) {
        // Null makes the first run name every attribute. A run with a picture does not become the
        // old format: fonts opened for it are closed again, and the text behind it is compared
        // with the text before it.
        const TextFormatRecord* old = nullptr;
        while (!cells.empty()) {
            const uint16_t index = cells[0].format;
            const auto end =
                std::ranges::find_if(cells, [=](const TextCell& c) { return c.format != index; });
            const TextFormatRecord& format = field_.formats[index];
            const size_t before = fonts_.size();
            changeFont(format, old);
            writeRun(format, {cells.begin(), end});
            cells = {end, cells.end()};
            if (format.imageMarkup.empty()) {
                old = &format;
            } else {
                closeFonts(before);
            }
        }
    }

    // A picture's own blank is not written: the reader makes it.
    void writeRun(const TextFormatRecord& format, TextCells cells) {
        // Each leading blank of a picture's format stands for one picture and is taken off the
        // cells, so that it does not come out as text too.
        std::string pictures;
        for (; !format.imageMarkup.empty() && !cells.empty() && cells[0].code == u' ';
             cells = cells.subspan(1))
            pictures += format.imageMarkup;
        // Before version 8 the pictures stand in front of the link, from then on inside it.
        if (version_ < 8) out_ += pictures;
        if (!format.url.empty()) {
            out_ += "<A";
            attribute("HREF", format.url);
            attribute("TARGET", format.target);
            out_ += '>';
        }
        if (version_ >= 8) out_ += pictures;
        for (const auto& tag : kStyleTags)
            if (format.styleFlags & tag.flag) out_ += tag.open;

        // The second bytes of double-byte characters are above all that need an entity.
        for (const char c : codesToBytes(codesOf(cells), version_)) {
            if (const char* entity = entityOf(c)) {
                out_ += entity;
            } else if (!isHardBreak(c)) {
                // A break is dropped here because the end tag of its paragraph stands for it.
                out_ += c;
            }
        }

        for (size_t i = std::size(kStyleTags); i-- > 0;)
            if (format.styleFlags & kStyleTags[i].flag) out_ += kStyleTags[i].close;
        if (!format.url.empty()) out_ += "</A>";
    }

    // Open formats are recognized by the address of their record, not by their content. For runs
    // in the formats A, B, A the second A opens nothing: it is found at the bottom of the stack,
    // and closing B brings it back.
    void changeFont(const TextFormatRecord& format, const TextFormatRecord* old) {
        const std::string attributes = fontAttributes(format, old);
        if (attributes.empty()) return;
        const auto open = std::ranges::find(fonts_, &format);
        if (open == fonts_.end()) {
            constexpr size_t kDeepest = 256;
            if (fonts_.size() < kDeepest) fonts_.push_back(&format);
            out_ += "<FONT" + attributes + '>';
        } else {
            // Usually the format that was found stays open and those above it are closed. Below
            // version 8 one that is already on top is closed itself.
            const bool closesItself = version_ < 8 && open + 1 == fonts_.end();
            closeFonts(open - fonts_.begin() + !closesItself);
        }
    }

    // Those that differ from the old format's; all without one.
    std::string fontAttributes(const TextFormatRecord& format, const TextFormatRecord* old) const {
        std::string out;
        // An empty name counts as changed even if the old one is empty too, so the result for such
        // a format is not empty and changeFont goes on to look for it on the stack.
        const std::string& name = format.name(version_);
        if (!old || name.empty() || !equalsNoCase(name.c_str(), old->name(version_).c_str()))
            appendHtmlAttribute("FACE", name, &out);
        if (!old || format.size != old->size)
            appendHtmlAttribute("SIZE", std::to_string(format.points()), &out);
        char text[kNumberTextRoom];
        if (!old || format.color != old->color) {
            // The mask drops the top byte, and the digits are padded to six: 0xFF gives #0000FF.
            std::snprintf(text, sizeof text, "#%06X", format.color & 0xFFFFFF);
            appendHtmlAttribute("COLOR", text, &out);
        }
        if (!old || format.letterSpacing != old->letterSpacing) {
            formatNumber(twipsToPixels(format.letterSpacing), text);
            appendHtmlAttribute("LETTERSPACING", text, &out);
        }
        // The exclusive or singles out the kerning bit. Bold, italic and underline have tags of
        // their own and must not cause a FONT.
        if (!old || ((format.styleFlags ^ old->styleFlags) & TextFormatRecord::kKerning))
            appendHtmlAttribute("KERNING", format.styleFlags & TextFormatRecord::kKerning ? "1" : "0", &out);
        return out;
    }

    // Takes the number of elements to keep, counted from the outermost; with no more than that
    // open, nothing happens.
    void closeFonts(size_t staying) {
        for (; fonts_.size() > staying; fonts_.pop_back()) out_ += "</FONT>";
    }
    void attribute(const char* name, std::string_view value) { appendHtmlAttribute(name, value, &out_); }

    const TextField& field_;
    const int version_;
    std::string out_;
    // These point into the field's formats, which therefore must not move or change while the
    // writer works.
    std::vector<const TextFormatRecord*> fonts_;  // whose FONT elements are open
};

}  // namespace

std::string getText(const TextField& field, int32_t begin, int32_t end, char16_t lineBreak) {
    return codesToBytes(field.textOfRange(begin, end, lineBreak), field.movieVersion());
}

std::string getHtmlText(const TextField& field, int32_t begin, int32_t end) {
    return HtmlWriter(field).write(field.copyCells(begin, end));
}

// The style sheet is asked about first, so with one the HTML flag makes no difference.
std::optional<std::string> getHtmlTextProperty(const TextField& field) {
    if (field.styleSheet) return field.styledSourceText;
    return field.hasFlag(TextField::kHtml) ? getHtmlText(field, 0, field.textLength())
                                           : getText(field, 0, field.textLength());
}
