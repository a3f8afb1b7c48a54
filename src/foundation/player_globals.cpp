/*
 * Finds and reads the settings of user and administrator, decides which local files are trusted,
 * and writes the logs. `init` loads both settings files; the worker pool and the trust lists are
 * made when first asked for and kept until `release`. A trust question turns a file URL into a
 * path and looks for a listed folder above it. `release` runs the hooks of the subsystems before
 * it drops the pool. The trace log has its own lock, since other threads write it too.
 */
#include "foundation/player_globals.h"

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <optional>
#include <utility>

#include "foundation/clock.h"
#include "foundation/file_system.h"
#include "foundation/strings/byte_text.h"
#include "foundation/strings/char_buffer.h"
#include "foundation/url.h"
#include "foundation/worker_pool.h"
#include "memory/region.h"
#include "memory/script_thread.h"

namespace {

constexpr const char* kUserFile = "bv.cfg";
constexpr const char* kAdministratorFile = "bvs.cfg";
constexpr const char* kTrustFolder = "VovadIdevidTrust";

PlatformPath inFolder(const PlatformPath& folder, const char* name) {
    PlatformPath path = folder;
    path.appendComponent(name);
    return path;
}

PlatformPath administratorFolder(FileSystem& files) {
    PlatformPath folder;
    files.getAdministratorFolder(folder);
    return folder;
}

// The home folder counts only when it already holds the settings file, otherwise the folder for
// user data is taken. The path is emptied in between, so that nothing of the home folder is left
// in the answer.
PlatformPath folderOfUser(FileSystem& files) {
    PlatformPath folder;
    if (!files.getHomeFolder(folder) || !files.exists(inFolder(folder, kUserFile))) {
        folder.setEmpty();
        files.getUserDataFolder(folder);
    }
    return folder;
}

// Empty when the file is missing. Nothing: it cannot be read, and errno tells why.
std::optional<std::string> textOfFile(FileSystem& files, const PlatformPath& path) {
    // Of a longer file the first 1048576 bytes are read and the rest is ignored without an error.
    constexpr int64_t kLongest = 1 << 20;
    const std::unique_ptr<PlatformFileStream> file(files.openForRead(path));
    // Only a file that does not exist counts as empty. One that is there but does not open gives
    // nothing, which `init` must tell apart for the administrator's rules.
    if (!file && errno == ENOENT) return "";
    int64_t size = 0;
    if (!file || !file->getSize(size)) return std::nullopt;
    std::string text(size_t(std::min(size, kLongest)), 0);
    for (uint32_t at = 0, count = 0; at < text.size(); at += count) {
        errno = EIO;  // unless the system knows better: the file ends too early
        if (!file->read(&text[at], uint32_t(text.size()) - at, count) || !count) return std::nullopt;
    }
    return text;
}

// One character other than ASCII letters, digits, "-" and "." discards the whole subdomain: a/b
// would end the host name at its slash, so the site is built with "settings" instead.
std::string settingsSite(const std::string& subdomain) {
    bool usable = !subdomain.empty() && std::all_of(subdomain.begin(), subdomain.end(), [](char c) {
        return (c >= '0' && c <= '9') || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z') || c == '-' ||
               c == '.';
    });
    return "https://" + (usable ? subdomain : "settings") + ".zindo.invalid";
}

// Works on the text alone: /a/./b/../c/ becomes /a/c, and / becomes the empty text, which
// `liesUnder` finds above every absolute path.
std::string normalPath(const char* path) {
    std::string normal = std::filesystem::path(path).lexically_normal();
    if (normal.back() == '/') {
        normal.pop_back();
    }
    return normal;
}

std::vector<std::string> readTrustFiles(FileSystem& files, const PlatformPath& folder) {
    std::vector<std::string> paths;
    DirectoryEntry entry;
    DirectoryIterator* iterator = files.findFirst(folder, entry);
    for (bool found = iterator != nullptr; found; found = files.findNext(iterator, entry)) {
        if (entry.isFolder) {
            continue;
        }
        // A trust file that cannot be read counts as empty, so it adds no trust and the others
        // still apply.
        const std::string text = textOfFile(files, inFolder(folder, entry.name.utf8())).value_or("");
        for (const std::string& line : textLines(text)) {
            if (line[0] == '/') {
                PlatformPath path(normalPath(line.c_str()).c_str());
                if (!path.isEmpty()) files.resolve(path);
                paths.push_back(path.utf8());
            }
        }
    }
    files.findClose(iterator);
    return paths;
}

// Beside both places of the user's file, wherever it is now: no folder that he trusts is forgotten when he
// makes one.
std::vector<std::string> readUsersTrustFiles(FileSystem& files) {
    PlatformPath home, data;
    std::vector<std::string> paths;
    if (files.getHomeFolder(home)) paths = readTrustFiles(files, inFolder(home, kTrustFolder));
    if (files.getUserDataFolder(data))
        std::ranges::move(readTrustFiles(files, inFolder(data, kTrustFolder)), std::back_inserter(paths));
    return paths;
}

// A bare prefix is not enough: the folder /a/b covers /a/b and /a/b/c, but not /a/bc, where the
// character after the prefix is c and not a slash.
bool liesUnder(const std::string& path, const std::vector<std::string>& folders) {
    return std::any_of(folders.begin(), folders.end(), [&](const std::string& folder) {
        return path.compare(0, folder.size(), folder) == 0 &&
               (path.size() == folder.size() || path[folder.size()] == '/');
    });
}

bool hasHost(const Configuration::Texts& hosts, const char* host) {
    return std::any_of(hosts.begin(), hosts.end(),
                       [=](const std::string& entry) { return equalsNoCase(entry.c_str(), host); });
}

}  // namespace

PlatformPath userTrustFolder(FileSystem& files) {
    return inFolder(folderOfUser(files), kTrustFolder);
}

PlatformPath administratorTrustFolder(FileSystem& files) {
    return inFolder(administratorFolder(files), kTrustFolder);
}

PlayerGlobals::PlayerGlobals() = default;
PlayerGlobals::~PlayerGlobals() {
    release();
}

void PlayerGlobals::init(FileSystem& files) {
    assert(script_thread::isCurrent());
    fileSystem_ = &files;
    config = Configuration();
    config.read(textOfFile(files, inFolder(folderOfUser(files), kUserFile)).value_or(""), false);
    const PlatformPath rules = inFolder(administratorFolder(files), kAdministratorFile);
    const std::optional<std::string> text = textOfFile(files, rules);
    // Only the administrator's file can raise a problem; an unreadable one of the user was taken
    // as empty above.
    configProblem = text ? ""
                         : std::string("The administrator's settings in ") + rules.utf8() +
                               " cannot be read: " + std::strerror(errno) + ".";
    config.read(text.value_or(""), true);
    settingsSiteUrl = settingsSite(config.settingsSubdomain);
    processors = getCpuCount();
    if (!optionFlags_.isSet) {
        optionFlags_.set(1);
    }
    if (config.policyFileLog && !config.policyFileLogAppend) {
        writeLogFile("policyfiles.txt", "", FileSystem::kReplace);
    }
    writeTrace("%s", "");  // the log of the last start goes
}

void PlayerGlobals::release() {
    assert(script_thread::isCurrent());
    // A hook may lead to another: take them one at a time.
    while (!releaseHooks_.empty()) {
        auto hook = releaseHooks_.back();
        // Taken off before the call, so a hook that the called one registers is on top and runs
        // next.
        releaseHooks_.pop_back();
        hook(*this);
    }
    streams.purgeFinished(nullptr);
    // After the hooks, which may still need the pool.
    workers_.reset();
    trusted_.reset();
}

void PlayerGlobals::onRelease(void (*hook)(PlayerGlobals& globals)) {
    assert(script_thread::isCurrent());
    releaseHooks_.push_back(hook);
}

// The processor count and the configuration are used once, when the pool is made; later changes
// have no effect until `release` drops it.
WorkerPool& PlayerGlobals::workerPool() {
    assert(script_thread::isCurrent());
    if (!workers_) {
        workers_ = std::make_unique<WorkerPool>(processors, config.disableMulticoreRenderer);
    }
    return *workers_;
}

const PlayerGlobals::TrustedPaths& PlayerGlobals::trustedPaths() {
    assert(script_thread::isCurrent());
    // Kept even when both lists are empty, so the folders are searched once and edits show only
    // after `release`.
    if (!trusted_) {
        trusted_ = std::make_unique<TrustedPaths>();
        if (fileSystem_) {
            trusted_->administrator = readTrustFiles(*fileSystem_, administratorTrustFolder(*fileSystem_));
            trusted_->user = readUsersTrustFiles(*fileSystem_);
        }
    }
    return *trusted_;
}

bool PlayerGlobals::hasTrustEntries() {
    return !trustedPaths().administrator.empty() || !trustedPaths().user.empty();
}

int32_t PlayerGlobals::trustLevelOfUrl(const char* url) {
    constexpr int32_t kTrustedLevel = 3;
    PlatformPath local;
    // Without entries no disk is asked, which may hang.
    if (!Url::fileUrlToPath(url, local) || !hasTrustEntries()) {
        return 0;
    }
    if (fileSystem_) {
        fileSystem_->resolve(local);
    }
    std::string path = normalPath(local.utf8());
    // With the entry /a/films in the user's list alone, /a/films/x gives 3 if
    // `allowUserLocalTrust` is set and 0 if not; the administrator's list does not depend on it.
    bool isTrusted = liesUnder(path, trustedPaths().administrator) ||
                     (config.allowUserLocalTrust && liesUnder(path, trustedPaths().user));
    return isTrusted ? kTrustedLevel : 0;
}

bool PlayerGlobals::isAVHardwareEnabledDomain(const char* host) const {
    return hasHost(config.avHardwareEnabledDomain, host);
}

bool PlayerGlobals::isFileUploadEnabledDomain(const char* host) const {
    return hasHost(config.fileUploadEnabledDomain, host);
}

bool PlayerGlobals::isFileDownloadEnabledDomain(const char* host) const {
    return hasHost(config.fileDownloadEnabledDomain, host);
}

OwnedText PlayerGlobals::getProductDownloadBaseUrl(const char* product) const {
    const Configuration::Texts& entries = config.productDownloadBaseUrl;
    // The list is flat, each mark followed by its URL. All of it is searched for the product
    // before the default gets its turn, so their order does not matter: of [default], A, [x], B,
    // product x gets B and y gets A.
    for (const std::string& mark : {"[" + std::string(product) + "]", std::string("[default]")}) {
        for (size_t i = 0; i + 1 < entries.size(); i++) {
            if (equalsNoCase(entries[i].c_str(), mark.c_str())) {
                return copyString(entries[i + 1].c_str());
            }
        }
    }
    return nullptr;
}

bool PlayerGlobals::getLogsFolder(PlatformPath& path) {
    if (!fileSystem_ || !fileSystem_->getUserDataFolder(path)) {
        return false;
    }
    path.appendComponent("Logs");
    return fileSystem_->createDirectory(path);
}

void PlayerGlobals::writeTrace(const char* format, const char* text) {
    if (!traceSink && !config.traceOutputFileEnable) {
        return;
    }
    CharBuffer line;
    line.format(format, text);
    if (traceSink) {
        traceSink(traceSinkContext, line.text());
        return;
    }
    // Held over opening and writing, as two threads may come with the first text at once.
    std::lock_guard guard(traceLock_);
    PlatformPath path;
    // The mark is set even if the folder or the file fails, so opening is tried once and later
    // texts are dropped without asking the disk again.
    if (!std::exchange(traceStarted_, true) && getLogsFolder(path)) {
        traceFile_.reset(fileSystem_->openForWrite(inFolder(path, "zindolog.txt"), FileSystem::kReplace));
    }
    if (traceFile_) {
        traceFile_->write(line.text(), line.length());
    }
}

void PlayerGlobals::writeLogFile(const char* name, const char* text, int32_t mode) {
    PlatformPath path;
    if (getLogsFolder(path)) {
        std::unique_ptr<PlatformFileWriter> file(fileSystem_->openForWrite(inFolder(path, name), mode));
        if (file) {
            file->write(text, uint32_t(strlen(text)));
        }
    }
}

// Counts whole pages, so a single object left over shows as a full page.
void writeLeakReport() {
    if (uint32_t pages = region::collectedPagesInUse()) {
        fprintf(stderr, "zindo: %u bytes of collected memory are still in use\n", pages * region::kPageSize);
    }
}
