#include "platform/host/shared_memory.h"

#include <sys/ipc.h>
#include <sys/sem.h>
#include <sys/shm.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <cassert>

#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <ctime>

#include "memory/script_thread.h"

namespace host {

namespace {

constexpr int kOwnerOnly = 0600;
constexpr int kMostWaiting = 1000;  // milliseconds

// Another user can make what has our key before us. He must not hear what the programs of this one say.
bool isOursAlone(const ipc_perm& rights) {
    constexpr int kOthers = 0077;
    return rights.uid == geteuid() && rights.cuid == geteuid() && !(rights.mode & kOthers);
}

bool isOursAlone(int segment) {
    shmid_ds state{};
    return shmctl(segment, IPC_STAT, &state) == 0 && isOursAlone(state.shm_perm);
}

bool isLockOursAlone(int semaphore) {
    semid_ds state{};
    union {  // as semctl() wants it
        semid_ds* state;
    } const argument{&state};
    return semctl(semaphore, 0, IPC_STAT, argument) == 0 && isOursAlone(state.sem_perm);
}

bool isUnused(int segment) {
    shmid_ds state{};
    return shmctl(segment, IPC_STAT, &state) == 0 && state.shm_nattch == 0;
}

}  // namespace

// The semaphore is 0 while nobody holds the lock, which is how a new one begins. It stays for good: removing
// it could take the lock from somebody who has just opened it.
std::unique_ptr<SharedMemory> SharedMemory::open(uint32_t key, size_t size) {
    assert(script_thread::isCurrent());
    const auto usersKey = key_t(key + getuid());
    std::unique_ptr<SharedMemory> memory(new SharedMemory);
    memory->semaphore_ = semget(usersKey, 1, IPC_CREAT | kOwnerOnly);
    if (memory->semaphore_ < 0 || !isLockOursAlone(memory->semaphore_) || !memory->lock(kMostWaiting))
        return nullptr;
    memory->segment_ = shmget(usersKey, size, IPC_CREAT | kOwnerOnly);
    if (memory->segment_ >= 0 && isUnused(memory->segment_)) {  // what the dead have left
        shmctl(memory->segment_, IPC_RMID, nullptr);
        memory->segment_ = shmget(usersKey, size, IPC_CREAT | kOwnerOnly);
    }
    void* const address =
        isOursAlone(memory->segment_) ? shmat(memory->segment_, nullptr, 0) : reinterpret_cast<void*>(-1);
    if (address != reinterpret_cast<void*>(-1)) memory->bytes = {static_cast<uint8_t*>(address), size};
    memory->unlock();
    return memory->bytes.empty() ? nullptr : std::move(memory);
}

SharedMemory::~SharedMemory() {
    if (bytes.empty()) return;
    const bool isLocked = lock(kMostWaiting);
    shmdt(bytes.data());
    if (!isLocked) return;
    if (isUnused(segment_)) shmctl(segment_, IPC_RMID, nullptr);
    unlock();
}

bool SharedMemory::lock(int milliseconds) {
    assert(script_thread::isCurrent());
    sembuf steps[] = {{0, 0, 0}, {0, 1, SEM_UNDO}};
    const timespec limit{milliseconds / 1000, milliseconds % 1000 * 1000000L};
    int result;
    do {
        result = semtimedop(semaphore_, steps, 2, &limit);
    } while (result < 0 && errno == EINTR);
    return result == 0;
}

void SharedMemory::unlock() {
    sembuf step{0, -1, SEM_UNDO};
    semop(semaphore_, &step, 1);
}

// A socket's name without a file, which goes with the socket.
std::unique_ptr<Claim> Claim::take(uint64_t number) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const int length = std::snprintf(address.sun_path + 1, sizeof address.sun_path - 1, "zindo-%u-%016llx",
                                     getuid(), static_cast<unsigned long long>(number));
    const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socket < 0) return nullptr;
    std::unique_ptr<Claim> claim(new Claim(socket));
    const auto size = socklen_t(offsetof(sockaddr_un, sun_path) + 1 + size_t(length));
    return bind(socket, reinterpret_cast<sockaddr*>(&address), size) == 0 ? std::move(claim) : nullptr;
}

Claim::~Claim() {
    close(socket_);
}

}  // namespace host
