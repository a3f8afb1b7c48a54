#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace host {

// Memory that all programs of one user share, and its lock. It begins as zeros and lasts as long as somebody
// has it open. What a program holds when it dies, the system gives up for it. It is a file in a folder that
// no other user can enter: none can read it, nor be the first to make it. Script thread.
class SharedMemory {
  public:
    static std::unique_ptr<SharedMemory> open(uint32_t key, size_t size);  // null: there is none to be had
    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    // Waits that many milliseconds for others; false when they do not let go. It does not nest.
    bool lock(int milliseconds);
    void unlock();

    std::span<uint8_t> bytes;  // to be used under the lock

  private:
    explicit SharedMemory(int file) : file_(file) {}
    bool map(size_t size);

    const int file_;
};

// A number that only one of this user's programs can have, and only while it lives.
class Claim {
  public:
    static std::unique_ptr<Claim> take(uint64_t number);  // null: another one has it
    ~Claim();
    Claim(const Claim&) = delete;
    Claim& operator=(const Claim&) = delete;

  private:
    explicit Claim(int file) : file_(file) {}

    const int file_;
};

}  // namespace host
