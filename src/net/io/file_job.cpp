#include "net/io/file_job.h"

#include <algorithm>
#include <utility>

#include "foundation/clock.h"
#include "foundation/file_system.h"
#include "foundation/platform_path.h"
#include "foundation/platform_thread.h"
#include "memory/plain_account.h"
#include "net/io/save_file.h"

namespace {

constexpr int64_t kPiece = 512 * 1024;
constexpr int64_t kLargest = 0xFFFFFFFF;  // scripts count with 32 bits

}  // namespace

std::unique_ptr<FileJob> FileJob::load(FileSystem& files, const std::string& path) {
    std::unique_ptr<FileJob> job(new FileJob(true));
    job->start(PlainAccount::sharing([self = job.get(), &files, path] { self->read(files, path); }));
    return job;
}

std::unique_ptr<FileJob> FileJob::save(FileSystem& files, const std::string& path, std::vector<uint8_t> bytes,
                                       const std::string& origin) {
    std::unique_ptr<FileJob> job(new FileJob(false));
    job->total_ = int64_t(bytes.size());
    job->start([self = job.get(), &files, path, bytes = std::move(bytes), origin] {
        self->write(files, path, bytes, origin);
    });
    return job;
}

template <class Work>
void FileJob::start(Work work) {
    thread_ = tryThread(std::move(work));
    if (!thread_.joinable()) state_ = kFailed;
}

FileJob::~FileJob() {
    {
        std::lock_guard guard(lock_);
        ends_ = true;
    }
    taken_.notify_all();
    if (thread_.joinable()) thread_.join();
}

void FileJob::finish() {
    constexpr int kPauseMs = 5, kLongestMs = 5000;
    for (int waited = 0; state_ == kRunning && waited < kLongestMs; waited += kPauseMs)
        sleepMilliseconds(kPauseMs);
}

std::optional<std::vector<uint8_t>> FileJob::takePiece() {
    std::lock_guard guard(lock_);
    taken_.notify_all();
    return std::exchange(piece_, std::nullopt);
}

// Exactly as many bytes as there were at the start: a file that grows meanwhile would never end.
void FileJob::read(FileSystem& files, const std::string& path) {
    const std::unique_ptr<PlatformFileStream> file(files.openForRead(PlatformPath(path.c_str())));
    int64_t left;
    if (!file || !file->getSize(left) || left > kLargest) return void(state_ = kFailed);
    total_ = left;
    while (left && !ends_) {
        std::vector<uint8_t> piece(size_t(std::min(left, kPiece)));
        uint32_t count;
        if (!file->read(piece.data(), uint32_t(piece.size()), count) || !count) return void(state_ = kFailed);
        piece.resize(count);
        left -= count;
        std::unique_lock guard(lock_);
        taken_.wait(guard, [this] { return !piece_ || ends_; });
        piece_ = std::move(piece);
    }
    state_ = kDone;
}

void FileJob::write(FileSystem& files, const std::string& path, const std::vector<uint8_t>& bytes,
                    const std::string& origin) {
    SaveFile file(files, path);
    for (size_t at = 0; at < bytes.size() && !ends_;) {
        const size_t count = std::min(bytes.size() - at, size_t(kPiece));
        if (!file.write(&bytes[at], uint32_t(count))) return void(state_ = kFailed);
        at += count;
        done_ = int64_t(at);
    }
    state_ = !ends_ && file.commit("", origin) ? kDone : kFailed;
}
