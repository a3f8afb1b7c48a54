#pragma once

#include <string>

#include "fonts/layout/line_breaker.h"
#include "fonts/layout/packed_run.h"
#include "text/layout/formats.h"

// A text block's content on its way to lines. It knows no script: whoever owns the content writes it down
// here once, in the order of the text, and then breaks as many lines as it likes. What takes too long
// (patience.h) leaves an error in the run, which is of no use then.
namespace layout {

struct BreakStyle {  // of the places between characters
    fonts::LigatureLevel ligatureLevel;
    fonts::BreakOpportunity breakOpportunity;
    fonts::Kerning kerning;

    explicit BreakStyle(const ElementFormatRecord& format)
        : ligatureLevel(format.ligatureLevel),
          breakOpportunity(format.breakOpportunity),
          kerning(format.kerning) {}
    void applyTo(fonts::GlyphBoundary& boundary) const;
};

// A format with its font, in layout units.
struct TextStyle {
    TextStyle(const ElementFormatRecord& format, const FontDescriptionRecord& description,
              const fonts::SfntFont& font);
    void applyTo(fonts::GlyphRecord& record) const;

    fonts::GlyphRecord fields;  // those that a format decides
    TypographicCase typographicCase;
    BreakStyle breaks;
    RenderingMode renderingMode;
    bool hintsStems;
};

struct ParagraphSettings {
    uint8_t level = 0;  // the embedding level; odd ones run from right to left
    fonts::Rotation lineRotation = fonts::Rotation::kNone;
    std::shared_ptr<const fonts::JustificationRules> rules;
};

struct BaselineSettings {
    fonts::Baseline zero = fonts::Baseline::kRoman;  // from which a line's baselines are measured
    const fonts::SfntFont* font = nullptr;           // that decides them; null: the largest of the line
    int32_t fontSize = 0;
};

struct Line {
    int start, trailingStart, end;  // records of the run; the spaces from `trailingStart` on hang
    int32_t naturalWidth, width;
    fonts::BaselineTable baselines;
};

class Paragraph final : private fonts::Hyphenator {
  public:
    Paragraph() = default;
    ~Paragraph();
    Paragraph(const Paragraph&) = delete;

    // --- The content. `between` is for the place before the element.
    void addText(std::u16string_view text, const TextStyle& style, const BreakStyle& between);
    // A character of its own in the text. `number` is its caller's.
    void addGraphic(char16_t character, fonts::InlineBox box, fonts::Rotation rotation, uint32_t number,
                    const TextStyle& style, const BreakStyle& between);
    // What is added between the two is turned as a whole, and is a single record for the line.
    void beginTurned();
    void endTurned(fonts::Rotation rotation);

    // --- Then. `around`, if there is one, is for the places before and behind everything.
    void analyse(const ParagraphSettings& settings, const std::optional<BreakStyle>& around);
    void shape();  // once, before the first line
    bool isShaped() const { return isShaped_; }

    // Lines may be broken again in any order, from the end of another. `request` says how wide, and where
    // tabs lead. Nothing: not even an atom fits.
    std::optional<Line> breakLine(fonts::LineRequest request);

    // Texts stay for as long as their lines, so only paragraphs that were used lately have their records at
    // hand. The reference holds until others are used.
    fonts::GlyphRun& run();
    // All lines are made: the records are packed at once, unless they have been needed after that before.
    void finishLines();
    int count() const { return packed_ ? packed_->count() : run_->count(); }
    fonts::FontError error() const { return packed_ ? packed_->error() : run_->error; }

    std::u16string_view text() const { return text_; }
    int recordAt(uint32_t textIndex);     // the first atom that does not stand before it
    bool isHyphenatedBefore(int record);  // at a soft hyphen
    const TextStyle& styleOf(const fonts::GlyphRecord& text) const { return styles_[text.format]; }

    BaselineSettings baselines;  // for the lines that are broken next; turned parts keep those of analyse()

  private:
    void rest();
    static void makeOthersRest();

    struct Element {
        enum Kind : uint8_t { kText, kGraphic, kBeginTurned, kEndTurned } kind;
        uint32_t begin, end;  // in the text
        fonts::Rotation rotation = fonts::Rotation::kNone;
        uint32_t style = 0, number = 0;
        std::optional<BreakStyle> between = {};
        fonts::InlineBox box = {};
    };

    fonts::GlyphRun buildRun(std::u16string_view text, uint32_t textBegin) const;
    void appendElement(fonts::GlyphRun& built, const Element& element, std::u16string_view text,
                       uint32_t textBegin) const;
    void turn(fonts::GlyphRun& built, int start, fonts::Rotation rotation) const;
    void shape(fonts::GlyphRun& built) const;
    fonts::BaselineTable baselinesOf(fonts::GlyphRun& of, int start, int end, fonts::Axis axis) const;

    std::vector<uint32_t> candidates(uint32_t textStart, uint32_t textEnd) override;
    fonts::GlyphRun hyphenated(uint32_t textStart, uint32_t textEnd, uint32_t candidate) override;

    ParagraphSettings settings_;
    std::u16string text_;
    std::vector<Element> elements_;
    std::vector<TextStyle> styles_;
    std::unique_ptr<fonts::GlyphRun> run_ = std::make_unique<fonts::GlyphRun>();
    std::unique_ptr<const fonts::PackedRun> packed_;  // one of the two is null
    bool isShaped_ = false, hasSoftHyphens_ = false, hasBeenWoken_ = false;
};

}  // namespace layout
