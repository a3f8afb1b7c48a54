#include "display/looks.h"

#include <tuple>

#include "display/display_object.h"

// To the bit: the two forms of a matrix round differently.
static auto bitsOf(const Matrix& m) {
    return std::tuple(m.isFloat, m.a, m.b, m.c, m.d, m.tx, m.ty);
}

Looks::Looks(const DisplayObject& object)
    : matrix_(object.matrix), style_{object.ext->colorTransform,
                                     object.ext->blendMode,
                                     object.ext->ratio,
                                     object.ext->scale9Grid,
                                     {},
                                     0} {
    const BitmapCache* const cache = object.ext->bitmapCache;
    if (!cache) return;
    style_.cache = cache->state;
    style_.filterChanges = cache->filterChanges;
    if (cache->place) inSpace_ = cache->place->matrix;
}

// A picture is kept while its object only moves. That of a text in the plane has its letters on whole pixels.
void Looks::markChanges(DisplayObject& object) const {
    const Looks now(object);
    if (now.style_ != style_) return object.invalidate();
    if (bitsOf(now.matrix_) == bitsOf(matrix_) && now.inSpace_ == inSpace_) return;
    const bool keepsPicture = object.has3DTransform() || !object.ext->textField;
    object.invalidate(keepsPicture ? DisplayObject::kMoved : DisplayObject::kChanged);
}
