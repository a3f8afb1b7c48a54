#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The address of an application on a streaming server: "rtmp://host:port/application?query".
struct ConnectionUri {
    bool isEncrypted() const { return scheme == "rtmpe" || scheme == "rtmpte"; }

    std::string scheme;  // lower case
    std::string host;
    int32_t port;             // the scheme's own unless the text names one
    std::string application;  // with the query
    std::string text;         // the whole of it, with a host
};

// "rtmp:/application" lies on the host of `base`, the URL of a movie, or on this machine for a local one.
// Nothing: it is no such address.
std::optional<ConnectionUri> parseConnectionUri(const std::string& uri, const char* base);
