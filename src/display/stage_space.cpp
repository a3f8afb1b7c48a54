#include "display/stage_space.h"

#include "display/display_object.h"
#include "player/core/player.h"

static Matrix toStage(const Player& player, const DisplayObject* object) {
    Matrix out;
    out.setIdentity(player.version8RulesApply());
    for (; object && object != player.displayList.stageRoot; object = object->parent) {
        Matrix next = object->matrix;
        out.concat(next, &out);
    }
    return out;
}

void localToStage(const DisplayObject& object, Point* point) {
    toStage(object.player(), &object).transformPoint(*point, point);
}

void stageToLocal(const DisplayObject& object, Point* point) {
    Matrix toLocal;
    if (toStage(object.player(), &object).invert(&toLocal)) toLocal.transformPoint(*point, point);
}

Rect boundsOnStage(DisplayObject& object) {
    Rect bounds;
    object.computeBounds(toStage(object.player(), object.parent), &bounds, false, false);
    return bounds;
}
