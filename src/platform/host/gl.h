#pragma once

#include "platform/host/types.h"

// OpenGL without a window: drawing goes into a frame buffer of its own, which then becomes a window's
// picture. The compatibility profile; its functions come from libepoxy.
namespace host {

struct Gl;
struct Window;

// Null when there is none, or only one that the processor draws, unless `software` allows that.
Gl* openGl(int width, int height, bool software);
void closeGl(Gl* gl);

bool resizeGl(Gl* gl, int width, int height);  // what was in the frame buffer is gone
bool useGl(Gl* gl);                            // OpenGL's functions work on it from now on

// The frame buffer's part becomes that of the window's view. Its first row is the top one. False: it cannot
// be read.
bool showGl(Gl* gl, Window* window, Box part);

}  // namespace host
