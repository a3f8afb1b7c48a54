#pragma once

#include <array>
#include <cstdint>
#include <string>

class CharBuffer;

// Hosts as text. Security compares them as text, so each host must have one spelling, and the host that was
// checked must be the host that is asked: every check and every transfer takes its URL apart with `splitUrl`,
// and a transfer asks for `UrlParts::joined`, never for the text that came in.

class IpAddress {
  public:
    enum Kind : int32_t { v4 = 1, v6 = 2, none = 3 };

    std::array<uint8_t, 16> bytes{};  // network order; a version 4 address in the first four
    Kind kind = none;

    bool operator==(const IpAddress&) const = default;

    // Bracket mode: a version 6 address must stand in brackets, or must not. False leaves no address.
    bool parse(const char* text, bool bracketed);
    bool isLoopback() const;  // 127.0.0.1 and ::1 only
    bool isLinkLocal() const;
    bool isPrivate() const;        // link-local ones included
    std::string toString() const;  // canonical; version 6 in brackets
};

// A URL "scheme://user@host:port/path?query#fragment" in pieces that give the text again when joined.
struct UrlParts {
    std::string scheme;    // lower case, without "://"
    std::string user;      // name and password, without "@"
    std::string host;      // lower case; an address in canonical form
    int32_t port = -1;     // -1 when the text gives none
    std::string path;      // begins with "/"; dot segments resolved
    std::string query;     // with its "?"
    std::string fragment;  // with its "#"

    std::string joined() const;
};

// False, and the parts empty, for a text without "scheme://" and for a host that two programs could read
// differently: an empty one, one with a backslash, blank or control character, and one whose last label is a
// number unless it is a dotted address. Ports end at 65535.
bool splitUrl(const char* text, UrlParts& parts);

// Removes "." and ".." segments, "%2e" spelling included. A path that begins with "/" still does.
std::string resolveDotSegments(const std::string& path);

// The text after host and port, or null for a "[" without its "]". The host keeps its brackets; the port is
// -1 without a ":", and 65536 when it is larger than any port.
const char* splitHostAndPort(const char* text, std::string& host, int32_t& port);

// Rewrites the host of an http, https, ftp or xmlsocket URL when it is an address; true when it did.
bool canonicalHost(CharBuffer& url);
// A domain that a script allows becomes a URL; texts with a scheme or a port stay.
void normalizeAllowedDomain(CharBuffer& text);

// The text by which domains are compared: the host, or with `exact` clear its superdomain (without the first
// of three or more labels). A text that is no URL is its own domain.
std::string domainOfHost(const std::string& host, bool exact);
std::string domainOfUrl(const char* url, bool exact);
bool sameDomain(const char* urlA, const char* urlB, bool exact);
