/*
 * Opens desktop OpenGL through EGL without a window, draws into an off-screen pbuffer and hands
 * the result to a Window as plain pixels. openGl tries the displays one after another, and each
 * must pass createContext, then resizeGl, then the check of the renderer. That order matters: the
 * surface needs the chosen config, and the renderer can only be asked once a context is current.
 * An attempt that fails is undone by closeGl before the next one starts.
 */
#include "platform/host/gl.h"

#include <dlfcn.h>
#include <epoxy/egl.h>
#include <epoxy/gl.h>

#include <memory>
#include <string_view>
#include <vector>

#include "platform/host/window.h"

namespace host {

// The empty values tell closeGl how far the setup came, so that a half-built Gl can be closed too.
struct Gl {
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLConfig config = nullptr;
    EGLContext context = EGL_NO_CONTEXT;
    EGLSurface surface = EGL_NO_SURFACE;
};

namespace {

// libepoxy ends the program when it misses one of these.
bool hasLibraries() {
    // The handles are never closed, which keeps the libraries loaded for the calls that follow.
    return dlopen("libEGL.so.1", RTLD_LAZY) &&
           (dlopen("libOpenGL.so.0", RTLD_LAZY) || dlopen("libGL.so.1", RTLD_LAZY));
}

// No display server is asked: Mesa draws without one, other drivers name the cards.
std::vector<EGLDisplay> displays() {
    std::vector<EGLDisplay> found;
    // Must come before the first epoxy call; the empty list makes openGl return null.
    if (!hasLibraries()) return found;
    // Extensions asked of EGL_NO_DISPLAY are those of EGL itself, which can be read before any
    // display is initialized.
    if (epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_MESA_platform_surfaceless")) {
        found.push_back(
            eglGetPlatformDisplayEXT(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr));
    }
    if (epoxy_has_egl_extension(EGL_NO_DISPLAY, "EGL_EXT_platform_device")) {
        constexpr int kMaxDevices = 16;
        EGLDeviceEXT devices[kMaxDevices];
        EGLint count = 0;
        // After a failed query the loop below has nothing to do.
        if (!eglQueryDevicesEXT(kMaxDevices, devices, &count)) count = 0;
        for (EGLint i = 0; i < count; ++i)
            found.push_back(eglGetPlatformDisplayEXT(EGL_PLATFORM_DEVICE_EXT, devices[i], nullptr));
    }
    return found;
}

// Needs a current context: without one glGetString gives null, which counts as drawn by the
// processor.
bool isDrawnByProcessor() {
    const auto* name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    if (!name) return true;
    for (const char* software : {"llvmpipe", "softpipe", "SwiftShader", "Software"}) {
        // A search within the name, since drivers add details around it.
        if (std::string_view(name).find(software) != std::string_view::npos) return true;
    }
    return false;
}

bool createContext(Gl* gl) {
    // The pbuffer bit is what lets resizeGl create its surface from this config. The sizes are
    // minimums, and neither depth nor stencil is asked for, so the surface may have none.
    constexpr EGLint kWanted[] = {EGL_SURFACE_TYPE,
                                  EGL_PBUFFER_BIT,
                                  EGL_RENDERABLE_TYPE,
                                  EGL_OPENGL_BIT,
                                  EGL_RED_SIZE,
                                  8,
                                  EGL_GREEN_SIZE,
                                  8,
                                  EGL_BLUE_SIZE,
                                  8,
                                  EGL_ALPHA_SIZE,
                                  8,
                                  EGL_NONE};
    EGLint major, minor, count = 0;
    // eglChooseConfig also succeeds when nothing matches, hence the test of count. The API is
    // bound before the context is created because EGL would otherwise make one for OpenGL ES.
    if (gl->display == EGL_NO_DISPLAY || !eglInitialize(gl->display, &major, &minor) ||
        !eglBindAPI(EGL_OPENGL_API) || !eglChooseConfig(gl->display, kWanted, &gl->config, 1, &count) ||
        !count)
        return false;
    gl->context = eglCreateContext(gl->display, gl->config, EGL_NO_CONTEXT, nullptr);
    return gl->context != EGL_NO_CONTEXT;
}

}  // namespace

// The caller owns the result and ends it with closeGl; its context is already current. With
// software set, the renderer's name isn't looked at.
Gl* openGl(int width, int height, bool software) {
    for (EGLDisplay display : displays()) {
        auto gl = std::make_unique<Gl>();
        gl->display = display;
        if (createContext(gl.get()) && resizeGl(gl.get(), width, height) &&
            (software || !isDrawnByProcessor()))
            return gl.release();
        closeGl(gl.release());
    }
    return nullptr;
}

// The display itself stays open: it is the same for all of the process.
void closeGl(Gl* gl) {
    if (!gl) return;
    if (gl->context != EGL_NO_CONTEXT) {
        // A context that is still current would only be marked for deletion by EGL, so it is
        // released first.
        if (eglGetCurrentContext() == gl->context)
            eglMakeCurrent(gl->display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
        if (gl->surface != EGL_NO_SURFACE) eglDestroySurface(gl->display, gl->surface);
        eglDestroyContext(gl->display, gl->context);
    }
    delete gl;
}

// Replaces the surface without copying its contents. If no new one can be created, the old one
// stays in use.
bool resizeGl(Gl* gl, int width, int height) {
    const EGLint size[] = {EGL_WIDTH, width, EGL_HEIGHT, height, EGL_NONE};
    const EGLSurface surface = eglCreatePbufferSurface(gl->display, gl->config, size);
    if (surface == EGL_NO_SURFACE) return false;
    const EGLSurface before = gl->surface;
    gl->surface = surface;
    // The new surface becomes current before the old one goes, so the context isn't left drawing
    // to a destroyed surface.
    const bool works = eglMakeCurrent(gl->display, surface, surface, gl->context);
    if (before != EGL_NO_SURFACE) eglDestroySurface(gl->display, before);
    return works;
}

bool useGl(Gl* gl) {
    // Comparing the context is enough, as resizeGl makes each new surface current itself.
    return eglGetCurrentContext() == gl->context ||
           eglMakeCurrent(gl->display, gl->surface, gl->surface, gl->context);
}

bool showGl(Gl* gl, Window* window, Box part) {
    if (part.w <= 0 || part.h <= 0) return true;
    if (!useGl(gl)) return false;
    std::vector<uint32_t> pixels(size_t(part.w) * part.h);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
    // Rows of four-byte pixels need no padding at this alignment, and length 0 means rows of
    // part.w pixels. Other values left by earlier drawing could make glReadPixels write past the
    // end of the vector.
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    glPixelStorei(GL_PACK_ROW_LENGTH, 0);
    glReadPixels(part.x, part.y, part.w, part.h, GL_BGRA, GL_UNSIGNED_BYTE, pixels.data());
    if (glGetError() != GL_NO_ERROR) return false;
    draw(window, {pixels.data(), part.w, part.h, part.w * 4, false}, {0, 0, part.w, part.h}, part);
    return true;
}

}  // namespace host
