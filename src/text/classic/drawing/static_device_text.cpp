#include "text/classic/drawing/static_device_text.h"

#include <optional>
#include <string>
#include <vector>

#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/font_glyphs.h"
#include "display/static_text.h"
#include "fonts/device_font.h"
#include "player/movie/character.h"
#include "player/movie/movie_thread.h"
#include "player/movie/shape_reader.h"
#include "player/movie/tags.h"
#include "raster/raster.h"
#include "text/classic/drawing/device_picture.h"
#include "text/classic/text_bytes.h"

namespace {

struct Run {
    DeviceFont font;
    Point baseline;
    uint32_t color;
    std::u16string text;
};

bool hasOutline(const FontCharacter& font, uint32_t glyph) {
    GlyphShape shape;
    if (!findGlyphShape(font, glyph, &shape)) return false;
    ShapeReader reader(shape.data, shape.length);
    while (const ShapeReader::Record record = reader.next())
        if (record == ShapeReader::kEdge) return true;
    return false;
}

// Still without a size. Only fonts with Western characters can be replaced.
std::optional<DeviceFont> installedFont(const FontCharacter& font) {
    constexpr uint8_t kBold = 0x02, kItalic = 0x04, kEncoding = 0xF0, kWestern = 0x10;
    TagReader info(font.info, 0, font.infoLength);
    info.skipBytes(info.readU8());
    const uint8_t flags = info.readU8();
    if ((flags & kEncoding) != kWestern) return {};
    const std::string name = bytesToUtf8(font.nameText(), getMovieVersion(font.movie));
    const host::FontId id = findDeviceFont(mapGenericFontName(name));
    if (id == host::kNoFont) return {};
    return DeviceFont{id, 0, (flags & kBold ? host::kBold : 0) | (flags & kItalic ? host::kItalic : 0)};
}

// None when the text cannot be drawn in this way.
std::vector<Run> readRuns(const DisplayObject& object, const Matrix& toPixels) {
    std::vector<Run> runs;
    StaticTextReader text(object, toPixels);
    while (text.next()) {
        if (!text.font || !text.font->info || text.glyph >= text.font->glyphCount ||
            hasOutline(*text.font, text.glyph))
            return {};
        if (text.indexInLine == 0) {
            std::optional<DeviceFont> font = installedFont(*text.font);
            if (!font || !text.matrix.isPositiveScaleOnly()) return {};
            font->size = roundToInt(text.matrix.getD() * unitsPerEm(*text.font));
            runs.push_back({*font, {text.matrix.tx, text.matrix.ty}, text.color, {}});
        }
        runs.back().text += findGlyphCharacter(*text.font, text.glyph);
    }
    if (text.damaged()) runs.clear();
    return runs;
}

}  // namespace

bool drawWithDeviceFonts(DisplayObject& text, const DrawContext& context) {
    if (text.character->tagCode != kTagStaticText1) return false;
    Matrix toPixels;
    text.targetRaster()->unscaleMatrix(context.matrix, &toPixels);
    const std::vector<Run> runs = readRuns(text, toPixels);
    if (runs.empty()) return false;
    // The installed font may be wider than the author's; what is repainted ends with the text's bounds.
    Rect area;
    toPixels.transformRect(text.character->shapeBounds, &area);
    DevicePicture picture(text, area);
    for (const Run& run : runs) picture.drawText(run.font, run.text, run.baseline, run.color);
    picture.finish(context);
    return true;
}
