/*
 * Creates, sizes, masks and removes the display objects of a field's inline images. loadImages
 * gives a new image its clip: a symbol or class is sized and masked at once, while the content of
 * an address comes later and is reported through onImageLoaded to fitLoadedImage, which then does
 * the same. Movies of the two script machines get their clips and masks in different ways and
 * share the other steps. Placing a clip can run scripts that remove the image or the field's
 * object, so both are tested again afterwards.
 */
#include "text/classic/image_clips.h"

#include <string>

#include "display/display_list.h"
#include "display/graphics.h"
#include "display/moving.h"
#include "display/placement_record.h"
#include "net/io/content_request.h"
#include "player/calls/api_text.h"
#include "player/core/movie_targets.h"
#include "player/core/player.h"
#include "player/core/url_request.h"
#include "player/movie/exports.h"
#include "player/movie/movie.h"
#include "text/classic/field_scope.h"
#include "text/classic/inline_images.h"
#include "text/classic/lines/line_geometry.h"
#include "text/classic/text_field.h"
#include "vm1/load_targets.h"
#include "vm1/ork1_machine.h"

namespace {

// An image at depth 3 has its mask at 10003. Images have to stay below this number, or they would
// take the depths of the masks.
constexpr int32_t kMaskAbove = 10000;  // depths

// Whatever stood at this depth is removed first. An undefined name leaves the name flag unset, and
// a null character places nothing.
DisplayObject* place(DisplayObject& parent, Character* character, int32_t depth, Ork1Atom name) {
    if (!character) return nullptr;
    PlacementRecord record;
    record.flags = PlacementRecord::kCharacter;
    if (!name.isUndefined()) record.flags |= PlacementRecord::kName;
    record.character = character;
    record.depth = depth;
    record.name = name;
    record.matrix.setIdentity(parent.player().version8RulesApply());
    parent.removeChildAtDepth(depth);
    return parent.player().displayList.placeCharacter(&parent, record);
}

// A drawing has no script object to be moved, sized and masked by: it stands in an empty clip.
DisplayObject* placeAsClip(TextField& field, Character& character, int32_t depth, Ork1Atom name) {
    // Sprites and buttons are placed as they are. Shapes, morph shapes, static texts and the image
    // of a bitmap go to depth 1 of an empty sprite; for other kinds there is no drawing, and the
    // result is null.
    DisplayObject& parent = *field.displayObject;
    const CharacterKind kind = character.kind;
    if (kind == kSpriteKind || kind == kButtonKind) return place(parent, &character, depth, name);
    Character* drawing =
        kind == kShapeKind || kind == kMorphShapeKind || kind == kStaticTextKind ? &character : nullptr;
    if (auto* bitmap = character.as<BitmapCharacter>()) drawing = bitmap->image();
    DisplayObject* clip =
        drawing ? place(parent, field.movie()->emptySpriteCharacter(), depth, name) : nullptr;
    if (clip && clip->hasOwnTimeline()) place(*clip, drawing, 1, Ork1Atom::undefined());
    return clip;
}

// Counts up along the children, which works as long as they are listed by ascending depth: with 0,
// 1 and 3 taken, the result is 2.
int32_t firstFreeDepth(const DisplayObject& parent) {
    int32_t depth = 0;
    for (const DisplayObject* child = parent.firstChild; child; child = child->nextSibling) {
        if (child->depth == depth) ++depth;
    }
    return depth;
}

void outline(Graphics& graphics, int32_t width, int32_t height) {
    graphics.moveTo({0, 0});
    for (Point corner : {Point{width, 0}, Point{width, height}, Point{0, height}, Point{0, 0}})
        graphics.lineTo(corner);
}

// Does nothing for null or for an object without a parent, so callers need not test. The way out
// depends on the object: one with an Ork2 object leaves through its parent, a clip with a timeline
// through the Ork1 machine, and others by their depth.
void remove(DisplayObject* object) {
    if (!object || !object->parent) return;
    if (object->ork2Object()) return object->parent->removeChild(object, false);
    if (object->hasOwnTimeline()) return object->player().ork1->removeClip(object->timeline);
    object->parent->removeChildAtDepth(object->depth);
}

void drawMask(const TextField& field, DisplayObject& mask) {
    constexpr int32_t kShorter = 60;
    constexpr uint32_t kWhite = 0xFFFFFF;
    const int32_t width = field.bounds.width(), height = field.bounds.height() - kShorter;
    Rect drawn;
    mask.getCharacterBounds(false, &drawn);
    // moveImage comes here at each placement, so a mask that already has the right size is left
    // alone.
    if (mask.ext->graphics && drawn == Rect{0, width, 0, height}) return;
    Graphics& graphics = Graphics::of(mask);
    graphics.clear();
    graphics.beginFill(SolidPaint(kWhite, 100));
    graphics.lineStyle(0, kWhite, 100);
    outline(graphics, width, height);
    graphics.endFill();
}

// The image's depth also goes into the name of an Ork1 mask, which keeps the names of several
// masks in one field apart.
DisplayObject* placeMask(TextField& field, int32_t imageDepth) {
    if (field.ork2Field()) return api_calls::imageMask(*field.displayObject);
    const std::string name = "clipper-o-Depth" + std::to_string(imageDepth);
    return place(*field.displayObject, field.movie()->emptySpriteCharacter(), imageDepth + kMaskAbove,
                 field.player.ork1->makeName(name.c_str(), field.movieVersion()));
}

// Needs a clip, whose depth decides where the mask goes. The old mask is removed first, so this
// can be called again when the content has arrived. The clip is tested after the mask is placed,
// because forgetImageClip may have cleared it by then.
void createImageMask(TextField& field, TextImage& image) {
    remove(image.mask);
    image.mask = placeMask(field, image.clip->depth);
    if (!image.mask || !image.clip) return;
    drawMask(field, *image.mask);
    image.clip->setMask(image.mask);
}

// The field makes room for the image once its size is known.
class ImageTarget final : public MovieTarget {
  public:
    ImageTarget(TextField& field, DisplayObject& clip)
        : MovieTarget(field.player, 0, rightsOfField(field)), clip_(clip) {}

    bool unload() override { return true; }
    void onEnd(bool success) override {
        MovieTarget::onEnd(success);
        // The field is looked up through the clip's parent and not kept, so content that ends
        // after the clip was taken out of its field is ignored. Without a header there is no frame
        // size to report.
        TextField* field = clip_.parent ? TextField::of(*clip_.parent) : nullptr;
        if (!field || !movie->headerRead()) return;
        onImageLoaded(*field, clip_, movie->frameRect.width() / kTwipsPerPixel,
                      movie->frameRect.height() / kTwipsPerPixel);
    }

  private:
    Movie* openMovie() override { return player_.openClip(clip_, asker_); }

    DisplayObject& clip_;
};

// The clip must be set already, as the target holds a reference to it. The request has to be
// complete before it is handed over, since its ownership goes with it.
void requestContent(TextField& field, const TextImage& image) {
    auto request = std::make_unique<UrlRequest>(field.player, rightsOfField(field));
    request->url.assign(image.source.c_str());
    request->loadTarget = std::make_unique<ImageTarget>(field, *image.clip);
    submitContentRequest(field.player, std::move(request), image.checkPolicyFile);
}

DisplayObject* placeOrk1Image(TextField& field, const TextImage& image) {
    Movie& movie = *field.movie();
    // For an address this is an empty sprite that the content is loaded into later; otherwise the
    // source is the name of an export.
    Character* character = image.loadByUrl ? movie.emptySpriteCharacter()
                                           : findExportFor(rightsOfField(field), movie, image.source.c_str());
    const Ork1Atom name =
        image.id.get().isText() ? field.player.ork1->toName(image.id) : Ork1Atom::undefined();
    const int32_t depth = firstFreeDepth(*field.displayObject);
    DisplayObject* clip =
        character && depth < kMaskAbove ? placeAsClip(field, *character, depth, name) : nullptr;
    return clip && clip->hasOwnTimeline() ? clip : nullptr;
}

// A source that names no class is taken for an address.
DisplayObject* placeOrk2Image(TextField& field, TextImage& image) {
    DisplayObject& object = *field.displayObject;
    const std::string name = image.id.get().isText() ? field.player.ork1->toCString(image.id).get() : "";
    if (DisplayObject* made =
            image.loadByUrl ? nullptr : api_calls::imageFromClass(object, image.source, name))
        return made;
    // Noted in the image, as later steps ask for it: loadImage then leaves the size open, and
    // onImageLoaded considers only images with this mark.
    image.loadByUrl = true;
    return api_calls::imageFromUrl(object, image.source, name, image.checkPolicyFile);
}

// A field of the second script machine waits for its script object.
void loadImage(TextField& field, TextImage& image) {
    const Movie* movie = field.movie();
    // These returns come before the image is marked as requested, so an image that is too early
    // gets another chance at the next call.
    if (image.requested || image.removed || !movie || !field.player.ork1 ||
        (movie->usesOrk2() && !field.ork2Field()))
        return;
    // Set before anything is placed, so that a script which leads back here does not load the
    // image twice.
    image.requested = true;
    DisplayObject* clip = movie->usesOrk2() ? placeOrk2Image(field, image) : placeOrk1Image(field, image);
    if (!clip || !field.displayObject) return;
    // Whoever removed the image found no clip in it yet, so the new one has to be taken away here.
    if (image.removed) return remove(clip);  // by a script that placing it has run
    image.clip = clip;
    // The name the clip really got; onImageLoaded finds the image of an Ork1 clip by it.
    image.id = clip->name;
    if (image.loadByUrl) {
        if (!movie->usesOrk2()) requestContent(field, image);  // a Loader has begun by itself
        return;
    }

    // One missing side is enough to take both from the symbol: a width of 50 with a height of 0 is
    // replaced as a whole.
    if (image.width == 0 || image.height == 0) {
        image.width = toLayoutUnits(transformOf(*clip, DisplayObject::kWidth));
        image.height = toLayoutUnits(transformOf(*clip, DisplayObject::kHeight));
    } else {
        setTransform(*clip, DisplayObject::kWidth, image.width);
        setTransform(*clip, DisplayObject::kHeight, image.height);
    }
    createImageMask(field, image);
}

}  // namespace

// Can be called again at any time for images added since, as those already requested are skipped.
void loadImages(TextField& field) {
    for (TextImage* image = field.images; image; image = image->next) loadImage(field, *image);
}

// Needs the clip and the image's final size, which onImageLoaded sets before the call; width and
// height are those of the content.
void fitLoadedImage(TextField& field, TextImage& image, int32_t width, int32_t height) {
    Graphics& frame = Graphics::of(*image.clip);  // unseen; it gives the clip its size
    frame.clear();
    outline(frame, toLayoutUnits(double(width) * kTwipsPerPixel),
            toLayoutUnits(double(height) * kTwipsPerPixel));
    createImageMask(field, image);
    // Guards the divisions below, and the clip may be gone after the mask was made.
    if (width == 0 || height == 0 || !image.clip) return;
    // Scales are whole percents, cut off: content 300 wide in an image 100 wide gives 33. The
    // product is formed in 64 bits, since a large width times 100 could overflow 32.
    setTransform(*image.clip, DisplayObject::kXScale, double(int64_t{image.width} * 100 / width));
    setTransform(*image.clip, DisplayObject::kYScale, double(int64_t{image.height} * 100 / height));
}

// The mask is not moved along, since it covers the field and not the image.
void moveImage(TextField& field, TextImage& image, double x, double y) {
    if (image.clip) {
        setX(*image.clip, x);
        setY(*image.clip, y);
    }
    if (image.mask) drawMask(field, *image.mask);  // the field may have another size by now
}

void removeImageClips(TextImage& image) {
    remove(image.mask);
    remove(image.clip);
}
