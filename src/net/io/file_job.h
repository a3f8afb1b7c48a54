#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class FileSystem;
class PlatformFileStream;

// Reads or writes one file on a thread of its own. A disk may hang, as a share whose server has gone does:
// the destructor ends the thread, but does not wait long for it.
class FileJob {
  public:
    enum State { kRunning, kDone, kFailed };
    using Open = std::function<std::unique_ptr<PlatformFileStream>()>;

    // `open` runs on the thread. Null: there is no such file. Pieces of no size: only the total is wanted.
    static std::unique_ptr<FileJob> load(Open open, uint32_t pieceSize);
    // What is at `path` stays until all is written.
    static std::unique_ptr<FileJob> save(FileSystem& files, const std::string& path,
                                         std::vector<uint8_t> bytes, const std::string& origin);
    ~FileJob();

    void finish();  // waits for its end, but not for a disk that hangs

    const bool isLoad;
    // What comes after an answer is not in it: whoever asks for the state first misses no piece.
    State state() const;
    int64_t total() const;                            // -1: not known yet
    int64_t done() const;                             // written
    std::optional<std::vector<uint8_t>> takePiece();  // of a load, in order
    bool awaitNews(int ms);  // of a load: a piece or its end. False: there are none in that time

  private:
    struct Work;  // the thread's, too

    explicit FileJob(bool load);

    const std::shared_ptr<Work> work_;
};
