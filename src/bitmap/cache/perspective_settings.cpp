/*
 * Converts between field of view and eye distance, builds the projection for a surface, and finds
 * or creates the settings that apply to an object. Only the angle is stored; the distance is
 * worked out from it and the stage width, and a flag tells which of the two survives a resize.
 */
#include "bitmap/cache/perspective_settings.h"

#include <cmath>
#include <numbers>

#include "display/display_object.h"
#include "player/core/player.h"
#include "player/movie/character.h"
#include "player/movie/movie.h"

namespace {
constexpr double kDefaultDegrees = 55;
}  // namespace

PerspectiveSettings::PerspectiveSettings(const Rect& stage)
    : center{stage.width() / (2.0f * kTwipsPerPixel), stage.height() / (2.0f * kTwipsPerPixel)},
      stageSize{stage.width(), stage.height()},
      fieldOfView_(kDefaultDegrees * std::numbers::pi / 180) {}

Perspective PerspectiveSettings::onSurface(int32_t scale, FloatPoint eye, const Matrix& screen) const {
    // In sub-pixels: with 20 twips to a pixel, 10000 twips at scale 4 give 1000. The floor of 1
    // keeps an empty stage from collapsing the projection.
    auto half = [scale](int64_t twips) {
        return float(std::max<int64_t>(twips * scale / (2 * kTwipsPerPixel), 1));
    };
    const float halfWidth = half(stageSize.x), halfHeight = half(stageSize.y);
    Perspective out;
    out.scale = float(scale);
    out.focalLength = float(out.projection.perspective(halfWidth, halfHeight, fieldOfView_));
    out.projection.appendScale(halfWidth, halfHeight, 1);
    // The eye is given on the stage, so this must come before the step to the surface.
    out.projection.appendTranslation(eye.x, eye.y, 0);
    Matrix4 toSurface;
    toSurface.fromMatrix2DUnitZ(screen);
    out.projection.append(toSurface);
    return out;
}

double PerspectiveSettings::focalLength() const {
    // 500 pixels at 55 degrees: 250 / tan(27.5 degrees), about 480.
    return twipsToPixels(stageSize.x) / 2 / std::tan(fieldOfView_ / 2);
}

void PerspectiveSettings::setFocalLength(double pixels) {
    // With atan2 a distance of 0 still gives an angle, pi.
    fieldOfView_ = 2 * std::atan2(twipsToPixels(stageSize.x) / 2, pixels);
    keepsDistance_ = true;
}

void PerspectiveSettings::setFieldOfView(double radians) {
    fieldOfView_ = radians;
    keepsDistance_ = false;
}

void PerspectiveSettings::setStageSize(Point twips) {
    // Read before the size changes, as it is derived from the old width.
    const double distance = focalLength();
    stageSize = twips;
    if (keepsDistance_) setFocalLength(distance);
}

bool isRoot(const DisplayObject& object) {
    const CharacterKind kind = object.character ? object.character->kind : kStageKind;
    return kind == kStageKind || kind == kLoadedMovieKind;
}

DisplayObject* findPerspectiveProjection(DisplayObject& object) {
    for (DisplayObject* above = &object; above; above = above->parent) {
        // isRoot() also accepts an object without a character, hence the separate check.
        if (!above->ext->perspective && above->character && isRoot(*above)) createRootPerspective(*above);
        if (above->ext->perspective) return above;
    }
    return nullptr;
}

void givePerspective(DisplayObject& object, PerspectiveSettings settings) {
    const Movie* const main = object.player().rootMovie;
    if (main && !main->frameRect.isEmpty())
        settings.setStageSize({main->frameRect.width(), main->frameRect.height()});
    object.setPerspective(std::make_shared<PerspectiveSettings>(settings));
}

void createRootPerspective(DisplayObject& root) {
    const DisplayObject* played = root.timeline || !root.parent ? &root : root.parent.get();
    // The stage itself plays nothing. It shows the main movie.
    const Movie* movie = played->timeline ? played->timeline->movie.get() : root.player().rootMovie.get();
    const bool isKnown = movie && movie->frameRect.width() > 0;
    // The center stays that of this movie's frame, even where givePerspective() then takes the
    // stage size from the main movie.
    givePerspective(root, isKnown ? PerspectiveSettings(movie->frameRect) : PerspectiveSettings());
}
