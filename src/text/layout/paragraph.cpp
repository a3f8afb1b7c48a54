/*
 * Collects a block's text, graphics and turned parts as elements, then makes lines of them. The
 * order of calls is fixed: add the content, analyse() to build the glyph records, shape() once,
 * then breakLine() for each line. All of these steps reach the records through run(), which
 * unpacks them when needed and may pack those of other paragraphs; a reference from it is
 * therefore not to be kept while other paragraphs are used. Pieces with a visible hyphen are built
 * from the same elements and shaped in the same way.
 */
#include "text/layout/paragraph.h"

#include <algorithm>
#include <cassert>

#include "fonts/layout/line_finisher.h"
#include "fonts/layout/shaping.h"
#include "fonts/layout/text_analysis.h"
#include "foundation/patience.h"
#include "memory/script_thread.h"
#include "text/layout/engine_fonts.h"

namespace layout {

using namespace fonts;

namespace {

constexpr double kDefaultFontSize = 12;

struct LargestFont {
    const SfntFont* font = nullptr;
    int32_t size = 0;

    // Goes into groups as well. Only a larger size replaces the font, so among equals the first
    // one counts.
    void search(const GlyphRun& run, int start, int end) {
        for (int i = start; i < end; ++i) {
            const GlyphRecord& record = run[i];
            if (const GlyphRun* group = record.group()) {
                search(*group, 0, group->count());
            } else if (record.isText() && record.fontSize > size) {
                font = record.font;
                size = record.fontSize;
            }
        }
    }
};

// A graphic may reach beyond the text around it.
void includeGraphic(BaselineTable& table, const GlyphRecord& graphic) {
    using enum Baseline;
    const InlineBox box = graphic.extras->box.rotated(graphic.rotation);
    const Baseline dominant = graphic.dominantBaseline;
    // Moves the box so that its dominant baseline lies at 0. With top 30 and bottom -10 the centre
    // gives an offset of -10, so the box reaches from 20 to -20; baselines up to kRoman give 10,
    // so it stands on the line.
    const int32_t offset = dominant == kIdeographicCenter ? -int32_t((int64_t(box.top) + box.bottom + 1) >> 1)
                           : dominant == kIdeographicTop  ? -box.top
                           : dominant <= kRoman           ? -box.bottom
                                                          : 0;
    const int32_t shift = offset + graphic.baselineShift + table[graphic.alignmentBaseline];
    // The table only grows: a graphic smaller than the text around it changes nothing.
    table.top = std::max(table.top, shift + box.top);
    table.bottom = std::min(table.bottom, shift + box.bottom);
}

CaseClass caseClassOf(TypographicCase typographicCase) {
    // The cast relies on CaseClass having its first values in the order of TypographicCase. The
    // later cases change the characters instead, through mappingOf.
    return typographicCase <= TypographicCase::kSmallCaps ? CaseClass(typographicCase) : CaseClass::kNone;
}

std::optional<TextAnalysis::CaseMapping> mappingOf(TypographicCase typographicCase) {
    using enum TextAnalysis::CaseMapping;
    switch (typographicCase) {
        case TypographicCase::kUppercase:
            return kUpper;
        case TypographicCase::kLowercase:
            return kLower;
        case TypographicCase::kCapsAndSmallCaps:
            return kSmallCaps;
        default:
            return {};
    }
}

// What `work` gives, or an empty value: a text may be as long as a script likes. The caller's locals would
// not do for the result: GCC takes one that a call is to fill for filled, even when the call throws.
template <class Work>
auto tryInTime(FontError& error, Work work) {
    try {
        return work();
    } catch (const patience::Lost&) {
        fail(error, FontError::kUnsupported);
        // Written this way it also compiles for work that returns void.
        return decltype(work())();
    }
}

}  // namespace

void BreakStyle::applyTo(GlyphBoundary& boundary) const {
    boundary.ligatureLevel = ligatureLevel;
    boundary.breakOpportunity = breakOpportunity;
    boundary.kerning = kerning;
}

TextStyle::TextStyle(const ElementFormatRecord& format, const FontDescriptionRecord& description,
                     const SfntFont& font)
    : typographicCase(format.typographicCase),
      breaks(format),
      renderingMode(description.renderingMode),
      hintsStems(description.hintsStems) {
    constexpr int kAlphaShift = 24;
    // Later lines divide by this size, so the replacement for 0 has to come first.
    const double size = format.fontSize == 0 ? kDefaultFontSize : format.fontSize;
    const Locale& locale = Locale::parse(format.locale);
    fields.font = &font;
    fields.fontSize = toLayoutUnits(size);
    // A locale that leads to the root is treated as English.
    fields.locale = &locale == &Locale::root() ? &Locale::parse("en") : &locale;
    // The fraction is cut off: an alpha of 0.5 gives 127. The top byte of the format's colour is
    // dropped.
    fields.color = uint32_t(255 * format.alpha) << kAlphaShift | (format.color & 0xFFFFFF);
    // Scripts count the shift downward, layout upward. The negation takes 64 bits because
    // toLayoutUnits may give INT32_MIN.
    fields.baselineShift = saturate(-int64_t(toLayoutUnits(format.baselineShift)));
    // Tracking is kept as a part of the em: 3 pixels at size 12 become 0.25.
    fields.trackingLeft = toLayoutUnits(format.trackingLeft / size);
    fields.trackingRight = toLayoutUnits(format.trackingRight / size);
    fields.rotation = format.textRotation;
    fields.dominantBaseline = format.dominantBaseline;
    fields.alignmentBaseline = format.alignmentBaseline.value_or(format.dominantBaseline);
    fields.digitCase = format.digitCase;
    fields.digitWidth = format.digitWidth;
    fields.caseClass = caseClassOf(format.typographicCase);
}

void TextStyle::applyTo(GlyphRecord& record) const {
    // The assignment replaces the whole record, so its character is saved and put back.
    const uint32_t code = record.code;
    record = fields;
    record.code = code;
}

// --- The content

void Paragraph::addText(std::u16string_view text, const TextStyle& style, const BreakStyle& between) {
    const auto begin = uint32_t(text_.size());
    text_ += text;
    // Lets breakLine do without a hyphenator when no soft hyphen was ever added.
    hasSoftHyphens_ |= text.find(char16_t(kSoftHyphen)) != text.npos;
    elements_.push_back({.kind = Element::kText,
                         .begin = begin,
                         .end = uint32_t(text_.size()),
                         .style = uint32_t(styles_.size()),
                         .between = between});
    styles_.push_back(style);
    // Each text element has a style entry of its own, and its index goes into the records as their
    // format; this is how a glyph finds its style later.
    styles_.back().fields.format = elements_.back().style;
}

void Paragraph::addGraphic(char16_t character, InlineBox box, Rotation rotation, uint32_t number,
                           const TextStyle& style, const BreakStyle& between) {
    // A graphic takes up one character of the text, so text indices count it like a letter.
    addText({&character, 1}, style, between);
    Element& element = elements_.back();
    element.kind = Element::kGraphic;
    element.rotation = rotation;
    element.number = number;
    element.box = box;
}

void Paragraph::beginTurned() {
    const auto at = uint32_t(text_.size());
    // The marks for turned parts cover no text and have no style. They must come in pairs,
    // properly nested, as buildRun keeps the open ones on a stack.
    elements_.push_back({.kind = Element::kBeginTurned, .begin = at, .end = at});
}

void Paragraph::endTurned(Rotation rotation) {
    const auto at = uint32_t(text_.size());
    elements_.push_back({.kind = Element::kEndTurned, .begin = at, .end = at, .rotation = rotation});
}

void Paragraph::appendElement(GlyphRun& built, const Element& element, std::u16string_view text,
                              uint32_t textBegin) const {
    // The overlap of element and part: for a part of 5 characters from index 10, an element from
    // 12 to 20 contributes 12 to 15.
    const uint32_t begin = std::max(element.begin, textBegin),
                   end = std::min<uint32_t>(element.end, textBegin + uint32_t(text.size()));
    if (begin >= end) return;
    const TextStyle& style = styles_[element.style];
    const int start = built.count();
    // Records are given their index in the whole paragraph, even when only a piece is built.
    built.appendText(text.substr(begin - textBegin, end - begin), begin);
    // The boundary before an element's first character follows `between`; those inside follow the
    // element's own style. A piece that starts in the middle of an element has no such joint.
    for (int i = start; i < built.count(); ++i) {
        style.applyTo(built[i]);
        (i == start && begin == element.begin ? *element.between : style.breaks).applyTo(built.boundary(i));
    }
    if (element.kind == Element::kGraphic && start < built.count()) {
        built.makeGraphic(start, element.box);
        // These replace what the style has just set: a graphic's format is its number, not the
        // index of a style.
        built[start].rotation = element.rotation;
        built[start].format = element.number;
    } else if (const auto mapping = mappingOf(style.typographicCase)) {
        TextAnalysis::applyCase(built, start, built.count(), *mapping);
    }
}

// `text` is a part of the paragraph's, perhaps with a hyphen in it.
GlyphRun Paragraph::buildRun(std::u16string_view text, uint32_t textBegin) const {
    GlyphRun built;
    // For each turned part still open, the record at which it began. Inner parts close first and
    // become groups within the outer one.
    std::vector<int> turned;
    for (const Element& element : elements_) {
        if (element.kind == Element::kBeginTurned) {
            turned.push_back(built.count());
        } else if (element.kind == Element::kEndTurned) {
            // A part without records, as when the piece lies elsewhere, makes no group.
            if (turned.back() < built.count()) turn(built, turned.back(), element.rotation);
            turned.pop_back();
        } else {
            appendElement(built, element, text, textBegin);
        }
    }
    TextAnalysis::analyse(built, settings_.level);
    return built;
}

void Paragraph::turn(GlyphRun& built, int start, Rotation rotation) const {
    // The table has to be complete before makeGroup, which leaves one record at `start` for the
    // whole part; that record then gets the rotation.
    BaselineTable table = baselinesOf(built, start, built.count(), Axis::kHorizontal);
    for (int i = start; i < built.count(); ++i)
        if (built[i].kind == RecordKind::kGraphic) includeGraphic(table, built[i]);
    built.makeGroup(start, built.count(), table);
    built[start].rotation = rotation;
}

void Paragraph::analyse(const ParagraphSettings& settings, const std::optional<BreakStyle>& around) {
    // Must come first: buildRun reads the level from the settings.
    settings_ = settings;
    GlyphRun& built = run();
    tryInTime(built.error, [&] { built = buildRun(text_, 0); });
    // The boundaries before the first record and after the last belong to no pair of elements.
    // They take `around` if it is given; otherwise the last one takes the style of the last
    // element.
    if (around) around->applyTo(built.boundary(0));
    if (around || !styles_.empty())
        (around ? *around : styles_.back().breaks).applyTo(built.boundary(built.count()));
}

void Paragraph::shape(GlyphRun& built) const {
    // In lines turned by three quarters, one more quarter completes the circle, which makes
    // characters stand upright.
    const bool upright = settings_.lineRotation == Rotation::kThreeQuarters;
    TextAnalysis::resolveRotation(built, upright ? Rotation::kQuarter : Rotation::kNone, Rotation::kNone);
    LineBreaker::prepare(built, *settings_.rules);
    Shaping::shapeRun(built, &EngineFonts::get().fallbacks);
}

void Paragraph::shape() {
    assert(!isShaped_);
    GlyphRun& analysed = run();
    tryInTime(analysed.error, [&] { shape(analysed); });
    // Set even when time ran out, with the error noted in the run, so breakLine's assertion holds
    // then too.
    isShaped_ = true;
}

// The first record that starts an atom at or after the index, or the number of records if there is
// none.
int Paragraph::recordAt(uint32_t textIndex) {
    const GlyphRun& records = run();
    int i = 0;
    while (i < records.count() && (!records.boundary(i).atom || records.boundary(i).index < textIndex)) ++i;
    return i;
}

bool Paragraph::isHyphenatedBefore(int record) {
    if (record == 0) return false;
    // One that does not show has no record.
    const uint32_t last = run().boundary(record - 1).index;
    // For "co-op" with a soft hyphen at index 2, the "o" behind it has 3. If the hyphen shows, the
    // record before has 2 and the two are adjacent; if not, it has 1.
    return last + 1 == run().boundary(record).index && text_[last] == kSoftHyphen;
}

// --- Rest

// Those whose records are at hand, by their last use; the first was used last. The script thread's alone.
static std::vector<Paragraph*>& atHand() {
    static auto* const list = new std::vector<Paragraph*>;  // the last paragraphs may go after it would
    return *list;
}

GlyphRun& Paragraph::run() {
    assert(script_thread::isCurrent());
    std::vector<Paragraph*>& list = atHand();
    // The usual case, many calls in a row for one paragraph, ends here without a search.
    if (!list.empty() && list.front() == this) return *run_;
    const auto own = std::ranges::find(list, this);
    if (own != list.end()) {
        // Brings this paragraph to the front and keeps the order of the others.
        std::rotate(list.begin(), own, own + 1);
        return *run_;
    }
    if (packed_) run_ = std::make_unique<GlyphRun>(packed_->unpack());
    hasBeenWoken_ |= packed_ != nullptr;
    packed_ = nullptr;
    // Put in front before the others are sent to rest, so the paragraph just asked for is not
    // packed itself.
    list.insert(list.begin(), this);
    makeOthersRest();
    return *run_;
}

// Who sets many texts at once, line by line in turn, has them all at hand.
void Paragraph::makeOthersRest() {
    constexpr size_t kParagraphs = 64;
    constexpr int64_t kRecords = 1 << 18;
    std::vector<Paragraph*>& list = atHand();
    int64_t records = 0;
    // Counts from the latest used. The paragraph that crosses the limit still stays: with 100000
    // records in each, the sum passes 262144 at the third, so three remain.
    size_t staying = 0;
    while (staying < list.size() && staying < kParagraphs && records <= kRecords)
        records += list[staying++]->count();
    while (list.size() > std::max<size_t>(staying, 1)) list.back()->rest();
}

// Afterwards the packed form is the only one, and references obtained from run() are dead.
void Paragraph::rest() {
    std::erase(atHand(), this);
    text_.shrink_to_fit();
    elements_.shrink_to_fit();
    styles_.shrink_to_fit();
    packed_ = std::make_unique<PackedRun>(std::move(*run_));
    run_ = nullptr;
}

void Paragraph::finishLines() {
    // One that was unpacked before is likely to be needed again, so it stays at hand until
    // makeOthersRest pushes it out.
    if (!packed_ && !hasBeenWoken_) rest();
}

Paragraph::~Paragraph() {
    // The list holds bare pointers, so one that stayed would dangle.
    std::erase(atHand(), this);
}

// --- Lines

BaselineTable Paragraph::baselinesOf(GlyphRun& of, int start, int end, Axis axis) const {
    using enum Baseline;
    // A font set for the whole paragraph goes before the largest one in the range. With neither,
    // the table is empty.
    LargestFont font{baselines.font, baselines.fontSize};
    if (!font.font) font.search(of, start, end);
    if (!font.font) return {};
    BaselineTable table = LineFinisher::lineBaselines(of.error, *font.font, font.size, baselines.zero, axis);
    // Top and bottom follow the kind of the zero baseline: the ideographic edges for an
    // ideographic one, otherwise ascent and descent.
    const bool ideographic = baselines.zero <= kIdeographicBottom;
    table.top = table[ideographic ? kIdeographicTop : kAscent];
    table.bottom = table[ideographic ? kIdeographicBottom : kDescent];
    return table;
}

std::optional<Line> Paragraph::breakLine(LineRequest request) {
    assert(isShaped_);
    request.baseLevel = settings_.level;
    if (hasSoftHyphens_) request.hyphenator = this;
    GlyphRun& records = run();
    const std::optional<BrokenLine> broken =
        tryInTime(records.error, [&] { return LineBreaker::breakLine(records, *settings_.rules, request); });
    // No line, either because the breaker found none or because time ran out, which the run's
    // error tells.
    if (!broken) return {};
    Line line{request.start, broken->trailingStart, broken->end, broken->naturalWidth, broken->width, {}};
    // The baselines come first, as the offsets of the records are computed from them.
    line.baselines = baselinesOf(records, line.start, line.end,
                                 isVertical(settings_.lineRotation) ? Axis::kVertical : Axis::kHorizontal);
    LineFinisher::baselineOffsets(records, line.start, line.end, line.baselines);
    LineFinisher::orderLine(records, line.start, line.trailingStart, line.end, settings_.level);
    return line;
}

std::vector<uint32_t> Paragraph::candidates(uint32_t textStart, uint32_t textEnd) {
    std::vector<uint32_t> found;
    for (uint32_t i = textStart + 1; i < textEnd; ++i)  // there is something before a hyphen
        if (text_[i] == kSoftHyphen) found.push_back(i);
    return found;
}

GlyphRun Paragraph::hyphenated(uint32_t textStart, uint32_t textEnd, uint32_t candidate) {
    std::u16string piece = text_.substr(textStart, textEnd - textStart);
    // One character replaces one, so the indices behind it stay right. The candidate must lie
    // within the piece.
    piece[candidate - textStart] = u'-';
    GlyphRun built = buildRun(piece, textStart);
    for (int i = 0; i < built.count(); ++i) {
        if (built.boundary(i).index != candidate) continue;
        // Keeps the hyphen from joining or kerning with the letter before it, and clears the word
        // marks on both its sides. The boundary after the last record exists, so i + 1 is valid.
        // All this has to precede shape(), which works on these boundaries.
        built.boundary(i).ligatureLevel = LigatureLevel::kNone;
        built.boundary(i).kerning = Kerning::kOff;
        built.boundary(i).word = built.boundary(i + 1).word = false;
    }
    shape(built);
    return built;
}

}  // namespace layout
