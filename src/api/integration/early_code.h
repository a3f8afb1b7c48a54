// Code and class links of frames that their movie's timeline has not reached.
//
// A library may stand still in its first frame, so its code is read as soon as it has arrived. But the first
// frames of an application may load what the next ones need. Until the timeline gets there, code that lacks a
// class waits, and links make their classes only when somebody wants one.
#pragma once

#include <cstdint>

class MovieThread;

namespace ork2 {

void frameReached(MovieThread& movie, int32_t frame);  // before it runs

}  // namespace ork2
