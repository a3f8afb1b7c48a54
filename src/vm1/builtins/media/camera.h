#pragma once

#include "media/capture/camera.h"
#include "vm1/object/ork1_atom.h"

// Null: the value is no camera.
Camera* cameraOf(Ork1Atom value);
