#include <gio/gio.h>

#include "platform/host/system.h"
#include "platform/linux/browser_address.h"

namespace host {

// Never the program for the URL's own scheme or type of file: a movie would choose what is run.
bool openUrl(const char* url, const char* form) {
    g_autoptr(GAppInfo) browser = g_app_info_get_default_for_uri_scheme("https");
    std::string address = browser ? browserAddress(url, form) : "";
    GList addresses = {address.data(), nullptr, nullptr};
    return !address.empty() && g_app_info_launch_uris(browser, &addresses, nullptr, nullptr);
}

}  // namespace host
