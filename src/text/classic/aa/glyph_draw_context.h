#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "foundation/geometry/matrix.h"
#include "raster/fills/glyph_fill.h"
#include "text/classic/aa/glyph_placement.h"

struct ColorTransform;
class DisplayObject;
struct DrawContext;
struct FontCharacter;
class GlyphRenderContext;
class OutlineDrawing;
class TextRenderSettings;

// Size and direction of a text on its surface.
struct TextScale {
    // None: it is skewed, mirrored or flat.
    static std::optional<TextScale> of(const Matrix& toSubpixels, int antialiasScale);

    bool isLevel() const { return angle > -0.001f && angle < 0.001f; }

    float scaleX, scaleY;  // pixels of the surface for one of the text
    float angle;           // radians, anticlockwise
};

// One drawing of a text with advanced anti-aliasing: collects its glyphs, then adds one fill for all of them,
// which renders their pictures when it is painted.
class GlyphDrawContext {
  public:
    static constexpr float kLargest = 256;  // pixels of an em or a line; larger text gains nothing

    // `toSubpixels` leads from the twips that positions are given in. Null: the text is to be drawn from its
    // outlines, by its settings, or because it is part of a mask, or by its matrix.
    static std::unique_ptr<GlyphDrawContext> create(DisplayObject& text, const DrawContext& context,
                                                    const Matrix& toSubpixels);
    GlyphDrawContext(DisplayObject& text, const DrawContext& context, const Matrix& toSubpixels,
                     TextScale scale);

    struct Glyph {
        FontCharacter& font;
        uint32_t index;
        char16_t code;
        int32_t height;  // twips, like the position of its origin
        double x, y;
        uint32_t color;
        bool mayMove = true;  // to whole pixels across, if the settings say so
    };
    // Answers by how many twips fitting has moved it. None: it is to be drawn from its outline.
    std::optional<double> prepareGlyph(const Glyph& glyph);

    // On top of what the drawing has. Glyphs show inside the rectangle, which is at the drawing's matrix.
    void addGlyphFill(OutlineDrawing* drawing, const Rect& area);

    float scaleY() const { return list_->scaleY; }

  private:
    void position(const Glyph& glyph, GlyphEntry* entry) const;

    GlyphRenderContext& context_;
    const TextRenderSettings& settings_;
    const ColorTransform& colors_;
    const Matrix toSubpixels_;
    const int antialiasScale_;
    const bool builtinTablesOnly_;
    GridFit gridFit_;
    Rect surface_;  // pixels
    std::shared_ptr<GlyphList> list_ = std::make_shared<GlyphList>();
    GlyphFillData glyphs_{list_};
};

// Whether its movie and its settings ask for it; see also create().
bool wantsAdvancedAntialiasing(DisplayObject& text);
