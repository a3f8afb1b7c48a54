#include "security/storage/stored_files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <thread>

#include "foundation/file_system.h"
#include "foundation/host_name.h"
#include "foundation/noise.h"
#include "foundation/platform_path.h"
#include "foundation/player_globals.h"
#include "platform/host/file.h"
#include "security/storage/object_file.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* kAllObjects = "#SharedObjects";
constexpr size_t kRootLetters = 8;

bool meansMissing(int error) {
    return error == ENOENT || error == ENOTDIR || error == ENAMETOOLONG;
}

// Nothing: it cannot be read whole.
std::optional<std::vector<fs::directory_entry>> listed(const std::string& folder) {
    std::vector<fs::directory_entry> entries;
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(*entry);
    if (error && !meansMissing(error.value())) return std::nullopt;
    return entries;
}

std::vector<fs::directory_entry> entriesOf(const std::string& folder) {
    return listed(folder).value_or(std::vector<fs::directory_entry>());
}

// The list of its folder tells what an entry is. A folder may hold thousands of them.
bool isFolder(const fs::directory_entry& entry) {
    std::error_code error;
    return !entry.is_symlink(error) && entry.is_directory(error);
}

bool isRegularFile(const fs::directory_entry& entry) {
    std::error_code error;
    return !entry.is_symlink(error) && entry.is_regular_file(error);
}

bool isObjectName(const fs::path& name) {  // an object's own name may be empty
    constexpr std::array kEndings = {".sol", ".ssl", ".sor", ".ssr"};
    const std::string text = name.filename().string();
    return std::ranges::any_of(kEndings, [&](const char* ending) {
        return text.size() >= 4 && equalsNoCase(text.substr(text.size() - 4), ending);
    });
}

bool isStoredObject(const fs::directory_entry& entry) {
    return isObjectName(entry.path()) && isRegularFile(entry);
}

// Of a player that was killed while it wrote: host::replaceFile() adds a random extension.
bool isUnfinished(const fs::directory_entry& entry) {
    constexpr size_t kAdded = sizeof ".XXXXXX" - 1;
    return entry.path().extension().native().size() == kAdded && isObjectName(entry.path().stem()) &&
           isRegularFile(entry);
}

// Not that of a player that is writing now.
void removeOld(const fs::directory_entry& unfinished) {
    std::error_code error;
    const auto old = fs::file_time_type::clock::now() - std::chrono::minutes(1);
    if (unfinished.last_write_time(error) < old && !error) fs::remove(unfinished.path(), error);
}

// Begins with the last folder. Mostly that is there, and each question may go to a server.
bool makeFolders(const fs::path& path) {
    std::error_code error;
    if (path.empty() || fs::is_directory(path, error)) return true;
    return makeFolders(path.parent_path()) && (mkdir(path.c_str(), 0700) == 0 || errno == EEXIST);
}

// --- Roots

std::string baseFolder(PlayerGlobals& globals) {
    PlatformPath path;
    return globals.files().getUserDataFolder(path) ? path.native() : "";
}

// Nobody can guess the root's name, so no movie can tell where its own or another's data lie.
std::string makeRoot(const std::string& all) {
    constexpr char kLetters[] = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
    std::array<uint8_t, kRootLetters> seed;
    if (!fillRandomSeed(seed.data(), seed.size())) return {};
    std::string root = all + "/";
    for (const uint8_t byte : seed) root += kLetters[byte % 32];
    return makeFolders(root) ? root : "";
}

// There are several when another computer's home folder was restored here. None: they cannot be told or made.
std::vector<std::string> rootFolders(const std::string& base) {
    const std::string all = joinPath(base, kAllObjects);
    const auto entries = listed(all);
    if (!entries) return {};
    std::vector<std::string> roots;
    for (const fs::directory_entry& entry : *entries) {
        if (isFolder(entry) && entry.path().filename().string().size() == kRootLetters)
            roots.push_back(entry.path());
    }
    std::ranges::sort(roots);
    if (roots.empty()) roots.push_back(makeRoot(all));
    if (roots.front().empty()) roots.clear();
    return roots;
}

// From the root.
std::string settingsFolder(const PlayerGlobals& globals) {
    return joinPath(domainOfUrl(globals.internalUrlPrefix.c_str(), false), "support/vovadidevid");
}

// The player's own settings are no site's data.
bool isProtected(PlayerGlobals& globals, const std::string& folder) {
    return folder == joinPath(baseFolder(globals), settingsFolder(globals));
}

// --- Single files

// A folder or file that is there is used in the letter case that it has.
std::string asItStands(const std::string& path) {
    for (std::string there = path; !there.empty(); there.resize(there.rfind('/'))) {
        const std::string existing = host::existingPath(there);
        if (!existing.empty()) return existing + path.substr(there.size());
    }
    return path;
}

// In the folder of a shortened path the files have numbers, and each knows what it stands for. Hardly ever is
// there more than one, so one that cannot be read is taken for the wanted one.
std::string numberedPath(const std::string& folder, const StoragePlace& place) {
    uint32_t lastNumber = 0;
    for (const fs::directory_entry& entry : entriesOf(folder)) {
        if (!isStoredObject(entry)) continue;
        const std::optional<std::vector<uint8_t>> bytes = readStoredFile(entry.path());
        if (!bytes || equalsNoCase(shortenedPathIn(*bytes), place.olderFile)) return entry.path();
        const unsigned long number = std::strtoul(entry.path().stem().c_str(), nullptr, 16);
        lastNumber = std::max(lastNumber, uint32_t(std::min<unsigned long>(number, UINT32_MAX)));
    }
    char name[8 + 1];
    std::snprintf(name, sizeof name, "%08X", lastNumber + 1);
    return joinPath(folder, name) + fs::path(place.file).extension().string();
}

bool isShortened(const StoragePlace& place) {
    constexpr size_t kLongestPath =
        255;  // counted without the folders above: a long home folder hides nothing
    return std::string(kAllObjects).size() + kRootLetters + place.file.size() + 2 > kLongestPath;
}

// Whether the object is there or not.
std::string pathIn(const std::string& siteFolder, const StoragePlace& place) {
    if (isShortened(place))
        return numberedPath(asItStands(joinPath(siteFolder, shortenedFolder(place.olderFile))), place);
    return asItStands(joinPath(siteFolder, place.file.substr(storedPath(place.site).size())));
}

bool mayExist(const std::string& path) {
    return storedFileTime(path) != 0;
}

}  // namespace

SiteFolders siteFolders(PlayerGlobals& globals, const std::string& name) {
    const std::string base = baseFolder(globals);
    const std::string folder = storedPath(name);
    SiteFolders found;
    if (base.empty()) return found;
    for (const std::string& root : rootFolders(base))
        found.current.push_back(asItStands(joinPath(root, folder)));
    found.older = asItStands(joinPath(base, folder));
    return found;
}

std::optional<StoredFile> findStoredFile(PlayerGlobals& globals, const StoragePlace& place) {
    SiteFolders site = siteFolders(globals, place.site);
    if (site.current.empty()) return std::nullopt;
    std::vector<std::string> paths;
    int64_t newest = -1;
    for (const std::string& folder : site.current) {
        std::string path = pathIn(folder, place);
        const int64_t time =
            storedFileTime(path).value_or(std::numeric_limits<int64_t>::max());  // it may be the newest
        paths.insert(time > newest ? paths.begin() : paths.end(), std::move(path));
        newest = std::max(newest, time);
    }
    const std::string oldest = asItStands(joinPath(baseFolder(globals), place.olderFile));
    paths.push_back(pathIn(site.older, place));
    paths.push_back(oldest);

    StoredFile file;
    const auto existing = std::ranges::find_if(paths, mayExist);
    if (existing != paths.end()) file.existing = *existing;
    file.mustMove = existing == paths.end() - 1;
    file.path = paths.front();
    file.olderPaths.assign(paths.begin() + 1, paths.end());
    file.siteFolders = std::move(site.current);
    if (isShortened(place)) file.shortened = place.olderFile;
    return file;
}

std::optional<StoredFile> findSettingsFile(PlayerGlobals& globals, const StoragePlace& place) {
    const std::string base = baseFolder(globals);
    if (base.empty()) return std::nullopt;
    StoredFile file;
    file.siteFolders = {asItStands(joinPath(base, storedPath(place.site)))};
    file.path = asItStands(joinPath(base, place.file));
    if (mayExist(file.path)) file.existing = file.path;
    return file;
}

// As the file system reads it: "//" and "/./" are one "/", and the case of letters may not count.
bool isInSettings(const PlayerGlobals& globals, const std::string& path) {
    const std::string plain = fs::path(path).lexically_normal().string() + "/";
    return matchPrefixNoCase(plain.c_str(), (settingsFolder(globals) + "/").c_str());
}

// One that hangs must not keep others from saving.
StoredFolderLock::StoredFolderLock(const std::string& path) {
    constexpr int kMostTries = 100;
    constexpr auto kPause = std::chrono::milliseconds(10);
    const std::string folder = path.substr(0, path.rfind('/'));
    folder_ = makeFolders(folder) ? ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC) : -1;
    for (int i = 0; folder_ >= 0 && flock(folder_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++i) {
        if (i == kMostTries) break;
        std::this_thread::sleep_for(kPause);
    }
}

StoredFolderLock::~StoredFolderLock() {
    if (folder_ >= 0) ::close(folder_);
}

bool writeStoredFile(const std::string& path, std::span<const uint8_t> bytes) {
    const std::string folder = path.substr(0, path.rfind('/'));
    if (!makeFolders(folder)) return false;
    for (const fs::directory_entry& entry : entriesOf(folder)) {
        if (isUnfinished(entry)) removeOld(entry);
    }
    return host::replaceFile(path, bytes);
}

bool removeStoredFile(const std::string& path) {
    std::error_code error;
    fs::remove(path, error);
    return !error || meansMissing(error.value());
}

std::optional<std::vector<uint8_t>> readStoredFile(const std::string& path) {
    std::vector<uint8_t> bytes;
    const int file = ::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) return meansMissing(errno) ? std::optional(bytes) : std::nullopt;
    struct stat info;
    ssize_t count = fstat(file, &info);
    if (count == 0 && S_ISREG(info.st_mode)) {
        do {
            constexpr size_t kPiece = 64 * 1024;
            const size_t length = bytes.size();
            bytes.resize(length + kPiece);
            count = ::read(file, bytes.data() + length, kPiece);
            bytes.resize(length + size_t(std::max<ssize_t>(count, 0)));
        } while (count > 0 || (count < 0 && errno == EINTR));
    }
    ::close(file);
    return count < 0 ? std::nullopt : std::optional(std::move(bytes));
}

std::optional<int64_t> storedFileTime(const std::string& path) {
    struct stat info;
    if (stat(path.c_str(), &info) != 0) return meansMissing(errno) ? std::optional<int64_t>(0) : std::nullopt;
    constexpr int64_t kTick = 1'000'000;  // of files written in one, only the numbers differ
    const int64_t time = info.st_mtim.tv_sec * 1'000'000'000 + info.st_mtim.tv_nsec;
    return std::max<int64_t>(time / kTick * kTick + int64_t(info.st_ino % kTick), 1);
}

// --- Sites

static int64_t bytesIn(PlayerGlobals& globals, const std::string& folder, const std::string& except) {
    constexpr int64_t kLeast = 1024;
    if (isProtected(globals, folder)) return 0;
    int64_t used = 0;
    for (const fs::directory_entry& entry : entriesOf(folder)) {
        std::error_code error;
        if (isFolder(entry)) {
            used += bytesIn(globals, entry.path(), except);
        } else if (isUnfinished(entry)) {
            removeOld(entry);
        } else if (isRegularFile(entry) && !equalsNoCase(entry.path().native(), except)) {
            used += std::max(int64_t(entry.file_size(error)), kLeast);
        }
    }
    return used;
}

int64_t storageUsed(PlayerGlobals& globals, const std::vector<std::string>& siteFolders,
                    const std::string& except) {
    int64_t used = 0;
    for (const std::string& folder : siteFolders) used += bytesIn(globals, folder, except);
    return used;
}

void deleteStorage(PlayerGlobals& globals, const std::string& siteFolder) {
    if (isProtected(globals, siteFolder)) return;
    std::error_code error;
    for (const fs::directory_entry& entry : entriesOf(siteFolder)) {
        if (isFolder(entry)) {
            deleteStorage(globals, entry.path());
        } else if (isStoredObject(entry) ||
                   isUnfinished(entry)) {  // other files of the player lie beside the older folders
            fs::remove(entry.path(), error);
        }
    }
    fs::remove(siteFolder, error);  // when it is empty
}
