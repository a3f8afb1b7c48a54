/*
 * Draws a finished picture into a window's own frame buffer and has the host show it. addChanged()
 * gathers changes into one box between two shows; show() then asks for the window's place afresh,
 * draws the whole texture, and hands over and empties that box.
 */
#include "shader/present/window_presenter.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <utility>

void drawInto(unsigned frameBuffer, int width, int height) {
    glBindFramebuffer(GL_FRAMEBUFFER, frameBuffer);
    glViewport(0, 0, width, height);
    glMatrixMode(GL_PROJECTION);
    glLoadIdentity();
    glOrtho(0, width, 0, height, -1, 1);
    glMatrixMode(GL_MODELVIEW);
    glLoadIdentity();
}

void WindowPresenter::addChanged(host::Box part) {
    // An empty box is replaced, not joined, or its corner would stretch the result.
    if (changed_.w <= 0 || changed_.h <= 0) {
        changed_ = part;
        return;
    }
    // Taken before x and y move, since both depend on the old corner. (10, 10) of 5 x 5 with (20,
    // 12) of 10 x 2 gives (10, 10) of 20 x 5.
    const int right = std::max(changed_.x + changed_.w, part.x + part.w),
              bottom = std::max(changed_.y + changed_.h, part.y + part.h);
    changed_.x = std::min(changed_.x, part.x);
    changed_.y = std::min(changed_.y, part.y);
    changed_.w = right - changed_.x;
    changed_.h = bottom - changed_.y;
}

bool WindowPresenter::show(const GlPicture& picture) {
    const WindowPlace place = place_();
    const host::Box& at = place.picture;
    // Nowhere to draw is no failure, and changed_ is kept for the next show.
    if (!place.window || place.view.w <= 0 || place.view.h <= 0) return true;
    if (!context_->use()) return false;
    // The stored size starts at 0, so the first show sets it too.
    if (place.view.w != width_ || place.view.h != height_) {
        if (!host::resizeGl(context_->gl(), place.view.w, place.view.h)) {
            context_->fail();
            return false;
        }
        width_ = place.view.w;
        height_ = place.view.h;
    }
    // Also true for a picture of the same size that is only moved.
    const bool isScaled = at != host::Box{0, 0, picture.width(), picture.height()};
    drawInto(0, width_, height_);
    glUseProgram(0);
    glDisable(GL_BLEND);
    glDisable(GL_SCISSOR_TEST);
    // Needed only where the picture leaves part of the view free. The scissor test is off by now
    // because it would limit the clear.
    if (at != place.view) {
        const uint32_t color = place.background;
        glClearColor(float(color >> 16 & 255) / 255, float(color >> 8 & 255) / 255, float(color & 255) / 255,
                     1);
        glClear(GL_COLOR_BUFFER_BIT);
    }
    glActiveTexture(GL_TEXTURE0);
    glEnable(GL_TEXTURE_2D);
    glBindTexture(GL_TEXTURE_2D, picture.texture());
    setTextureFilter(isScaled);
    glTexEnvi(GL_TEXTURE_ENV, GL_TEXTURE_ENV_MODE, GL_REPLACE);
    glBegin(GL_TRIANGLE_STRIP);
    // Bit 0 is right and bit 1 is down, which gives the order a strip needs: top left, top right,
    // bottom left, bottom right.
    for (int corner = 0; corner < 4; ++corner) {
        const int right = corner & 1, down = corner >> 1;
        glTexCoord2i(right, down);
        glVertex2i(at.x + right * at.w, at.y + down * at.h);
    }
    glEnd();
    glBindTexture(GL_TEXTURE_2D, 0);
    glDisable(GL_TEXTURE_2D);
    if (place.isMarked) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(3, 3, 8, 8);
        glClearColor(1, 0, 0, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        glDisable(GL_SCISSOR_TEST);
    }
    host::Box part = std::exchange(changed_, {});
    // changed_ is in the picture's pixels, which match the window's only when it is neither scaled
    // nor moved.
    if (isScaled) part = place.view;
    if (!host::showGl(context_->gl(), place.window, part)) context_->fail();
    return context_->checkErrors();
}
