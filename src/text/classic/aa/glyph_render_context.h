#pragma once

#include <memory>
#include <mutex>

#include "raster/fills/glyph_fill.h"
#include "text/classic/aa/distance_shape.h"
#include "text/classic/aa/glyph_cache.h"
#include "text/classic/aa/glyph_placement.h"

struct FontCharacter;
class Player;

// The shapes and pictures of glyphs, for all players of the process. The script thread asks for shapes when
// it draws a text; the threads that paint ask for the pictures.
class GlyphRenderContext final : public GlyphRenderer {
  public:
    // Null: the font's data are damaged. The entry has its font, size and fitting.
    std::shared_ptr<const DistanceShape> shapeOf(const GlyphList& list, const GlyphEntry& glyph);

    // Gives an entry of a list its rectangle.
    static GlyphPlacement place(const DistanceShape& shape, const GlyphList& list, const GlyphStyle& style,
                                GlyphEntry* glyph);
    void renderGlyph(const GlyphList& list, GlyphEntry* glyph) override;

    bool lcdDisplay = true;  // each colour of a pixel may have its own coverage. Script thread only

  private:
    struct ShapeKey {
        uint32_t fontHash, glyph;
        float fittedTo;
    };
    static ShapeKey keyOf(const GlyphList& list, const GlyphEntry& glyph);
    struct ImageKey {
        ShapeKey shape;
        GlyphRenderParams params;  // with the place inside its pixel
    };

    std::mutex mutex_;  // over the caches
    GlyphHashCache<ShapeKey, DistanceShape> shapes_{3 << 20};
    GlyphHashCache<ImageKey, GlyphImage> images_{10480000};
};

GlyphRenderContext& getGlyphRenderContext(Player& player);  // made at first use; goes with the globals
