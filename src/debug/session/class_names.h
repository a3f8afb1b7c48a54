#pragma once

#include <string>

class Ork1Object;

// What the debugger calls an object's class: "geom.Circle" for one that a script has made of its own class.
std::string classNameOf(Ork1Object& object);
