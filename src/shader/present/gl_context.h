#pragma once

#include <array>
#include <map>
#include <memory>

#include "foundation/geometry/rect.h"
#include "platform/host/gl.h"
#include "shader/glsl/blit_program.h"

class RasterTarget;

// A fragment program as OpenGL has compiled it, with the places of its uniforms; -1: it has no such one.
struct GlFragmentProgram {
    unsigned object = 0;  // 0: it could not be compiled
    std::array<int, 3> samplers;
    std::array<int, 7> constants;
};

// One window's OpenGL, and the programs that were compiled for it. All surfaces that draw with it share it;
// it ends with the last of them.
class GlContext {
  public:
    // Null: there is none that can show a window. `anyRenderer`: the processor may stand in for a card.
    static std::shared_ptr<GlContext> make(int width, int height, bool anyRenderer);
    ~GlContext();
    GlContext(const GlContext&) = delete;
    GlContext& operator=(const GlContext&) = delete;

    host::Gl* gl() const { return gl_; }
    bool use();  // OpenGL's functions work on it from now on. False: it has failed
    // After a failure nothing is drawn with it any more.
    void fail() { failed_ = true; }
    bool hasFailed() const { return failed_; }
    bool checkErrors();  // of all calls since the last time; the context fails with the first

    bool hasGpuBlendExtensions() const;
    bool hasEnoughMemory() const;  // as far as the driver tells

    const GlFragmentProgram& program(const BlitProgramKey& key);  // compiled at its first use

  private:
    explicit GlContext(host::Gl* gl) : gl_(gl) {}

    host::Gl* gl_;
    std::map<BlitProgramKey, GlFragmentProgram> programs_;
    bool failed_ = false;
};

// A program for the current context.
GlFragmentProgram compileFragmentProgram(const ShaderTokenStream& stream);

// A texture, and the frame buffer that draws into it when there is one. The context must be current whenever
// one is made, changed or goes.
class GlPicture {
  public:
    GlPicture() = default;
    ~GlPicture() { release(); }
    GlPicture(const GlPicture&) = delete;
    GlPicture& operator=(const GlPicture&) = delete;

    // Not cleared; what was there is gone. `target`: it can be drawn into. False: the card refuses.
    bool create(int width, int height, bool target);
    void release();

    unsigned texture() const { return texture_; }
    unsigned frameBuffer() const { return frameBuffer_; }
    int width() const { return width_; }
    int height() const { return height_; }

  private:
    unsigned texture_ = 0, frameBuffer_ = 0;
    int width_ = 0, height_ = 0;
};

// These work on the texture that is bound. It enlarges smoothly, or shows the nearest texel.
void setTextureFilter(bool smooth);
void sendPixels(const RasterTarget& pixels, const Rect& part, Point to);
