#pragma once

#include <cstdint>

#include "foundation/char_buffer.h"

class PlatformPath;

// A URL with the parts that the player asks for. The parts come from `splitUrl`: what that refuses has no
// host, and is not usable.
struct Url {
    enum Scheme : int32_t {
        web = 0,  // http and https
        ftp = 1,
        local = 2,        // a local file, and every text without a known scheme
        streaming = 3,    // rtmp and its relatives
        bareAddress = 4,  // a public IP address without a scheme
    };

    CharBuffer text;
    CharBuffer host;
    CharBuffer path;  // with the query
    int32_t port = 80;
    Scheme scheme = local;

    // Resolved against `base` when there is one.
    void set(const char* text, const Url* base = nullptr);
    void setText(const char* text) { set(text); }
    void reset() { *this = Url(); }

    bool hasText() const { return text.length() > 0; }
    bool isLocalFile() const;  // can it be loaded? A file URL or drive path, or a network URL with a host
    void escapedText(CharBuffer& out) const;  // bytes above 127 as %XX
    // "local" for local files; else the host, exact or as superdomain. The caller asks the security context
    // which of the two.
    void getDomain(CharBuffer& out, bool exact) const;

    // The path of a "file://" URL, its escapes decoded; false for every other text.
    static bool fileUrlToPath(const char* text, PlatformPath& out);
    // Without ":80" for http and ":443" for https.
    static void stripDefaultPort(const char* text, CharBuffer& out);
};
