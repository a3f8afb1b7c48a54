/*
 * Turns a movie's URL and an object's name into a lookup key and two relative file paths.
 * storageSiteOfUrl() yields the site first; storagePlace() then tests the name and the paths,
 * joins them below the site's folder and derives the second file path from the first with
 * storedPath(). Refusals travel as values: a URL or host that gives no site leaves the folder
 * empty, and for that storagePlace() returns nothing. No state is kept between calls.
 */
#include "security/storage/storage_path.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <vector>

#include "foundation/host_name.h"
#include "foundation/platform_path.h"
#include "foundation/strings/byte_text.h"
#include "foundation/url.h"

namespace {

constexpr size_t kLongestComponent = 31;

std::vector<std::string> componentsOf(const std::string& path) {
    std::vector<std::string> components;
    // The bound is <= so that an empty path gives one empty component and "a/" gives "a" and "".
    // withoutIdleParts() relies on there being at least one.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        components.push_back(path.substr(start, end - start));
        start = end + 1;
    }
    return components;
}

bool climbs(const std::string& path) {
    return std::ranges::count(componentsOf(path), "..") > 0;
}

std::string withSlashes(const std::string& path) {
    std::string result = path.starts_with('/') ? path : "/" + path;
    if (!result.ends_with('/')) result += '/';
    return result;
}

bool isPathPrefix(const std::string& prefix, const std::string& path) {
    // With a slash at both ends of each text, "/games" is a prefix of "/games/chess" but not of
    // "/gamesroom".
    return matchPrefixNoCase(withSlashes(path).c_str(), withSlashes(prefix).c_str());
}

// The part of a path or of a URL that is a path.
std::string pathOf(const std::string& text) {
    UrlParts parts;
    return splitUrl(text.c_str(), parts) ? parts.path : resolveDotSegments(text);
}

// Of an address in brackets, without a port, that a name begins with.
size_t addressLength(const std::string& name) {
    // Without a "]" find() gives npos, and adding 1 wraps it to 0, which the condition below
    // rejects.
    const size_t length = name.find(']') + 1;
    IpAddress address;
    return name.starts_with('[') && length && name[length] != ':' &&
                   address.parse(name.substr(0, length), true)
               ? length
               : 0;
}

std::string escaped(const std::string& path) {
    std::string result;
    for (const char c : path) {
        if (const uint8_t byte = uint8_t(c); byte > 127) {
            result += {hexDigit(byte >> 4), '#', hexDigit(byte)};
        } else {
            result += c;
        }
    }
    return result;
}

// Every piece but the last ends in "#".
std::string inPieces(std::string component) {
    std::string result;
    // Cuts from the end: the last piece gets 31 characters, those before it at most 30 plus the
    // "#". So 70 characters are split into 9, 30 and 31.
    for (size_t room = kLongestComponent; component.size() > room; room = kLongestComponent - 1) {
        result = "#/" + component.substr(component.size() - room) + result;
        component.resize(component.size() - room);
    }
    return component + result;
}

std::string storedName(const std::string& name) {
    const size_t address = addressLength(name);
    std::string result = name;
    // Must come before withoutIdleParts(), because the address is measured from the start of the
    // unchanged name.
    std::replace(result.begin(), result.begin() + long(address), ':', '_');
    result = withoutIdleParts(result);
    // isStorageName() refuses "#" in a requested name, so "a/b", stored as "#a/b", stays apart
    // from an object "b" below the path "/a".
    return result.find('/') == result.npos ? result : "#" + result;
}

}  // namespace

bool equalsNoCase(const std::string& a, const std::string& b) {
    return equalsNoCase(a.c_str(), b.c_str());
}

std::string storedPath(const std::string& path) {
    std::string result;
    // Escaping comes first because it makes one byte, such as 0x97, into three characters, "9#7",
    // and the length limit must count those.
    for (const std::string& component : componentsOf(escaped(path))) {
        if (!result.empty()) result += '/';
        result += inPieces(component);
    }
    return result;
}

std::string joinPath(std::string folder, std::string path) {
    if (!folder.ends_with('/')) folder += '/';
    return folder + path.substr(std::min(path.find_first_not_of('/'), path.size()));
}

bool isStorageName(const std::string& name) {
    constexpr const char* kReserved = "~&\\;:\"',<>? #";
    const std::string checked = name.substr(addressLength(name));
    // The last component may be "..", since storagePlace() appends an extension and makes it
    // "...sol".
    const std::string folders = name.substr(0, std::min(name.rfind('/'), name.size()));
    return !name.empty() && name.find("//") == name.npos && (folders == name || !climbs(folders)) &&
           std::ranges::none_of(checked,
                                [&](char c) { return uint8_t(c) < ' ' || std::strchr(kReserved, c); });
}

std::string withoutIdleParts(const std::string& name) {
    const std::vector<std::string> components = componentsOf(name);
    std::string result;
    for (size_t i = 0; i + 1 < components.size(); ++i) {
        // Empty components go only at the front: "/./a/./b" becomes "a/b", but "a//b" stays.
        const bool isIdle = components[i] == "." || (components[i].empty() && result.empty());
        if (!isIdle) result += components[i] + "/";
    }
    return result + components.back();
}

std::string hostStorageFolder(const std::string& host) {
    if (host.find_first_not_of('.') == host.npos) return "";  // it would be another site's folder, or all
    // The "#" separates a web server on this machine from local movies, whose folder is
    // "localhost".
    if (equalsNoCase(host, "localhost")) return "#localhost";
    std::string folder = host;
    std::ranges::replace(folder, ':', '_');
    return folder;
}

StorageSite storageSiteOfUrl(const std::string& url) {
    if (matchPrefixNoCase(url.c_str(), "file://")) {
        return {equalsNoCase(url, "file:///localWithNet") ? "#localWithNet" : "localhost", "/", "file:///"};
    }
    UrlParts parts;
    const bool isSite = splitUrl(url.c_str(), parts);
    return {isSite ? hostStorageFolder(domainOfHost(parts.host, true)) : "", parts.path};
}

std::optional<StoragePlace> storagePlace(const StorageSite& site, const StorageRequest& request) {
    if (site.folder.empty() || climbs(site.folder) || !isStorageName(request.name)) return std::nullopt;
    const bool isRemote = !request.serverPath.empty();
    std::string path = site.moviePath;
    if (request.localPath) {
        const std::string wanted = pathOf(*request.localPath);
        // For a movie at "/games/a.swf", "/games" is accepted and "/music" is not. If only the
        // movie's URL matches, the site's moviePath stays in use.
        if (isPathPrefix(wanted, site.moviePath)) {
            path = wanted;
        } else if (site.movieUrl.empty() || !isPathPrefix(*request.localPath, site.movieUrl)) {
            return std::nullopt;
        }
    }
    const std::string name = storedName(request.name);
    const char* const extension = isRemote           ? request.isSecure ? ".ssr" : ".sor"
                                  : request.isSecure ? ".ssl"
                                                     : ".sol";
    StoragePlace place;
    place.site = site.folder;
    // In the key a server's path replaces the local one, while the file paths contain both.
    // Without a server, "host.example", "/games" and "score" give "/host.example/games/score".
    place.key = "/" + joinPath(joinPath(site.folder, isRemote ? request.serverPath : path), name);
    place.olderFile = joinPath(site.folder, path);
    if (isRemote) place.olderFile = joinPath(place.olderFile, request.serverPath);
    place.olderFile = joinPath(place.olderFile, name) + extension;
    place.file = storedPath(place.olderFile);
    // The earlier tests cover only the folder and the name, so ".." in a movie's or server's path
    // is caught here.
    if (climbs(place.olderFile) || climbs(place.file)) return std::nullopt;
    return place;
}

std::string shortenedFolder(const std::string& file) {
    // Two hashes rotate left by 5 and 6 bits per character, so "ab" gives "##00000C82000018A2".
    // Lower case makes spellings that differ in ASCII case share a folder. Different paths can
    // still collide, so the files inside must be told apart by their contents.
    uint32_t first = 0, second = 0;
    for (const char c : file) {
        const uint8_t byte = uint8_t(lowerAscii(c));
        first = std::rotr(first, 27) + byte;
        second = std::rotr(second, 26) + byte;
    }
    char name[2 + 16 + 1];
    std::snprintf(name, sizeof name, "##%08X%08X", first, second);
    return name;
}
