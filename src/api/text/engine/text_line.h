#pragma once

#include "api/text/engine/text_block.h"
#include "fonts/layout/line_finisher.h"
#include "text/layout/line_runs.h"

namespace ork2 {

class TextLineMirrorRegionObject;

class TextLineObject final : public DisplayObjectContainerObject {
  public:
    using Validity = LineValidity;

    TextLineObject(VTable* vtable, ScriptObject* prototype);  // for text blocks only

    void setValidity(Validity value);  // frees what no longer holds
    uint64_t size() const override;

    bool hasListenersFor(const String* type, Reader reader) override;
    void invokeListeners(EventObject& event) override;

    // --- Atoms (atoms.cpp)

    struct LineAtom {
        const fonts::AtomTable* table;  // of the line, or of a group in it
        size_t index;                   // there
        layout::Offset origin;          // of the table
        fonts::Rotation rotation;

        const fonts::AtomTable::Atom* operator->() const { return &table->atoms[index]; }
        bool follows(const LineAtom& other) const { return table == other.table && index == other.index + 1; }
    };
    // What atoms need to know of the line's part of that run, which goes on changing.
    void keepRecords(fonts::GlyphRun& run);
    void dropRecords();
    const std::vector<LineAtom>& atoms();  // IllegalOperationError 2168 for a static line
    void flushAtoms();
    struct Bounds {
        double left, top, right, bottom;  // pixels of the line
    };
    Bounds boundsOf(const LineAtom& atom) const;
    GraphicElementObject* graphicAt(uint32_t charIndex) const;

    Member<TextBlockObject> textBlock;  // null for a static or released line
    Member<LineLayoutContext> context;  // null for a static line
    Member<TextLineObject> previousLine, nextLine;
    CollectedList<Member<TextLineMirrorRegionObject>> mirrorRegions;
    layout::Line line{};  // in the context's run
    fonts::Rotation lineRotation = fonts::Rotation::kNone;
    int32_t textBlockBeginIndex = 0, rawTextLength = 0;
    double specifiedWidth = 0, lineOffset = 0;
    bool forceFit = false, hasGraphicElement = false;
    bool cutsWord = false;  // at its end
    Validity validity = Validity::kValid;

  private:
    struct Atoms {
        fonts::AtomTable table;
        std::vector<LineAtom> list;

        void add(const fonts::AtomTable& from, layout::Offset origin, fonts::Rotation rotation);
    };
    struct Graphic {
        uint32_t charIndex, number;  // the second in the context
        int32_t top, bottom;
    };

    void keepGraphics(const fonts::GlyphRun& run, int start, int end);
    const Graphic* findGraphic(uint32_t charIndex) const;

    fonts::PackedAtoms packedAtoms_;
    std::unique_ptr<Atoms> atoms_;  // null: nobody has asked
    std::vector<Graphic> graphics_;
};

}  // namespace ork2
