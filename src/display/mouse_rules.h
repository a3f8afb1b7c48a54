#pragma once

class DisplayObject;

// What the second machine's object of a display object says about the mouse.
struct MouseRules {
    bool isButton = false;             // a button of that machine
    bool buttonMode = false;           // a clip that acts as one
    bool enabled = true;               // it may be the mouse's target itself
    bool children = true;              // what is in it may be
    DisplayObject* hitArea = nullptr;  // stands for its shapes; a button must have one

    static MouseRules of(const DisplayObject& object);  // as above without such an object
};
