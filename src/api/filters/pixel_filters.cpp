/*
 * Gives scripts the properties of the blur, colour matrix, convolution and displacement map
 * filters. A macro line expands to a getter and a setter on the native filter. Where storing the
 * value is not enough, the setter ends in prepare, fitMatrix or mapChanged, which has to come
 * after the fields are written. Number arrays pass through withNumbers, so an element whose
 * conversion throws leaves the filter as it was.
 */
#include "api/display/bitmaps/bitmap_data.h"
#include "api/filters/pixel_filters.natives.h"
#include "api/filters/properties.h"
#include "api/geom/values.h"
#include "bitmap/filters/blur_filter.h"
#include "bitmap/filters/color_matrix_filter.h"
#include "bitmap/filters/convolution_filter.h"
#include "bitmap/filters/displacement_map_filter.h"

namespace ork2 {

namespace {

void setMatrix(NativeCall& call, ColorMatrixFilter& filter, ArrayObject* array) {
    withNumbers(call, array, filter.matrix.size(), [&](std::span<const double> numbers) {
        // Null restores the identity, while an array starts from zeros: one of three numbers sets
        // the first three values and leaves the rest 0. The limit given to withNumbers keeps the
        // copy within the matrix.
        filter.matrix = array ? ColorMatrixFilter::Values() : ColorMatrixFilter::kIdentity;
        std::ranges::copy(numbers, filter.matrix.begin());
        filter.prepare();
    });
}

void setMatrix(NativeCall& call, ConvolutionFilter& filter, ArrayObject* array) {
    // Numbers past kMostWeights are dropped, and null empties the matrix. The setters of matrixX
    // and matrixY end in the same fitMatrix, since weights and sides depend on each other.
    withNumbers(call, array, filter_settings::kMostWeights, [&](std::span<const double> numbers) {
        filter.matrix.assign(numbers.begin(), numbers.end());
        filter.fitMatrix();
    });
}

// The filter keeps the bitmap and not the script object, which is why the getter has to wrap it
// again. A change of either component calls mapChanged as well.
void setMap(DisplacementMapFilter& filter, const BitmapDataObject* map) {
    filter.mapBitmap = map ? map->bitmap : nullptr;
    filter.mapChanged();
}

void setMode(NativeCall& call, DisplacementMapFilter& filter, const String* name) {
    // Has to precede the next line, which dereferences the name. The UTF-8 copy there lives only
    // until that statement ends, so its pointer must not be kept.
    PlayerToplevel::of(call).checkNullArgument(name, "mode");
    filter.mode = displacementModeFromString(name->toUTF8().c_str());
}

}  // namespace

// The first name is the script class, the second the native one. Values pass through
// filter_settings on their way in, so a property may read back otherwise than it was assigned.
// Further down, mapPoint makes a new point at each reading: changing that point does not move the
// map until it is assigned.
FILTER_BLUR(BlurFilter, BlurFilter)

FILTER_PROPERTY(ColorMatrixFilter, ColorMatrixFilter, ArrayObject*, matrix, numbersToArray(call, f.matrix),
                setMatrix(call, f, value))

#define CONVOLUTION(...) FILTER_PROPERTY(ConvolutionFilter, ConvolutionFilter, __VA_ARGS__)
CONVOLUTION(int32_t, matrixX, f.matrixX, (f.matrixX = filter_settings::matrixSide(value), f.fitMatrix()))
CONVOLUTION(int32_t, matrixY, f.matrixY, (f.matrixY = filter_settings::matrixSide(value), f.fitMatrix()))
CONVOLUTION(ArrayObject*, matrix, numbersToArray(call, f.matrix), setMatrix(call, f, value))
CONVOLUTION(double, divisor, f.divisor, f.divisor = float(value))
CONVOLUTION(double, bias, f.bias, f.bias = float(value))
CONVOLUTION(bool, preserveAlpha, f.preserveAlpha, f.preserveAlpha = value)
CONVOLUTION(bool, clamp, f.clamp, f.clamp = value)
FILTER_COLOR(ConvolutionFilter, ConvolutionFilter, color, color, alpha)

#define DISPLACEMENT(...) FILTER_PROPERTY(DisplacementMapFilter, DisplacementMapFilter, __VA_ARGS__)
DISPLACEMENT(BitmapDataObject*, mapBitmap, BitmapDataObject::wrap(call.toplevel(), f.mapBitmap),
             setMap(f, value))
DISPLACEMENT(ScriptObject*, mapPoint, newPoint(PlayerToplevel::of(call), f.mapPoint.x, f.mapPoint.y),
             f.mapPoint = value ? toIntPoint(value) : Point())
DISPLACEMENT(int32_t, componentX, f.componentX, (f.componentX = value, f.mapChanged()))
DISPLACEMENT(int32_t, componentY, f.componentY, (f.componentY = value, f.mapChanged()))
DISPLACEMENT(double, scaleX, f.scaleX, f.scaleX = filter_settings::mapScale(value))
DISPLACEMENT(double, scaleY, f.scaleY, f.scaleY = filter_settings::mapScale(value))
DISPLACEMENT(String*, mode, call.core.internStringUTF8(displacementModeToString(f.mode)),
             setMode(call, f, value))
FILTER_COLOR(DisplacementMapFilter, DisplacementMapFilter, color, color, alpha)

}  // namespace ork2
