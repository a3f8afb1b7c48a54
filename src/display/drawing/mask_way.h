#pragma once

#include <optional>

#include "display/drawing/draw_context.h"
#include "foundation/geometry/point.h"
#include "raster/matrix4.h"

class DisplayObject;

// The nearest object in space around this one, in whose plane it lies. Null: it lies on the stage.
DisplayObject* planeAround(const DisplayObject& object);

// For an object that is not in a plane in space: the corner in the window of the surface that it is drawn
// into. Sub-pixels.
Point surfaceCornerOf(const DisplayObject& object);

// The corner of the picture that the object is drawn into: in the plane that holds the object, which for one
// in space is the stage. Sub-pixels.
Point pictureCorner(const DisplayObject& object);

// Whether pixels of its mask cover an object, not the mask's outlines: both are to be plain pictures.
bool isMaskedSoftly(const DisplayObject& object);

// Whether the background of an object lies around what its mask lets through: a mask only cuts what is drawn
// into a picture that has one.
bool hasUnmaskedBackground(const DisplayObject& object);

// From a mask to the surface where it cuts its object, as both are seen. As long as both lie in one plane a
// matrix does it (DisplayObject::maskTransform); an object in space may have its mask in itself, or outside.
class MaskWay {
  public:
    // `surfaceOffset`: what the surface has at its corner, in that around the object.
    MaskWay(DisplayObject& mask, DisplayObject& masked, Point surfaceOffset);
    // For a layer that masks those beside it, which all are in space then.
    explicit MaskWay(const DisplayObject& mask);

    static bool isNeeded(const DisplayObject& mask, const DisplayObject& masked);
    static bool isNeededBeside(const DisplayObject& mask);

    DrawContext aroundMask() const;  // to sub-pixels of the mask's plane
    Point map(Point subpixels) const;
    std::optional<Matrix> flat() const;       // the same, if the planes lie in each other
    Point fromWindow(Point subpixels) const;  // back into the mask's plane

    // The planes that they lie in, which is the mask itself if that is in space; null: the stage.
    DisplayObject* from() const { return from_; }
    DisplayObject* to() const { return to_; }
    const Matrix4& inPlane() const { return inPlane_; }  // see PlaceInSpace::wayFrom()
    Point corner() const { return corner_; }             // of the surface in its plane

  private:
    const DisplayObject& mask_;
    DisplayObject *const from_, *const to_;
    Matrix4 inPlane_;
    Point corner_;
};
