/*
 * Decides what goes out in the header of a request and what the server must first permit.
 * buildVariablesRequest() filters a script's fields into one header text, with the bare content
 * type on its first line. needsServersPermission() and askForWhatIsSent() read that text back to
 * judge fields and body, and requestFields() joins it with the player's own fields for sending.
 * The body and its type are judged on lowered copies, so case makes no difference there.
 */
#include "net/io/request_headers.h"

#include <algorithm>
#include <string_view>

#include "foundation/host_name.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/url_text.h"
#include "net/io/http_header_block.h"
#include "player/core/capabilities.h"
#include "player/core/url_request.h"
#include "security/load_request.h"

namespace {

constexpr const char* kFormType = "application/x-www-form-urlencoded";

// clang-format off
constexpr const char* kForbidden[] = {
    "Accept-Ranges", "Age", "Allow", "Allowed", "Connection", "Content-Length", "Content-Location",
    "Content-Range", "ETag", "Host", "Last-Modified", "Location", "Max-Forwards", "Proxy-Authenticate",
    "Proxy-Authorization", "Public", "Range", "Retry-After", "Server", "TE", "Trailer", "Transfer-Encoding",
    "Upgrade", "URI", "Vary", "Via", "Warning", "WWW-Authenticate", "Referer", "GET", "POST", "PUT", "DELETE",
    "OPTIONS", "TRACE", "x-zindo-version", "Accept-Charset", "Accept-Encoding", "Date", "Expect", "Keep-Alive",
    "User-Agent", "CONNECT", "Cookie", "HEAD", "Request-Range", "Proxy-Connection", "Origin"};
// clang-format on

bool isPrintable(const std::string& text) {
    // Control characters are out, and with them the line ends by which a value could start a field
    // of its own. Empty text does not count as printable.
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= 0x20 && c <= 0x7E; });
}

std::string lowered(std::string_view text) {
    std::string copy(text);
    std::ranges::transform(copy, copy.begin(), lowerAscii);
    return copy;
}

// Each part must be a field without a file name. Case is ignored, as servers may do. Some take the boundary
// from "boundary*=a" or "boundary =a", or read quotes in their own way: it must be named once, and what all
// readings of it begin with counts.
bool isPlainForm(const std::string& type, const std::string& body) {
    constexpr std::string_view kName = "boundary", kKey = "boundary=";
    const size_t key = type.find(kKey);
    // Type and body must come in lowered. The three searches agree only if "boundary" occurs once
    // and "=" follows it directly.
    if (key == type.npos || key != type.find(kName) || key != type.rfind(kName)) return false;
    std::string boundary = type.substr(key + kKey.size());
    if (boundary.starts_with('"')) boundary.erase(0, 1);
    // For boundary="ab c" this leaves ab, and the search is then for --ab.
    boundary.resize(std::min(boundary.find_first_of("; ,\"\\"), boundary.size()));
    boundary.insert(0, "--");
    size_t at = body.find(boundary);
    // Two characters mean that the boundary was empty, which would match dashes anywhere.
    if (boundary.size() == 2 || at == body.npos) return false;
    // The position moves past the boundary found, and next is the one after it: the text between
    // is one part. In --ab P1 --ab P2 --ab-- the loop checks P1 and P2 and ends with the position
    // on the closing dashes.
    for (size_t next; (next = body.find(boundary, at += boundary.size())) != body.npos; at = next) {
        std::string_view head = std::string_view(body).substr(at, next - at);
        // Without a blank line the whole part is taken as its head.
        head = head.substr(0, head.find("\r\n\r\n"));
        if (head.find("content-disposition: form-data") == head.npos || head.find("filename") != head.npos) {
            return false;
        }
    }
    return body.compare(at, 2, "--") == 0;
}

// Sites take JSON, for example, for their own pages': a form elsewhere could not send it. Texts can be sent
// by forms, and XML movies have always sent to everybody. Some servers look for a type anywhere in the field.
bool isForEverybody(const std::string& type) {
    const std::string first = type.substr(0, type.find_first_of("; ,"));
    const bool isKnown = first.empty() || first == kFormType || first.starts_with("text/") ||
                         first.ends_with("/xml") || first.ends_with("+xml");
    // The search from 1 passes over a leading "application/"; a second type further on, as in
    // "text/plain, application/x", is refused.
    return isKnown && type.find("json") == type.npos && type.find("application/", 1) == type.npos;
}

bool bodyNeedsPermission(const UrlRequest& request) {
    // Without a body there is nothing to permit, whatever type is named.
    if (!request.postLength) return false;
    const std::string type = lowered(
        HttpHeaderBlock(request.headers.text(), HttpHeaderBlock::kWithContentType).getValue("Content-Type"));
    if (type.find("multipart") == type.npos) return !isForEverybody(type);
    return !isPlainForm(type,
                        lowered({reinterpret_cast<const char*>(request.postData.get()), request.postLength}));
}

HttpHeaderBlock customHeaders(const UrlRequest& request) {
    return HttpHeaderBlock(request.headers.text(), HttpHeaderBlock::kCustomOnly);
}

// A movie that came by a secure way names itself only on such a way; its password never goes along.
std::string referer(const SecurityContext* context, const std::string& url) {
    UrlParts own;
    if (!context || context->isTrusted() || !splitUrl(context->url().text.text(), own)) return "";
    own.user.clear();
    own.fragment.clear();
    // An https movie is named to https addresses, an http movie to both kinds. One that came by
    // another scheme, such as file, is not named.
    const bool tells = url.starts_with("https://") ? own.scheme == "https" || own.scheme == "http"
                                                   : url.starts_with("http://") && own.scheme == "http";
    return tells ? escapedAddress(own.joined()) : "";
}

}  // namespace

bool isAllowedRequestHeader(const std::string& name) {
    if (!isPrintable(name) || name.find_first_of(" :") != name.npos) return false;
    // So Content_Length is refused like Content-Length.
    std::string plain = name;
    std::ranges::replace(plain, '_', '-');  // servers do not tell them apart
    return std::ranges::none_of(kForbidden,
                                [&](const char* known) { return equalsNoCase(known, plain.c_str()); });
}

bool isAllowedHeaderValue(const std::string& value) {
    return isPrintable(value);
}

std::string buildVariablesRequest(const std::string& contentType, std::span<const CustomHeader> headers) {
    std::vector<CustomHeader> kept;
    for (const auto& [name, value] : headers) {
        if (!isAllowedHeaderValue(value) || !isAllowedRequestHeader(name)) continue;
        auto same = std::ranges::find_if(kept, [&name = name](const CustomHeader& old) {
            return equalsNoCase(old.first.c_str(), name.c_str());
        });
        // A repeated name, whatever its case, keeps its first place and spelling but takes the
        // last value: A: 1 and a: 2 become A: 2.
        if (same == kept.end()) same = kept.emplace(kept.end(), name, "");
        same->second = value;
    }
    std::string type = isPrintable(contentType) ? contentType : kFormType, lines;
    // Fields go out last first: type text/xml with A: 1 and B: 2 gives text/xml, then B: 2, then
    // A: 1. A Content-Type among them replaces the type and makes no line.
    for (auto header = kept.rbegin(); header != kept.rend(); ++header) {
        if (equalsNoCase(header->first.c_str(), "Content-Type")) {
            type = header->second;
        } else {
            lines.append("\r\n").append(header->first).append(": ").append(header->second);
        }
    }
    return type + lines;
}

bool needsServersPermission(const UrlRequest& request) {
    return !customHeaders(request).isEmpty() || bodyNeedsPermission(request);
}

void askForWhatIsSent(LoadRequest& check, const UrlRequest& request) {
    const HttpHeaderBlock custom = customHeaders(request);
    check.domainMode = LoadRequest::kExactDomain;
    check.needsDataAccess = bodyNeedsPermission(request);
    check.sendsHeaders = !custom.isEmpty();
    check.headers = custom.toLineList();
}

std::vector<std::string> requestFields(const UrlRequest& request, const std::string& url, bool withBody) {
    const std::string agent = "User-Agent: Vorel Zindo Player 10",
                      version = std::string("x-zindo-version: ").append(kPlayerVersion);
    // A long upload has a fixed set of fields, without Referer, and withBody is not looked at.
    if (request.longBody) {
        return {"Connection: Close", agent, version, "Accept-Types: text/*",
                std::string("Content-Type: ").append(request.headers.text())};
    }
    std::vector<std::string> fields{agent};
    if (const std::string from = referer(request.asker, url); !from.empty()) {
        fields.push_back("Referer: " + from);
    }
    fields.push_back(version);
    // The address itself must end so: a.jpg?x=1 does not count.
    if (const std::string lower = lowered(url); lower.ends_with(".jpg") || lower.ends_with(".jpeg")) {
        fields.push_back("Cache-Control: no-transform");
    }
    // The content type and a script's own fields go only with a body.
    if (!withBody) return fields;
    const char* usual = request.sendsMessages ? "application/x-amf" : kFormType;
    const HttpHeaderBlock own(request.headers.isEmpty() ? usual : request.headers.text(),
                              HttpHeaderBlock::kWithContentType);
    for (const std::string& line : own.lines()) {
        // A line without a colon is no field and is left out.
        if (line.find(':') != line.npos) fields.push_back(line);
    }
    return fields;
}
