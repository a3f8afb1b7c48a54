#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

class FileSystem;

// Reads or writes one file on a thread of its own. The destructor ends the thread, which takes no longer than
// one piece of the file.
class FileJob {
  public:
    enum State { kRunning, kDone, kFailed };

    static std::unique_ptr<FileJob> load(FileSystem& files, const std::string& path);
    // What is at `path` stays until all is written.
    static std::unique_ptr<FileJob> save(FileSystem& files, const std::string& path,
                                         std::vector<uint8_t> bytes, const std::string& origin);
    ~FileJob();

    void finish();  // waits for its end, but not for a disk that hangs

    const bool isLoad;
    State state() const { return state_; }
    int64_t total() const { return total_; }          // -1: not known yet
    int64_t done() const { return done_; }            // written
    std::optional<std::vector<uint8_t>> takePiece();  // of a load, in order

  private:
    explicit FileJob(bool load) : isLoad(load) {}
    template <class Work>
    void start(Work work);
    void read(FileSystem& files, const std::string& path);
    void write(FileSystem& files, const std::string& path, const std::vector<uint8_t>& bytes,
               const std::string& origin);

    std::atomic<State> state_ = kRunning;
    std::atomic<int64_t> total_ = -1, done_ = 0;
    std::atomic<bool> ends_ = false;
    std::mutex lock_;
    std::condition_variable taken_;
    std::optional<std::vector<uint8_t>> piece_;
    std::thread thread_;
};
