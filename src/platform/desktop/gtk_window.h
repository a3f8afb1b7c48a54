#pragma once

#include <gtk/gtk.h>

#include <string>
#include <vector>

#include "platform/desktop/focus.h"
#include "platform/desktop/gtk_input_method.h"
#include "platform/desktop/keys.h"
#include "platform/desktop/loop_control.h"
#include "platform/desktop/mouse.h"
#include "platform/desktop/view_size.h"
#include "platform/host/dialog.h"
#include "platform/host/loop.h"
#include "platform/host/window.h"
#include "platform/linux/view_picture.h"

namespace host {

struct Window {
    WindowEvents* events;  // null once the player has closed the window
    ViewPicture picture;   // as large as the view that the player knows of
    GtkWidget *frame, *bar, *view;
    GtkWidget* popUp = nullptr;   // the menu opened last
    GtkWidget* notice = nullptr;  // a label over the view; made when it is first shown
    Timer* noticeTimer = nullptr;
    ViewSize size = {};
    FullScreen fullScreen = {};
    Mouse mouse = {};
    Focus focus = {};
    std::vector<HeardKey> heardKeys = {};
    InputMethod inputMethod;
    int visits = 0;
};

// Every signal of the toolkit enters the player through one of these: the player may close the window in any
// call, and the record must last until the signal's handlers have returned.
class Visit {
  public:
    explicit Visit(Window* window) : window_(window) { ++window->visits; }
    ~Visit();
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;

    WindowEvents* events() const { return window_->events; }

  private:
    Window* window_;
};

// dialog.cpp. A dialog that can be cancelled from outside while this lives; all kinds end their own loop when
// they hear of a response. Destroy the dialog first: what follows may take its time, and should not find it
// on the screen.
struct OpenDialog {
    OpenDialog(gpointer dialog, Window* window, AskedBy askedBy = AskedBy::kMovie);
    ~OpenDialog();
    OpenDialog(const OpenDialog&) = delete;
    OpenDialog& operator=(const OpenDialog&) = delete;

  private:
    const QuietLoop isHeard_{false};
};
// Without a window the one that the user works in, so that the dialog lies in front of it.
Window* ownerOf(Window* window);
GtkWindow* parentOf(Window* window);

// questions.cpp: while a movie asks, keys and clicks may come before the user has seen the question. Those
// are dropped.
void watchQuestions(bool on);
bool isAnswerTooEarly(const GdkEvent* event);

// menu_bar.cpp
void fillMenuBar(Window* window);

const std::vector<Window*>& openWindows();
void hideNotice(Window* window);

// Texts come from movies too; the toolkit takes only valid UTF-8.
std::string validText(const std::string& text);

}  // namespace host
