/*
 * Turns HTML markup into the characters, formats and images of a text field. readHtml() sets the
 * rights and the starting formats, then HtmlReader takes one token after the other: text goes in
 * with the field's formats for new text, which elements change in place as they open and which
 * come back from a stack as they close. Styles of the style sheet are applied before an element's
 * own attributes. An image leaves a blank in the text and joins the field's list; loading waits
 * until all the markup has been read.
 */
#include "text/classic/html/html_reader.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "foundation/numbers.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/number_text.h"
#include "net/io/xml_tokenizer.h"
#include "player/calls/ork1.h"
#include "player/core/player.h"
#include "player/core/script_run.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"
#include "security/scoped_context.h"
#include "text/classic/field_definition.h"
#include "text/classic/field_scope.h"
#include "text/classic/html/html_writer.h"
#include "text/classic/image_clips.h"
#include "text/classic/lines/reflow.h"
#include "text/classic/link_writers.h"
#include "text/classic/script_text_format.h"
#include "text/classic/text_field.h"
#include "text/classic/text_insertion.h"

namespace {

using Token = XmlToken<char>;
constexpr std::string_view kBlanks = " \t\r\n";

std::optional<int32_t> integerAttribute(const Token& token, const char* name) {
    const std::string* text = token.attribute(name);
    int32_t value;
    // A missing attribute and one that is no decimal number give the same empty result, so that
    // callers keep the value they have.
    if (!text || !parseIntRadix(text->c_str(), &value, 10, false)) return {};
    return value;
}

bool isTrue(const std::string* value) {
    return value && equalsNoCase(value->c_str(), "true");
}

std::vector<int32_t> parseTabStops(const std::string& text) {
    // No text means no stops; any other text starts with one stop of 0. Characters other than
    // digits and commas are passed over: "10, 25" gives 10 and 25, and "10," gives 10 and 0.
    std::vector<int32_t> stops(text.empty() ? 0 : 1);
    for (const char c : text) {
        if (c == ',') stops.push_back(0);
        if (c >= '0' && c <= '9') stops.back() = saturateToInt32(int64_t{stops.back()} * 10 + (c - '0'));
    }
    return stops;
}

bool namesFile(const std::string& source) {
    constexpr const char* kEndings[] = {".jpg", ".zmv", ".png", ".gif", ".JPG", ".ZMV", ".PNG", ".GIF"};
    // The ending may stand anywhere, so "a.jpg?x=1" counts. Mixed case such as ".Jpg" does not.
    return std::ranges::any_of(kEndings, [&](const char* end) { return source.find(end) != source.npos; });
}

// The element as the writer gives it back.
std::string imageMarkup(const Token& token, const TextImage& image) {
    // Attributes come out in this fixed order, whatever their order in the token. Numbers that
    // cannot be read are left out, and an ALIGN other than right is written as "left".
    std::string markup = "<IMG";
    const auto text = [&](const char* name) {
        if (const std::string* value = token.attribute(name)) appendHtmlAttribute(name, *value, &markup);
    };
    const auto number = [&](const char* name) {
        if (const auto value = integerAttribute(token, name))
            appendHtmlAttribute(name, std::to_string(*value), &markup);
    };
    text("SRC");
    number("WIDTH");
    number("HEIGHT");
    text("ALT");
    text("ID");
    if (token.attribute("align"))
        appendHtmlAttribute("ALIGN", image.align == TextImage::kRight ? "right" : "left", &markup);
    number("VSPACE");
    number("HSPACE");
    if (image.checkPolicyFile) appendHtmlAttribute("CHECKPOLICYFILE", "true", &markup);
    return markup + '>';
}

// linkReadBack() uses these settings too, so that a URL is read there just as in a whole text.
XmlTokenizer<char> tokensOf(const TextField& field, const char* text) {
    const int version = field.movieVersion();
    return {text,
            {.movieVersion = version,
             .useCodePage = field.player.scriptRun.useCodepage,
             .ignoreWhite = version == 6 || version == 7,
             .condenseWhite = field.condenseWhite}};
}

// format_ and paragraph_ refer to the field's own defaults, so each change takes effect on the
// next insertion. Elements that are still open at the end leave their formats there.
class HtmlReader {
  public:
    HtmlReader(TextField& field, const LinkWriters& links)
        : field_(field),
          links_(links),
          version_(field.movieVersion()),
          format_(field.defaultFormat),
          paragraph_(field.defaultParagraphFormat),
          lineEndFormat_(format_) {
        // This bottom entry is not popped, so open_.back() is valid throughout.
        push("");
    }

    void read(const char* text) {
        XmlTokenizer<char> tokens = tokensOf(field_, text);
        // Each open element has a copy of the link and of the tab stops.
        constexpr size_t kMostOpenBytes = 64 << 20;
        // The copies multiply: a link of 1 MB inherited by 64 nested elements reaches the limit.
        // Reading then just stops, and what has been inserted stays.
        while (openBytes_ < kMostOpenBytes && tokens.next(&token_) == XmlResult::kToken) {
            if (token_.kind == Token::kText) {
                readText();
            } else {
                readElement();
            }
        }
    }

  private:
    // An open element, with the formats that come back when it closes.
    struct HtmlFormatState {
        std::string name;
        TextFormatRecord format;
        ParagraphFormat paragraph;
        ScriptTextFormat::Display display = ScriptTextFormat::kBlock;

        // Counts the parts whose length the markup decides. push() adds this and pop() subtracts
        // it, so the url and tab stops of an entry must not change in between; `display` may.
        size_t bytes() const {
            return sizeof *this + format.url.size() + paragraph.tabStops.size() * sizeof(int32_t);
        }
    };

    void readText() {
        // Line breaks may be those that `text` reads. One before a line feed does not count there.
        for (size_t i = 0; (i = token_.text.find('\r', i)) != std::string::npos; ++i)
            if (token_.text[i + 1] != '\n') token_.text[i] = '\n';
        std::string_view text = token_.text;
        // Condenses blanks across the borders of elements: after "a " the text " b" adds just "b".
        // At the start of the field leading blanks go too, since the start counts as a line feed.
        if (version_ >= 8 && field_.condenseWhite && endsWithBlank())
            text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
        insert(text);
    }

    void readElement() {
        using Reader = HtmlReader;
        // These names are matched first and without regard to case, so a style sheet cannot give
        // them another action. All other names go on to the style sheet below.
        static constexpr struct {
            const char* name;
            void (Reader::*action)();
        } kElements[] = {
            {"p", &Reader::openParagraph},
            {"/p", &Reader::closeParagraph},
            {"br", &Reader::breakParagraph},
            {"sbr", &Reader::insertCharacter<'\r'>},
            {"tab", &Reader::insertCharacter<'\t'>},
            {"a", &Reader::openLink},
            {"/a", &Reader::closeByName},
            {"font", &Reader::openFont},
            {"/font", &Reader::closeRun},
            {"span", &Reader::openSpan},
            {"/span", &Reader::closeRun},
            {"b", &Reader::openStyle<TextFormatRecord::kBold>},
            {"/b", &Reader::closeByName},
            {"i", &Reader::openStyle<TextFormatRecord::kItalic>},
            {"/i", &Reader::closeByName},
            {"u", &Reader::openStyle<TextFormatRecord::kUnderline>},
            {"/u", &Reader::closeByName},
            {"li", &Reader::openItem},
            {"/li", &Reader::closeItem},
            {"textformat", &Reader::openLayout},
            {"/textformat", &Reader::closeByName},
            {"img", &Reader::readImage},
        };
        for (const auto& element : kElements)
            if (equalsNoCase(token_.text.c_str(), element.name)) return (this->*element.action)();
        // A closing tag that does not fit the innermost element goes the other way too: it is
        // looked up with its "/" as a style name, and dropped if there is none.
        if (closesTop()) {
            closeStyledElement();
        } else {
            openStyledElement();
        }
    }

    // --- Open elements

    void push(const std::string& name) {
        // Saves the formats as they were outside the element. It must therefore run before the
        // element changes any of them.
        open_.push_back({name, format_, paragraph_});
        openBytes_ += open_.back().bytes();
    }
    void pop() {
        // Counted before the moves, which may empty the url and the tab stops; otherwise the sum
        // would no longer match what push() added.
        openBytes_ -= open_.back().bytes();
        format_ = std::move(open_.back().format);
        paragraph_ = std::move(open_.back().paragraph);
        open_.pop_back();
    }
    // A closing tag never reaches below the innermost element.
    bool closesTop() const {
        // In "<b><i>x</b>" the "</b>" is ignored, because "i" is innermost. The size check keeps
        // the bottom entry from being closed.
        return open_.size() > 1 && token_.text.starts_with('/') &&
               equalsNoCase(token_.text.c_str() + 1, open_.back().name.c_str());
    }
    void closeByName() {
        if (closesTop()) pop();
    }
    void closeRun() {
        // Remembers the look of the run that ended last, even if the tag closes nothing, so that
        // the line feed of the paragraph looks like the text before it.
        lineEndFormat_ = format_;
        closeByName();
    }

    // False: the style sheet has no such style.
    bool applyStyleSelector(std::string selector) {
        lowercaseAscii(selector.data());
        const ScriptTextFormat* style =
            field_.styleSheet ? field_.styleSheet->getStyle(selector.c_str()) : nullptr;
        if (!style) return false;
        // This changes the formats for new text, and the next line the innermost entry. So the
        // element must have been pushed already, or the change would outlast it.
        setNewTextFormat(field_, *style);
        open_.back().display = style->display;
        return true;
    }
    bool applyClass() {
        const std::string* name = token_.attribute("class");
        return name && applyStyleSelector('.' + *name);
    }

    // --- Characters

    void insert(std::string_view text) {
        if (open_.back().display != ScriptTextFormat::kHidden) insertBytes(field_, text);
    }
    template <char c>
    void insertCharacter() {
        insert(std::string(1, c));
    }
    // Before version 7 even a field of a single line takes line feeds from markup.
    bool takesLineFeeds() const { return version_ < 7 || field_.hasFlag(TextField::kMultiline); }
    void breakParagraph() {
        if (takesLineFeeds()) insert("\n");
    }
    // The start of the text counts as that of a line.
    static char16_t codeOf(const TextCell* last) { return last ? last->code : u'\n'; }
    char16_t lastCode() const { return codeOf(field_.cellAt(field_.textLength() - 1)); }
    bool endsWithBlank() const {
        // The blanks that stand for images are skipped, as they are no white space. They are known
        // by the markup in their format.
        int32_t at = field_.textLength() - 1;
        const TextCell* last = field_.cellAt(at);
        while (last && !field_.formats[last->format].imageMarkup.empty()) last = field_.cellAt(--at);
        const char16_t code = codeOf(last);
        // Without the limit the cast would cut 0x0120 down to 0x20 and take that letter for a
        // blank.
        return code < 0x80 && kBlanks.find(char(code)) != kBlanks.npos;
    }

    // --- Paragraphs

    void openParagraph() {
        push(token_.text);
        // "body" serves only where there is no style for "p". The style of the class comes on top
        // of either.
        styleApplied_ = applyStyleSelector("p") || applyStyleSelector("body");
        styleApplied_ |= applyClass();
        inParagraph_ = true;
        // A result below kLeft is raised to it.
        if (const std::string* align = token_.attribute("align"))
            paragraph_.align = std::max<int32_t>(alignByName(align->c_str()), ParagraphFormat::kLeft);
    }
    void endStyle() {
        // After a style, the line feed takes the format that holds now instead of that of the last
        // run. The flag is cleared, so this happens once per style.
        if (std::exchange(styleApplied_, false)) lineEndFormat_ = format_;
    }
    void endParagraph(bool withLineFeed) {
        endStyle();
        // A second closing tag finds the flag cleared and adds no further line feed.
        if (!std::exchange(inParagraph_, false)) return;
        format_ = lineEndFormat_;
        if (withLineFeed) insertBytes(field_, "\n");
    }
    void closeParagraph() {
        // Must come before the element is popped: the line feed still needs the paragraph format
        // of the element that it ends.
        endParagraph(takesLineFeeds());
        closeByName();
    }

    void openItem() {
        // An item starts on a line of its own. After a closed item, or at the start of the text,
        // there is a break already and none is added.
        if (!isHardBreak(lastCode())) breakParagraph();
        push(token_.text);
        styleApplied_ = applyStyleSelector("li");
        styleApplied_ |= applyClass();
        paragraph_.bullet = true;
    }
    void closeItem() {
        endStyle();
        // A stray closing tag adds no break. With a fitting one the break goes in before pop(),
        // while the bullet still holds.
        if (!closesTop()) return;
        breakParagraph();
        pop();
    }

    // Any other name means something only when the style sheet knows it.
    void openStyledElement() {
        if (!field_.styleSheet) return;
        // Pushed on trial, because applyStyleSelector() writes to the innermost entry. If the name
        // is unknown, pop() leaves everything as before.
        push(token_.text);
        if (applyStyleSelector(token_.text)) {
            // Treated as an open paragraph, so that closeStyledElement() can end it with a line
            // feed.
            inParagraph_ = styleApplied_ = true;
        } else {
            pop();
        }
    }
    void closeStyledElement() {
        // An inline element ends like a run of characters. Others end the paragraph, and unlike
        // "/p" without asking takesLineFeeds().
        if (open_.back().display == ScriptTextFormat::kInline) {
            lineEndFormat_ = format_;
        } else {
            endParagraph(true);
        }
        pop();
    }

    void openLayout() {
        constexpr struct {
            const char* name;
            int32_t ParagraphFormat::*twips;
        } kLengths[] = {{"leftmargin", &ParagraphFormat::leftMargin},
                        {"rightmargin", &ParagraphFormat::rightMargin},
                        {"indent", &ParagraphFormat::indent},
                        {"blockindent", &ParagraphFormat::blockIndent},
                        {"leading", &ParagraphFormat::leading}};
        push(token_.text);
        for (const auto& length : kLengths) {
            // Pixels become twips. A missing or unreadable length keeps that of the enclosing
            // element.
            if (const auto pixels = integerAttribute(token_, length.name))
                paragraph_.*length.twips = twipsOfPixels(*pixels);
        }
        // The new list replaces the inherited one as a whole.
        if (const std::string* stops = token_.attribute("tabstops"))
            paragraph_.tabStops = parseTabStops(*stops);
    }

    // --- Character formats

    template <uint32_t flag>
    void openStyle() {
        push(token_.text);
        // Adds to the inherited bits, so "b" within "i" gives both.
        format_.styleFlags |= flag;
        format_.clearExtras();
    }

    void openSpan() {
        push(token_.text);
        applyClass();
    }

    void openLink() {
        push(token_.text);
        applyStyleSelector("a");
        // A class takes the place of "a:link", even when the style sheet does not know it. The
        // style of "a" lies beneath either.
        if (token_.attribute("class")) {
            applyClass();
        } else {
            applyStyleSelector("a:link");
        }
        if (const std::string* url = token_.attribute("href")) {
            format_.setUrl(*url, version_ >= 8);
            // Looked up by the URL as setUrl() has stored it, so it must come after that call.
            format_.linkWriter = links_.of(format_.url);
        }
        if (const std::string* target = token_.attribute("target")) format_.setTarget(*target);
    }

    void openFont() {
        push(token_.text);
        if (const std::string* face = token_.attribute("face")) format_.setFontName(*face, version_);
        int32_t rgb;
        // Colour names are ignored, and the alpha is always full: "#FF0000" gives 0xFFFF0000.
        if (const std::string* color = token_.attribute("color");
            color && color->starts_with('#') && parseIntRadix(color->c_str() + 1, &rgb, 16, false))
            format_.color = 0xFF000000 | static_cast<uint32_t>(rgb);
        if (const auto points = integerAttribute(token_, "size")) {
            const char first = token_.attribute("size")->front();
            // A sign makes the size relative to the current one, and `points` carries the sign
            // already. In text of 240 twips, "+2" gives 280 and "-2" gives 200, while "14" gives
            // 280 anywhere.
            const int32_t base = first == '+' || first == '-' ? format_.height() : 0;
            format_.size = storedFontSize(int64_t{base} + twipsOfPixels(*points));
        }
        if (version_ >= 8) readSpacing();
        format_.clearExtras();
    }

    void readSpacing() {
        double points;
        // Fractions count: 1.5 becomes 30 twips.
        if (const std::string* spacing = token_.attribute("letterspacing");
            spacing && parseNumberString(spacing->c_str(), &points, false))
            format_.letterSpacing = roundToInt(points * kTwipsPerPixel);
        // "true" or a number other than 0 turns kerning on, and 0 turns it off. Anything else,
        // such as "false", is no number and leaves the inherited setting.
        const auto kerning = isTrue(token_.attribute("kerning")) ? 1 : integerAttribute(token_, "kerning");
        if (kerning) format_.styleFlags &= ~TextFormatRecord::kKerning;
        if (kerning.value_or(0)) format_.styleFlags |= TextFormatRecord::kKerning;
    }

    // --- Images

    void readImage() {
        constexpr int32_t kTwoPoints = -40;
        constexpr int32_t kMostImages = 10000;  // a field has no depths for more
        // The count rises only for images that have a source in a movie of version 7 or later.
        // Those beyond the limit are dropped without a trace in the text.
        const bool counts = version_ >= 7 && token_.attribute("src") && ++imageCount_ <= kMostImages;
        TextImage* image = counts ? newImage() : nullptr;
        if (!image) return;
        // With images every layout is one of the whole text: it waits for the end.
        field_.insideHtmlReader = true;
        // The pair of push() and pop() confines the image's format to the one blank.
        push(token_.text);
        format_.imageMarkup = imageMarkup(token_, *image);
        format_.size = kTwoPoints;
        format_.clearExtras();
        insert(" ");
        pop();
        // Appended at the end, which keeps the images in the order of the markup.
        Member<TextImage>* end = &field_.images;
        while (*end) end = &(*end)->next;
        *end = image;
    }

    TextImage* newImage() {
        auto* image = gcNew<TextImage>(field_.player.gc, 0);
        if (!image) return nullptr;
        // The caret as it is before the blank goes in, so newImage() must run before that
        // insertion.
        image->anchor = field_.selectionEnd;
        image->source = *token_.attribute("src");
        image->loadByUrl = namesFile(image->source);
        const std::pair<const char*, int32_t&> numbers[] = {{"width", image->width},
                                                            {"height", image->height},
                                                            {"hspace", image->hspace},
                                                            {"vspace", image->vspace}};
        // The pairs hold references into the image, so a missing attribute leaves the value that
        // it was created with.
        for (const auto& [name, value] : numbers) value = integerAttribute(token_, name).value_or(value);
        if (const std::string* alt = token_.attribute("alt")) image->alt = *alt;
        if (const std::string* id = token_.attribute("id"))
            image->id = ork1_calls::makeName(field_.player, id->c_str(), version_);
        // Compared exactly: "RIGHT" leaves the alignment as it was created.
        if (const std::string* align = token_.attribute("align"); align && *align == "right")
            image->align = TextImage::kRight;
        image->checkPolicyFile = isTrue(token_.attribute("checkPolicyFile"));
        // Takes over the link of an enclosing "a" element, which is in format_ at this point.
        image->linkUrl = format_.url;
        image->linkTarget = format_.target;
        image->linkWriter = format_.linkWriter;
        return image;
    }

    TextField& field_;
    const LinkWriters& links_;
    const int version_;
    TextFormatRecord& format_;  // the field's for new text
    ParagraphFormat& paragraph_;
    TextFormatRecord lineEndFormat_;     // for the line feed that ends the paragraph
    std::vector<HtmlFormatState> open_;  // the first stands for the text as a whole
    Token token_;
    size_t openBytes_ = 0;  // of `open_`
    int32_t imageCount_ = 0;
    // One flag each for the whole reader, not one per element: a style whose format the line end
    // has yet to take over, and a paragraph that still lacks its end.
    bool styleApplied_ = false, inParagraph_ = false;
};

void startFromDefinition(TextField& field) {
    const bool isOld = field.movieVersion() <= 7;
    // From version 8 on, a field whose character has no data keeps its present defaults.
    if (!field.displayObject || !(field.displayObject->character->data || isOld)) return;
    defaultFormatFromDefinition(field, &field.defaultFormat, &field.defaultParagraphFormat);
    // The definition's layout is applied only from version 8 on, so in older movies an alignment
    // left by earlier text has to be reset here.
    if (isOld) field.defaultParagraphFormat.align = ParagraphFormat::kLeft;
}

}  // namespace

void readHtml(TextField& field, const char* text, const LinkWriters& links) {
    // Held to the end of the function, so that the loading of images runs with the field's rights
    // too.
    ExactRights rights(field.player, rightsOfField(field));
    startFromDefinition(field);
    // Before version 8 it starts as false, and readImage() sets it at the first image.
    field.insideHtmlReader = field.movieVersion() >= 8;
    HtmlReader(field, links).read(text);
    // Cleared before the layout that it holds back. If it was not set, nothing has been put off
    // and there are no new images to load.
    if (!std::exchange(field.insideHtmlReader, false)) return;
    loadImages(field);
    relayoutText(field);
}

// Writes the URL as an attribute and reads it again, which gives the form that it has after a
// round trip through the field's markup. If no attribute comes back, the URL is returned
// unchanged.
std::string linkReadBack(const TextField& field, const std::string& url) {
    std::string tag = "<A";
    appendHtmlAttribute("HREF", url, &tag);
    tag += '>';
    Token token;
    tokensOf(field, tag.c_str()).next(&token);
    const std::string* read = token.attribute("href");
    return read ? *read : url;
}
