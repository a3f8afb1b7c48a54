/*
 * Lets the lines of a field flow around its images and puts the images where the flow left room.
 * beginImageFlow resets the state, flowImages then has to follow each line in order, and
 * layoutImages settles the images of the last line and moves the clips. In between, the field
 * holds the characters and height passed so far, the margins per line, and openImages, the first
 * image that may still stand beside text. The list of images has to be sorted by anchor, as loops
 * stop at the first one too far on.
 */
#include "text/classic/inline_images.h"

#include <cmath>
#include <iterator>
#include <utility>

#include "display/display_list.h"
#include "player/core/player.h"
#include "text/classic/image_clips.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/text_field.h"

namespace {

// It comes to stand at the top of that line.
void startImage(TextField& field, TextImage& image, int32_t line) {
    // Images from openImages up to this one are looked at, so it must be reachable from there.
    // From version 9 on it goes below unfinished ones on the same side. At height 1000, another
    // that began at 400 and is 900 high has 600 behind it, so this one gets 1000 + 900 - 600 =
    // 1300, the other's bottom, and waits until the lines reach it.
    image.flowState = TextImage::kBeside;
    image.flowY = field.imageHeightBefore;
    for (const TextImage* other = field.openImages; other != &image && field.movieVersion() >= 9;
         other = other->next) {
        if (other->align != image.align || other->flowState == TextImage::kDone) continue;
        const int32_t passed =
            other->flowState == TextImage::kBeside ? field.imageHeightBefore - other->flowY : 0;
        image.flowY = toLayoutUnits(double(image.flowY) + imageBox(field, *other).y - passed);
        image.flowState = TextImage::kWaiting;
    }
    // An image without a height takes no room, so it needs no margin either.
    if (image.height == 0) return;
    const ParagraphFormat& paragraph = field.paragraphFormatOfLine(line);
    if (image.align == TextImage::kLeft) {
        image.leftMarginPx = paragraph.leftMargin / kTwipsPerPixel;
    } else {
        image.rightMarginPx = paragraph.rightMargin / kTwipsPerPixel;
    }
}

// Width 100, hspace 8 and a margin of 10 keep 126 pixels free. The value replaces what the line
// had on that side, while the other side stays, so images on the left and right can share a line.
void makeRoom(TextField& field, const TextImage& image, int32_t line) {
    if (field.imageMargins.size() <= size_t(line)) field.imageMargins.resize(line + 1);
    TextField::ImageMargins& margins = field.imageMargins[line];
    const bool left = image.align == TextImage::kLeft;
    const double pixels =
        image.width + 2.0 * image.hspace + (left ? image.leftMarginPx : image.rightMarginPx);
    (left ? margins.left : margins.right) = toLayoutUnits(pixels * kTwipsPerPixel);
}

// A right-hand image is measured from the far edge: in a field 200 pixels wide, with width 50,
// hspace 8 and no margin, it stands at 138 below version 9. From 9 on the 4 pixels are not taken
// off and the left bound is added, which gives 142 for a bound of 0.
double imageX(const TextField& field, const TextImage& image) {
    const Rect& bounds = field.bounds;
    const bool fromBounds = field.movieVersion() >= 9;
    if (image.align == TextImage::kLeft)
        return double(image.hspace) + image.leftMarginPx +
               (fromBounds ? 2 + bounds.xmin / kTwipsPerPixel : 0);
    return double(bounds.width() / kTwipsPerPixel) - image.hspace - image.width - image.rightMarginPx +
           (fromBounds ? bounds.xmin / kTwipsPerPixel : -4);
}

// heightAbove is the height of the lines scrolled away. It is cut to whole pixels before it is
// subtracted, and the result is negative for an image that begins far enough above the first
// visible line.
double imageY(const TextField& field, const TextImage& image, int32_t heightAbove) {
    const double scale = unitsPerPixel(field);
    const double y = image.vspace + image.flowY / scale - std::trunc(heightAbove / scale);
    if (field.movieVersion() < 9) return y;
    return y + (field.bounds.ymin ? field.bounds.ymin / kTwipsPerPixel : 2);
}

}  // namespace

// The size with the spacing on both sides, scaled like the heights of lines so that it can be
// added to flowY.
Point imageBox(const TextField& field, const TextImage& image) {
    return {scaleToDevice(field, toLayoutUnits((image.width + 2.0 * image.hspace) * kTwipsPerPixel)),
            scaleToDevice(field, toLayoutUnits((image.height + 2.0 * image.vspace) * kTwipsPerPixel))};
}

// The lower edge in twips, without regard to scrolling. flowY is first brought to pixels, the unit
// of the image's own sizes.
int32_t imageBottom(const TextField& field, const TextImage& image) {
    return toLayoutUnits((image.flowY / double(unitsPerPixel(field)) + image.height + 2.0 * image.vspace) *
                         kTwipsPerPixel);
}

// --- The flow of the text around them

void beginImageFlow(TextField& field) {
    field.imageMargins.clear();
    field.imageCharsBefore = field.imageHeightBefore = 0;
    for (TextImage* image = field.images; image; image = image->next) image->flowState = TextImage::kDone;
    TextImage* first = field.openImages = field.images;
    // flowImages starts images whose anchor lies behind the start of a line, so one at 0 would be
    // missed and is started here, beside the first line.
    if (first->anchor > 0) return;
    startImage(field, *first, 0);
    if (first->height != 0) makeRoom(field, *first, 0);
}

// Takes the line just laid out and makes room in the one after it. Anchors after its start and up
// to its end belong to it: for the cells 10 to 20, an anchor at 20 starts now, while one at 10
// started with the line before.
void flowImages(TextField& field, int32_t line) {
    const int32_t start = field.imageCharsBefore, end = start + field.line(line).cellCount();
    const int32_t y = toLayoutUnits(field.imageHeightBefore + computeLineMetrics(field, line).height);
    // Both have to be stored before the loop, as startImage takes the new height for the top of
    // the next line.
    field.imageCharsBefore = end;
    field.imageHeightBefore = y;
    for (TextImage* image = field.openImages; image && image->anchor <= end; image = image->next) {
        if (image->anchor > start) startImage(field, *image, line + 1);
        if (image->flowState == TextImage::kWaiting && image->flowY <= y)
            image->flowState = TextImage::kBeside;
        if (image->flowState != TextImage::kBeside) continue;
        // Finished once the lines reach down to its lower edge, or at once if it has no height.
        if (image->height == 0 || image->flowY + imageBox(field, *image).y <= y) {
            image->flowState = TextImage::kDone;
        } else {
            makeRoom(field, *image, line + 1);
        }
    }
    // The anchor is tested too, because an image that is still to come is also marked as done. An
    // ended one behind an unfinished one stays in the list until that has ended.
    const auto hasEnded = [end](const TextImage& image) {
        return image.anchor <= end && image.flowState == TextImage::kDone;
    };
    while (field.openImages && hasEnded(*field.openImages)) field.openImages = field.openImages->next;
}

void layoutImages(TextField& field) {
    int32_t last = field.lineCount() - 1;
    // An empty line at the end does not count, so images of the line before it are still handled
    // below.
    if (last > 0 && field.line(last).cells.empty()) --last;
    const int32_t lastStart = field.lineStart(last), below = heightOfLines(field, field.lineCount());
    for (TextImage* image = field.images; image; image = image->next) {
        if (image->anchor <= lastStart) continue;
        // No line follows that could stand beside these images, so they go below the whole text
        // or, from version 9 on, below an image on the same side that still reaches further.
        image->flowY = below;
        for (const TextImage* other = field.openImages;
             other && other->anchor <= lastStart && field.movieVersion() >= 9; other = other->next) {
            if (other->flowState == TextImage::kBeside && other->align == image->align)
                image->flowY = other->flowY + imageBox(field, *other).y;
        }
    }
    placeImages(field);
}

// Whether this line and those after it are free of images: none is open or newly arrived, no
// margins reach this far, and no anchor lies at or behind the line's start.
bool haveImagesEnded(const TextField& field, int32_t line) {
    if (!field.images) return true;
    if (field.imagesCame || field.openImages || std::ssize(field.imageMargins) > line) return false;
    const int32_t start = field.lineStart(line);
    const TextImage* image = field.images;
    while (image && image->anchor < start) image = image->next;
    return !image;
}

static void placeImage(TextField& field, TextImage& image, int32_t heightAbove) {
    // An image from an address has no position worth setting until its size is known, be it from
    // the markup or from the content.
    const bool sized = !image.loadByUrl || image.loaded || (image.width && image.height);
    if (image.clip && sized) moveImage(field, image, imageX(field, image), imageY(field, image, heightAbove));
}

void placeImages(TextField& field) {
    if (!field.images) return;
    const int32_t heightAbove = heightOfLines(field, field.scroll);
    for (TextImage* image = field.images; image; image = image->next) placeImage(field, *image, heightAbove);
}

// --- Coming and going

void removeImagesInRange(TextField& field, int32_t first, int32_t last) {
    for (Member<TextImage>* link = &field.images; TextImage* image = *link;) {
        if (image->anchor >= first && image->anchor < last) {
            *link = image->next;
            // Set before the clips go, so that a loadImage still under way sees it and removes the
            // clip it has just made.
            image->removed = true;
            removeImageClips(*image);
        } else {
            if (image->anchor >= last) image->anchor -= last - first;
            link = &image->next;
        }
    }
}

// For an object that goes away by itself: the image stays in the list but is no longer placed.
void forgetImageClip(TextField& field, const DisplayObject& clip) {
    for (TextImage* image = field.images; image; image = image->next) {
        if (image->clip == &clip) image->clip = nullptr;
        if (image->mask == &clip) image->mask = nullptr;
    }
}

void onImageLoaded(TextField& field, DisplayObject& clip, int32_t width, int32_t height) {
    TextImage* image = field.images;
    // An Ork1 clip is matched by name, so one that took the place of the first under the same name
    // still finds its image, which then adopts it.
    const auto isFor = [&](const TextImage& candidate) {
        return clip.ork2Object() ? candidate.clip == &clip : candidate.id.get() == clip.name.get();
    };
    while (image && !(image->loadByUrl && isFor(*image))) image = image->next;
    if (!image || !field.displayObject) return;
    image->clip = &clip;
    image->loaded = true;
    // Asked before the content's size is filled in, as it decides below whether the text has to
    // make room.
    const bool hasSize = image->width && image->height;
    if (!hasSize) {
        image->width = width;
        image->height = height;
    }
    fitLoadedImage(field, *image, width, height);
    // With a size known beforehand the lines already left room, so it is enough to move the image.
    // Otherwise the layout is out of date, and imagesCame keeps haveImagesEnded from saying yes.
    if (hasSize) return placeImage(field, *image, heightOfLines(field, field.scroll));
    field.imagesCame = true;
    // The field is added when its count leaves 0, so further images do not add it again.
    if (!field.newImages++) field.player.displayList.fieldsWithNewImages.add(field.displayObject.get());
    field.displayObject->invalidate();
}
