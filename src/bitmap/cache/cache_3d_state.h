#pragma once

#include <array>
#include <optional>

#include "display/bitmap_cache.h"
#include "raster/projected_quad.h"

class MaskWay;

// An object in space. It is drawn flat, a pixel for a pixel, and that picture is seen in perspective.
//
// Its own matrix stays the identity. Between two objects in space all are, and so are all children of an
// object when one of them is; those are not in its picture, but each in one of its own.
class Cache3DState final : public PlaceInSpace {
  public:
    enum Mode {
        kFlat,        // all that is in the object lies in its plane
        kLayers,      // only its own drawing does; its children are shown after it
        kComposited,  // they are, for filters or blending, put together in a picture as the eye sees them
    };

    // The way from an object's plane to a surface.
    struct View {
        Matrix4 toEye;
        Perspective perspective;
        FloatPoint eye;  // on the stage, in sub-pixels

        Rect project(const Rect& twips) const;
    };

    // The matrix as scripts set it: by axis, x first.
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

    // Exactly what was last set, also in the plane, unless the matrix has been changed in another way. It
    // alone tells which scales are negative.
    std::optional<Pose> givenPose() const;
    Pose pose() const;  // or what the matrix looks like
    void setRotationAndScale(const Pose& pose);

    void chooseMode(DisplayObject& object);
    Mode mode() const { return mode_; }
    // A picture that would be too large holds only what is seen now, or has fewer pixels, or is not put
    // together. Whoever changes these chooses the mode anew.
    struct Limits {
        Rect part;  // twips; empty: all
        FloatPoint resolution{1, 1};
        bool cannotCompose = false;

        bool operator==(const Limits&) const = default;
    };
    Limits limits;

    // Both lead to a surface that has `corner` of the window at its own, in sub-pixels.
    static View viewOf(DisplayObject& object, Point corner = {});
    View pictureView(DisplayObject& object, Point corner = {}) const;  // from the picture in the plane
    Matrix contentMatrix(DisplayObject& object, Point corner) const;   // in a plane the corner does not count
    static View viewAlong(const MaskWay& way);  // from a mask's plane, in sub-pixels as the way counts them

    ProjectedQuad quad;     // as of the last update
    bool byScript = false;  // a script has put the object here, not just what is around it or in it

  private:
    Matrix planeMatrix(const DisplayObject& object) const;
    Point pointInPlane(DisplayObject& object, Point subpixels) const;

    Mode mode_ = kFlat;
    Pose pose_;
    Matrix4 posed_;  // what it gave
};

void make3D(DisplayObject& object);            // where it is now
void relativeMatrix3D(DisplayObject& object);  // after it has got another place or parent
void returnToPlanes(DisplayObject& object);    // what in it has only followed something else into space
void leftSpace(DisplayObject& object);         // what has only followed it there does so too
bool needsSpace(const DisplayObject& object);  // it, or something in it, has not only followed

// From any object to the stage, in twips and without perspective.
Matrix4 concatenatedMatrix3D(const DisplayObject& object);

// For an object that is not in a plane in space: to the window's sub-pixels.
Matrix flatMatrixToWindow(const DisplayObject& object);
