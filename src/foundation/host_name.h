#pragma once

#include <array>
#include <cstdint>
#include <string>

class CharBuffer;
struct sockaddr;

// Hosts as text. Security compares them as text, so each host must have one spelling, and the host that was
// checked must be the host that is asked: every check and every transfer takes its URL apart with `splitUrl`,
// and a transfer asks for `UrlParts::joined`, never for the text that came in.

class IpAddress {
  public:
    enum Kind : int32_t { kV4 = 1, kV6 = 2, kNone = 3 };

    std::array<uint8_t, 16> bytes{};  // network order; a version 4 address in the first four
    Kind kind = kNone;

    bool operator==(const IpAddress&) const = default;

    // A dotted address of four decimal numbers, or one of version 6, which must stand in brackets or must
    // not. False leaves no address.
    bool parse(const std::string& text, bool bracketed);
    bool fromSocketAddress(const sockaddr* address);

    bool isLoopback() const;  // 127.0.0.1 and ::1 only
    bool isLinkLocal() const;
    bool isPrivate() const;        // link-local ones included
    std::string toString() const;  // canonical; version 6 in brackets
};

// The pieces of "scheme://user@host:port/path?query#fragment".
struct UrlParts {
    std::string scheme;    // lower case
    std::string user;      // name and password
    std::string host;      // an address in canonical form
    int32_t port = -1;     // -1 when the text gives none, 65536 for every number above the last port
    std::string path;      // begins with "/"; dot segments resolved
    std::string query;     // with its "?"
    std::string fragment;  // with its "#"

    std::string joined() const;
};

// False, and the parts empty, for a text without "scheme://" and for a host that two programs might read
// differently: an empty one, one with a percent sign, a blank or a control character, one beside a backslash,
// and one whose last label is a number, unless it is a dotted address.
bool splitUrl(const char* text, UrlParts& parts);

// For logs and messages: a text without the names and passwords in its addresses, also where these lead
// nowhere.
std::string withoutUsers(std::string_view text);

// Splits a public address that stands without a scheme, as in "192.0.2.1/movie.zmv": its scheme is "http".
bool splitBareAddress(const char* text, UrlParts& parts);

// Removes "." and ".." segments, also when they are written with "%2e". An absolute path stays absolute.
std::string resolveDotSegments(const std::string& path);

// Is there a ":" that does not belong to a bracketed address? Then the text is a URL, or a host with a port.
bool hasSchemeColon(const char* text);

// Rewrites the host of an http, https, ftp or xmlsocket URL when it is an address; true when it did. A port
// that cannot exist goes.
bool canonicalHost(CharBuffer& url);

// A bare host that a script allows becomes a URL; texts with a scheme or a port stay.
void normalizeAllowedDomain(CharBuffer& text);

// The text by which domains are compared, without case: the host, or unless `exact` its superdomain, without
// the first of three or more labels, if that leaves no "co.uk". What is no network URL is its own domain.
std::string domainOfHost(const std::string& host, bool exact);
std::string domainOfUrl(const char* url, bool exact);
bool sameDomain(const char* urlA, const char* urlB, bool exact);
