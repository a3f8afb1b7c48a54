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

// A picture is kept while its object only moves, or gets other colours, filters and the like: it compares
// those by itself. That of a text in the plane has its letters on whole pixels.
void Looks::markChanges(DisplayObject& object) const {
    const Looks now(object);
    const bool hasMoved = bitsOf(now.matrix_) != bitsOf(matrix_) || now.inSpace_ != inSpace_;
    if (!hasMoved && now.style_ == style_) return;
    const bool keepsPicture =
        now.style_.ratio == style_.ratio && (!hasMoved || object.has3DTransform() || !object.ext->textField);
    object.invalidate(keepsPicture ? DisplayObject::kMoved : DisplayObject::kChanged);
}
