#pragma once

#include "foundation/geometry/matrix.h"
#include "foundation/geometry/point.h"
#include "foundation/geometry/rect.h"

class DisplayObject;
enum class ScrollFrames : uint8_t;

// Between an object's own space and the stage, in twips: what scripts know as global coordinates. How the
// stage lies in its window does not count.
void localToStage(DisplayObject& object, Point* point);
void stageToLocal(DisplayObject& object, Point* point);  // unchanged when the object has no extent
// Between an object's own space and that of one around it.
void localToSpaceAround(DisplayObject& object, DisplayObject& around, Point* point);
void spaceAroundToLocal(DisplayObject& object, DisplayObject& around, Point* point);
Rect boundsOnStage(DisplayObject& object);  // with all that is in it, strokes included; as it is now
// Adds them as they are seen in the space of another object; null: on the stage.
void includeBounds(DisplayObject& object, DisplayObject* space, bool excludeStrokes, Rect* out,
                   ScrollFrames frames);
Matrix flatMatrixToStage(DisplayObject& object);  // only as far as the nearest object in space
Point mouseIn(DisplayObject& object);             // in its own space
// Into the space of its parent. What is in space lies as it is seen from afar.
Matrix matrixFromAfar(const DisplayObject& object);

// How far what is in an object has moved in its scroll rectangle, which its matrix does not tell.
Point scrollOf(const DisplayObject* object);  // null: not at all
