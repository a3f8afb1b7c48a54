#include "platform/linux/browser_address.h"

#include <glib.h>

#include <algorithm>
#include <sstream>

namespace host {
namespace {

// The page runs as a local file: nothing of a movie's may become markup in it.
std::string quoted(const char* text) {
    g_autofree char* valid = g_utf8_make_valid(text, -1);
    g_autofree char* escaped = g_markup_escape_text(valid, -1);
    return std::string("\"") + escaped + '"';
}

std::string quotedFormText(std::string text) {
    std::ranges::replace(text, '+', ' ');
    g_autofree char* decoded = g_uri_unescape_string(text.c_str(), nullptr);
    return quoted(decoded ? decoded : text.c_str());
}

std::string submittingPage(const char* url, const char* form) {
    std::string page =
        "<!DOCTYPE html><meta charset=\"utf-8\"><form method=\"post\" action=" + quoted(url) + ">\n";
    std::istringstream pairs(form);
    for (std::string pair; std::getline(pairs, pair, '&');) {
        const size_t equals = pair.find('=');
        page += "<input type=\"hidden\" name=" + quotedFormText(pair.substr(0, equals)) +
                " value=" + quotedFormText(equals == pair.npos ? "" : pair.substr(equals + 1)) + ">\n";
    }
    // A field may be named "submit".
    return page + "</form><script>HTMLFormElement.prototype.submit.call(document.forms[0])</script>\n";
}

}  // namespace

std::string browserAddress(const char* url, const char* form, std::string* folder) {
    const char* scheme = g_uri_peek_scheme(url);
    if (!scheme) return "";
    if (!form || !*form || !(g_str_equal(scheme, "http") || g_str_equal(scheme, "https"))) return url;

    g_autofree char* made = g_dir_make_tmp("zindo-form-XXXXXX", nullptr);
    if (!made) return "";
    *folder = made;
    const std::string path = *folder + "/form.html";
    if (!g_file_set_contents(path.c_str(), submittingPage(url, form).c_str(), -1, nullptr)) return "";
    g_autofree char* address = g_filename_to_uri(path.c_str(), nullptr, nullptr);
    return address ? address : "";
}

}  // namespace host
