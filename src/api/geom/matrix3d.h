#pragma once

#include "api/display/objects.h"
#include "raster/matrix4.h"

namespace ork2 {

class PlayerToplevel;

// A 4x4 matrix in pixels. One that is linked to a display object is that object's place in space: it reads
// what the object has now, and each change goes to the object.
class Matrix3DObject final : public ScriptObject {
  public:
    using ScriptObject::ScriptObject;

    static Matrix3DObject* make(PlayerToplevel& top, const Matrix4& value);
    static Matrix3DObject* linkedTo(
        DisplayObjectObject& owner);  // made when there is none; null for a flat object

    const Matrix4& value();
    void assign(const Matrix4& value);

    // The object takes this place, and lets go of the one that it had. ArgumentError 2189 when another has
    // it.
    void link(DisplayObjectObject& owner);
    static void unlink(DisplayObject& object);

  private:
    DisplayObject* placedObject() const;

    Matrix4 value_;
    Member<DisplayObjectObject> owner_;  // counts only while its native object names this one
};

// The translation of a display object's matrix is twips.
Matrix4 translationToPixels(Matrix4 twips);

}  // namespace ork2
