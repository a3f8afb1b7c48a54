#include <gdk/gdkx.h>
#include <unistd.h>

#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {
namespace {

// Browsers from packages with a file system of their own see no temporary files of others, and nothing that
// is hidden in the user's home.
std::string placeForPages() {
    for (const char* place : {g_get_user_special_dir(G_USER_DIRECTORY_DOWNLOAD), g_get_home_dir()})
        if (place && access(place, W_OK | X_OK) == 0) return place;
    return g_get_tmp_dir();
}

// A browser that has yet to start reads the page seconds later, and this program may have ended by then.
void removeLater(const std::string& folder) {
    constexpr char kCommand[] =
        "exec </dev/null >/dev/null 2>&1; trap '' HUP INT TERM; sleep 60; exec rm -r -- \"$0\"";
    launch({"/bin/sh", "-c", kCommand, folder});
}

// Never the program for any other scheme or for the type of a file: a movie would choose what is run.
GAppInfo* programFor(const char* url) {
    const bool isMail = g_strcmp0(g_uri_peek_scheme(url), "mailto") == 0;
    return g_app_info_get_default_for_uri_scheme(isMail ? "mailto" : "https");
}

// Window managers let a program come to the front if it answers what the user has done last.
GAppLaunchContext* answerToUser() {
    GdkDisplay* const display = gdk_display_get_default();
    GdkAppLaunchContext* const context = gdk_display_get_app_launch_context(display);
    if (GDK_IS_X11_DISPLAY(display))
        gdk_app_launch_context_set_timestamp(context, gdk_x11_display_get_user_time(display));
    return G_APP_LAUNCH_CONTEXT(context);
}

}  // namespace

Opening openUrl(const char* url, const std::string& body, const std::string& type) {
    g_autoptr(GAppInfo) program = programFor(url);
    if (!program) return Opening::kNoProgram;
    std::string folder, address = browserAddress(url, body, type, placeForPages(), &folder);
    if (!folder.empty()) removeLater(folder);
    if (address.empty()) return Opening::kImpossible;
    GList addresses = {address.data(), nullptr, nullptr};
    g_autoptr(GAppLaunchContext) context = answerToUser();
    return g_app_info_launch_uris(program, &addresses, context, nullptr) ? Opening::kDone
                                                                         : Opening::kNoProgram;
}

}  // namespace host
