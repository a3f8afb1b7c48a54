/*
 * Splits URLs and hosts, gives an address one spelling and derives the text by which domains are
 * compared. `findPieces` does the splitting: `splitUrl` copies its views into strings, while
 * `canonicalHost` uses their positions to rewrite a URL. `IpAddress::parse` and
 * `IpAddress::toString` together turn the several notations of one address into the same text.
 * `domainOfUrl` builds on both, and `sameDomain` compares two of its results without case.
 */
#include "foundation/host_name.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "platform/host/site_name.h"

namespace {

constexpr int32_t kPortTooLarge = 65536;

// Takes a plain char, so bytes above 0x7F, negative where char is signed, count as no digit.
bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

// Four decimal numbers up to 255, each with any number of leading zeros.
bool parseDotted(std::string_view text, uint8_t* bytes) {
    size_t at = 0;
    for (int part = 0; part < 4; part++) {
        // The "." is consumed by the same test that demands it, so "1.2.3" fails at the end of the
        // text and "1.2.3.4.5" at the last return.
        if (part > 0 && (at == text.size() || text[at++] != '.')) {
            return false;
        }
        int value = 0;
        size_t start = at;
        for (; at < text.size() && isDigit(text[at]); at++) {
            value = value * 10 + (text[at] - '0');
            // Checked after each digit, so a long run of digits cannot overflow the int. Leading
            // zeros do not mean octal: "010" is 10.
            if (value > 255) {
                return false;
            }
        }
        if (at == start) {
            return false;
        }
        bytes[part] = uint8_t(value);
    }
    return at == text.size();
}

// Groups of hexadecimal digits between ":", "::" for the missing zeros, a dotted address as the last 4 bytes.
bool parseGroups(std::string_view text, uint8_t* bytes) {
    uint8_t read[16];
    // `count` is the number of bytes read so far and `gap` the value it had at the "::". No real
    // gap exceeds 16, which leaves 17 free as the mark.
    size_t count = 0, gap = 17;  // 17: no "::" yet
    size_t at = 0;
    if (text.substr(0, 2) == "::") {
        gap = 0;
        at = 2;
    }
    while (at < text.size()) {
        size_t end = std::min(text.find(':', at), text.size());
        std::string_view group = text.substr(at, end - at);
        if (group.find('.') != group.npos) {
            // A dotted part must be the last one, needs at least a ":" before it and room for its
            // 4 bytes.
            if (at == 0 || end != text.size() || count > 12 || !parseDotted(group, read + count)) {
                return false;
            }
            count += 4;
            break;
        }
        // An empty group here comes from a leading single ":" or from ":::". `count` stays even,
        // so 14 is the last value that leaves room for a group.
        if (group.empty() || group.size() > 4 || count > 14) {
            return false;
        }
        int value = 0;
        for (char c : group) {
            int digit = hexDigitValue(uint8_t(c));
            if (digit < 0) {
                return false;
            }
            value = value * 16 + digit;
        }
        read[count++] = uint8_t(value >> 8);
        read[count++] = uint8_t(value);
        if (end == text.size()) {
            break;
        }
        at = end + 1;
        if (at == text.size()) {
            return false;  // ends with a single ":"
        }
        if (text[at] == ':') {
            if (gap != 17) {
                return false;
            }
            gap = count;
            at++;
        }
    }
    // Without "::" the groups must fill the 16 bytes; with it they must leave at least one group
    // for the zeros.
    if (gap == 17 ? count != 16 : count >= 16) {
        return false;
    }
    std::fill_n(bytes, 16, uint8_t(0));
    // Bytes read before the gap go to the front, the others to the end. "1::2" reads 00 01 00 02
    // with a gap of 2, so 00 01 starts the address and 00 02 ends it. Without a gap, `front` is 16
    // and the second copy is empty.
    size_t front = std::min(gap, count);
    std::copy_n(read, front, bytes);
    std::copy(read + front, read + count, bytes + 16 - (count - front));
    return true;
}

std::string dotted(const uint8_t* b) {
    return std::to_string(b[0]) + "." + std::to_string(b[1]) + "." + std::to_string(b[2]) + "." +
           std::to_string(b[3]);
}

// Programs read a host whose last label is a number as an address in one of several notations.
bool endsInNumber(std::string_view host) {
    // One final dot is dropped first, so "1.2.3.4." is judged by its "4". A host without a dot is
    // a single label, because npos + 1 is 0.
    if (host.size() > 1 && host.back() == '.') {
        host.remove_suffix(1);
    }
    std::string_view label = host.substr(host.rfind('.') + 1);
    // "0x" with nothing after it counts as a number too, since `all_of` is true for an empty
    // range.
    if (label.size() >= 2 && label[0] == '0' && lowerAscii(label[1]) == 'x') {
        return std::all_of(label.begin() + 2, label.end(),
                           [](char c) { return hexDigitValue(uint8_t(c)) >= 0; });
    }
    return !label.empty() && std::all_of(label.begin(), label.end(), isDigit);
}

bool isPlainHost(std::string_view host) {
    // Bytes above 0x7F pass, so a name in UTF-8 is accepted. Brackets are refused here because
    // only `IpAddress::parse` may accept them.
    return !host.empty() && !endsInNumber(host) && std::all_of(host.begin(), host.end(), [](char c) {
        return uint8_t(c) > ' ' && c != 0x7F && !strchr("%[]", c);
    });
}

// Where the pieces of a URL lie in its text.
struct Pieces {
    std::string_view scheme, user, host;
    int32_t port = -1;
    std::string_view rest;  // path, query and fragment
    IpAddress address;      // of the host, when it is one
};

bool findPieces(std::string_view text, Pieces& pieces) {
    size_t colon = 0;
    // A scheme begins with a letter; digits, "+", "-" and "." count only after it.
    while (colon < text.size() && (isAsciiLetter(text[colon]) ||
                                   (colon > 0 && (isDigit(text[colon]) || strchr("+-.", text[colon]))))) {
        colon++;
    }
    if (colon == 0 || text.substr(colon, 3) != "://") {
        return false;
    }
    pieces.scheme = text.substr(0, colon);

    size_t start = colon + 3;
    size_t end = std::min(text.find_first_of("/?#", start), text.size());
    pieces.rest = text.substr(end);
    std::string_view authority = text.substr(start, end - start);
    if (authority.find('\\') != authority.npos) {
        return false;  // browsers take it for a "/"
    }
    // The last "@" ends the user part: "a@b@c" has the user "a@b" and the host "c".
    // `UrlParts::joined` depends on this when it escapes the others.
    if (size_t at = authority.rfind('@'); at != authority.npos) {
        pieces.user = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }

    // For a bracketed host the search for the port's ":" starts at the "]", so that the colons
    // inside the address are passed over.
    size_t bracket = authority.substr(0, 1) == "[" ? authority.find(']') : 0;
    if (bracket == authority.npos) {
        return false;
    }
    size_t hostEnd = std::min(authority.find(':', bracket), authority.size());
    pieces.host = authority.substr(0, hostEnd);
    // The address is tried first, because `isPlainHost` refuses every host that ends in a number,
    // dotted addresses among them.
    if (!pieces.address.parse(std::string(pieces.host), true) && !isPlainHost(pieces.host)) {
        return false;
    }

    // "host" and "host:" both leave the port at -1. The value is capped after each digit, so it
    // cannot overflow: "70000" goes 7, 70, 700, 7000, 65536.
    for (size_t i = hostEnd + 1; i < authority.size(); i++) {
        if (!isDigit(authority[i])) {
            return false;
        }
        pieces.port = std::min(std::max(pieces.port, 0) * 10 + (authority[i] - '0'), kPortTooLarge);
    }
    return true;
}

std::string lower(std::string_view text) {
    std::string result(text);
    lowercaseAscii(result.data());
    return result;
}

// "." and "..", with any of their dots written as "%2e"; 0 for another segment.
int dotsOf(std::string_view segment) {
    int dots = 0;
    while (!segment.empty()) {
        // Whatever is not a "." must be a three-character "%2e" in either case. So ".%2E" gives 2,
        // while "..." counts 3 and is an ordinary segment, as is an empty one.
        size_t length = segment[0] == '.' ? 1 : 3;
        if (length == 3 && lower(segment.substr(0, 3)) != "%2e") {
            return 0;
        }
        segment.remove_prefix(length);
        dots++;
    }
    return dots <= 2 ? dots : 0;
}

}  // namespace

bool IpAddress::parse(const std::string& text, bool bracketed) {
    *this = IpAddress();
    std::string_view groups = text;
    bool hasBrackets = text.size() >= 2 && text.front() == '[' && text.back() == ']';
    if (hasBrackets) {
        groups = groups.substr(1, groups.size() - 2);
    }
    if (hasBrackets == bracketed && groups.find(':') != groups.npos && parseGroups(groups, bytes.data())) {
        kind = kV6;
    } else if (parseDotted(text, bytes.data())) {
        kind = kV4;
    } else {
        // `parseDotted` may have written some numbers before it failed. Unused bytes must stay
        // zero, since equality and `isLoopback` compare all 16.
        bytes = {};
    }
    return kind != kNone;
}

// `address` must point to a structure as large as its family says. The bytes are copied as they
// are, already in network order; other families leave kNone.
bool IpAddress::fromSocketAddress(const sockaddr* address) {
    *this = IpAddress();
    if (address->sa_family == AF_INET) {
        kind = kV4;
        memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in*>(address)->sin_addr, 4);
    } else if (address->sa_family == AF_INET6) {
        kind = kV6;
        memcpy(bytes.data(), &reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr, 16);
    }
    return kind != kNone;
}

bool IpAddress::isLoopback() const {
    static constexpr std::array<uint8_t, 16> kLoopback4 = {127, 0, 0, 1};
    static constexpr std::array<uint8_t, 16> kLoopback6 = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    return (kind == kV4 && bytes == kLoopback4) || (kind == kV6 && bytes == kLoopback6);
}

bool IpAddress::isLinkLocal() const {
    // The version 6 mask keeps the top two bits of the second byte, so fe80 to febf match.
    return (kind == kV4 && bytes[0] == 169 && bytes[1] == 254) ||
           (kind == kV6 && bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80);
}

bool IpAddress::isPrivate() const {
    if (kind == kV4) {
        // The mask 0xF0 takes in 172.16 to 172.31: 31 & 0xF0 is 16, but 32 & 0xF0 is 32.
        return isLinkLocal() || bytes[0] == 10 || (bytes[0] == 172 && (bytes[1] & 0xF0) == 16) ||
               (bytes[0] == 192 && bytes[1] == 168);
    }
    return isLinkLocal() || (kind == kV6 && bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0xC0);
}

std::string IpAddress::toString() const {
    if (kind != kV6) {
        return kind == kV4 ? dotted(bytes.data()) : "";
    }
    bool zeros = std::all_of(bytes.begin(), bytes.begin() + 10, [](uint8_t b) { return b == 0; });
    uint32_t middle = bytes[10] << 8 | bytes[11];
    if (zeros && middle == 0) {
        if (isLoopback()) {
            return "[::1]";
        }
        return *this == IpAddress{{}, kV6} ? "[::]" : "[::" + dotted(&bytes[12]) + "]";
    }
    if (zeros && middle == 0xFFFF) {
        return "[::ffff:" + dotted(&bytes[12]) + "]";
    }
    CharBuffer text;
    for (int i = 0; i < 16; i += 2) {
        text.appendFormat(i == 0 ? "[%x" : ":%x", bytes[i] << 8 | bytes[i + 1]);
    }
    text.appendChar(']');
    return text.text();
}

std::string UrlParts::joined() const {
    std::string text = scheme + "://";
    if (!user.empty()) {
        // Only the "@" before the host may stay bare: a program that splits at the first one would
        // otherwise find another host than `findPieces` did.
        for (char c : user) {
            text += c == '@' ? "%40" : std::string(1, c);
        }
        text += "@";
    }
    text += host;
    if (port >= 0) {
        text += ":" + std::to_string(port);
    }
    return text + path + query + fragment;
}

bool splitUrl(const char* text, UrlParts& parts) {
    // Emptied before the text is read, so `text` must not point into `parts`.
    parts = UrlParts();
    Pieces pieces;
    if (!findPieces(text, pieces)) {
        return false;
    }
    parts.scheme = lower(pieces.scheme);
    parts.user = pieces.user;
    parts.host =
        pieces.address.kind == IpAddress::kNone ? std::string(pieces.host) : pieces.address.toString();
    parts.port = pieces.port;
    // The fragment is found first, because a "?" behind the "#" belongs to it: "/a#b?c" has no
    // query. With no path before the query or fragment, the path becomes "/".
    size_t fragment = std::min(pieces.rest.find('#'), pieces.rest.size());
    size_t query = std::min(pieces.rest.find('?'), fragment);
    parts.path = resolveDotSegments(query > 0 ? std::string(pieces.rest.substr(0, query)) : "/");
    parts.query = pieces.rest.substr(query, fragment - query);
    parts.fragment = pieces.rest.substr(fragment);
    return true;
}

std::string withoutUsers(std::string_view text) {
    std::string shown;
    for (size_t at; (at = text.find("://")) != text.npos;) {
        shown += text.substr(0, at + 3);
        text.remove_prefix(at + 3);
        const size_t user = text.substr(0, text.find_first_of("/?#\" \n")).rfind('@');
        if (user != text.npos) text.remove_prefix(user + 1);
    }
    return shown.append(text);
}

bool splitBareAddress(const char* text, UrlParts& parts) {
    IpAddress address;
    if (splitUrl((std::string("http://") + text).c_str(), parts) && parts.user.empty() &&
        address.parse(parts.host, true) && !address.isPrivate()) {
        return true;
    }
    parts = UrlParts();
    return false;
}

std::string resolveDotSegments(const std::string& path) {
    std::string result;
    result.reserve(path.size());
    // Each round takes one segment with its "/". For "/a/b/../c" the result grows to "/a/b/", ".."
    // cuts it to "/a/", and "c" makes it "/a/c". At a ".." the result is empty or ends with "/",
    // so the search for the previous "/" starts two characters before the end.
    for (size_t at = 0; at < path.size();) {
        size_t slash = path.find('/', at);
        size_t end = slash == path.npos ? path.size() : slash + 1;
        int dots = dotsOf(std::string_view(path).substr(at, std::min(slash, path.size()) - at));
        if (dots == 0) {
            result.append(path, at, end - at);
        } else if (dots == 2 && result.size() > 1) {
            // Back to the "/" before the last segment; the one at the start of an absolute path stays.
            size_t before = result.rfind('/', result.size() - 2);
            result.resize(before == result.npos ? 0 : before + 1);
        }
        at = end;
    }
    return result;
}

bool hasSchemeColon(const char* text) {
    const char* mark = text + strcspn(text, ":[");
    return *mark == ':';
}

bool canonicalHost(CharBuffer& url) {
    static constexpr const char* kSchemes[] = {"http://", "https://", "ftp://", "xmlsocket://"};
    bool known = std::any_of(std::begin(kSchemes), std::end(kSchemes),
                             [&](const char* scheme) { return matchPrefixNoCase(url.text(), scheme); });
    Pieces pieces;
    if (!known || !findPieces(url.text(), pieces) || pieces.address.kind == IpAddress::kNone) {
        return false;
    }
    // What stands before the host, user included, stays as written, and so does the rest after the
    // port. The new text must be complete before `assign`, because the pieces point into the
    // buffer of `url`.
    std::string text(url.text(), pieces.host.data() - url.text());
    text += pieces.address.toString();
    if (pieces.port >= 0 && pieces.port < kPortTooLarge) {
        text += ":" + std::to_string(pieces.port);
    }
    text += pieces.rest;
    url.assign(text.c_str());
    return true;
}

void normalizeAllowedDomain(CharBuffer& text) {
    if (hasSchemeColon(text.text())) {
        return;
    }
    IpAddress address;
    std::string host = text.text();
    if (address.parse(host, true)) {
        host = address.toString();
    }
    text.assign(("http://" + host).c_str());
}

std::string domainOfHost(const std::string& host, bool exact) {
    IpAddress address;
    if (address.parse(host, true)) {
        return address.toString();
    }
    // Final dots are not counted as separators: "example.com." has one dot before `nameEnd` and
    // stays whole.
    size_t nameEnd = host.find_last_not_of('.');
    size_t firstDot = host.find('.');
    if (exact || nameEnd == host.npos || host.find('%') != host.npos) {
        return host;
    }
    auto dots = std::count(host.begin(), host.begin() + nameEnd, '.');
    if (dots < 2) {
        return host;
    }
    // What "chat.co.uk" shares with "evil.co.uk" is nobody's site.
    std::string above = host.substr(firstDot + 1);
    return host::isPublicSuffix(lower(above.substr(0, nameEnd - firstDot))) ? host : above;
}

std::string domainOfUrl(const char* url, bool exact) {
    static constexpr const char* kSchemes[] = {"http", "https", "ftp", "rtmp", "xmlsocket"};
    UrlParts parts;
    // Tried first, since a bare address has no "://" and `splitUrl` alone would refuse it.
    if (splitBareAddress(url, parts)) {
        return parts.host;
    }
    if (splitUrl(url, parts)) {
        bool known = std::any_of(std::begin(kSchemes), std::end(kSchemes),
                                 [&](const char* scheme) { return parts.scheme == scheme; });
        if (known) {
            return domainOfHost(parts.host, exact);
        }
    }
    return url;
}

bool sameDomain(const char* urlA, const char* urlB, bool exact) {
    return equalsNoCase(domainOfUrl(urlA, exact).c_str(), domainOfUrl(urlB, exact).c_str());
}
