// Graphics: with what areas are filled and lines are drawn.

#include <algorithm>

#include "api/display/bitmaps/bitmap_data.h"
#include "api/display/bitmaps/bitmap_data.natives.h"
#include "api/display/graphics/graphics.h"
#include "api/display/graphics/graphics.natives.h"
#include "api/geom/values.h"
#include "api/integration/toplevel.h"
#include "api/shader/shader.h"
#include "bitmap/data/shown_bitmaps.h"
#include "display/graphics_words.h"
#include "vm2/classes/arrays/array.h"

namespace ork2 {

namespace {

using namespace graphics_words;
using UsePaint = void (Graphics::*)(Paint);

// A null or unknown name gives 0 and raises no error, so it acts like a word whose bits are 0.
uint16_t bitsOf(std::span<const Word> words, const String* text) {
    const auto found =
        std::ranges::find_if(words, [&](const Word& word) { return text && text->equalsLatin1(word.text); });
    return found == words.end() ? 0 : found->bits;
}

// From a fraction to percent, 0.5 to 50. NaN becomes 0, and nothing is clamped here.
double percent(double alpha) {
    return isNaN(alpha) ? 0 : alpha * 100;
}

// False when the arrays describe no gradient: the call then does nothing. Without ratios the colours are
// spread evenly.
bool readStops(OrkCore& core, ArrayObject* colors, ArrayObject* alphas, ArrayObject* ratios,
               GradientPaint* paint) {
    constexpr uint32_t kMost = GradientRecord::kMaxStops;
    // The full lengths must agree, even where the stops beyond kMost are going to be dropped.
    if ((alphas && alphas->length() != colors->length()) || (ratios && ratios->length() != colors->length()))
        return false;
    const uint32_t count = std::min(colors->length(), kMost);
    uint32_t rgbs[kMost], places[kMost];
    float percents[kMost];
    for (uint32_t i = 0; i < count; ++i) {
        rgbs[i] = core.toUint32(colors->getUintProperty(i));
        percents[i] = float(percent(alphas ? core.number(alphas->getUintProperty(i)) : 1));
        // Three colours without ratios get 0, 127 and 255. The divisor is kept at 1 or more for
        // the sake of a single colour, which gets 0.
        places[i] = ratios ? core.toUint32(ratios->getUintProperty(i)) : i * 255 / std::max(count - 1, 1u);
    }
    return paint->setColors(int(count), rgbs, percents, places);
}

// Serves fills and lines alike: `use` is the method of Graphics that takes the finished paint.
void gradientStyle(NativeCall& call, GraphicsObject* self, UsePaint use, String* type, ArrayObject* colors,
                   ArrayObject* alphas, ArrayObject* ratios, ScriptObject* matrix, String* spread,
                   String* interpolation, double focalPointRatio) {
    constexpr Choice<bool> kIsLinear[] = {{"linear", true}, {"radial", false}};
    constexpr float kDefaultScale = 200 / 1638.4f;  // the gradient's square spans 200 pixels
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(type, "type");
    top.checkNullArgument(colors, "colors");

    GradientPaint paint;
    paint.isLinear = top.enumValue(kIsLinear, "type", type);
    // Both settings share one byte, each with its own bits. Names that are not known add nothing
    // to it.
    paint.spreadInterpolation = uint8_t(bitsOf(kSpreads, spread) | bitsOf(kInterpolations, interpolation));
    // Only a radial gradient has a focal point. The ratio from -1 to 1 is stored as -255 to 255,
    // so 0.2 becomes 51 and -3 becomes -255. NaN leaves the field as it was made.
    if (!paint.isLinear && !isNaN(focalPointRatio))
        paint.focalRatio = int16_t(roundToInt(std::clamp(focalPointRatio, -1.0, 1.0) * 255));
    // Arrays that do not fit each other leave the current style as it is.
    if (!readStops(call.core, colors, alphas, ratios, &paint)) return;
    paint.matrix.setScaleFloat(kDefaultScale, kDefaultScale);
    // A given matrix replaces the default scale instead of being combined with it. It is read
    // without a factor, unlike those of bitmaps and shaders.
    if (matrix) paint.matrix = readMatrix(matrix);
    // Looked up only after the arrays have been converted, since the pointer must not be kept
    // beyond a call of a script.
    if (Graphics* drawing = self->drawing()) (drawing->*use)(paint);
}

void bitmapStyle(NativeCall& call, GraphicsObject* self, UsePaint use, BitmapDataObject* bitmap,
                 ScriptObject* matrix, bool repeat, bool smooth) {
    // A null argument is refused, but a BitmapData object that has no bitmap any more is passed
    // over silently below.
    PlayerToplevel::of(call).checkNullArgument(bitmap, "bitmap");
    Graphics* drawing = self->drawing();
    if (!drawing || !bitmap->bitmap) return;
    // The owner's native half can be dereferenced here, because drawing() returns a pointer only
    // while there is one.
    BitmapPaint paint{
        std::make_shared<BitmapDataPaint>(bitmap->bitmap, *self->owner->nativeObject), {}, repeat, smooth};
    // Drawings are measured in twips, so without a matrix one pixel of the bitmap covers one pixel
    // of the drawing.
    paint.matrix.setScaleFloat(kTwipsPerPixel, kTwipsPerPixel);
    // The factor does for the given matrix what the scale above does for the default.
    if (matrix) paint.matrix = readMatrix(matrix, kTwipsPerPixel);
    (drawing->*use)(std::move(paint));
}

void shaderStyle(NativeCall& call, GraphicsObject* self, UsePaint use, ShaderObject* shader,
                 ScriptObject* matrix) {
    PlayerToplevel& top = PlayerToplevel::of(call);
    top.checkNullArgument(shader, "shader");
    // The program is made and the matrix read before the drawing is looked up, so its pointer is
    // not held across them.
    ShaderPaint paint{makeShaderProgram(top, shader, ShaderUse::kFill), {}};
    paint.matrix.setScaleFloat(kTwipsPerPixel, kTwipsPerPixel);
    if (matrix) paint.matrix = readMatrix(matrix, kTwipsPerPixel);
    Graphics* const drawing = self->drawing();
    if (!drawing) return;
    // Needs the owner's native half, so it has to wait until the drawing is known to exist.
    paint.textures = followTextures(*shader, *self->owner->nativeObject);
    (drawing->*use)(std::move(paint));
}

}  // namespace

void GraphicsNatives::beginFill(NativeCall& call, GraphicsObject* self, uint32_t color, double alpha) {
    // What a script's -1 becomes as an unsigned number. It ends the current fill instead of
    // beginning one.
    constexpr uint32_t kNoColor = 0xFFFFFFFF;
    if (color == kNoColor) return endFill(call, self);
    if (Graphics* drawing = self->drawing()) drawing->beginFill(SolidPaint(color, percent(alpha)));
}

void GraphicsNatives::endFill(NativeCall&, GraphicsObject* self) {
    if (Graphics* drawing = self->drawing()) drawing->endFill();
}

// The thickness is rounded to whole pixels.
void GraphicsNatives::lineStyle(NativeCall&, GraphicsObject* self, double thickness, uint32_t color,
                                double alpha, bool pixelHinting, String* scaleMode, String* caps,
                                String* joints, double miterLimit) {
    constexpr double kBeyondLimits = 256;  // of both numbers
    Graphics* drawing = self->drawing();
    if (!drawing) return;
    // NaN means no line at all, and the other arguments are then not looked at.
    if (isNaN(thickness)) return drawing->endLines();
    // The named settings and the hinting are joined in one word. A name that is not known leaves
    // its bits at 0.
    const uint16_t flags = (pixelHinting ? kHinting : 0) | bitsOf(kScaleModes, scaleMode) |
                           bitsOf(kCaps, caps) | bitsOf(kJoints, joints);
    // The upper limits are applied before the conversion, so that huge numbers fit: a thickness of
    // 1000 becomes 256. The miter limit is passed in 256ths, so 3 becomes 768 and 1.5 becomes 384.
    drawing->lineStyle(roundToInt(std::min(thickness, kBeyondLimits)), color, percent(alpha), flags,
                       truncToInt(std::min(miterLimit, kBeyondLimits) * 256));
}

void GraphicsNatives::beginGradientFill(NativeCall& call, GraphicsObject* self, String* type,
                                        ArrayObject* colors, ArrayObject* alphas, ArrayObject* ratios,
                                        ScriptObject* matrix, String* spread, String* interpolation,
                                        double focalPointRatio) {
    gradientStyle(call, self, &Graphics::beginFill, type, colors, alphas, ratios, matrix, spread,
                  interpolation, focalPointRatio);
}

// Builds the same paint as beginGradientFill, but hands it to linePaint, so it colours lines and
// not areas. No thickness is passed along.
void GraphicsNatives::lineGradientStyle(NativeCall& call, GraphicsObject* self, String* type,
                                        ArrayObject* colors, ArrayObject* alphas, ArrayObject* ratios,
                                        ScriptObject* matrix, String* spread, String* interpolation,
                                        double focalPointRatio) {
    gradientStyle(call, self, &Graphics::linePaint, type, colors, alphas, ratios, matrix, spread,
                  interpolation, focalPointRatio);
}

void GraphicsNatives::beginBitmapFill(NativeCall& call, GraphicsObject* self, BitmapDataObject* bitmap,
                                      ScriptObject* matrix, bool repeat, bool smooth) {
    bitmapStyle(call, self, &Graphics::beginFill, bitmap, matrix, repeat, smooth);
}

// Differs from beginBitmapFill only in where the paint goes. The same checks hold, so a null
// bitmap is refused here too.
void GraphicsNatives::lineBitmapStyle(NativeCall& call, GraphicsObject* self, BitmapDataObject* bitmap,
                                      ScriptObject* matrix, bool repeat, bool smooth) {
    bitmapStyle(call, self, &Graphics::linePaint, bitmap, matrix, repeat, smooth);
}

void GraphicsNatives::beginShaderFill(NativeCall& call, GraphicsObject* self, ShaderObject* shader,
                                      ScriptObject* matrix) {
    shaderStyle(call, self, &Graphics::beginFill, shader, matrix);
}

// The shader is set up as for a fill, with ShaderUse::kFill, though the paint goes to lines.
void GraphicsNatives::lineShaderStyle(NativeCall& call, GraphicsObject* self, ShaderObject* shader,
                                      ScriptObject* matrix) {
    shaderStyle(call, self, &Graphics::linePaint, shader, matrix);
}

}  // namespace ork2
