/*
 * Opens a window's OpenGL, compiles and keeps the fragment programs that draw with it, and makes
 * the textures and frame buffers they work on. OpenGL's functions act on whichever context is
 * current, so a successful use has to come before the other calls here. All surfaces on a context
 * share its failed_: once use or checkErrors has set it, use answers false without trying again.
 */
#include "shader/present/gl_context.h"

#include <epoxy/gl.h>

#include <string_view>

#include "raster/raster_target.h"
#include "shader/glsl/fragment_program.h"

// --- Life

std::shared_ptr<GlContext> GlContext::make(int width, int height, bool anyRenderer) {
    host::Gl* gl = host::openGl(width, height, anyRenderer);
    if (!gl) return nullptr;
    // From here on the context owns gl, so the early return below closes it through the
    // destructor.
    std::shared_ptr<GlContext> context(new GlContext(gl));
    // Null when no context is current; the text is then empty, and an empty name is refused below.
    const auto* text = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    const std::string_view renderer = text ? text : "";
    // Textures must come in any size. The named renderers draw wrongly, or with the processor.
    if (!epoxy_has_gl_extension("GL_ARB_texture_non_power_of_two") || renderer.starts_with("ATi Rage 128") ||
        renderer.starts_with("ATI Rage 128") || (renderer.starts_with("Generic") && !anyRenderer) ||
        renderer.empty())
        return nullptr;
    // The library looks a function up at its first call, and ends the program where the card has failed by
    // then.
    if (context->hasGpuBlendExtensions()) glDeleteFramebuffers(0, nullptr);
    // A count of zero deletes nothing; what matters is the look-up, because GlPicture deletes its
    // texture without asking whether the context has failed.
    glDeleteTextures(0, nullptr);
    return context;
}

GlContext::~GlContext() {
    host::closeGl(gl_);  // the programs go with it
}

bool GlContext::use() {
    if (!failed_ && !host::useGl(gl_)) failed_ = true;
    return !failed_;
}

bool GlContext::checkErrors() {
    if (glGetError() != GL_NO_ERROR) failed_ = true;
    return !failed_;
}

bool GlContext::hasGpuBlendExtensions() const {
    for (const char* name : {"GL_ARB_multitexture", "GL_EXT_framebuffer_object", "GL_ARB_shader_objects",
                             "GL_ARB_shading_language_100", "GL_ARB_fragment_shader"}) {
        if (!epoxy_has_gl_extension(name)) return false;
    }
    return true;
}

// With neither extension the first number keeps its start value, kNeeded, and the answer is true:
// a silent driver counts as having enough. The query for ATI writes four numbers, hence the array.
bool GlContext::hasEnoughMemory() const {
    constexpr GLint kNeeded = 128 * 1024;  // kilobytes
    constexpr GLenum kDedicatedMemory = 0x9047, kFreeTextureMemory = 0x87FC;
    GLint kilobytes[4] = {kNeeded};
    if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
        glGetIntegerv(kDedicatedMemory, kilobytes);
    } else if (epoxy_has_gl_extension("GL_ATI_meminfo")) {
        glGetIntegerv(kFreeTextureMemory, kilobytes);
    }
    return kilobytes[0] >= kNeeded;
}

// --- Programs

const GlFragmentProgram& GlContext::program(const BlitProgramKey& key) {
    // A map leaves its entries in place when others are added, so the reference that goes out
    // stays good. A program that failed is kept too, with object 0, and is not compiled again.
    const auto known = programs_.find(key);
    if (known != programs_.end()) return known->second;
    return programs_[key] = compileFragmentProgram(buildBlitProgram(key));
}

// No vertex shader is attached, so vertices still pass through OpenGL's fixed functions, and
// glBegin and glVertex go on working with these programs.
GlFragmentProgram compileFragmentProgram(const ShaderTokenStream& stream) {
    GlFragmentProgram program;
    const std::string text = generateFragmentProgram(stream);
    const char* source = text.c_str();
    const GLuint shader = glCreateShader(GL_FRAGMENT_SHADER);
    glShaderSource(shader, 1, &source, nullptr);
    glCompileShader(shader);
    program.object = glCreateProgram();
    glAttachShader(program.object, shader);
    glLinkProgram(program.object);
    glDeleteShader(shader);  // as soon as the program has gone
    // A shader that did not compile cannot be linked, so this one question covers both steps.
    GLint linked = 0;
    glGetProgramiv(program.object, GL_LINK_STATUS, &linked);
    if (!linked) {
        glDeleteProgram(program.object);
        return {};
    }
    // Builds names such as "s0" or "c3". One that the program does not use gives -1, which
    // glUniform ignores, so callers may set them all.
    auto find = [&](char kind, size_t i) {
        return glGetUniformLocation(program.object, (kind + std::to_string(i)).c_str());
    };
    for (size_t i = 0; i < program.samplers.size(); ++i) program.samplers[i] = find('s', i);
    for (size_t i = 0; i < program.constants.size(); ++i) program.constants[i] = find('c', i);
    return program;
}

// --- Pictures

void setTextureFilter(bool smooth) {
    const GLint filter = smooth ? GL_LINEAR : GL_NEAREST;
    // OpenGL's own default reads smaller copies of the picture, which these textures lack; without
    // this line they would count as incomplete.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, filter);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
}

void sendPixels(const RasterTarget& pixels, const Rect& part, Point to) {
    // Counted in pixels of four bytes: 2560 bytes are a row of 640. The setting outlasts this
    // call, so each upload sets its own.
    glPixelStorei(GL_UNPACK_ROW_LENGTH, pixels.rowBytes() / 4);
    glTexSubImage2D(GL_TEXTURE_2D, 0, to.x, to.y, part.width(), part.height(), GL_BGRA, GL_UNSIGNED_BYTE,
                    pixels.pixels() + ptrdiff_t{part.ymin} * pixels.rowBytes() + ptrdiff_t{part.xmin} * 4);
}

bool GlPicture::create(int width, int height, bool target) {
    release();
    glGenTextures(1, &texture_);
    glBindTexture(GL_TEXTURE_2D, texture_);
    setTextureFilter(false);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
    // An error that earlier calls left unread counts here as well, and reading it clears it for a
    // later checkErrors.
    bool works = glGetError() == GL_NO_ERROR;
    if (target && works) {
        glGenFramebuffers(1, &frameBuffer_);
        glBindFramebuffer(GL_FRAMEBUFFER, frameBuffer_);
        glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture_, 0);
        works = glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    }
    if (!works) {
        release();
        return false;
    }
    width_ = width;
    height_ = height;
    return true;
}

// The names go back to zero, so a second call, as from the destructor, deletes nothing.
void GlPicture::release() {
    if (frameBuffer_) glDeleteFramebuffers(1, &frameBuffer_);
    if (texture_) glDeleteTextures(1, &texture_);
    texture_ = frameBuffer_ = 0;
    width_ = height_ = 0;
}
