#pragma once

class DisplayObject;
struct ColorTransform;

// Whether what an object draws by itself leaves no trace in these colours, which are those around it and its
// own. Scripts often leave objects on the stage that have faded away, and go on moving them.
bool hasFadedAway(const DisplayObject& object, const ColorTransform& colors);

// The same for all that is in the picture of an object with a cache.
bool hasPictureFadedAway(const DisplayObject& object, const ColorTransform& colors);
