#include "bitmap/cache/cache_3d_state.h"

#include <algorithm>
#include <numbers>
#include <optional>

#include "bitmap/cache/perspective_settings.h"
#include "display/display_list.h"
#include "display/display_object.h"
#include "display/drawing/draw_context.h"
#include "display/drawing/mask_way.h"
#include "display/drawing/scale9_grid.h"
#include "display/stage_space.h"
#include "player/core/player.h"
#include "player/movie/character.h"

namespace {

constexpr double kRadiansPerDegree = std::numbers::pi / 180;
constexpr double kPercent = 100;
constexpr int kTranslationRow = 3;
constexpr Point kNowhere = {INT32_MIN / 2, INT32_MIN / 2};  // of a plane: nothing lies there

int32_t scaleOf(const DisplayObject& object) {
    return object.player().displayList.raster->scale();
}

// From sub-pixels of the stage to sub-pixels of the window.
Matrix stageToWindow(const DisplayObject& object) {
    const float twips = float(kTwipsPerPixel) / float(scaleOf(object));
    Matrix out, stage = object.player().displayList.stageMatrix;
    out.setScaleFloat(twips, twips);
    out.concat(stage, &out);
    return out;
}

Matrix followedByInverse(Matrix first, Matrix next) {
    next.invert(&next);
    first.concat(next, &first);
    return first;
}

bool hasChildInSpace(const DisplayObject& object) {
    for (const DisplayObject* child = object.firstChild; child; child = child->nextSibling) {
        if (child->has3DTransform()) return true;
    }
    return false;
}

// The bounds of an object in space with all that is in it. With `projected` they are those that the eye sees;
// else `view.toEye` only leads to the space in which they are measured.
Rect bounds3D(DisplayObject& object, const Cache3DState::View& view, bool projected, bool excludeStrokes,
              ScrollFrames frames) {
    Rect all, own;
    if (object.player().stackExhausted()) return all;
    const BitmapCache::State* const frame = scrollFrameOf(object, frames);
    if (frame) {
        own = {0, frame->scrollWidth, 0, frame->scrollHeight};
    } else {
        object.contentBounds(!excludeStrokes, &own);
    }
    // Each child is measured by itself, as in a plane. So a follower is as large in space as it was before.
    for (DisplayObject* child = frame ? nullptr : object.firstChild; child; child = child->nextSibling) {
        Cache3DState::View inner = view;
        Matrix4 place;
        place.fromMatrix2DUnitZ(child->matrix);
        inner.toEye.prepend(child->has3DTransform() ? Cache3DState::of(*child).matrix : place);
        all.unionWith(bounds3D(*child, inner, projected, excludeStrokes, frames), &all);
    }
    if (projected) all.unionWith(view.project(own), &all);
    for (int i = 0; i < 4 && !projected && !own.isEmpty(); ++i) {
        const Vector4 p = view.toEye.transformPoint(float(own.getCorner(i).x), float(own.getCorner(i).y), 0);
        all.includePoint({roundToInt(p.x), roundToInt(p.y)});
    }
    return all;
}

// The mode that the object's next picture will have.
Cache3DState::Mode modeOf(const DisplayObject& object) {
    const bool isWhole =
        (object.ext->bitmapCache->state.uses & BitmapCache::kFilters) || object.ext->blendMode > kBlendNormal;
    if (!hasChildInSpace(object)) return Cache3DState::kFlat;
    return isWhole && !Cache3DState::of(object).limits.cannotCompose ? Cache3DState::kComposited
                                                                     : Cache3DState::kLayers;
}

// From an object to the window, as if nothing on the way had been scrolled.
Matrix unscrolledToWindow(const DisplayObject& object) {
    Matrix out, stage = object.player().displayList.stageMatrix;
    out.setIdentity(true);
    for (const DisplayObject* above = &object; above; above = above->parent) {
        Matrix next = above->matrix;
        out.concat(next, &out);
    }
    out.concat(stage, &out);
    return out;
}

// From an object to its composited picture. That is drawn as the eye sees it, so the object's origin lies
// where it is seen in the window.
Matrix compositedMatrix(DisplayObject& object, Point corner) {
    const Cache3DState::View view = Cache3DState::viewOf(object, corner);
    const int32_t origin[2] = {};
    int32_t seen[2];
    view.toEye.projectPoint2D(origin, seen, view.perspective.projection);
    Matrix out = flatMatrixToWindow(object);
    out.tx = seen[0];
    out.ty = seen[1];
    return out;
}

// Where the center of an object's perspective lies, in sub-pixels of the stage. That of a movie is a place in
// the movie, and moves when the movie is enlarged. For any other object it is a distance from the object's
// origin, in pixels of the stage.
FloatPoint eyeOf(const DisplayObject& holder, const Matrix& screen) {
    const FloatPoint center = holder.ext->perspective->center;
    Matrix toStage = followedByInverse(flatMatrixToWindow(holder), screen);
    if (!isRoot(holder)) {
        const float pixel = float(scaleOf(holder)) / kTwipsPerPixel;
        toStage.set(pixel, 0, 0, pixel, toStage.tx, toStage.ty, true);
    }
    FloatPoint eye;
    toStage.transformPointFloat({center.x * kTwipsPerPixel, center.y * kTwipsPerPixel}, &eye);
    return eye;
}

}  // namespace

// --- Who is in space

Cache3DState& Cache3DState::of(const DisplayObject& object) {
    return static_cast<Cache3DState&>(*object.ext->bitmapCache->place);
}

void make3D(DisplayObject& object) {
    BitmapCache* const cache = object.has3DTransform() ? nullptr : BitmapCache::ensure(object);
    if (!cache) return;
    cache->place = std::make_unique<Cache3DState>();
    cache->place->takePlace(object);
    cache->state.uses |= BitmapCache::kInSpace;
    object.invalidate();
}

void takeAlongIntoSpace(DisplayObject& object) {
    for (DisplayObject* inner = &object; inner; inner = inner->nextInTree(&object)) {
        const DisplayObject* anchor = inner->has3DTransform() ? planeAround(*inner) : nullptr;
        for (DisplayObject* above = inner->parent; anchor && above != anchor; above = above->parent)
            make3D(*above);
    }
}

// An object's place in space as one in its parent's plane. Nothing: it stands out of that plane.
static std::optional<Matrix> flatPlace(const Cache3DState& place) {
    const float* const m = place.matrix.m;
    Matrix flat;
    flat.set(m[0], m[1], m[4], m[5], m[12], m[13], true);
    Matrix4 same;
    same.fromMatrix2DUnitZ(flat);
    return std::ranges::equal(place.matrix.m, same.m) ? std::optional(flat) : std::nullopt;
}

// Where a follower lies in its parent's plane. Nothing: the object is none.
static std::optional<Matrix> flatPlaceOfFollower(const DisplayObject& object) {
    if (!object.has3DTransform() || object.ext->matrix3DObject) return {};
    const Cache3DState& place = Cache3DState::of(object);
    return place.byScript ? std::nullopt : flatPlace(place);
}

bool needsSpace(const DisplayObject& object) {
    for (const DisplayObject* inner = &object; inner; inner = inner->nextInTree(&object)) {
        if (inner->has3DTransform() && !flatPlaceOfFollower(*inner)) return true;
    }
    return false;
}

static Cache3DState::Pose flatPose(const DisplayObject& object) {
    return {{0, 0, object.rotation}, {object.xScale / kPercent, object.yScale / kPercent, 1}};
}

static void setFlatPose(DisplayObject& object, const Cache3DState::Pose& pose) {
    object.xScale = pose.scale[0] * kPercent;
    object.yScale = pose.scale[1] * kPercent;
    object.rotation = pose.degrees[2];
    object.skewAngle = object.rotationAngle;
}

// Some of them may still be needed in space, for another object. The next picture finds that out, and puts
// them there again.
void returnToPlanes(DisplayObject& object) {
    for (DisplayObject* inner = &object; inner; inner = inner->nextInTree(&object)) {
        if (const std::optional<Matrix> flat = flatPlaceOfFollower(*inner)) {
            const std::optional<Cache3DState::Pose> pose = Cache3DState::of(*inner).givenPose();
            inner->setMatrix(*flat);
            if (pose) setFlatPose(*inner, *pose);
            inner->invalidate();
        }
    }
}

void leftSpace(DisplayObject& object) {
    DisplayObject* top = &object;
    while (top->parent && top->parent->has3DTransform()) top = top->parent;
    returnToPlanes(*top);
    takeAlongIntoSpace(*top);
}

void Cache3DState::takePlace(DisplayObject& object) {
    constexpr float kTolerance = 0.001f;  // angles and scales in a plane have been rounded
    Matrix4 flat;
    flat.fromMatrix2DUnitZ(object.matrix);
    matrix = flat;
    setRotationAndScale(flatPose(object));
    const auto isNear = [](float a, float b) {
        return std::abs(a - b) <= kTolerance * std::max(1.0f, std::abs(a));
    };
    if (std::ranges::equal(flat.m, matrix.m, isNear)) posed_ = flat;
    matrix = flat;
    object.matrix.setIdentity(true);
}

Point Cache3DState::position() const {
    const Vector4 origin = matrix.row(kTranslationRow);
    return {roundToInt(origin.x), roundToInt(origin.y)};
}

void Cache3DState::moveTo(Point to) {
    const Vector4 origin = matrix.row(kTranslationRow);
    matrix.setRow(kTranslationRow, {float(to.x), float(to.y), origin.z, origin.w});
}

std::optional<Cache3DState::Pose> Cache3DState::givenPose() const {
    if (std::equal(matrix.m, matrix.m + 4 * kTranslationRow, posed_.m)) return pose_;
    return {};
}

Cache3DState::Pose Cache3DState::pose() const {
    if (const std::optional<Pose> given = givenPose()) return *given;
    Vector4 translation, euler, scale;
    if (!matrix.decomposeEuler(&translation, &euler, &scale)) return {};
    return {{euler.x / kRadiansPerDegree, euler.y / kRadiansPerDegree, euler.z / kRadiansPerDegree},
            {scale.x, scale.y, scale.z}};
}

void Cache3DState::setRotationAndScale(const Pose& pose) {
    const Vector4 origin = matrix.row(kTranslationRow);
    matrix.appendTranslation(origin.x, origin.y, origin.z, true);
    for (const int axis : {2, 1, 0}) matrix.prependAxisRotation(axis, pose.degrees[axis] * kRadiansPerDegree);
    matrix.prependScale(float(pose.scale[0]), float(pose.scale[1]), float(pose.scale[2]));
    pose_ = pose;
    posed_ = matrix;
}

void Cache3DState::chooseMode(DisplayObject& object) {
    mode_ = modeOf(object);
    childrenStandApart = mode_ == kLayers;
    // Filters follow the outline that the mask leaves, and so does a background in a cached picture. These
    // must be cut in the object's plane, others when the picture is shown.
    constexpr uint32_t kCachedBackground = BitmapCache::kCacheAsBitmap | BitmapCache::kOpaqueBackground;
    const uint32_t uses = object.ext->bitmapCache->state.uses;
    isCutInPlane =
        mode_ == kFlat && ((uses & BitmapCache::kFilters) || (uses & kCachedBackground) == kCachedBackground);
    for (DisplayObject* child = object.firstChild; child && mode_ != kFlat; child = child->nextSibling) {
        const bool isMask = child->hasFlag(DisplayObject::kIsMask) || child->ext->clipDepth;
        if (!isMask) make3D(*child);  // in space it would mask nothing
    }

    gridScale = {1, 1};
    if (mode_ == kComposited) return;
    if (!object.ext->scale9Grid.isEmpty()) {
        const Pose seen = pose();
        gridScale = {std::abs(float(seen.scale[0])), std::abs(float(seen.scale[1]))};
        if (Scale9Grid grid; !scale9GridInside(object, Matrix(), &grid)) gridScale = {1, 1};
    }
    gridScale = {gridScale.x * limits.resolution.x, gridScale.y * limits.resolution.y};
}

// --- From the object to the window

Matrix4 concatenatedMatrix3D(const DisplayObject& object) {
    Matrix4 out, flat;
    for (const DisplayObject* above = &object; above; above = above->parent) {
        flat.fromMatrix2DUnitZ(above->matrix);
        out.append(above->has3DTransform() ? Cache3DState::of(*above).matrix : flat);
    }
    return out;
}

Matrix flatMatrixToWindow(const DisplayObject& object) {
    Matrix out = unscrolledToWindow(object);
    for (const DisplayObject* above = &object; above; above = above->parent) {
        // What scrolls in an object in space moves in that object's plane, not in the window.
        if (above->has3DTransform() || !scrollFrameOf(*above, ScrollFrames::kNow)) continue;
        const Point by = above->ext->bitmapCache->scrolledBy(unscrolledToWindow(*above));
        out.tx -= by.x;
        out.ty -= by.y;
    }
    return out;
}

Cache3DState::View Cache3DState::viewOf(DisplayObject& object, Point corner) {
    View view;
    DisplayObject* top = &object;
    for (view.toEye = of(object).matrix; top->parent && top->parent->has3DTransform(); top = top->parent) {
        if (const BitmapCache::State& around = top->parent->ext->bitmapCache->state;
            around.uses & BitmapCache::kScrollRect)
            view.toEye.appendTranslation(float(-around.scrollX), float(-around.scrollY), 0);
        view.toEye.append(of(*top->parent).matrix);
    }

    const int32_t scale = scaleOf(object);
    Matrix screen = stageToWindow(object);
    Matrix4 toStage;
    toStage.fromMatrix2D(followedByInverse(flatMatrixToWindow(*top), screen), float(scale) / kTwipsPerPixel);
    view.toEye.append(toStage);

    DisplayObject* const holder = findPerspectiveProjection(*top);
    const PerspectiveSettings settings = holder ? *holder->ext->perspective : PerspectiveSettings();
    view.eye = holder ? eyeOf(*holder, screen)
                      : FloatPoint{settings.center.x * float(scale), settings.center.y * float(scale)};
    screen.tx -= corner.x;
    screen.ty -= corner.y;
    view.perspective = settings.onSurface(scale, view.eye, screen);
    view.toEye.appendTranslation(-view.eye.x, -view.eye.y, view.perspective.focalLength);
    return view;
}

Cache3DState::View Cache3DState::pictureView(DisplayObject& object, Point corner) const {
    View view = viewOf(object, corner);
    view.toEye.prependScale(1 / gridScale.x, 1 / gridScale.y, 1);
    return view;
}

// --- From one plane to another

static DisplayObject* planeOutside(const DisplayObject& plane) {
    DisplayObject* const parent = plane.parent;
    return parent && parent->has3DTransform() ? parent : nullptr;
}

// From one plane to another one around it, or with null to the stage. Nothing: the first one stands out of
// the other.
static std::optional<Matrix> flatWayOut(const DisplayObject* plane, const DisplayObject* around) {
    Matrix way;
    way.setIdentity(true);
    for (; plane != around; plane = planeOutside(*plane)) {
        std::optional<Matrix> flat = flatPlace(Cache3DState::of(*plane));
        if (!flat) return {};
        way.concat(*flat, &way);
        DisplayObject* const parent = plane->parent;
        const Point scrolled = scrollOf(parent);
        way.tx -= scrolled.x;
        way.ty -= scrolled.y;
        if (!parent || parent->has3DTransform()) continue;
        Matrix toStage = flatMatrixToStage(*parent);
        way.concat(toStage, &way);
    }
    return way;
}

// From one plane to any other, if both are the same one: a follower lies in the plane of its parent. Then the
// way does not depend on the eye. Nothing: they are different planes.
static std::optional<Matrix> flatWayBetween(const DisplayObject* from, const DisplayObject* to) {
    const auto isAround = [](const DisplayObject* around, const DisplayObject* plane) {
        while (plane && plane != around) plane = planeOutside(*plane);
        return plane == around;
    };
    const DisplayObject* around = from;
    while (!isAround(around, to)) around = planeOutside(*around);
    std::optional<Matrix> way = flatWayOut(from, around), back = flatWayOut(to, around);
    if (!way || !back || !back->invert(&*back)) return {};
    way->concat(*back, &*way);
    return way;
}

Matrix4 Cache3DState::wayFrom(DisplayObject* plane, DisplayObject& object) const {
    Matrix4 way;
    if (const std::optional<Matrix> flat = flatWayBetween(plane, &object)) {
        way.fromMatrix2DUnitZ(*flat);
        way.m[14] = 1;
        return way;
    }
    const View to = viewOf(object);
    const float focalLength = to.perspective.focalLength;
    if (plane) {
        const View from = viewOf(*plane);
        Matrix4 otherEye;
        otherEye.m[0] = otherEye.m[5] = from.perspective.focalLength / focalLength;
        otherEye.m[8] = (from.eye.x - to.eye.x) / focalLength;
        otherEye.m[9] = (from.eye.y - to.eye.y) / focalLength;
        way = from.toEye;
        way.append(otherEye);
    } else {
        const float scale = float(scaleOf(object)) / kTwipsPerPixel;
        way.appendScale(scale, scale, 1);
        way.appendTranslation(-to.eye.x, -to.eye.y, focalLength);
    }
    // A ray from the eye meets this plane at (x, y). So it is x times the plane's first side, y times its
    // second one, and the way from the eye to the plane's origin, together. The inverse of these three finds
    // x and y.
    Matrix4 rays;
    for (const auto& [row, from] : {std::pair(0, 0), {1, 1}, {2, kTranslationRow}}) {
        const Vector4 side = to.toEye.row(from);
        rays.setRow(row, {side.x, side.y, side.z, 0});
    }
    if (!rays.invert()) return Matrix4();
    way.append(rays);
    return way;
}

Cache3DState::View Cache3DState::viewAlong(const MaskWay& way) {
    View view;
    DisplayObject& object = way.to() ? *way.to() : *way.from();
    const float scale = float(scaleOf(object)), subpixels = scale / kTwipsPerPixel;
    if (way.to()) {
        constexpr float kNearest = 0.01f;  // in twips
        const FloatPoint grid = of(object).gridScale;
        Matrix4& toSurface = view.perspective.projection;
        toSurface.setDiagonal(0);
        toSurface.m[0] = subpixels * grid.x;
        toSurface.m[5] = subpixels * grid.y;
        toSurface.setRow(2, {float(-way.corner().x), float(-way.corner().y), 1, 1});
        view.perspective.scale = scale;
        view.perspective.focalLength = kNearest;
        view.toEye = way.inPlane();
    } else {
        view = viewOf(object, way.corner());
    }
    view.toEye.prependScale(1 / subpixels, 1 / subpixels, 1);
    return view;
}

Rect Cache3DState::View::project(const Rect& twips) const {
    ProjectedQuad quad;
    quad.matrix = toEye;
    Perspective used = perspective;
    Rect seen;
    return !twips.isEmpty() && quad.projectBounds(&used, twips, &seen) ? seen : Rect();
}

Matrix Cache3DState::contentMatrix(DisplayObject& object, Point corner) const {
    return mode_ == kComposited ? compositedMatrix(object, corner) : planeMatrix(object);
}

Matrix Cache3DState::planeMatrix(const DisplayObject& object) const {
    Matrix out;
    const float pixel = float(scaleOf(object)) / kTwipsPerPixel;
    out.setScaleFloat(pixel * gridScale.x, pixel * gridScale.y);
    return out;
}

void Cache3DState::projectToStage(DisplayObject& object, Rect* rect) const {
    *rect = viewOf(object).project(*rect);
}

FloatPoint Cache3DState::pointToStage(DisplayObject& object, FloatPoint point, float z) const {
    const View view = viewOf(object);
    const Vector4 seen = view.toEye.transformPoint(point.x, point.y, z);
    const float nearness = seen.z ? view.perspective.focalLength / seen.z : 0;
    const float twips = float(kTwipsPerPixel) / float(scaleOf(object));
    return {(view.eye.x + seen.x * nearness) * twips, (view.eye.y + seen.y * nearness) * twips};
}

void Cache3DState::boundsAround(DisplayObject& object, bool excludeStrokes, ScrollFrames frames,
                                Rect* out) const {
    const bool projected = object.parent && !object.parent->has3DTransform();
    *out = bounds3D(object, projected ? viewOf(object) : View{matrix, {}, {}}, projected, excludeStrokes,
                    frames);
    Matrix back;
    if (projected && flatMatrixToWindow(*object.parent).invert(&back)) back.transformRect(*out, out);
}

// --- From the window to the object

// The point of the object's plane that is seen at a point of the window, both in sub-pixels.
Point Cache3DState::pointInPlane(DisplayObject& object, Point point) const {
    Matrix toStage;
    stageToWindow(object).invert(&toStage);
    FloatPoint at{float(point.x), float(point.y)};
    toStage.transformPointFloat(at, &at);
    const View view = pictureView(object);
    const std::optional<FloatPoint> twips =
        projectToPlane(view.toEye, {at.x - view.eye.x, at.y - view.eye.y, view.perspective.focalLength, 0});
    if (!twips) return kNowhere;
    const Vector4 inSight = view.toEye.transformPoint(twips->x, twips->y, 0);
    if (inSight.z <= 0) return kNowhere;  // behind the viewer
    const float subpixels = view.perspective.scale / kTwipsPerPixel;
    return {roundToInt(twips->x * subpixels), roundToInt(twips->y * subpixels)};
}

bool Cache3DState::lookInto(DisplayObject& object, Part part, Matrix* toPlane, Point* point) const {
    *toPlane = planeMatrix(object);
    *point = pointInPlane(object, *point);
    return part != kDrawing || modeOf(object) != kComposited;
}

FloatPoint Cache3DState::pointFromStage(DisplayObject& object, FloatPoint point) const {
    const View view = viewOf(object);
    const float subpixels = float(scaleOf(object)) / kTwipsPerPixel;
    const FloatPoint fromEye{point.x * subpixels - view.eye.x, point.y * subpixels - view.eye.y};
    return projectToPlane(view.toEye, {fromEye.x, fromEye.y, view.perspective.focalLength, 0})
        .value_or(point);
}

void Cache3DState::mapIntoPlane(DisplayObject& object, Point* point) const {
    const Raster& raster = *object.player().displayList.raster;
    raster.scalePointToSubpixels(point);
    const Point corner = mode_ == kComposited ? surfaceCornerOf(object) : Point();
    if (mode_ != kComposited) *point = pointInPlane(object, *point);
    const Point offset = object.ext->bitmapCache->surfaceOffset;
    *point = {point->x - corner.x - offset.x, point->y - corner.y - offset.y};
    raster.scalePointToPixels(point);
}

void Cache3DState::leaveSpace(DisplayObject& object, DrawContext* context) const {
    Matrix inside = contentMatrix(object, surfaceCornerOf(object));
    object.ext->bitmapCache->moveContent(&inside);
    context->precede(inside);
}
