#include "platform/linux/browser_address.h"

#include <glib.h>

#include <algorithm>
#include <cstdint>
#include <sstream>
#include <string_view>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "foundation/strings/utf.h"

namespace host {
namespace {

// The page runs as a local file: nothing of a movie's may become markup in it. It posts as Windows-1252,
// which has a letter for every byte: so these arrive as they are, whatever their encoding.
std::string quoted(const std::string& bytes) {
    const OwnedText letters = convertToUtf8(bytes.c_str(), kEncodingWindows1252);
    g_autofree char* escaped = g_markup_escape_text(letters.get(), -1);
    return std::string("\"") + escaped + '"';
}

std::string field(const std::string& name, const std::string& value) {
    return "<input type=\"hidden\" name=" + quoted(name) + " value=" + quoted(value) + ">\n";
}

std::string formFields(const std::string& form) {
    std::string plain = form, fields;
    std::ranges::replace(plain, '+', ' ');
    std::istringstream pairs(plain);
    for (std::string pair; std::getline(pairs, pair, '&');) {
        const size_t equals = std::min(pair.find('='), pair.size());
        fields += field(decodeEscapes(pair.substr(0, equals)),
                        decodeEscapes(pair.substr(std::min(equals + 1, pair.size()))));
    }
    return fields;
}

// A page puts a "=" between name and value. Where a document has none, a comment takes it in.
std::string documentField(std::string document) {
    if (document.find('=') == document.npos) document += "<!--=-->";
    const size_t equals = document.find('=');
    return field(document.substr(0, equals), document.substr(equals + 1));
}

enum class Content { kForm, kText, kOther };

// Pictures, JSON, parts of mail and the like would arrive as something else, if at all. Movies often send
// documents under the type of a form.
Content contentOf(const std::string& body, const std::string& type) {
    constexpr std::string_view kBlanks = " \t\r\n", kByteOrderMark = "\xEF\xBB\xBF", kStartsOfOthers = "{[-";
    if (std::ranges::any_of(body,
                            [=](char c) { return uint8_t(c) < ' ' && kBlanks.find(c) == kBlanks.npos; })) {
        return Content::kOther;
    }
    const size_t mark = body.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0,
                 start = std::min(body.find_first_not_of(kBlanks, mark), body.size());
    if (body[start] == '<') return Content::kText;
    if (body.find('=') == body.npos) return Content::kOther;
    if (matchPrefixNoCase(type.c_str(), "text/")) return Content::kText;
    const bool isForm =
        (type.empty() || matchPrefixNoCase(type.c_str(), "application/x-www-form-urlencoded")) &&
        body.find("%00") == body.npos && kStartsOfOthers.find(body[start]) == kStartsOfOthers.npos;
    return isForm ? Content::kForm : Content::kOther;
}

std::string submittingPage(const char* url, const std::string& body, bool isText) {
    return "<!DOCTYPE html><meta charset=\"utf-8\"><form method=\"post\" accept-charset=\"windows-1252\"" +
           std::string(isText ? " enctype=\"text/plain\"" : "") + " action=" + quoted(url) + ">\n" +
           (isText ? documentField(body) : formFields(body)) +
           // A field may be named "submit".
           "</form><script>HTMLFormElement.prototype.submit.call(document.forms[0])</script>\n";
}

}  // namespace

std::string browserAddress(const char* url, const std::string& body, const std::string& type,
                           const std::string& parent, std::string* folder) {
    const char* scheme = g_uri_peek_scheme(url);
    if (!scheme) return "";
    if (body.empty() || !(g_str_equal(scheme, "http") || g_str_equal(scheme, "https"))) return url;
    const Content content = contentOf(body, type);
    if (content == Content::kOther) return "";

    std::string made = parent + "/zindo-form-XXXXXX";
    if (!g_mkdtemp(made.data())) return "";
    *folder = made;
    const std::string path = *folder + "/form.html";
    if (!g_file_set_contents(path.c_str(), submittingPage(url, body, content == Content::kText).c_str(), -1,
                             nullptr))
        return "";
    g_autofree char* address = g_filename_to_uri(path.c_str(), nullptr, nullptr);
    return address ? address : "";
}

}  // namespace host
