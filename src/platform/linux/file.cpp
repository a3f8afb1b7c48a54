/*
 * Finds files whose names may differ in case, replaces files in one step and notes where a
 * download came from. replaceFile writes a temporary file beside the target and renames it over
 * it, so readers see either the old content or the whole new one. createSuccessor makes just an
 * empty file beside the target and leaves the rest to its caller. Failures come back as false or
 * as an empty string.
 */
#include "platform/host/file.h"

#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <memory>
#include <string_view>

#include "foundation/noise.h"

namespace host {
namespace {

bool exists(const std::string& path) {
    struct stat info;
    return stat(path.c_str(), &info) == 0;
}

bool equalButCase(std::string_view a, std::string_view b) {
    // Folds A to Z alone; other letters must match byte for byte.
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; };
    if (a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); ++i)
        if (lower(a[i]) != lower(b[i])) return false;
    return true;
}

// The one entry of `folder` that differs from `name` only in case; empty for none or several.
std::string likeNamed(const std::string& folder, std::string_view name) {
    std::string found;
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
    while (const dirent* const entry = entries ? readdir(entries.get()) : nullptr) {
        if (!equalButCase(entry->d_name, name)) continue;
        if (!found.empty()) return {};
        found = entry->d_name;
    }
    return found;
}

bool writeAll(int file, std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = write(file, bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        bytes = bytes.subspan(size_t(count));
    }
    return fdatasync(file) == 0;  // the name must not reach the disk before the content
}

}  // namespace

// Goes down one name at a time: a name that exists as spelled wins, else the single entry that
// matches but for case. With only "/data/Movie.dir" on the disk, "/DATA/movie.DIR" gives
// "/data/Movie.dir".
std::string existingPath(const std::string& path) {
    if (path.empty() || path[0] != '/') return {};
    if (exists(path)) return path;
    std::string result = "/";
    for (size_t at = 1; at < path.size();) {
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string name = path.substr(at, end - at);
        at = end + 1;
        if (name.empty()) continue;
        const std::string folder = result;
        if (result.back() != '/') result += '/';
        if (exists(result + name)) {
            result += name;
            continue;
        }
        const std::string other = likeNamed(folder, name);
        if (other.empty()) return {};
        result += other;
    }
    return exists(result) ? result : std::string();
}

bool replaceFile(const std::string& path, std::span<const uint8_t> bytes) {
    std::string successor = path + ".XXXXXX";
    const int file = mkostemp(successor.data(), O_CLOEXEC);
    if (file < 0) return false;
    const bool isWhole = writeAll(file, bytes);
    // Closed even after a failed write, and its own failure counts: some file systems report a
    // write error only here.
    const bool isClosed = close(file) == 0;
    if (isWhole && isClosed && rename(successor.c_str(), path.c_str()) == 0) return true;
    unlink(successor.c_str());
    return false;
}

std::string createSuccessor(const std::string& path) {
    constexpr mode_t kOwner = S_IRUSR | S_IWUSR, kAll = kOwner | S_IRGRP | S_IWGRP | S_IROTH | S_IWOTH;
    struct stat present;
    const bool isFile = lstat(path.c_str(), &present) == 0 && S_ISREG(present.st_mode);
    uint64_t number;
    if (!fillRandomSeed(&number, sizeof number)) return {};
    std::string successor =
        path.substr(0, path.rfind('/') + 1) + ".zindo-" + std::to_string(number) + ".part";
    // O_EXCL refuses a name that is taken. A present file passes on its rights without those to
    // execute: 0755 becomes 0644, less what the umask takes.
    const int file = open(successor.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC,
                          isFile ? kAll & (present.st_mode | kOwner) : kAll);
    if (file < 0) return {};
    close(file);
    return successor;
}

bool markDownloaded(const std::string& path, const char* dataUrl, const char* originUrl) {
    constexpr const char *kOrigin = "user.xdg.origin.url", *kReferrer = "user.xdg.referrer.url";
    // If either attribute is there already, even empty, both stay as they are.
    if (getxattr(path.c_str(), kOrigin, nullptr, 0) >= 0 ||
        getxattr(path.c_str(), kReferrer, nullptr, 0) >= 0)
        return true;
    for (auto [name, url] : {std::pair(kOrigin, dataUrl), std::pair(kReferrer, originUrl)})
        if (url && *url && setxattr(path.c_str(), name, url, strlen(url), 0) != 0) return errno == ENOTSUP;
    return true;
}

}  // namespace host
