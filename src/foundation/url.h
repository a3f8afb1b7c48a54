#pragma once

#include <cstdint>

#include "foundation/strings/char_buffer.h"

class PlatformPath;

// A URL with the parts that the player asks for. They come from `splitUrl`: what that refuses has no host and
// cannot be loaded. `text` stays as it was given; a transfer asks for `UrlParts::joined` in its place.
struct Url {
    enum Scheme : int32_t {
        kWeb = 0,  // http and https
        kFtp = 1,
        kLocal = 2,        // a local file, and every text without a known scheme
        kStreaming = 3,    // rtmp and its relatives
        kBareAddress = 4,  // a public address without a scheme
    };

    CharBuffer text;
    CharBuffer host;
    CharBuffer path;  // with the query
    int32_t port = 80;
    Scheme scheme = kLocal;

    // A text without a scheme is resolved against `base`, when there is one.
    void set(const char* newText, const Url* base = nullptr);
    void reset() { *this = Url(); }

    bool hasText() const { return !text.isEmpty(); }
    // True for the URL of a file, and for others with a host.
    bool isLoadable() const;
    // "local" for local files, else the host, or unless `exact` its superdomain.
    void getDomain(CharBuffer& out, bool exact) const;

    // The path of a "file://" URL on this machine: escapes decoded, dot segments resolved, so that the path
    // that was checked is the one that is opened. False for every other text.
    static bool fileUrlToPath(const char* text, PlatformPath& out);
    // Without ":80" for http and ":443" for https.
    static void stripDefaultPort(const char* text, CharBuffer& out);
};
