#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>

// A page whose last byte is followed by memory that may not be touched.
class GuardedPage {
  public:
    GuardedPage() : size(size_t(sysconf(_SC_PAGESIZE))) {
        base = static_cast<uint8_t*>(
            mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        mprotect(base + size, size, PROT_NONE);
    }
    ~GuardedPage() { munmap(base, 2 * size); }
    uint8_t* end() { return base + size; }

  private:
    uint8_t* base;
    size_t size;
};
