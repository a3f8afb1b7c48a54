#pragma once

#include <array>
#include <optional>

#include "display/bitmap_cache.h"
#include "raster/projected_quad.h"

class MaskWay;

// An object in space: one that has left the plane of its parent. It is drawn flat, a pixel for a pixel, and
// that picture is shown in perspective. Its place is PlaceInSpace::matrix; DisplayObject::matrix stays the
// identity.
//
// An object takes others with it into space: all between it and another object in space around it, and those
// beside it, but for masks. The parent's picture then holds only the parent's own drawing, and each child has
// a picture of its own.
class Cache3DState final : public PlaceInSpace {
  public:
    enum Mode {
        kFlat,        // no child is in space: all is drawn into the object's picture
        kLayers,      // the picture holds only the object's own drawing; the children are shown after it
        kComposited,  // filters or blending need all in one picture, which is drawn as the eye sees it
    };

    // How an object's plane is seen on a surface.
    struct View {
        Matrix4 toEye;
        Perspective perspective;
        FloatPoint eye;  // on the stage, in sub-pixels

        Rect project(const Rect& twips) const;  // where a part of the plane is seen; empty: nowhere
    };

    // Rotation and scale as scripts set them, for the x, y and z axis.
    struct Pose {
        std::array<double, 3> degrees{}, scale{1, 1, 1};
    };

    static Cache3DState& of(const DisplayObject& object);  // which is in space

    void takePlace(DisplayObject& object) override;
    void boundsAround(DisplayObject& object, bool excludeStrokes, ScrollFrames frames,
                      Rect* out) const override;
    void projectToStage(DisplayObject& object, Rect* rect) const override;
    void mapIntoPlane(DisplayObject& object, Point* point) const override;
    void leaveSpace(DisplayObject& object, DrawContext* context) const override;
    bool lookInto(DisplayObject& object, Part part, Matrix* toPlane, Point* point) const override;
    Matrix4 wayFrom(DisplayObject* plane, DisplayObject& object) const override;
    FloatPoint pointToStage(DisplayObject& object, FloatPoint point, float z) const override;
    FloatPoint pointFromStage(DisplayObject& object, FloatPoint point) const override;
    Point position() const override;
    void moveTo(Point position) override;

    // The pose that was last set, to the digit, also if the object was still in a plane then. It alone tells
    // which scales are negative. Nothing: the matrix has been changed in another way since.
    std::optional<Pose> givenPose() const;
    Pose pose() const;  // the given one, or else one that the matrix may have come from
    void setRotationAndScale(const Pose& pose);

    // Decides how the next picture is drawn, and takes the children into space where that needs it.
    void chooseMode(DisplayObject& object);
    Mode mode() const { return mode_; }
    // What is given up where the picture would be too large. Call chooseMode() after a change.
    struct Limits {
        Rect part;                    // twips: the picture holds only this; empty: all
        FloatPoint resolution{1, 1};  // below 1: it has fewer pixels
        bool cannotCompose = false;

        bool operator==(const Limits&) const = default;
    };
    Limits limits;

    // How the object is seen on a surface. `corner` is the point of the window at the surface's corner, in
    // sub-pixels. The second one is for its picture, which gridScale may have made larger or smaller.
    static View viewOf(DisplayObject& object, Point corner = {});
    View pictureView(DisplayObject& object, Point corner = {}) const;
    // From the object to sub-pixels of its picture. The corner counts only for a composited one.
    Matrix contentMatrix(DisplayObject& object, Point corner) const;
    // How a mask in another plane is seen from where it cuts. Its plane is measured in sub-pixels, as in
    // MaskWay.
    static View viewAlong(const MaskWay& way);

    ProjectedQuad quad;     // the picture in perspective, as of the last update
    bool byScript = false;  // a script has put the object into space; else another object has taken it along

  private:
    Matrix planeMatrix(const DisplayObject& object) const;
    Point pointInPlane(DisplayObject& object, Point subpixels) const;

    Mode mode_ = kFlat;
    Pose pose_;
    Matrix4 posed_;  // the matrix that `pose_` has given: while that stays, so does the pose
};

// Followers are objects that another one has taken along into space. They still lie flat.

void make3D(DisplayObject& object);              // puts it into space, at the place that it has
void takeAlongIntoSpace(DisplayObject& object);  // call it when the object has got another place or parent
void returnToPlanes(DisplayObject& object);      // all followers in it, and itself if it is one
void leftSpace(DisplayObject& object);         // call it when the object has left space: followers do so, too
bool needsSpace(const DisplayObject& object);  // whether it, or something in it, is in space and no follower

// From any object to the stage, in twips and without perspective.
Matrix4 concatenatedMatrix3D(const DisplayObject& object);

// From an object that lies in no plane in space to sub-pixels of the window.
Matrix flatMatrixToWindow(const DisplayObject& object);
