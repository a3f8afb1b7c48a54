/*
 * Prepares source rows that stay unchanged while a destination is written.
 */
#include "bitmap/data/transfer.h"

#include "bitmap/data/pixel_ops.h"

bool SourcePixels::open(const RasterTarget& source, const Rect& area, const RasterTarget& destination,
                        const Rect& written) {
    // Equal rectangles need no copy, as each pixel is read where it is written.
    if (&source == &destination && area != written && area.intersects(written)) {
        copy_ = copyOfArea(source, area);
        target_ = copy_.get();
    } else {
        target_ = &source;
        corner_ = {area.xmin, area.ymin};
    }
    return target_ != nullptr;
}

Transfer::Transfer(const RasterTarget& source, RasterTarget& destination, Rect sourceRect, Point destPoint)
    : destination_(destination) {
    Rect destRect = rectAt(destPoint, sourceRect);
    // If clipping leaves nothing or the copy fails, `area_` stays as constructed.
    if (clipCopyRects(source, destination, &sourceRect, &destRect) &&
        source_.open(source, sourceRect, destination, destRect))
        area_ = destRect;
}
