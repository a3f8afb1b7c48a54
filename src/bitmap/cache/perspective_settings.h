#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/projected_quad.h"

class DisplayObject;

// The perspective in which a display object shows the objects in space that are in it. The eye is in front of
// `center`, so far away that the stage's width fills the field of view. What lies at depth 0 keeps its size.
class PerspectiveSettings {
  public:
    explicit PerspectiveSettings(const Rect& stage = {0, 10000, 0,
                                                      10000});  // twips; the center is its middle
    bool operator==(const PerspectiveSettings&) const = default;

    // The perspective on a surface where a pixel has `scale` sub-pixels. `eye` is where the center lies on
    // the stage, in sub-pixels, and `screen` leads from the stage to the surface.
    Perspective onSurface(int32_t scale, FloatPoint eye, const Matrix& screen) const;

    // The distance of the eye is in pixels, the field of view in radians. Each follows from the other. When
    // the stage gets another size, the one that was set last stays.
    double focalLength() const;
    void setFocalLength(double pixels);
    double fieldOfView() const { return fieldOfView_; }
    void setFieldOfView(double radians);
    void setStageSize(Point twips);

    FloatPoint center;  // pixels, from the origin of the object
    Point stageSize;    // twips; 500 pixels each way until an object has the settings

  private:
    double fieldOfView_;
    bool keepsDistance_ = false;  // it was set last, not the field of view
};

// Gives an object a copy of the settings, adapted to the size of its stage.
void givePerspective(DisplayObject& object, PerspectiveSettings settings);

bool isRoot(const DisplayObject& object);  // the stage, or a whole movie

// The nearest object that has settings: this one, or one around it. A movie without any gets some. Null:
// there is none, as the object is on no stage.
DisplayObject* findPerspectiveProjection(DisplayObject& object);
void createRootPerspective(DisplayObject& root);  // for the size of its movie
