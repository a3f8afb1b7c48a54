// A text block makes one line after the other, each from the end of the one before.
//
// Its lines are a chain. A change of the content makes those invalid that it may concern; breaking a line
// again makes the lines behind it doubtful, until one of them is found to begin where the new one ends.
#pragma once

#include "api/text/engine/elements.h"
#include "api/text/engine/justifiers.h"
#include "memory/collected_list.h"
#include "player/movie/movie.h"
#include "text/layout/paragraph.h"

namespace ork2 {

class TextLineObject;

enum class LineValidity : uint8_t { kValid, kPossiblyInvalid, kInvalid, kStatic };

// The block's content as it was laid out at one time. Lines keep the one they were made from.
struct LineLayoutContext final : GCFinalizable {
    layout::Paragraph paragraph;
    CollectedList<Member<GraphicElementObject>> graphics{GC::of(this)};  // by GlyphRecord::format
    CollectedList<Member<Movie>> fontOwners{GC::of(this)};
    bool hasEventMirrors = false;
};

class TextBlockObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    LineLayoutContext& builtContext();  // with atoms and words; may raise what the content's errors are
    TextLineObject* createLine(NativeCall& call, TextLineObject* previous, double width, double lineOffset,
                               bool forceFit);
    void releaseLines(TextLineObject* first, TextLineObject* last);

    TextLineObject* lineAt(int32_t charIndex) const;  // null: no line holds it
    TextLineObject* firstInvalidLine();
    void linesChanged();  // somebody has set the validity of one

    // The content has changed: from this character on, or altogether.
    void invalidateFrom(int32_t charIndex);
    void invalidate();

    Member<LineLayoutContext> context;  // null: to be built
    Member<ContentElementObject> content;
    Member<TextJustifierObject> textJustifier;
    Member<ObjectVectorObject> tabStops;
    Member<FontDescriptionObject> baselineFontDescription;
    Member<TextLineObject> firstLine, lastLine;
    Member<String> creationResult;
    double baselineFontSize = 12;
    int32_t bidiLevel = 0;
    fonts::Rotation lineRotation = fonts::Rotation::kNone;
    fonts::Baseline baselineZero = fonts::Baseline::kRoman;
    bool applyNonLinearFontScaling = false;
    bool hasEventMirrors = false;  // or has had: whether lines look for them

  private:
    void setBaselines(layout::BaselineSettings& baselines);
    void invalidateLines(TextLineObject* from);
    void throwIfUseless();
    std::optional<layout::Line> breakLine(int start, double width, double lineOffset, bool forceFit);
    std::optional<layout::Line> breakAgain(const TextLineObject& line,
                                           int start);  // none: it would end elsewhere
    int positionBehind(TextLineObject* line);
    void replaceLines(TextLineObject& line);
    void confirmLines(TextLineObject* next, int start, LineValidity doubtful);
    std::optional<fonts::TabStop> tabStopBeyond(int32_t width, double lineOffset) const;

    Member<TextLineObject> firstInvalidLine_;
    bool firstInvalidIsKnown_ = false;
};

}  // namespace ork2
