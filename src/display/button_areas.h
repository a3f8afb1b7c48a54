#pragma once

#include <functional>

class DisplayObject;

// Calls `use` for the objects that make up the area of a button of the first script machine, until it answers
// true; false when it never does. These objects are not on the stage. They are made for the call and gone
// after it: clips show their first frame, and nothing plays or runs.
bool anyHitArea(DisplayObject& button, const std::function<bool(DisplayObject& area)>& use);
