/*
 * Lays out a block's content and breaks it into a chain of lines. A request for a line gets the
 * layout context, building it if a change has dropped it, finds the record where the previous line
 * ends, breaks from there, links the new line in and settles which later lines still stand.
 * Context, links and validities are shared state: new content, bidi level, rotation, justifier or
 * tab stops drop the context and invalidate the lines, while baseline settings are read anew for
 * each line. Whoever changes a validity or a link must call linesChanged, or the cached first
 * invalid line goes stale.
 */
#include "api/text/engine/text_block.h"

#include <algorithm>

#include "api/text/engine/justifiers.natives.h"
#include "api/text/engine/line_content.h"
#include "api/text/engine/line_placement.h"
#include "api/text/engine/text_block.natives.h"
#include "api/text/engine/text_line.h"
#include "api/text/engine/text_line.natives.h"
#include "text/layout/dump.h"
#include "vm2/exec/exception.h"

namespace ork2 {

using Validity = TextLineObject::Validity;

// --- The content, laid out

// Field by field: the collector reads the record, and a copy may bring what it had between its fields.
void TextBlockObject::setBaselines(layout::BaselineSettings& baselines) {
    const FontDescriptionObject* const description = baselineFontDescription;
    baselines.zero = baselineZero;
    // Without a description the font is null and the size below is 0, whatever size the script has
    // set.
    baselines.font = description ? &resolveFont(PlayerToplevel::of(this), description) : nullptr;
    baselines.fontSize = description ? layout::toLayoutUnits(baselineFontSize) : 0;
}

// Returns the present context or lays the content out anew. The new one becomes the block's only
// after the checks at the end, so an exception leaves no half-built context behind and the next
// call starts over.
LineLayoutContext& TextBlockObject::builtContext() {
    // What took too long is begun anew.
    if (context && !fonts::failed(context->paragraph.error())) return *context;
    PlayerToplevel& top = PlayerToplevel::of(this);
    if (!content) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    // Deeper levels are brought down to 60 or 61 by their parity, because an odd level runs right
    // to left: 70 becomes 60 and 71 becomes 61. This also keeps the value within a uint8_t.
    constexpr int32_t kMaxLevel = 61;
    auto* const built = gcNew<LineLayoutContext>(gc(), 0);
    if (!built) top.throwMemoryError();
    setBaselines(built->paragraph.baselines);
    // A subclass may ask for lines before the constructor has set a justifier.
    Unwound<layout::ParagraphSettings> settings(layout::ParagraphSettings{
        uint8_t(bidiLevel <= kMaxLevel ? bidiLevel : kMaxLevel - 1 + (bidiLevel & 1)), lineRotation,
        textJustifier ? textJustifier->rules() : std::make_shared<fonts::SpaceRules>(fonts::Locale::root())});
    writeContent(*built, *content, *settings);
    top.vm().checkPatience();
    throwIfFailed(top, built->paragraph.error());
    // Or-ed in, so that a layout without mirrors does not clear what an earlier one has set.
    hasEventMirrors |= built->hasEventMirrors;
    context = built;
    return *built;
}

// Finds the first stop behind the width a line has reached. Stops count the line offset in, the
// breaker does not, so it is added for the comparison and taken off the result. With an offset of
// 10, a reached width of 30 and stops at 40 and 50, the position is 40, the stop at 40 is not
// beyond it, and the one at 50 is returned as 40. The first hit is the nearest because setTabStops
// demands ascending order.
std::optional<fonts::TabStop> TextBlockObject::tabStopBeyond(int32_t width, double lineOffset) const {
    const double position = layout::toPixels(width) + lineOffset;
    for (uint32_t i = 0; tabStops && i < tabStops->length(); ++i) {
        const Atom entry = tabStops->elements[i];
        const auto* const stop =
            entry.isObject() ? static_cast<const TabStopObject*>(entry.object()) : nullptr;
        // An entry that is no object is passed over, and the negated comparison skips a position
        // that is NaN as well.
        if (!stop || !(stop->position > position)) continue;
        fonts::TabStop found{layout::toLayoutUnits(stop->position - lineOffset), stop->alignment, nullptr};
        if (stop->alignment == fonts::TabStop::Alignment::kDecimal) {
            const layout::Paragraph& paragraph = context->paragraph;
            // Holds the paragraph by reference and the token as a plain pointer, so it may only be
            // used while this context and the tab stop live. Without a token it agrees at whatever
            // index it is asked about.
            found.isDecimalToken = [&paragraph, token = stop->decimalAlignmentToken.get()](uint32_t at) {
                const std::u16string_view text = paragraph.text();
                // Since substr throws for a start beyond the end, a greater index is brought down
                // to the text's length and sees an empty rest.
                return !token || text.substr(std::min<size_t>(at, text.size())).starts_with(token->view());
            };
        }
        return found;
    }
    return {};
}

std::optional<layout::Line> TextBlockObject::breakLine(int start, double width, double offset,
                                                       bool forceFit) {
    // Needs a built context. The callback takes the offset along, for the breaker knows only
    // widths within the line.
    return context->paragraph.breakLine(
        {.start = start,
         .width = layout::toLayoutUnits(width),
         .allowOverflow = forceFit,
         .tabStopBeyond = [this, offset](int32_t reached) { return tabStopBeyond(reached, offset); }});
}

// Breaks a line once more with its own width, offset and force flag, and accepts the result only
// if it ends at the same character. Characters are compared because record numbers may differ
// between contexts: a line that begins at 12 and holds 8 characters must end at 20 again.
std::optional<layout::Line> TextBlockObject::breakAgain(const TextLineObject& line, int start) {
    const std::optional<layout::Line> same =
        breakLine(start, line.specifiedWidth, line.lineOffset, line.forceFit);
    const auto end = uint32_t(line.textBlockBeginIndex + line.rawTextLength);
    return same && context->paragraph.run().boundary(same->end).index == end ? same : std::nullopt;
}

// Lines that stand before a change stay valid, but their places are those of an older context. One that cuts
// a word has to be broken once more, for then the rest of the word is set by itself.
int TextBlockObject::positionBehind(TextLineObject* line) {
    // A line of the present context knows its end record already.
    if (line->context == context) return line->line.end;
    std::vector<const TextLineObject*> cut;
    // Goes back until a line ends at a whole word, belongs to the present context or the chain
    // begins. Only from such a place can the cut lines be broken forward again.
    while (line && line->context != context && line->cutsWord) {
        cut.push_back(line);
        line = line->previousLine;
    }
    // Record 0 if the walk ran off the beginning, the end record if the line is of this context,
    // else the record that now stands at the line's end character.
    int position =
        !line ? 0
        : line->context == context
            ? line->line.end
            : context->paragraph.recordAt(uint32_t(line->textBlockBeginIndex + line->rawTextLength));
    // The list was filled backwards, so taking from its end goes forward through the text, each
    // result being the next start. Where a line no longer ends as it did, the record at its old
    // end character serves instead, and no text is skipped or repeated.
    for (; !cut.empty(); cut.pop_back()) {
        const TextLineObject& old = *cut.back();
        const std::optional<layout::Line> same = breakAgain(old, position);
        position = same ? same->end
                        : context->paragraph.recordAt(uint32_t(old.textBlockBeginIndex + old.rawTextLength));
    }
    return position;
}

// --- The chain of lines

TextLineObject* TextBlockObject::lineAt(int32_t charIndex) const {
    // The ends come from adding up raw lengths, not from the begin indices. With lengths 5 and 7,
    // index 5 is not below 5 but below 12, so the second line holds it. A negative index would
    // give the first line, so callers have to refuse it themselves.
    int64_t end = 0;
    for (TextLineObject* line = firstLine; line; line = line->nextLine)
        if (charIndex < (end += line->rawTextLength)) return line;
    return nullptr;
}

// Drops the pointer along with the flag, so that the cache does not keep a replaced or released
// line alive.
void TextBlockObject::linesChanged() {
    firstInvalidIsKnown_ = false;
    firstInvalidLine_ = nullptr;
}

// Finds the first line that is anything but valid, doubtful ones included. The flag is needed
// beside the pointer because null is a proper answer too: every line is valid, and that need not
// be searched for again.
TextLineObject* TextBlockObject::firstInvalidLine() {
    if (!firstInvalidIsKnown_) {
        TextLineObject* line = firstLine;
        while (line && line->validity == Validity::kValid) line = line->nextLine;
        firstInvalidLine_ = line;
        firstInvalidIsKnown_ = true;
    }
    return firstInvalidLine_;
}

// Null is allowed and marks no line, but the context goes all the same, so the next line is made
// from the new content.
void TextBlockObject::invalidateLines(TextLineObject* from) {
    for (; from; from = from->nextLine) from->setValidity(Validity::kInvalid);
    linesChanged();
    // Only the block lets go of it. The lines keep theirs, and by comparing the two positionBehind
    // and confirmLines see that a line's record numbers are out of date.
    context = nullptr;
    creationResult = nullptr;
}

// With all lines that a long word runs through, and the one before these, which may have room for what the
// word has become. Text that is added behind the last line goes on in it.
void TextBlockObject::invalidateFrom(int32_t charIndex) {
    TextLineObject* line = lineAt(charIndex);
    // If the last line begins at 20 and holds 5 characters, index 25 is in no line but appends to
    // it. For an index further off the line stays null and only the context is dropped.
    const bool appends =
        !line && lastLine && charIndex == lastLine->textBlockBeginIndex + lastLine->rawTextLength;
    if (appends) line = lastLine;
    while (line && line->previousLine && line->previousLine->cutsWord) line = line->previousLine;
    // In a chain A, B, C a change in C also concerns B. If B cuts a word, the loop has already
    // gone back to B, and this step adds A.
    if (line && line->previousLine && !appends) line = line->previousLine;
    invalidateLines(line);
}

void TextBlockObject::invalidate() {
    invalidateLines(firstLine);
}

// Whatever of the new line's text the lines behind it hold is no longer theirs. One that keeps a rest stays.
void TextBlockObject::replaceLines(TextLineObject& line) {
    // Both are read before any link changes, since the links are what tells which lines get
    // replaced.
    TextLineObject* const previous = line.previousLine;
    TextLineObject* const replaced = previous ? previous->nextLine : firstLine;
    TextLineObject* next = replaced;
    const int32_t end = line.textBlockBeginIndex + line.rawTextLength;
    int32_t nextBegin = line.textBlockBeginIndex;
    // When the new line takes the last of the text nothing can follow it, so all old lines behind
    // go, even if their old lengths reach beyond the end.
    const bool isLast =
        uint32_t(end) >= context->paragraph.text().size();  // the text may have become shorter
    // Passes the lines that the new one swallows whole. If it covers 0 to 10 and the old ones 0 to
    // 6 and 6 to 14, the first goes and the walk stops at the second with nextBegin at 6.
    while (next && (isLast || nextBegin + next->rawTextLength <= end)) {
        nextBegin += next->rawTextLength;
        next->setValidity(Validity::kInvalid);
        next = next->nextLine;
    }
    // This one has lost its beginning, so it is invalid and not merely doubtful.
    if (next && nextBegin < end) next->setValidity(Validity::kInvalid);
    // Behind a doubtful line there is no valid one.
    for (TextLineObject* old = next; old && old->validity != Validity::kPossiblyInvalid; old = old->nextLine)
        if (old->validity == Validity::kValid) old->setValidity(Validity::kPossiblyInvalid);

    // The replaced lines are cut off from the chain at both ends, but keep the links among
    // themselves.
    if (replaced) replaced->previousLine = nullptr;
    if (next) {
        // If nothing was swallowed, next is the very line whose back link was just cleared, and
        // there is nothing to cut.
        if (next->previousLine) next->previousLine->nextLine = nullptr;
        // In the example above 4 characters are taken: the length falls from 8 to 4 and the line
        // now begins at 10. The index is set even if nothing is taken, as a change further up may
        // have moved the text.
        next->rawTextLength -= end - nextBegin;
        next->textBlockBeginIndex = end;
        next->previousLine = &line;
    }
    line.nextLine = next;
    (previous ? previous->nextLine : firstLine) = &line;
    if (!next) lastLine = &line;
}

// Lines that begin where one ends, at this record, are as they would be made again. The breaker looks beyond
// a line's end and takes back how the next word was cut, so the lines that hold it are set anew.
void TextBlockObject::confirmLines(TextLineObject* next, int start, Validity doubtful) {
    const fonts::GlyphRun& run = context->paragraph.run();
    const auto invalidateRest = [&] {  // their records are perhaps no longer as they were made
        for (; next; next = next->nextLine) next->setValidity(Validity::kInvalid);
    };
    // Both flags start as true, so the first line is broken again in every case: the break just
    // before this call has looked into its text. The loop ends at the first line that is not in
    // the given state.
    for (bool brokenBefore = true, cutBefore = true; next && next->validity == doubtful;
         next = next->nextLine) {
        // Its record numbers belong to another context and cannot be compared with start, so it
        // stays as it is.
        if (next->context != context) return;
        // Broken again if the line before cuts a word, or if that one was just broken and this one
        // cuts a word itself. Others need only be moved.
        const bool again = cutBefore || (brokenBefore && next->cutsWord);
        if (again) {
            const std::optional<layout::Line> same = breakAgain(*next, start);
            if (!same) return invalidateRest();
            // Those of the block may have changed.
            const fonts::BaselineTable baselines = next->line.baselines;
            next->line = *same;
            next->line.baselines = baselines;
        } else {
            // If the records ahead have become two more, a line that began at 40 now starts at 42
            // and its end and trailing start move by 2 as well. The end is worked out before the
            // start is overwritten.
            const int moved = start - next->line.start, end = next->line.end + moved;
            const auto textEnd = uint32_t(next->textBlockBeginIndex + next->rawTextLength);
            // The range is checked first, so that no boundary is asked for beyond the run. The
            // moved end must also fall on the same character, or the line would hold other text.
            if (end > run.count() || run.boundary(end).index != textEnd) return invalidateRest();
            next->line.start = start;
            next->line.trailingStart += moved;
            next->line.end = end;
        }
        next->setValidity(Validity::kValid);
        start = next->line.end;
        brokenBefore = again;
        cutBefore = next->cutsWord;
    }
}

// The paragraph keeps its error instead of raising it, so this has to follow each step of the
// layout; otherwise a line would be made from one that failed.
void TextBlockObject::throwIfUseless() {
    PlayerToplevel& top = PlayerToplevel::of(this);
    top.vm().checkPatience();
    throwIfFailed(top, context->paragraph.error());
}

// Makes the line behind previous, or the first one if that is null. Returns null with the reason
// in creationResult when the text is used up or nothing fits. Links change only after a successful
// break, so an error raised before that leaves the chain as it was.
TextLineObject* TextBlockObject::createLine(NativeCall& call, TextLineObject* previous, double width,
                                            double lineOffset, bool forceFit) {
    PlayerToplevel& top = PlayerToplevel::of(this);
    if (previous && previous->textBlock != this) top.throwArgumentError(ErrorId::kInvalidParameter);
    layout::Paragraph& paragraph = builtContext().paragraph;
    if (!paragraph.isShaped()) paragraph.shape();
    throwIfUseless();
    // The setters of the baseline properties do not drop the context, so a context that is reused
    // may hold older settings.
    setBaselines(paragraph.baselines);

    const int start = previous ? positionBehind(previous) : 0;
    throwIfUseless();
    // Content without records gets here at once, as 0 >= 0.
    if (start >= paragraph.count()) {
        paragraph.finishLines();
        creationResult = call.core.internStringUTF8("complete");
        return nullptr;
    }
    const std::optional<layout::Line> broken = breakLine(start, width, lineOffset, forceFit);
    throwIfUseless();
    if (!broken) {
        // Even the failed attempt may have changed how the words behind start are cut. The valid
        // lines there are therefore checked again, and become invalid if they cannot be made
        // alike.
        confirmLines(previous ? previous->nextLine : firstLine, start, Validity::kValid);
        creationResult = call.core.internStringUTF8("insufficientWidth");
        return nullptr;
    }

    auto* const line = top.constructInternal<TextLineObject>(TextLineNatives::kClass);
    line->line = *broken;
    line->textBlock = this;
    line->context = context;
    line->keepRecords(paragraph.run());
    line->lineRotation = lineRotation;
    line->specifiedWidth = width;
    line->lineOffset = lineOffset;
    line->forceFit = forceFit;
    line->textBlockBeginIndex = previous ? previous->textBlockBeginIndex + previous->rawTextLength : 0;
    // Boundaries give indices in the whole text, so the begin is subtracted: behind a line of 0 to
    // 12, an end at 20 gives a length of 8.
    line->rawTextLength = int32_t(paragraph.run().boundary(broken->end).index) - line->textBlockBeginIndex;
    line->previousLine = previous;
    // A line that ends where no break is allowed is reported as an emergency. A hyphenated end
    // that has a break opportunity counts as a success, yet it runs through a word too, so
    // cutsWord covers both.
    const bool cut = paragraph.run().boundary(broken->end).breakOpportunity == fonts::BreakOpportunity::kNone;
    line->cutsWord = cut || paragraph.isHyphenatedBefore(broken->end);
    // Reads the new line's begin, length and previous line, so these have to be set by now.
    replaceLines(*line);
    // Becomes null only if the new line and all before it are valid. If one further up is not, its
    // remaking may shift everything behind, so the doubtful lines stay doubtful.
    const TextLineObject* before = line;
    while (line->nextLine && before && before->validity == Validity::kValid) before = before->previousLine;
    if (!before) confirmLines(line->nextLine, line->line.end, Validity::kPossiblyInvalid);
    linesChanged();
    creationResult = call.core.internStringUTF8(cut ? "emergency" : "success");
    placeLine(call, *line);
    return line;
}

// Takes the lines from first to last out of the chain; the two may be given in either order.
void TextBlockObject::releaseLines(TextLineObject* first, TextLineObject* last) {
    const TextLineObject *foundFirst = nullptr, *foundLast = nullptr;
    for (const TextLineObject* line = firstLine; line; line = line->nextLine) {
        // Meeting last before first means that they were given backwards. For C and A in a chain
        // A, B, C they are swapped at A, which then counts as first.
        if (line == last && !foundFirst && first != last) std::swap(first, last);
        if (line == first) foundFirst = line;
        if (line == last) foundLast = line;
    }
    // Checked before anything is changed, so lines of another block leave this chain untouched.
    if (!foundFirst || !foundLast) toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    TextLineObject* const before = first->previousLine;
    TextLineObject* const after = last->nextLine;
    // Runs to the end of the chain and not just to last: the lines behind the gap become invalid
    // as well.
    for (TextLineObject* line = first; line; line = line->nextLine) line->setValidity(Validity::kInvalid);
    for (TextLineObject *line = first, *next; line != after; line = next) {
        // Read before the links are cleared, or the walk would end after one line.
        next = line->nextLine;
        line->textBlock = nullptr;
        line->previousLine = line->nextLine = nullptr;
    }
    (before ? before->nextLine : firstLine) = after;
    (after ? after->previousLine : lastLine) = before;
    linesChanged();
}

// --- Natives

bool TextBlockNatives::get_applyNonLinearFontScaling(NativeCall&, TextBlockObject* self) {
    return self->applyNonLinearFontScaling;
}

void TextBlockNatives::set_applyNonLinearFontScaling(NativeCall&, TextBlockObject* self, bool value) {
    self->applyNonLinearFontScaling = value;
}

FontDescriptionObject* TextBlockNatives::get_baselineFontDescription(NativeCall&, TextBlockObject* self) {
    return self->baselineFontDescription;
}

void TextBlockNatives::set_baselineFontDescription(NativeCall&, TextBlockObject* self,
                                                   FontDescriptionObject* value) {
    // Does not invalidate: lines already made keep their baselines, and the next one takes the new
    // setting. The same holds for the size and the zero baseline.
    self->baselineFontDescription = value;
}

double TextBlockNatives::get_baselineFontSize(NativeCall&, TextBlockObject* self) {
    return self->baselineFontSize;
}

void TextBlockNatives::set_baselineFontSize(NativeCall& call, TextBlockObject* self, double value) {
    if (value < 0) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    self->baselineFontSize = value;
}

String* TextBlockNatives::get_baselineZero(NativeCall& call, TextBlockObject* self) {
    return PlayerToplevel::of(call).enumName(kBaselines, "baselineZero", self->baselineZero);
}

void TextBlockNatives::set_baselineZero(NativeCall& call, TextBlockObject* self, String* value) {
    self->baselineZero = PlayerToplevel::of(call).enumValue(kBaselines, "baselineZero", value);
}

int32_t TextBlockNatives::get_bidiLevel(NativeCall&, TextBlockObject* self) {
    return self->bidiLevel;
}

void TextBlockNatives::set_bidiLevel(NativeCall& call, TextBlockObject* self, int32_t value) {
    if (value < 0) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    // Kept as given, so a script reads back even a level that builtContext brings down.
    self->bidiLevel = value;
    self->invalidate();
}

ContentElementObject* TextBlockNatives::get_content(NativeCall&, TextBlockObject* self) {
    return self->content;
}

void TextBlockNatives::set_content(NativeCall& call, TextBlockObject* self, ContentElementObject* value) {
    const bool fits = dynamic_cast<GraphicElementObject*>(value) ||
                      dynamic_cast<GroupElementObject*>(value) || dynamic_cast<TextElementObject*>(value);
    // Null is accepted and empties the block. An element within a group is refused, whatever its
    // kind.
    if (value && (!fits || value->groupElement))
        call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
    // It may be another block's by now.
    if (self->content && self->content->textBlock == self) self->content->setTextBlock(nullptr);
    // The old content is released first, so that setting the same element again leaves it tied to
    // this block.
    self->content = value;
    if (value) value->setTextBlock(self);
    self->invalidate();
}

String* TextBlockNatives::get_lineRotation(NativeCall& call, TextBlockObject* self) {
    return PlayerToplevel::of(call).enumName(kRotations, "lineRotation", self->lineRotation);
}

void TextBlockNatives::set_lineRotation(NativeCall& call, TextBlockObject* self, String* value) {
    self->lineRotation = PlayerToplevel::of(call).enumValue(kRotations, "lineRotation", value);
    self->invalidate();
}

TextJustifierObject* TextBlockNatives::getTextJustifier(NativeCall&, TextBlockObject* self) {
    return self->textJustifier;
}

void TextBlockNatives::setTextJustifier(NativeCall& call, TextBlockObject* self, TextJustifierObject* value) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(value, "textJustifier");
    // The layout takes its spacing rules from the justifier, so one without rules is turned away
    // here.
    if (!value->rules()) top.throwArgumentError(ErrorId::kInvalidParameter);
    self->textJustifier = value;
    self->invalidate();
}

ObjectVectorObject* TextBlockNatives::getTabStops(NativeCall&, TextBlockObject* self) {
    return self->tabStops;
}

void TextBlockNatives::setTabStops(NativeCall& call, TextBlockObject* self, ObjectVectorObject* value) {
    // Starting from 0 refuses negative positions, and an entry that is no object counts as -1 and
    // fails too. Equal positions pass: 0, 40, 40 is accepted, 40, 20 is not. A null vector means
    // no stops.
    double previous = 0;
    for (uint32_t i = 0; value && i < value->length(); ++i) {
        const Atom entry = value->elements[i];
        const double position = entry.isObject() ? static_cast<TabStopObject*>(entry.object())->position : -1;
        if (!(position >= previous)) call.toplevel().throwArgumentError(ErrorId::kInvalidParameter);
        previous = position;
    }
    self->tabStops = value;
    self->invalidate();
}

TextLineObject* TextBlockNatives::get_firstLine(NativeCall&, TextBlockObject* self) {
    return self->firstLine;
}

TextLineObject* TextBlockNatives::get_lastLine(NativeCall&, TextBlockObject* self) {
    return self->lastLine;
}

TextLineObject* TextBlockNatives::get_firstInvalidLine(NativeCall&, TextBlockObject* self) {
    return self->firstInvalidLine();
}

String* TextBlockNatives::get_textLineCreationResult(NativeCall&, TextBlockObject* self) {
    return self->creationResult;
}

TextLineObject* TextBlockNatives::DoCreateTextLine(NativeCall& call, TextBlockObject* self,
                                                   TextLineObject* previousLine, double width,
                                                   double lineOffset, bool forceFit) {
    return self->createLine(call, previousLine, width, lineOffset, forceFit);
}

void TextBlockNatives::releaseLines(NativeCall& call, TextBlockObject* self, TextLineObject* firstLine,
                                    TextLineObject* lastLine) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(firstLine, "firstLine");
    top.checkNullArgument(lastLine, "lastLine");
    self->releaseLines(firstLine, lastLine);
}

TextLineObject* TextBlockNatives::getTextLineAtCharIndex(NativeCall& call, TextBlockObject* self,
                                                         int32_t charIndex) {
    // Without content there is no range to check against, so the answer is null and not an error.
    if (!self->content) return nullptr;
    if (charIndex < 0 || uint32_t(charIndex) >= self->content->rawLength())
        call.toplevel().throwRangeError(ErrorId::kIndexOutOfBounds);
    TextLineObject* const line = self->lineAt(charIndex);
    // An index that no line has reached yet gives the last line: if the lines hold 20 of 30
    // characters, 25 gives the last one. Without lines this is null.
    return line ? line : self->lastLine.get();
}

namespace {

enum class Direction { kForward, kBackward };
enum class Unit { kAtom, kWord };

// Leaves the range check to getTextLineAtCharIndex. If no line exists yet the content is laid out
// for the search, and a block without content raises its range error in builtContext.
int32_t findBoundary(NativeCall& call, TextBlockObject* self, int32_t charIndex, Direction direction,
                     Unit unit) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    const TextLineObject* const line = TextBlockNatives::getTextLineAtCharIndex(call, self, charIndex);
    if (line && line->validity != Validity::kValid) top.throwIllegalOperationError(ErrorId::kInvalidTextLine);
    const fonts::GlyphRun& run = self->builtContext().paragraph.run();
    const auto at = uint32_t(charIndex);
    const std::optional<uint32_t> found = direction == Direction::kForward
                                              ? run.nextBoundary(at, unit == Unit::kWord)
                                              : run.previousBoundary(at, unit == Unit::kWord);
    // No boundary lies in that direction, which is an error to the script and not a special value.
    if (!found) top.throwRangeError(ErrorId::kIndexOutOfBounds);
    return int32_t(*found);
}

}  // namespace

int32_t TextBlockNatives::findNextAtomBoundary(NativeCall& call, TextBlockObject* self, int32_t charIndex) {
    return findBoundary(call, self, charIndex, Direction::kForward, Unit::kAtom);
}

int32_t TextBlockNatives::findPreviousAtomBoundary(NativeCall& call, TextBlockObject* self,
                                                   int32_t charIndex) {
    return findBoundary(call, self, charIndex, Direction::kBackward, Unit::kAtom);
}

int32_t TextBlockNatives::findNextWordBoundary(NativeCall& call, TextBlockObject* self, int32_t charIndex) {
    return findBoundary(call, self, charIndex, Direction::kForward, Unit::kWord);
}

int32_t TextBlockNatives::findPreviousWordBoundary(NativeCall& call, TextBlockObject* self,
                                                   int32_t charIndex) {
    return findBoundary(call, self, charIndex, Direction::kBackward, Unit::kWord);
}

String* TextBlockNatives::dump(NativeCall& call, TextBlockObject* self) {
    // Built before the lines are gathered: a new context makes the older lines fail the comparison
    // below, so their record numbers are never read against this paragraph.
    layout::Paragraph* const paragraph = self->content ? &self->builtContext().paragraph : nullptr;
    Unwound<std::vector<layout::Line>> lines;
    for (const TextLineObject* line = self->firstLine;
         line && line->validity == Validity::kValid && line->context == self->context; line = line->nextLine)
        lines->push_back(line->line);
    Unwound<std::string> text(layout::dumpBlock(paragraph, *lines));
    return call.core.newString(*text);
}

}  // namespace ork2
