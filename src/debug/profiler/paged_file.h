#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "foundation/file_system.h"

// A file that is written in large pieces of whole pages, which takes the system a fraction of the time.
class PagedFile {
  public:
    explicit PagedFile(PlatformFileWriter* file) : file_(file) {}
    ~PagedFile() { writeWaiting(waiting_.size()); }

    // False: the file is at its end, because something before could not be written.
    bool write(std::span<const uint8_t> bytes);

  private:
    void writeWaiting(size_t count);

    std::unique_ptr<PlatformFileWriter> file_;  // null at the end
    std::vector<uint8_t> waiting_;
};
