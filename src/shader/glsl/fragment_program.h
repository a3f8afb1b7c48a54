#pragma once

#include <string>

class ShaderTokenStream;

// The GLSL text of a program for OpenGL's compatibility profile. The host binds its uniforms by name:
// samplers "s0" and up, constants "c0" and up. What GLSL cannot express still gives text, which its compiler
// refuses.
std::string generateFragmentProgram(const ShaderTokenStream& stream);
