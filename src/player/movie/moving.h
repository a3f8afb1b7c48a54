#pragma once

class DisplayObject;
class Player;

// A timeline moves while a frame of it, or a jump to one, is on the stack. What its clip holds then is not
// yet what the frame has, and scripts that listen for removals may run.
bool isAnythingMoving(const Player& player);
bool isMoving(const DisplayObject& clip);  // or something in it
