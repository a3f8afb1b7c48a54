/*
 * Splits a streaming address into its parts, after giving a host to text that has none, and
 * accepts only schemes from its own table.
 */
#include "net/rtmp/connection_uri.h"

#include <algorithm>

#include "foundation/host_name.h"

std::optional<ConnectionUri> parseConnectionUri(const std::string& uri, const char* base) {
    constexpr struct {
        const char* scheme;
        int32_t port;
    } kSchemes[] = {{"rtmp", 1935},  {"rtmps", 443}, {"rtmpt", 80},
                    {"rtmpe", 1935}, {"rtmpte", 80}, {"rtmfp", 1935}};
    std::string text = uri;
    const size_t colon = uri.find(':');
    if (uri.find(":/") == colon && colon != uri.npos && uri.find("://") != colon) {
        UrlParts movie;
        const bool isRemote = base && splitUrl(base, movie) && movie.scheme != "file";
        text.insert(colon + 1, "//" + (isRemote ? movie.host : "localhost"));
    }
    UrlParts parts;
    if (!splitUrl(text.c_str(), parts)) return std::nullopt;
    const auto* known =
        std::ranges::find(kSchemes, parts.scheme, [](const auto& each) { return each.scheme; });
    if (known == std::end(kSchemes) || parts.port == 0 || parts.port > 65535) return std::nullopt;
    const int32_t port = parts.port < 0 ? known->port : parts.port;
    return ConnectionUri{parts.scheme, parts.host, port, parts.path.substr(1) + parts.query, text};
}
