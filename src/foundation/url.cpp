/*
 * Turns the text of a URL into scheme, host, port and path, and answers questions about them.
 * `Url::set` resolves a relative text against its base, looks the scheme up in a table, and then
 * has the text split as a full URL, as a bare address or as a local path. The helpers before it
 * work on plain strings and share no state. A text that cannot be split is kept but has no host,
 * and `isLoadable` goes by that.
 */
#include "foundation/url.h"

#include <algorithm>
#include <filesystem>
#include <string>

#include "foundation/host_name.h"
#include "foundation/platform_path.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"

namespace {

struct KnownScheme {
    const char* prefix;
    Url::Scheme scheme;
    int32_t port;
};

// The colon is part of each prefix, so "http:" does not match "https:" and a text fits one entry
// at most.
constexpr KnownScheme kKnownSchemes[] = {
    {"http:", Url::kWeb, 80},        {"https:", Url::kWeb, 443},       {"ftp:", Url::kFtp, 80},
    {"rtmp:", Url::kStreaming, 80},  {"rtmps:", Url::kStreaming, 80},  {"rtmpt:", Url::kStreaming, 80},
    {"rtmpe:", Url::kStreaming, 80}, {"rtmpte:", Url::kStreaming, 80}, {"rtmfp:", Url::kStreaming, 80},
};

bool hasScheme(const std::string& text) {
    size_t end = text.find_first_of(":/?#");
    return end != text.npos && text[end] == ':' && isAsciiLetter(text[0]);
}

// Where the path begins: behind the host, or at the start of a text without one.
size_t pathStart(const std::string& url) {
    size_t slashes = url.find("://");
    if (slashes == url.npos || slashes > url.find_first_of("/?#")) {
        return 0;
    }
    return std::min(url.find_first_of("/?#", slashes + 3), url.size());
}

// Texts from files and servers often bring the blanks and line ends that stood around an address.
std::string withoutBlanksAround(const std::string& text) {
    constexpr const char* kBlanks = " \t\r\n";
    const size_t begin = std::min(text.find_first_not_of(kBlanks), text.size());
    const bool isAddress = std::ranges::any_of(kKnownSchemes, [&](const KnownScheme& known) {
        return matchPrefixNoCase(&text[begin], known.prefix);
    });
    // Without a known scheme blanks may belong to a file name, so there just the line end goes.
    return isAddress ? text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin)
                     : std::string(withoutLineEnd(text));
}

std::string resolve(const std::string& text, const std::string& base) {
    // Those without a path mean the page around a movie. There is none, so they lead nowhere.
    if (text.empty() || text[0] == '#' || hasScheme(text)) {
        return text;
    }
    size_t start = pathStart(base);
    if (text.substr(0, 2) == "//" && start > 0) {
        return base.substr(0, base.find(':') + 1) + text;
    }
    std::string site = base.substr(0, start);
    size_t query = std::min(base.find_first_of("?#", start), base.size());
    if (text[0] == '?') {
        return base.substr(0, query) + text;
    }
    // The query is split off first, so that dots and slashes in it are not taken for path
    // segments.
    size_t pathEnd = std::min(text.find_first_of("?#"), text.size());
    std::string path = text.substr(0, pathEnd);
    if (text[0] != '/') {
        std::string folder = base.substr(start, query - start);
        folder.resize(folder.rfind('/') + 1);
        path = (folder.empty() && start > 0 ? "/" : folder) + path;
    }
    return site + resolveDotSegments(path) + text.substr(pathEnd);
}

// What follows "file://" and the name of this machine; null for another text.
const char* pathOfFileUrl(const char* text) {
    const char* rest = matchPrefixNoCase(text, "file://");
    const char* path = matchPrefixNoCase(rest, "localhost/");
    // One step back, so that the path keeps the slash that was matched along with the host name.
    return path ? path - 1 : rest;
}

}  // namespace

void Url::set(const char* newText, const Url* base) {
    std::string whole = newText ? newText : "";
    if (base && base->hasText()) {
        whole = resolve(withoutBlanksAround(whole), base->text.text());
    }
    // Everything is read from the arguments before this, so `base` may be this URL and `newText`
    // may point into it.
    reset();
    text.assign(whole.c_str());

    for (const KnownScheme& known : kKnownSchemes) {
        if (matchPrefixNoCase(whole.c_str(), known.prefix)) {
            scheme = known.scheme;
            port = known.port;
        }
    }
    UrlParts parts;
    if (scheme != kLocal) {
        splitUrl(whole.c_str(), parts);
    } else if (splitBareAddress(whole.c_str(), parts)) {
        scheme = kBareAddress;
    } else {
        const char* rest = pathOfFileUrl(whole.c_str());
        path.assign(rest ? rest : whole.c_str());
        return;
    }
    host.assign(parts.host.c_str());
    path.assign((parts.path + parts.query).c_str());
    // The scheme's port from the table holds unless the text names one.
    if (parts.port >= 0) {
        port = parts.port;
    }
}

bool Url::isLoadable() const {
    if (scheme != kLocal) {
        return !host.isEmpty();
    }
    const char* t = text.text();
    return matchPrefixNoCase(t, "file://") || matchPrefixNoCase(t, "\\\\") ||
           (isAsciiLetter(t[0]) && (t[1] == ':' || t[1] == '|'));
}

void Url::getDomain(CharBuffer& out, bool exact) const {
    if (scheme == kLocal) {
        out.assign("local");
    } else {
        // Without a host the URL is its own domain, so that no two of them share one.
        out.assign(host.isEmpty() ? text.text() : domainOfHost(host.text(), exact).c_str());
    }
}

bool Url::fileUrlToPath(const char* text, PlatformPath& out) {
    const char* rest = pathOfFileUrl(text);
    if (!rest || *rest != '/') {
        return false;
    }
    std::string path = rest;
    // The query is cut off before decoding, so an escaped question mark stays part of the file
    // name.
    path = decodeEscapes(path.substr(0, path.find_first_of("?#")));
    // An escaped zero would end the path early when it is passed on as a C string.
    if (path.find('\0') != path.npos) {
        return false;
    }
    out.setUtf8(std::filesystem::path(path).lexically_normal().c_str());
    return true;
}

void Url::stripDefaultPort(const char* text, CharBuffer& out) {
    std::string url = text ? text : "";
    const char* port = matchPrefixNoCase(text, "http://")    ? ":80"
                       : matchPrefixNoCase(text, "https://") ? ":443"
                                                             : nullptr;
    size_t end = pathStart(url);
    size_t length = port ? std::string(port).size() : 0;
    if (port && url.compare(end - length, length, port) == 0) {
        url.erase(end - length, length);
    }
    out.assign(url.c_str());
}
