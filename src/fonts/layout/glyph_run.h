#pragma once

#include <array>
#include <memory>
#include <vector>

#include "fonts/fix11.h"
#include "fonts/sfnt/sfnt_font.h"
#include "fonts/unicode/unicode.h"

// The one working structure of text layout. A paragraph goes through it in this order:
//
//   GlyphRun::appendText, then the formats   one record for each character
//   TextAnalysis::analyse, resolveRotation   levels, atoms, words, scripts
//   LineBreaker::prepare                     spacing classes, where lines may end
//   Shaping::shapeRun                        characters become glyphs, in place
//   LineBreaker::breakLine                   for each line: its end and its spacing
//   LineFinisher, AtomTable::build           for each line: pen positions and atoms
//
// Lengths are in layout units (fix11.h), y upward. An atom is what a caret cannot enter. The enumerations
// have the numbers that the text engine's formats store.
namespace fonts {

class GlyphRun;

enum class RecordKind : uint8_t {
    kCharacter,
    kGlyph,
    kSpace /* made up, for a font that lacks it */,
    kGraphic,
    kGroup
};
enum class Rotation : uint8_t { kNone, kQuarter, kHalf, kThreeQuarters, kAuto };  // anticlockwise
enum class PunctuationWidth : uint8_t { kRight, kMiddle, kLeft, kFull };  // where in its em the ink is
enum class CaseClass : uint8_t { kNone, kTitle, kCaps, kSmallCaps };
enum class DigitCase : uint8_t { kDefault, kLining, kOldStyle };
enum class DigitWidth : uint8_t { kDefault, kProportional, kTabular };
enum class LigatureLevel : uint8_t { kNone, kMinimum, kCommon, kUncommon, kExotic };
enum class BreakOpportunity : uint8_t { kAuto, kNone, kAllowed, kRequired };  // the stronger, the greater
enum class Kerning : uint8_t { kOff, kOn, kAuto };
enum class DecimalSide : uint8_t { kAfter, kBefore, kToken };  // as seen on the line

constexpr bool isVertical(Rotation rotation) {
    return uint8_t(rotation) & 1;
}
constexpr Rotation operator+(Rotation a, Rotation b) {
    return Rotation((uint8_t(a) + uint8_t(b)) % 4);
}

struct TextPosition {
    uint32_t index = 0;  // in UTF-16 units; means nothing inside an atom
    bool word = false, atom = false;
};

// The place before a record, or the end of the run.
struct GlyphBoundary : TextPosition {
    LigatureLevel ligatureLevel = LigatureLevel::kCommon;
    Kerning kerning = Kerning::kAuto;
    BreakOpportunity breakOpportunity = BreakOpportunity::kAuto;
    bool lineEnd = false;
    bool cursiveLink = false;  // the glyph after it is attached to the one before
    bool joiner = false;       // a zero-width joiner stood here, which ligatures may ask for
};

struct InlineBox {
    int32_t left = 0, right = 0, top = 0, bottom = 0;  // a graphic starts as 0, width, 0, -height
    InlineBox rotated(Rotation rotation) const;
};

struct BaselineTable {
    std::array<int32_t, kBaselineCount> positions{};
    int32_t top = 0, bottom = 0;  // the extent of the line
    int32_t operator[](Baseline baseline) const { return positions[size_t(baseline)]; }
};

// What few records have.
struct RecordExtras {
    std::vector<TextPosition> components;  // the boundaries that a ligature swallowed, in text order
    InlineBox box;                         // of a graphic
    std::shared_ptr<GlyphRun> group;       // of a group, with its `groupBaselines`
    BaselineTable groupBaselines;
    std::shared_ptr<GlyphRun>
        subRun;  // what this record and the next ones, `subRunLength` in all, stand in for
    int subRunLength = 0;
};

// Without padding: runs at rest are packed (packed_run.h).
struct GlyphFields {
    uint32_t code = 0;  // the character, later the glyph
    RecordKind kind = RecordKind::kCharacter;

    // From the format. Every text record needs a font, which must outlive the run.
    Rotation rotation = Rotation::kNone;
    Baseline alignmentBaseline = Baseline::kRoman, dominantBaseline = Baseline::kRoman;
    const SfntFont* font = nullptr;
    const Locale* locale = &Locale::root();
    uint32_t format = 0;  // the caller's number for it
    uint32_t color = 0;
    int32_t fontSize = kFix11One, baselineShift = 0;
    int32_t trackingLeft = 0, trackingRight = 0;  // in 1/2048 em
    CaseClass caseClass = CaseClass::kNone;
    DigitCase digitCase = DigitCase::kDefault;
    DigitWidth digitWidth = DigitWidth::kDefault;
    bool slashedZero = false;
    uint16_t alternateIndex = 1;  // 1 is the font's first

    // From analysis and from the justification rules.
    uint16_t lineLevel = 0;
    uint8_t eastAsianClass = 0;  // rules.h
    PunctuationWidth punctuationWidth = PunctuationWidth::kFull;
    uint8_t embeddingLevel = 0;
    Script script = Script::kUnresolved;
    DecimalSide decimalSide = DecimalSide::kAfter;

    // From shaping; in design units while it lasts.
    uint8_t engineScratch = 0;
    bool noVerticalPosition = false;
    bool isLigature = false;
    uint16_t ligatureComponent = 0;  // of a mark: the component it belongs to
    uint16_t ligatureComponentCount = 1;
    int32_t xPlacement = 0, yPlacement = 0, xAdvance = 0, yAdvance = 0;
    int32_t cellBefore = 0, cellAfter = 0;  // the glyph's cell along the line, from its origin

    // From the line.
    int32_t spaceBefore = 0, spaceAfter = 0, baselineOffset = 0, penX = 0, penY = 0;
};

struct GlyphRecord : GlyphFields {
    // Copies of a record share them, so they are replaced, never changed.
    std::shared_ptr<const RecordExtras> extras;
    RecordExtras& changeExtras();

    bool isCharacter() const { return kind == RecordKind::kCharacter; }
    bool isText() const { return kind < RecordKind::kGraphic; }
    bool isRightToLeft() const { return embeddingLevel & 1; }
    GlyphRun* group() const { return kind == RecordKind::kGroup ? extras->group.get() : nullptr; }
    std::span<const TextPosition> components() const {
        return extras ? extras->components : std::span<const TextPosition>();
    }
};

// Records with the boundaries around them. Ranges are half open. An edit invalidates references to both.
//
// The free room is a gap that stays where the last edit was, so a pass that edits as it walks costs no more
// than the walk.
class GlyphRun {
  public:
    // The first failure. Work goes on with what there is; callers ask when they are done.
    FontError error = FontError::kNone;

    int count() const { return int(slots_.size()) - gapSize_ - 1; }
    GlyphRecord& operator[](int i) { return slot(i).record; }
    const GlyphRecord& operator[](int i) const { return slot(i).record; }
    GlyphBoundary& boundary(int i) { return slot(i).boundary; }  // up to and with count()
    const GlyphBoundary& boundary(int i) const { return slot(i).boundary; }

    // Malformed text is an error and appends nothing. `textIndex` is that of its first unit.
    void appendText(std::u16string_view text, uint32_t textIndex);
    // No codes remove the record. Whatever a font asks for, a run stays within a multiple of its text.
    bool canGrow(size_t added) const;
    void expandRecord(int i, std::u32string_view codes);
    // The boundary before it goes too; a line that may end there may end behind the record.
    void removeRecord(int i);
    // To stand before the record now at `destination`. The boundaries around all that moves stay.
    void moveRecords(int start, int end, int destination);
    void mergeRecords(int start, int end, uint32_t code);
    void mergeRecordList(std::span<const int> ascending,
                         uint32_t code);  // records between them follow the result
    void makeGraphic(int i, InlineBox box);
    void makeGroup(int start, int end, const BaselineTable& baselines);
    // Puts all of `other` in the place of a range, until restoreSubRun. Both give the change in count.
    int expandSubRun(int start, int end, GlyphRun other);
    int restoreSubRun(int i);
    GlyphRun copy(int start, int end) const;

    int nextAtom(int i, int limit) const {
        do ++i;
        while (i < limit && !boundary(i).atom);
        return std::min(i, limit);
    }
    // Where the records stop being like the one at `i` in these fields.
    template <typename... Field>
    int endOfSame(int i, int limit, Field... fields) const {
        const GlyphRecord& first = (*this)[i];
        while (++i < limit && (((*this)[i].*fields == first.*fields) && ...)) {
        }
        return i;
    }

    // Text indices of atoms and words, those of groups too, as they were when the table was built.
    void buildBoundaryTable();
    std::optional<uint32_t> nextBoundary(uint32_t textIndex, bool wordsOnly) const;
    std::optional<uint32_t> previousBoundary(uint32_t textIndex, bool wordsOnly) const;

  private:
    friend class PackedRun;

    struct Slot {
        GlyphBoundary boundary;
        GlyphRecord record;  // unused in the last slot
    };

    Slot& slot(int i) { return slots_[i < gapStart_ ? i : i + gapSize_]; }
    const Slot& slot(int i) const { return slots_[i < gapStart_ ? i : i + gapSize_]; }
    void moveGap(int to);
    void insertSlots(int at, int number);
    void eraseSlots(int start, int end);
    void splice(int start, int end, GlyphRun& other);
    void listBoundaries(const GlyphRun& run);
    void listBoundary(const TextPosition& position);

    std::vector<Slot> slots_ = std::vector<Slot>(1);
    int gapStart_ = 0, gapSize_ = 0;
    int64_t characters_ = 0;
    std::vector<uint32_t> atomTable_, wordTable_;  // text indices
};

}  // namespace fonts
