#include "platform/host/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cassert>
#include <cstdio>
#include <filesystem>

#include "memory/script_thread.h"
#include "platform/host/clock.h"
#include "platform/host/file.h"

namespace host {

namespace {

constexpr int kMostWaiting = 1000;  // milliseconds

// Bytes of a file that programs lock, whatever it holds there. The system frees them when a program dies.
enum LockedByte : uint64_t { kUse, kPresence };

bool lockByte(int file, uint64_t byte, int kind) {
    struct flock range {};
    range.l_type = short(kind);
    range.l_whence = SEEK_SET;
    range.l_start = off_t(byte);
    range.l_len = 1;
    return fcntl(file, F_OFD_SETLK, &range) == 0;
}

// A file or folder that no other user has made or can look into.
bool isOursAlone(int file) {
    constexpr int kOthers = 0077;
    struct stat state {};
    return fstat(file, &state) == 0 && state.st_uid == geteuid() && !(state.st_mode & kOthers);
}

int openFolder(const std::string& path) {
    mkdir(path.c_str(), S_IRWXU);
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (folder < 0 || isOursAlone(folder)) return folder;
    close(folder);
    return -1;
}

// Another user may have taken the place where all meet.
int openPrivateFolder() {
    const std::string meeting = folder(Folder::kMeeting), data = folder(Folder::kData);
    const int found = meeting.empty() ? -1 : openFolder(meeting);
    if (found >= 0) return found;
    std::error_code error;
    std::filesystem::create_directories(data, error);
    return openFolder(data + "/Connections");
}

int openPrivateFile(const char* name) {
    const int folder = openPrivateFolder();
    if (folder < 0) return -1;
    const int file = openat(folder, name, O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
    close(folder);
    if (file < 0 || isOursAlone(file)) return file;
    close(file);
    return -1;
}

}  // namespace

std::unique_ptr<SharedMemory> SharedMemory::open(uint32_t key, size_t size) {
    assert(script_thread::isCurrent());
    char name[32];
    std::snprintf(name, sizeof name, "zindo-player-%08x", key);
    const int file = openPrivateFile(name);
    if (file < 0) return nullptr;
    std::unique_ptr<SharedMemory> memory(new SharedMemory(file));
    if (!memory->lock(kMostWaiting)) return nullptr;
    const bool isMapped = memory->map(size);
    memory->unlock();
    return isMapped ? std::move(memory) : nullptr;
}

// Under the lock. Where nobody else is present, the file holds what the dead have left.
bool SharedMemory::map(size_t size) {
    if (lockByte(file_, kPresence, F_WRLCK) &&
        (ftruncate(file_, 0) != 0 || posix_fallocate(file_, 0, off_t(size)) != 0))
        return false;
    struct stat state {};
    if (!lockByte(file_, kPresence, F_RDLCK) || fstat(file_, &state) != 0 || size_t(state.st_size) < size)
        return false;
    void* const address = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file_, 0);
    if (address == MAP_FAILED) return false;
    bytes = {static_cast<uint8_t*>(address), size};
    return true;
}

SharedMemory::~SharedMemory() {
    if (!bytes.empty()) munmap(bytes.data(), bytes.size());
    close(file_);
}

bool SharedMemory::lock(int milliseconds) {
    assert(script_thread::isCurrent());
    for (int waited = 0; !lockByte(file_, kUse, F_WRLCK); ++waited) {
        if (waited >= milliseconds) return false;
        sleepMs(1);
    }
    return true;
}

void SharedMemory::unlock() {
    lockByte(file_, kUse, F_UNLCK);
}

std::unique_ptr<Claim> Claim::take(uint64_t number) {
    constexpr uint64_t kHighest = INT64_MAX;
    const int file = openPrivateFile("zindo-player-claims");
    if (file < 0) return nullptr;
    std::unique_ptr<Claim> claim(new Claim(file));
    return lockByte(file, number % kHighest, F_WRLCK) ? std::move(claim) : nullptr;
}

Claim::~Claim() {
    close(file_);
}

}  // namespace host
