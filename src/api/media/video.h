// A rectangle that shows the pictures of a stream, or the frames of the video character that it stands for.
#pragma once

#include "api/display/objects.h"

class VideoView;

namespace ork2 {

class VideoObject final : public DisplayObjectObject {
  public:
    using DisplayObjectObject::DisplayObjectObject;

    void create(int32_t width, int32_t height);  // its native half, unless the player has placed it
    VideoView* view() const;                     // null: a movie has linked the class to something else
};

}  // namespace ork2
