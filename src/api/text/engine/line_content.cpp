/*
 * Walks a tree of content elements depth first, writes its texts, inline graphics and turned
 * sections into the context's paragraph, and then has the paragraph analysed. ContentWriter
 * remembers the last leaf it wrote, because the break style between two leaves depends on both. On
 * the way it notes in the context the graphics, the movies that own the fonts, and whether an
 * event mirror was met.
 */
#include "api/text/engine/line_content.h"

#include "player/movie/movie.h"
#include "vm2/exec/exception.h"

namespace ork2 {
namespace {

using layout::BreakStyle, layout::TextStyle;

class ContentWriter {
  public:
    explicit ContentWriter(LineLayoutContext& context) : context_(context) {}

    void add(ContentElementObject& element) {
        const bool turned = element.textRotation != fonts::Rotation::kNone;
        // Noted before the kind of element is known, so a mirror on a group or on an empty text
        // counts too.
        context_.hasEventMirrors |= element.eventMirror != nullptr;
        if (auto* const group = dynamic_cast<GroupElementObject*>(&element)) {
            // Everything the children write lands between beginTurned and endTurned, so turned
            // groups can nest. A graphic gets no such pair: its rotation goes along with
            // addGraphic.
            if (turned) context_.paragraph.beginTurned();
            for (uint32_t i = 0; i < group->count(); ++i)
                if (group->at(i)) add(*group->at(i));
            if (turned) context_.paragraph.endTurned(element.textRotation);
        } else if (auto* const graphic = dynamic_cast<GraphicElementObject*>(&element)) {
            addGraphic(*graphic);
        } else if (auto* const text = dynamic_cast<TextElementObject*>(&element); text && text->rawLength()) {
            // Has to come before breaksBefore(), which reads the element's format without a check;
            // styleOf() throws if there is none. Empty text never gets here, so it needs no format
            // and does not become last_.
            Unwound<TextStyle> style(styleOf(element));
            if (turned) context_.paragraph.beginTurned();
            context_.paragraph.addText(text->content->view(), *style, breaksBefore(element));
            if (turned) context_.paragraph.endTurned(element.textRotation);
            last_ = &element;
        }
    }

  private:
    TextStyle styleOf(const ContentElementObject& element) {
        PlayerToplevel& top = PlayerToplevel::of(&element);
        const ElementFormatObject* const format = element.elementFormat;
        if (!format) top.throwIllegalOperationError(ErrorId::kNullElementFormat);
        const fonts::SfntFont& font = resolveFont(top, format->fontDescription);
        keepOwner(font);
        static const layout::FontDescriptionRecord kPlain;
        return {format->record, format->fontDescription ? format->fontDescription->record : kPlain, font};
    }

    void keepOwner(const fonts::SfntFont& font) {
        const auto* const character = static_cast<const FontCharacter*>(font.owner);
        // Only immediate repeats are dropped: fonts owned by movies A, A, B, A add A, B, A.
        if (character && character->movie && character->movie != lastOwner_)
            context_.fontOwners.add(lastOwner_ = character->movie);
    }

    void addGraphic(GraphicElementObject& graphic) {
        Unwound<TextStyle> style(styleOf(graphic));
        // Layout counts y upwards, so the height is negated and the box hangs below its origin.
        const fonts::InlineBox box{0, layout::toLayoutUnits(graphic.width), 0,
                                   -layout::toLayoutUnits(graphic.height)};
        // The size before the add is the index this graphic is about to get, by which placeLine
        // finds it again. The two calls must stay in this order.
        context_.paragraph.addGraphic(GraphicElementObject::kCharacter, box, graphic.textRotation,
                                      context_.graphics.size(), *style, breaksBefore(graphic));
        context_.graphics.add(&graphic);
        last_ = &graphic;
    }

    // Between two elements the group that holds both decides, else the one before.
    BreakStyle breaksBefore(const ContentElementObject& element) const {
        // The first leaf has nothing before it, so its own format decides.
        if (!last_) return BreakStyle(element.elementFormat->record);
        const GroupElementObject* shared = last_->groupElement;
        const auto holdsElement = [&](const GroupElementObject* group) {
            const GroupElementObject* step = element.groupElement;
            while (step && step != group) step = step->groupElement;
            // With A directly in group G and B in a group H inside G, the search starts at G,
            // finds it above B through H, and G's format decides. If G has no format, A's does.
            return step != nullptr;
        };
        while (shared && !holdsElement(shared)) shared = shared->groupElement;
        return BreakStyle(
            (shared && shared->elementFormat ? shared->elementFormat : last_->elementFormat)->record);
    }

    LineLayoutContext& context_;
    const ContentElementObject* last_ = nullptr;
    Movie* lastOwner_ = nullptr;
};

}  // namespace

void writeContent(LineLayoutContext& context, ContentElementObject& content,
                  const layout::ParagraphSettings& settings) {
    ContentWriter(context).add(content);
    // Only a group with a format passes a break style to the analysis; a single text or graphic
    // passes none.
    const bool isGroup = dynamic_cast<const GroupElementObject*>(&content);
    context.paragraph.analyse(settings, isGroup && content.elementFormat
                                            ? std::optional(BreakStyle(content.elementFormat->record))
                                            : std::nullopt);
}

}  // namespace ork2
