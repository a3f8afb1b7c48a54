#pragma once

#include <functional>
#include <memory>

#include "platform/host/types.h"
#include "shader/present/gl_context.h"

// Where a window shows its picture at the moment.
struct WindowPlace {
    host::Window* window = nullptr;  // null: nowhere
    host::Box view;                  // all of it, in the screen's pixels
    host::Box picture;               // the rest shows the background
    uint32_t background = 0;         // 0xRRGGBB
    bool isMarked = false;           // the user wants to see that the card only shows the picture
};

// Shows a texture in a window, scaled by the card where sizes differ.
class WindowPresenter {
  public:
    WindowPresenter(std::shared_ptr<GlContext> context, std::function<WindowPlace()> place)
        : context_(std::move(context)), place_(std::move(place)) {}

    GlContext& context() const { return *context_; }
    const std::shared_ptr<GlContext>& sharedContext() const { return context_; }

    void addChanged(host::Box part);  // of the picture, since it was shown last
    // False: that has failed, and so has the context.
    bool show(const GlPicture& picture);

  private:
    std::shared_ptr<GlContext> context_;
    std::function<WindowPlace()> place_;
    host::Box changed_;
    int width_ = 0, height_ = 0;  // of the frame buffer
};

// Makes a frame buffer (0: the context's own) the one that is drawn into, with its pixels as coordinates and
// the first row at y 0.
void drawInto(unsigned frameBuffer, int width, int height);
