#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"
#include "raster/projected_quad.h"

class DisplayObject;

// How the objects in space that are in a display object are seen. The eye is in front of `center`, so far
// away that the stage's width fills the field of view; what lies at depth 0 keeps its size.
class PerspectiveSettings {
  public:
    explicit PerspectiveSettings(const Rect& stage = {0, 10000, 0, 10000});  // twips; looks at its middle
    bool operator==(const PerspectiveSettings&) const = default;

    // In sub-pixels at that scale. `eye`: the center on the stage; `screen`: from there to a surface.
    Perspective update(int32_t scale, FloatPoint eye, const Matrix& screen) const;

    // The distance of the eye, in pixels. It and the field of view, in radians, follow each other; what was
    // set last stays on a stage of another size.
    double focalLength() const;
    void setFocalLength(double pixels);
    double fieldOfView() const { return fieldOfView_; }
    void setFieldOfView(double radians);
    void moveTo(Point stage);  // its size

    FloatPoint center;  // pixels, from the origin of the object
    Point stageSize;    // twips; 500 pixels each way until an object has the settings

  private:
    double fieldOfView_;
    bool keepsDistance_ = false;
};

// A copy, for the stage that the object belongs to.
void givePerspective(DisplayObject& object, PerspectiveSettings settings);

bool isRoot(const DisplayObject& object);  // the stage, or a movie's: its center is a place in it

// The object, or the nearest one around it, that has settings; a root gets some. Null: it is on no stage.
DisplayObject* findPerspectiveProjection(DisplayObject& object);
void createRootPerspective(DisplayObject& root);
