/*
 * Implements the player's file interface with the system's own file calls. Paths that are only
 * looked at or read pass through forReading, which finds a name in another letter case; writing,
 * renaming and deleting use the path exactly as given. Opened files come back as heap objects that
 * own their descriptor and close it when deleted. Folder listings are taken whole by findFirst,
 * handed out by findNext and freed by findClose.
 */
#include "platform/shell/file_system.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

#include "foundation/platform_path.h"
#include "platform/host/file.h"

// A folder's listing and the place reached in it. The caller holds it from findFirst to findClose.
struct DirectoryIterator {
    std::vector<DirectoryEntry> entries;  // as they were at the start
    size_t next = 0;
};

namespace {

constexpr mode_t kFileMode = 0666, kFolderMode = 0777;  // less what the user's mask takes off

// Owns the descriptor and closes it at the end, so a descriptor may go to one of these only.
class OpenFile final : public PlatformFileStream {
  public:
    explicit OpenFile(int file) : file_(file) {}
    ~OpenFile() override { close(file_); }

    bool getPosition(int64_t& position) override {
        position = lseek(file_, 0, SEEK_CUR);
        return position >= 0;
    }
    bool getSize(int64_t& size) override {
        struct stat info;
        const bool known = fstat(file_, &info) == 0;
        size = known ? info.st_size : 0;
        return known;
    }
    bool seek(int64_t offset, int32_t origin, int64_t& position) override {
        position = lseek(file_, offset,
                         origin == kFromStart ? SEEK_SET
                         : origin == kFromEnd ? SEEK_END
                                              : SEEK_CUR);
        // A failed seek leaves -1 in position.
        return position >= 0;
    }
    bool read(void* buffer, uint32_t count, uint32_t& countRead) override {
        countRead = 0;
        // One system read may bring less than was asked for, so it is repeated until the buffer is
        // full or nothing more comes.
        while (countRead < count) {
            ssize_t n = ::read(file_, static_cast<char*>(buffer) + countRead, count - countRead);
            if (n < 0 && errno == EINTR) continue;
            // With 10 bytes left and 16 wanted, the first turn brings 10 and the second none:
            // true, with countRead at 10. The next call gets nothing and returns false. Callers
            // must therefore look at countRead, not just at the result.
            if (n <= 0) return countRead > 0;
            countRead += static_cast<uint32_t>(n);
        }
        return true;
    }
    bool write(const void* data, uint32_t count) override {
        // Goes on after a partial write. When it returns false, the first part of the data may
        // already be in the file.
        for (uint32_t done = 0; done < count;) {
            ssize_t n = ::write(file_, static_cast<const char*>(data) + done, count - done);
            if (n < 0 && errno == EINTR) continue;
            if (n <= 0) return false;
            done += static_cast<uint32_t>(n);
        }
        return true;
    }

  private:
    int file_;
};

// Offers the caller writing alone; the OpenFile inside does the closing.
class Writer final : public PlatformFileWriter {
  public:
    explicit Writer(int file) : file_(file) {}
    bool write(const void* data, uint32_t count) override { return file_.write(data, count); }

  private:
    OpenFile file_;
};

// The path of what is there, whatever its letter case; else the path as it is.
std::string forReading(const PlatformPath& path) {
    std::error_code error;
    std::string absolute = std::filesystem::absolute(path.native(), error);
    std::string existing = host::existingPath(absolute);
    // Nothing was found in any letter case, so the caller's system call gets the given path and
    // fails with its own error.
    return existing.empty() ? path.native() : existing;
}

// An empty answer from the host is put into path as well, and reported as false.
bool setFolder(PlatformPath& path, host::Folder which) {
    path.setNative(host::folder(which).c_str());
    return !path.isEmpty();
}

}  // namespace

// --- Files

// It has no name, or it would outlive a player that is killed.
PlatformFileStream* PlatformFileSystem::createTempFile() {
    std::error_code error;
    const std::filesystem::path folder = std::filesystem::temp_directory_path(error);
    std::string path = (error ? "/tmp" : folder) / "zindo-XXXXXX";
    // The chosen name is written over the six X in place, so the string must be writable.
    const int file = mkostemp(path.data(), O_CLOEXEC);
    if (file < 0) return nullptr;
    // The data stays reachable through the descriptor and goes when OpenFile closes it.
    unlink(path.c_str());
    return new OpenFile(file);
}

// "ZindoTmp" with the first free number. False: there is no room.
bool PlatformFileSystem::makeTempFilePath(PlatformPath& path, const char* suffix) {
    const std::string folder = host::folder(host::Folder::kTemporary);
    for (int n = 0;; ++n) {
        const std::string made = folder + "/ZindoTmp" + std::to_string(n) + suffix;
        // O_EXCL tests for the name and takes it in one step, so two programs cannot get the same
        // one. With suffix ".txt" and ZindoTmp0.txt and ZindoTmp1.txt present, n = 2 succeeds.
        // Errors other than EEXIST end the loop, which would otherwise go on forever.
        const int file = open(made.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file < 0 && errno == EEXIST) continue;
        if (file < 0) return false;
        close(file);
        path.setNative(made.c_str());
        return true;
    }
}

PlatformFileWriter* PlatformFileSystem::openForWrite(const PlatformPath& path, int32_t mode) {
    const int empty = mode == kReplace ? O_TRUNC : 0;
    // O_APPEND sends each write to the end: in a kept file of 100 bytes the first one lands at
    // offset 100. Only kReplace empties the file beforehand.
    int file = open(path.native(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | empty, kFileMode);
    return file < 0 ? nullptr : new Writer(file);
}

PlatformFileStream* PlatformFileSystem::openForRead(const PlatformPath& path) {
    // Without O_NONBLOCK a pipe that nobody writes to would hold the player.
    int file = open(forReading(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file < 0) return nullptr;
    struct stat info;
    // A folder, pipe or device can be opened for reading too; here they are turned away as if
    // missing.
    if (fstat(file, &info) == 0 && S_ISREG(info.st_mode)) return new OpenFile(file);
    close(file);
    // Set after close, which may change errno itself.
    errno = ENOENT;
    return nullptr;
}

bool PlatformFileSystem::exists(const PlatformPath& path) {
    return getAccess(path) != kMissing;
}

void PlatformFileSystem::resolve(PlatformPath& path) {
    std::error_code error;
    // Links are followed to the real path. This fails for something that is not there, and path
    // then stays as it was.
    const std::string real = std::filesystem::canonical(forReading(path), error);
    if (!error) path.setNative(real.c_str());
}

bool PlatformFileSystem::getFileSize(const PlatformPath& path, int64_t& size) {
    struct stat info;
    const bool known = stat(forReading(path).c_str(), &info) == 0 && S_ISREG(info.st_mode);
    size = known ? info.st_size : 0;
    return known;
}

bool PlatformFileSystem::deleteFile(const PlatformPath& path) {
    return unlink(path.native()) == 0;
}

// Takes only the last component of newPath and keeps the file in its folder: "/a/old.txt" with
// "/x/new.txt" becomes "/a/new.txt". Mind the order of the arguments, new before existing.
bool PlatformFileSystem::rename(const PlatformPath& newPath, const PlatformPath& existingPath) {
    PlatformPath folder = existingPath, oldName, rest = newPath, newName;
    if (!rest.splitLastComponent(newName)) newName = newPath;
    if (newName.isEmpty()) return false;
    if (folder.splitLastComponent(oldName)) {
        folder.appendComponent(newName.native());
    } else {
        folder = newName;
    }
    // The system's rename replaces a file that already has the new name.
    return ::rename(existingPath.native(), folder.native()) == 0;
}

bool PlatformFileSystem::getFileTimes(const PlatformPath& path, double& created, double& modified) {
    created = modified = 0;
    struct statx info;
    if (statx(AT_FDCWD, forReading(path).c_str(), 0, STATX_MTIME | STATX_BTIME, &info) != 0) return false;
    // Milliseconds made from whole seconds: 5.7 s gives 5000.
    modified = info.stx_mtime.tv_sec * 1000.0;
    // Not every file system notes when a file was made.
    created = info.stx_mask & STATX_BTIME ? info.stx_btime.tv_sec * 1000.0 : modified;
    return true;
}

uint32_t PlatformFileSystem::getAccess(const PlatformPath& path) {
    const std::string real = forReading(path);
    // Tried from the strongest right down. A file that can be written but not read is only
    // kExisting.
    if (access(real.c_str(), R_OK | W_OK) == 0) return kWritable;
    if (access(real.c_str(), R_OK) == 0) return kReadable;
    return access(real.c_str(), F_OK) == 0 ? kExisting : kMissing;
}

bool PlatformFileSystem::setQuarantine(const PlatformPath& path, const PlatformPath& dataUrl,
                                       const PlatformPath& originUrl) {
    return host::markDownloaded(path.native(), dataUrl.utf8(), originUrl.utf8());
}

// --- Folders

DirectoryIterator* PlatformFileSystem::findFirst(const PlatformPath& folder, DirectoryEntry& entry) {
    DIR* open = opendir(forReading(folder).c_str());
    if (!open) return nullptr;
    auto* iterator = new DirectoryIterator;
    // Everything is read now, so files made or deleted between later calls do not disturb the
    // walk.
    while (dirent* found = readdir(open)) {
        const std::string name = found->d_name;
        if (name == "." || name == "..") continue;
        struct stat info;
        DirectoryEntry next;
        // Follows links: one to a folder counts as a folder, and one that leads nowhere is still
        // listed, with isFolder false.
        next.isFolder = fstatat(dirfd(open), found->d_name, &info, 0) == 0 && S_ISDIR(info.st_mode);
        next.name.setNative(found->d_name);
        iterator->entries.push_back(next);
    }
    closedir(open);
    // An empty folder gives nullptr, just like one that cannot be opened, so there is no iterator
    // to close in either case.
    if (findNext(iterator, entry)) return iterator;
    delete iterator;
    return nullptr;
}

bool PlatformFileSystem::findNext(DirectoryIterator* iterator, DirectoryEntry& entry) {
    // At the end entry is left untouched.
    if (iterator->next == iterator->entries.size()) return false;
    entry = iterator->entries[iterator->next++];
    return true;
}

bool PlatformFileSystem::findClose(DirectoryIterator* iterator) {
    delete iterator;
    return true;
}

bool PlatformFileSystem::createDirectory(const PlatformPath& path) {
    const std::string whole = path.native();
    // Makes the missing parents first: "/a/b/c" is tried as "/a", "/a/b" and "/a/b/c". The search
    // starts at 1 to pass over the leading slash. A failure halfway leaves the folders already
    // made.
    for (size_t end = whole.find('/', 1);; end = whole.find('/', end + 1)) {
        const std::string folder = whole.substr(0, end);
        struct stat info;
        // mkdir also fails for a folder that is there already, so stat decides whether the walk
        // can go on; a file in the way ends it.
        if (!folder.empty() && mkdir(folder.c_str(), kFolderMode) != 0 &&
            (stat(folder.c_str(), &info) != 0 || !S_ISDIR(info.st_mode))) {
            return false;
        }
        if (end == whole.npos) return !whole.empty();
    }
}

// Removes an empty folder only.
bool PlatformFileSystem::deleteFolder(const PlatformPath& path) {
    return rmdir(path.native()) == 0;
}

bool PlatformFileSystem::getUserDataFolder(PlatformPath& path) {
    return setFolder(path, host::Folder::kData);
}
bool PlatformFileSystem::getCacheFolder(PlatformPath& path) {
    return setFolder(path, host::Folder::kCache);
}
bool PlatformFileSystem::getAdministratorFolder(PlatformPath& path) {
    return setFolder(path, host::Folder::kAdministrator);
}
bool PlatformFileSystem::getHomeFolder(PlatformPath& path) {
    return setFolder(path, host::Folder::kHome);
}
