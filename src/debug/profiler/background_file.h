#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "foundation/file_system.h"

// A file that a thread of its own writes, so that who is being measured does not wait for it.
class BackgroundFile {
  public:
    explicit BackgroundFile(PlatformFileWriter* file);
    ~BackgroundFile();  // all is written

    // Takes the first `count` bytes and leaves another vector in their place, whose content says nothing.
    // False: the file is at its end, because an earlier piece could not be written.
    bool write(std::vector<uint8_t>& bytes, size_t count);

  private:
    struct Piece {
        std::vector<uint8_t> bytes;
        size_t count;
    };
    static constexpr size_t kMostWaiting = 256, kWorthWaking = 4;

    void run();

    const std::unique_ptr<PlatformFileWriter> file_;
    std::mutex lock_;
    std::condition_variable added_, written_;
    std::deque<Piece> waiting_;
    std::vector<std::vector<uint8_t>> spare_;
    bool failed_ = false, ends_ = false;
    std::thread thread_;
};
