#include <gio/gio.h>

#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {

// A browser that has yet to start reads the page seconds later, and this program may have ended by then.
static void removeLater(const std::string& folder) {
    constexpr char kCommand[] =
        "exec </dev/null >/dev/null 2>&1; trap '' HUP INT TERM; sleep 60; exec rm -r -- \"$0\"";
    launch({"/bin/sh", "-c", kCommand, folder});
}

// Never the program for the URL's own scheme or type of file: a movie would choose what is run.
bool openUrl(const char* url, const std::string& body, const std::string& type) {
    g_autoptr(GAppInfo) browser = g_app_info_get_default_for_uri_scheme("https");
    std::string folder, address = browser ? browserAddress(url, body, type, &folder) : "";
    if (!folder.empty()) removeLater(folder);
    GList addresses = {address.data(), nullptr, nullptr};
    return !address.empty() && g_app_info_launch_uris(browser, &addresses, nullptr, nullptr);
}

}  // namespace host
